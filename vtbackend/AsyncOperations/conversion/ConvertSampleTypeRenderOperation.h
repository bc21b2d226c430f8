#pragma once

#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeParameters.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// Converts a whole waveform document to another sample rate, sample type and channel layout. The result lies in a file
/// of its own, with its peaks; GetAudioData hands it out when the operation has ended.
class ConvertSampleTypeRenderOperation : public AsyncOperation {
public:
    /// With inReadSpectralAudio only the spectral selection is converted. Without an output file it makes one.
    ConvertSampleTypeRenderOperation(const vidavad::UTF16String& inHistoryDescription,
                                     const vidavad::UTF16String& inProgressDescription,
                                     const vidavad::UTF16String& inGeneralDescription,
                                     boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                     const ConvertSampleTypeParameters& inParameters, bool inReadSpectralAudio);
    ConvertSampleTypeRenderOperation(const vidavad::UTF16String& inHistoryDescription,
                                     const vidavad::UTF16String& inProgressDescription,
                                     const vidavad::UTF16String& inGeneralDescription,
                                     boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                     const ConvertSampleTypeParameters& inParameters, bool inReadSpectralAudio,
                                     boost::intrusive_ptr<afs::VirtualAudioFile> inOutputFile);

    void SetAudioSourceSequence(boost::intrusive_ptr<AudioSourceSequence> inDocument);  // before it starts

    // Of the target and of the document; valid once the operation runs. The length is the converted one at the end.
    zodedezezuriz::AudioFormat GetFormat() const { return mFormat; }
    zodedezezuriz::AudioFormat GetOriginalFormat() const { return mSourceFormat; }
    std::int64_t GetLength() const { return mLength; }
    std::int64_t GetOriginalLength() const { return mSourceLength; }
    vidavad::UTF16String GetHistoryDescription() const { return mHistoryDescription; }

    virtual void GetAudioData(AudioSelection& outSelection) const;

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;

private:
    class Conversion;

    void Initialize();

    const ConvertSampleTypeParameters mParameters;
    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    std::int64_t mLength = 0;
    std::int64_t mSourceLength = 0;
    zodedezezuriz::AudioFormat mFormat;
    zodedezezuriz::AudioFormat mSourceFormat;
    const vidavad::UTF16String mHistoryDescription;
    const bool mReadSpectralAudio;
    boost::intrusive_ptr<afs::VirtualAudioFile> mOutputFile;
    std::vector<pk::PeakChannel::Ptr> mPeaks;
};

}  // namespace vtb
