#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/core/FFTSize.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/Spectral/FrequencyAnalysis.h"

namespace vtb {

/// The average spectrum and the dominant frequency of a range, for some of a document's channels.
class FrequencyAnalysisOperation : public AsyncOperation {
public:
    FrequencyAnalysisOperation(const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription,
                               const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);

    void Initialize(FFTSize inFFTSize, WindowType inWindow);  // before it is queued
    /// Empty until the operation has ended.
    const FrequencyAnalysisResultData::Ptr& GetResultData() const { return mResult; }

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;

private:
    void AverageSpectrum(const AudioSourceChannel& inChannel, std::size_t inNumber,
                         dsp::FrequencyAnalysisWorker& ioWorker, std::vector<float>& outSpectrum);
    float FindOverallFrequency(const AudioSourceChannel& inChannel, dsp::FrequencyAnalysisWorker& ioWorker) const;

    AudioSourceChannelGroup mChannels;
    const std::int64_t mStart, mLength;
    FFTSize mFFTSize = kFFTSize_1024;
    WindowType mWindow = kWindowType_Default;
    const FrequencyAnalysisResultData::Ptr mResult;
};

/// The spectra around a position of a document's channels, at once. Null without channels.
FrequencyAnalysisResultData::Ptr DoLiveFrequencyAnalysis(const AudioSourceChannelGroup& inChannels,
                                                         dsp::FrequencyAnalysisWorker& ioWorker,
                                                         std::int64_t inPosition);

}  // namespace vtb
