#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/SilenceUtils.h"

#include <algorithm>

namespace vtb {

/// Calls inRead(channel, i) for each buffer that has a channel, and inFill(i) for those whose channel was taken out of
/// the document while the layout still counts it. False when a channel could not be read.
bool AudioSourceSequence::ReadChannels(std::uint64_t inBufferCount,
                                       const std::function<bool(AudioSourceChannel&, std::uint64_t)>& inRead,
                                       const std::function<void(std::uint64_t)>& inFill) const {
    const ReadLock lock(mChannelMapLock);
    bool isRead = true;
    std::uint64_t i = 0;
    for (auto channel = mChannels.begin(); channel != mChannels.end() && i < inBufferCount; ++channel, ++i)
        isRead = inRead(*channel->second, i) && isRead;
    for (; i < std::min(inBufferCount, GetChannelCount()); ++i) inFill(i);
    return isRead;
}

bool AudioSourceSequence::GetAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                       float* const* outBuffers, bool inLoop) const {
    if (!outBuffers) return true;
    return ReadChannels(
        inBufferCount,
        [&](const AudioSourceChannel& inChannel, std::uint64_t i) {
            return !outBuffers[i] || inChannel.GetAudioData(inStart, inCount, outBuffers[i], inLoop);
        },
        [&](std::uint64_t i) {
            if (outBuffers[i]) SilenceUtils::FillBufferWithNoise(outBuffers[i], inCount, false);
        });
}

bool AudioSourceSequence::GetAudioDataAsync(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                            float* const* outBuffers, bool inLoop) const {
    GetAudioData(inStart, inCount, inBufferCount, outBuffers, inLoop);
    return true;
}

bool AudioSourceSequence::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                              void* const* outBuffers, zodedezezuriz::AudioSampleType inType,
                                              bool inLoop) const {
    const std::size_t sampleSize = zodedezezuriz::GetBytesPerSample(inType);
    const auto read = [&](const AudioSourceChannel& inChannel, std::uint64_t i) {
        if (!outBuffers[i]) return true;
        const std::int64_t duration = mDuration;
        const bool isLooping = inLoop && duration > 0;
        std::int64_t position = isLooping ? (inStart % duration + duration) % duration : inStart;
        bool isRead = true;
        for (std::int64_t done = 0; done < inCount; position = 0) {
            const std::int64_t left = inCount - done, count = isLooping ? std::min(duration - position, left) : left;
            char* const samples = static_cast<char*>(outBuffers[i]) + static_cast<std::size_t>(done) * sampleSize;
            isRead = inChannel.GetAudioData_Native(position, count, samples, inType) && isRead;
            done += count;
        }
        return isRead;
    };
    return ReadChannels(inBufferCount, read, [&](std::uint64_t i) {
        if (outBuffers[i]) FillWithSilence(outBuffers[i], inCount, inType);
    });
}

bool AudioSourceSequence::GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                               float* const* outSelected, float* const* outRest) {
    const auto get = [](float* const* inBuffers, std::uint64_t i) { return inBuffers ? inBuffers[i] : nullptr; };
    return ReadChannels(
        inBufferCount,
        [&](AudioSourceChannel& ioChannel, std::uint64_t i) {
            return ioChannel.GetSpectralAudioData(inStart, inCount, get(outSelected, i), get(outRest, i));
        },
        [&](std::uint64_t i) {
            for (float* const samples : {get(outSelected, i), get(outRest, i)})
                if (samples) FillWithSilence(samples, inCount, zodedezezuriz::kAudioSampleType_Float32);
        });
}

bool AudioSourceSequence::GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount,
                                                      std::uint64_t inBufferCount, void* const* outSelected,
                                                      zodedezezuriz::AudioSampleType inType) const {
    return ReadChannels(
        inBufferCount,
        [&](AudioSourceChannel& ioChannel, std::uint64_t i) {
            return !outSelected[i] || ioChannel.GetSpectralAudioData_Native(inStart, inCount, outSelected[i], inType);
        },
        [&](std::uint64_t i) {
            if (outSelected[i]) FillWithSilence(outSelected[i], inCount, inType);
        });
}

}  // namespace vtb
