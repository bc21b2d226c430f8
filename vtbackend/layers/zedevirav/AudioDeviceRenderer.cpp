#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zedevirav/PlayerTransport.h"

#include <utility>

namespace zedevirav {

namespace {

// What the device's resampling is made for.
constexpr float kLowestRate = 6000.0f, kHighestRate = 192000.0f;

}  // namespace

AudioDeviceRenderer& AudioDeviceRenderer::Instance() {
    static AudioDeviceRenderer renderer;
    return renderer;
}

void AudioDeviceRenderer::Initialize() {
    Instance();
}

void AudioDeviceRenderer::Terminate() {
    Instance().ConnectToPlayer(nullptr);
}

std::shared_ptr<Player> AudioDeviceRenderer::GetPlayer() const {
    const std::lock_guard lock(mLock);
    return mPlayer;
}

bool AudioDeviceRenderer::CanBeRendered(float inSampleRate) const {
    return inSampleRate >= kLowestRate && inSampleRate <= kHighestRate;
}

void AudioDeviceRenderer::RegisterPlaybackStream(boost::intrusive_ptr<PlaybackStream> inStream) {
    const auto device = lumaudiodevice::GetCurrentDevice();
    auto* const stream = dynamic_cast<AudioPlaybackStream*>(inStream.get());
    if (!device || !stream) return;
    stream->SetInputLatency(device->GetInputLatency());
    stream->SetOutputLatency(device->GetOutputLatency());
}

void AudioDeviceRenderer::ConnectToPlayer(std::shared_ptr<Player> inPlayer) {
    if (!inPlayer && !GetPlayer()) return;
    lumaudiodevice::CycleFunction cycle;
    boost::function<void()> stop;
    if (inPlayer) {
        cycle = [transport = inPlayer->mTransport.get(), this](std::uint32_t inSamples) {
            transport->RunCycle(inSamples, mStreamWritesToDevice);
        };
        stop = [lost = std::weak_ptr<Player>(inPlayer)] {
            MainThread::CallFunction([lost] {
                const std::shared_ptr<Player> player = lost.lock();
                if (player && !lumaudiodevice::GetCurrentDevice()) player->StopSynchronous(true, true);
            });
        };
    }
    lumaudiodevice::SetCycleFunction(std::move(cycle));
    lumaudiodevice::SetDeviceLostFunction(std::move(stop));
    const std::lock_guard lock(mLock);
    mPlayer.swap(inPlayer);
}

boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> AudioDeviceRenderer::GetInputStream() const {
    return lumaudiodevice::GetCurrentStream(true);
}

boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> AudioDeviceRenderer::GetOutputStream() const {
    return lumaudiodevice::GetCurrentStream(false);
}

void AudioDeviceRenderer::WaitForPlayer(std::uint32_t inSamples) const {
    if (const std::shared_ptr<Player> player = GetPlayer()) player->mTransport->WaitForCycle(inSamples);
}

}  // namespace zedevirav
