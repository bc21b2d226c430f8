/// A waveform document of an hour.
#pragma once

#include "AudioStore.h"
#include "Harness.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <algorithm>
#include <random>
#include <vector>

namespace benchmarks {

// The order of the members matters: the store comes first, so the audio file system runs before
// the constructor makes a file, and ends after the sequence is gone.
struct HourOfStereo {
    static constexpr std::int64_t kMinute = 60 * 48'000, kLength = 60 * kMinute;

    HourOfStereo() {
        const auto file = vtb::afs::AudioFileSystem::AudioFileCreateNormal(48'000, format.GetChannelLayout());
        std::vector<float> minute(static_cast<std::size_t>(kMinute));
        std::mt19937 random;
        // The generator gives 0 to 2^32 - 1, which the factor brings to 0 to 2 and the subtraction
        // to -1 to 1: 2^30 becomes -0.5. Its default seed makes the same noise in each run.
        for (float& sample : minute) sample = static_cast<float>(random()) * 0x1p-31f - 1;
        // One minute of noise is written 60 times, for both channels, so memory holds 2,880,000
        // samples instead of the whole hour.
        for (std::int64_t start = 0; start < kLength; start += kMinute)
            file->WriteChannels(start, kMinute, {minute.data(), minute.data()}, 0, 0);
        sequence->ReplaceAudio(vtb::AudioSource::Create(file, 0), 0);
    }
    // inBlock has to be above zero, or the loop would not advance. The last block is cut to what
    // is left: with blocks of 49,152, it has 30,720 frames.
    void Read(std::int64_t inBlock) const {
        std::vector<float> left(static_cast<std::size_t>(inBlock)), right(left);
        float* const buffers[] = {left.data(), right.data()};
        for (std::int64_t start = 0; start < kLength; start += inBlock) {
            sequence->GetAudioData(start, std::min(inBlock, kLength - start), 2, buffers, false);
            Keep(left);
        }
    }

    const AudioStore store;
    const zodedezezuriz::AudioFormat format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48'000);
    const vtb::AudioSourceSequence::Ptr sequence = vtb::AudioSourceSequence::CreateEmpty(u"", format);
};

}  // namespace benchmarks
