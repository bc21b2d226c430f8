#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vidavad::filesupport {
class File;
}

namespace vtb {

/// A short mono sound in memory. It never changes, so any thread may read it.
class MetronomeSoundClip : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<const MetronomeSoundClip>;
    static constexpr std::int32_t kSampleRate = 44100;  // of those that come with the engine

    MetronomeSoundClip(const float* inSamples, std::int64_t inCount);
    /// A WAVE file, mono, with that rate and 16 bits. Empty when it cannot be read.
    explicit MetronomeSoundClip(vidavad::filesupport::File inFile);
    MetronomeSoundClip(const MetronomeSoundClip&) = delete;
    MetronomeSoundClip& operator=(const MetronomeSoundClip&) = delete;

    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    std::int64_t GetDuration() const { return static_cast<std::int64_t>(mSamples.size()); }
    const float* GetSamples() const { return mSamples.data(); }

    // The clip from inOffset on goes into every channel from inOutputOffset on. Both return inCount, or 0 when that is
    // not above 0.
    std::int64_t CopyAudio(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                           std::int64_t inCount, std::int64_t inOutputOffset,
                           float inGain) const;  // with silence behind the clip's end
    std::int64_t AddAudio(float* const* ioChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                          std::int64_t inCount, std::int64_t inOutputOffset) const;

private:
    std::int64_t GetCountFrom(std::int64_t inOffset, std::int64_t inCount) const;

    const zodedezezuriz::AudioFormat mFormat;
    std::vector<float> mSamples;
};

}  // namespace vtb
