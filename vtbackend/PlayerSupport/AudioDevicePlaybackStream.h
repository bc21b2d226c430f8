#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class AudioIOPortInfo;

/// Plays what its sources give on the device's first channels, without a render graph.
class AudioDevicePlaybackStream : public zedevirav::AudioPlaybackStream {
public:
    AudioDevicePlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize,
                              const zedevirav::PrefetchSourceVector<zedevirav::AudioFrame*>& inSources,
                              std::int64_t inDuration, std::uint64_t inChannelBuffersPerFrame, bool inFlag);
    ~AudioDevicePlaybackStream() override;

    void Start() override;
    void StartScrubbing() override;

protected:
    bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;

private:
    void OpenPort();
    /// The render side: may replace what the sources have given.
    virtual void Render(float** ioChannels, std::int64_t inCount);

    boost::intrusive_ptr<AudioIOPortInfo> mOutputPort;  // null before the first start
};

}  // namespace vtb
