#include "vtbackend/PlayerSupport/AudioDevicePlaybackStream.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/rendering/AudioIOPortInfo.h"

namespace vtb {

AudioDevicePlaybackStream::AudioDevicePlaybackStream(
    std::int64_t inSampleRate, std::int64_t inBlockSize,
    const zedevirav::PrefetchSourceVector<zedevirav::AudioFrame*>& inSources, std::int64_t inDuration,
    std::uint64_t inChannelBuffersPerFrame, bool inFlag)
    : AudioPlaybackStream(inSampleRate, inBlockSize, inSources, inDuration, inChannelBuffersPerFrame, inFlag) {
    SetHandleReverseAndAutoFades(true);  // no renderer turns the blocks round
}

AudioDevicePlaybackStream::~AudioDevicePlaybackStream() = default;

void AudioDevicePlaybackStream::OpenPort() {
    AudioIOPortInfo::Ptr port(new AudioIOPortInfo(lumaudiodevice::kDefaultPort, GetNumChannels(), GetSampleSize(),
                                                  AudioIOPortInfo::kPortType_Output, false, GetAudioFormat()));
    lumaudiodevice::SwapBetweenCycles(mOutputPort, port);
}

void AudioDevicePlaybackStream::Start() {
    OpenPort();
    AudioPlaybackStream::Start();
}

void AudioDevicePlaybackStream::StartScrubbing() {
    OpenPort();
    AudioPlaybackStream::StartScrubbing();
}

bool AudioDevicePlaybackStream::GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                                 float***) {
    if (IsHeld()) return false;
    if (mOutputPort) mOutputPort->SetDirty(false);
    float** channels = nullptr;
    AudioPlaybackStream::GetAudioDataImpl(inSource, inPosition, inCount, &channels);  // silent where nothing is there
    if (channels) Render(channels, inCount);
    if (!mOutputPort) return true;
    mOutputPort->AddDataRaw(channels, GetNumChannels(), inCount);
    AudioIOPortInfo::AdvanceAllOutputs(inCount);
    return true;
}

void AudioDevicePlaybackStream::Render(float**, std::int64_t) {}

}  // namespace vtb
