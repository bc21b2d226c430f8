#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/SilenceUtils.h"

#include <algorithm>

namespace vtb {

void AudioSourceSequence::GetAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                       float* const* outBuffers, bool inLoop) const {
    const ReadLock lock(mChannelMapLock);
    if (!outBuffers) return;
    std::uint64_t i = 0;
    for (const auto& [index, channel] : mChannels) {
        if (i == inBufferCount) return;
        if (outBuffers[i]) channel->GetAudioData(inStart, inCount, outBuffers[i], inLoop);
        ++i;
    }
    // The layout still counts channels that were taken out.
    for (; i < std::min(inBufferCount, GetChannelCount()); ++i)
        if (outBuffers[i]) SilenceUtils::FillBufferWithNoise(outBuffers[i], inCount, false);
}

bool AudioSourceSequence::GetAudioDataAsync(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                            float* const* outBuffers, bool inLoop) const {
    GetAudioData(inStart, inCount, inBufferCount, outBuffers, inLoop);
    return true;
}

void AudioSourceSequence::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* const* outBuffers,
                                              zodedezezuriz::AudioSampleType inType, bool inLoop) const {
    const ReadLock lock(mChannelMapLock);
    const std::int64_t duration = mDuration;
    const std::size_t sampleSize = zodedezezuriz::GetBytesPerSample(inType);
    const bool isLooping = inLoop && duration > 0;
    std::int64_t position = isLooping ? (inStart % duration + duration) % duration : inStart;
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t left = inCount - done, count = isLooping ? std::min(duration - position, left) : left;
        auto channel = mChannels.begin();
        for (std::uint64_t i = 0; i < GetChannelCount(); ++i) {
            char* const samples = static_cast<char*>(outBuffers[i]) + static_cast<std::size_t>(done) * sampleSize;
            if (channel == mChannels.end())
                FillWithSilence(samples, count, inType);
            else
                (channel++)->second->GetAudioData_Native(position, count, samples, inType);
        }
        done += count;
        position = 0;
    }
}

}  // namespace vtb
