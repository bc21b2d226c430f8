#pragma once

#include "vtbackend/PlayerSupport/AudioDevicePlaybackStream.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class BasicIAudioStreamInterface;

/// Plays what an interface renders, block by block, on the device's thread. Its sources only set the pace.
class DirectRenderPlaybackStream : public AudioDevicePlaybackStream {
public:
    DirectRenderPlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize,
                               const zedevirav::PrefetchSourceVector<zedevirav::AudioFrame*>& inSources,
                               std::int64_t inDuration, int inChannelCount,
                               boost::intrusive_ptr<BasicIAudioStreamInterface> inInterface);

private:
    void Render(float** ioChannels, std::int64_t inCount) override;

    const boost::intrusive_ptr<BasicIAudioStreamInterface> mInterface;  // may be null
};

}  // namespace vtb
