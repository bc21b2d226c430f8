#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace vtb {

/// One recording into a document, from its first sample to its last.
///
/// The thread for recording writes the file. What has come to it goes into the document here, on the main thread: as
/// much as there is, whenever somebody asks. The document knows where. Each pass of a loop goes over the one before.
class Take {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;
    using FilePtr = boost::intrusive_ptr<PlayerAudioFileInterface>;
    using Range = vidavad::value_range<std::int64_t>;

    /// A file may be null: then nothing comes into the document.
    Take(DocumentPtr inDocument, FilePtr inFile);
    ~Take();
    Take(const Take&) = delete;
    Take& operator=(const Take&) = delete;

    const FilePtr& GetFile() const { return mFile; }
    /// Puts in what has been written, maybe nothing yet. The first call tells where the take begins, and which channels
    /// it has, by their place in file and document. The loop is that in which it goes on from now on.
    void Grow(std::int64_t inPosition, const std::vector<bool>& inChannels, const Range& inLoop = {});
    /// The document is shown to be longer than its audio.
    void ReserveRoom(std::int64_t inEnd);
    void End();

    bool IsEmpty() const { return GetStart() == GetEnd(); }
    // Where it lies in the document, or did at its end.
    std::int64_t GetStart() const { return GetPlace().start; }
    std::int64_t GetEnd() const { return GetPlace().end; }
    const AudioSelection& GetDocumentBefore() const { return mDocumentBefore; }

private:
    Range GetPlace() const;
    void Begin(std::int64_t inPosition, const std::vector<bool>& inChannels);
    void Turn(const PlayerAudioFileInterface::WrittenAudio& inNext);

    const DocumentPtr mDocument;
    const FilePtr mFile;
    std::shared_ptr<const void> mFormatHold;
    AudioSelection mDocumentBefore;
    AudioSourceSequence::TakeSources mSources;    ///< none before it begins
    std::int64_t mFirstPosition = 0, mShift = 0;  ///< see AudioFileInterface::SetShift
    Range mLoop;                                  ///< as the document knows it
    std::optional<Range> mLastPlace;
};

}  // namespace vtb
