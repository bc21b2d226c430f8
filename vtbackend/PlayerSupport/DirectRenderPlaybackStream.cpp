#include "vtbackend/PlayerSupport/DirectRenderPlaybackStream.h"

#include "vtbackend/core/BasicAudioInterface.h"

#include <utility>

namespace vtb {

DirectRenderPlaybackStream::DirectRenderPlaybackStream(
    std::int64_t inSampleRate, std::int64_t inBlockSize,
    const zedevirav::PrefetchSourceVector<zedevirav::AudioFrame*>& inSources, std::int64_t inDuration,
    int inChannelCount, boost::intrusive_ptr<BasicIAudioStreamInterface> inInterface)
    : AudioDevicePlaybackStream(inSampleRate, inBlockSize, inSources, inDuration,
                                static_cast<std::uint64_t>(inChannelCount), true),
      mInterface(std::move(inInterface)) {}

void DirectRenderPlaybackStream::Render(float** ioChannels, std::int64_t inCount) {
    if (mInterface) mInterface->GetAudio(ioChannels, GetNumChannels(), inCount);
}

}  // namespace vtb
