#include "vtbackend/AsyncOperations/analysis/FrequencyAnalysisOperation.h"

#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <algorithm>
#include <utility>

namespace vtb {

FrequencyAnalysisOperation::FrequencyAnalysisOperation(const vidavad::UTF16String& inProgressDescription,
                                                       const vidavad::UTF16String& inGeneralDescription,
                                                       const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                       std::int64_t inLength)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mChannels(OmitAbsentChannels(inChannels)),
      mStart(inStart),
      mLength(inLength),
      mResult(new FrequencyAnalysisResultData) {}

void FrequencyAnalysisOperation::Initialize(FFTSize inFFTSize, WindowType inWindow) {
    mFFTSize = inFFTSize;
    mWindow = inWindow;
}

void FrequencyAnalysisOperation::TakeSnapshot() {
    mChannels = CreateSnapshot(std::move(mChannels));
}

void FrequencyAnalysisOperation::ReleaseSnapshot() {
    mChannels.clear();
}

void FrequencyAnalysisOperation::Process() {
    mResult->channels.clear();
    if (!mChannels.empty()) {
        const int sampleRate = mChannels.begin()->second->GetSampleRate();
        dsp::FrequencyAnalysisWorker worker(static_cast<std::uint32_t>(GetFFTSizeFromEnum(mFFTSize)),
                                            GetFAWindowTypeFromVtbWindowWindowType(mWindow),
                                            static_cast<std::uint32_t>(sampleRate));
        std::size_t number = 0;
        for (const auto& [index, channel] : mChannels) {
            if (mCancelRequested) break;
            const boost::intrusive_ptr<ChannelFrequencyData> data(new ChannelFrequencyData(worker));
            mResult->channels[index] = data;
            AverageSpectrum(*channel, number++, worker, data->spectrum);
            data->overallFrequency = FindOverallFrequency(*channel, worker);
        }
        mResult->Combine(worker);
    }
    if (!mCancelRequested) SetProgress(100.0f);
}

/// Over overlapping windows, whose middles go through the range.
void FrequencyAnalysisOperation::AverageSpectrum(const AudioSourceChannel& inChannel, std::size_t inNumber,
                                                 dsp::FrequencyAnalysisWorker& ioWorker,
                                                 std::vector<float>& outSpectrum) {
    const std::int64_t size = ioWorker.GetFFTSize(), half = size / 2;
    const std::int64_t step = std::max<std::int64_t>(1, std::min(mLength / 16, size / 16));
    const auto expected = static_cast<float>(mLength / step), channelCount = static_cast<float>(mChannels.size());
    std::vector<double> sums(static_cast<std::size_t>(half));
    std::vector<float> window(static_cast<std::size_t>(size));
    std::uint32_t count = 0;
    for (std::int64_t position = mStart - half; position < mStart + mLength - half && !mCancelRequested;
         position += step) {
        if (!inChannel.GetAudioData(position, size, window.data(), false))
            throw AsyncOperationException(CreateAudioReadError());
        ioWorker.AnalyzeMultipleChunks_AddNextDataSet(window.data(), sums.data());
        SetProgress(static_cast<float>(count) * 100.0f / expected / channelCount +
                    100.0f / channelCount * static_cast<float>(inNumber));
        ++count;
    }
    ioWorker.AnalyzeMultipleChunks_GetFinalData(sums.data(), count, outSpectrum.data());
}

/// In the middle of the range, with the window inside the channel where it fits.
float FrequencyAnalysisOperation::FindOverallFrequency(const AudioSourceChannel& inChannel,
                                                       dsp::FrequencyAnalysisWorker& ioWorker) const {
    const std::int64_t size = ioWorker.GetFFTSize(), duration = inChannel.GetDuration();
    const std::int64_t middle = mStart + mLength / 2;
    const std::int64_t start = duration < size ? (duration - 1) / 2 - size / 2
                                               : std::clamp<std::int64_t>(middle - size / 2, 0, duration - size);
    std::vector<float> window(static_cast<std::size_t>(size));
    if (!inChannel.GetAudioData(start, size, window.data(), false))
        throw AsyncOperationException(CreateAudioReadError());
    return static_cast<float>(ioWorker.FindOverallFrequency(window.data()));
}

FrequencyAnalysisResultData::Ptr DoLiveFrequencyAnalysis(const AudioSourceChannelGroup& inChannels,
                                                         dsp::FrequencyAnalysisWorker& ioWorker,
                                                         std::int64_t inPosition) {
    const AudioSourceChannelGroup channels = OmitAbsentChannels(inChannels);
    if (channels.empty()) return {};
    const std::int64_t size = ioWorker.GetFFTSize(), duration = channels.begin()->second->GetDuration();
    const std::int64_t start = inPosition - size / 2;
    const std::int64_t before = std::clamp<std::int64_t>(-start, 0, size);
    const std::int64_t behind = std::clamp<std::int64_t>(start + size - duration, 0, size - before);
    dsp::AudioBuffer windows(static_cast<std::uint32_t>(channels.size()), static_cast<std::uint32_t>(size));
    float* const* const buffers = windows.GetBuffersAsFloats();
    SilenceUtils::FillBuffersWithNoise(buffers, channels.size(), size, 0, false);
    if (before + behind < size) {
        AudioSourceChannelGroupInterface source(channels, 0);
        source.GetAudio(windows.GetBuffersAsFloats(before), channels.size(), start + before, size - before - behind);
    }
    const FrequencyAnalysisResultData::Ptr result =
        DoLiveFrequencyAnalysis(windows.GetBuffersAsFloats(), channels.size(), ioWorker);
    std::map<std::uint64_t, boost::intrusive_ptr<ChannelFrequencyData>> byIndex;
    std::uint64_t place = 0;
    for (const auto& entry : channels) byIndex[entry.first] = result->channels[place++];
    result->channels = std::move(byIndex);
    return result;
}

}  // namespace vtb
