#pragma once

#include "vtbackend/AsyncOperations/mixdown/SessionRenderOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Renders a range of a multitrack document, as it is heard at the port of the master track, into one file. The
/// application makes a new clip of it.
class BounceToTrackOperation : public SessionRenderOperation {
public:
    using FilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;

    /// Writes a new WAVE file; without a path, or where there is a file already, temporary storage. The file has the
    /// format with the sample type; inUseDocumentFormat: what is rendered has the document's.
    BounceToTrackOperation(const vidavad::UTF16String& inProgressDescription,
                           const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument,
                           std::int64_t inClipStart, std::int64_t inClipEnd,
                           zodedezezuriz::AudioSampleType inSampleType, const vidavad::filesupport::File& inFile,
                           bool inUseDocumentFormat, const zodedezezuriz::AudioFormat& inFormat);

    FilePtr GetRenderedFile() const;
    /// For a result that is not wanted: lets go of the file on disk too.
    void ReleaseFile();
    std::int64_t GetClipStartTime() const { return mClipStart; }
    std::int64_t GetClipEndTime() const { return mClipEnd; }

protected:
    void Process() override;
    virtual void DoProcess();

private:
    FilePtr mRenderedFile;  ///< null when none could be made
    zodedezezuriz::AudioFormat mFormat;
    const std::int64_t mClipStart, mClipEnd;
};

}  // namespace vtb
