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

void AudioDeviceRenderer::Terminate() {
    StopPlayer();
    Instance().ConnectToPlayer(nullptr);
}

void AudioDeviceRenderer::StopPlayer() {
    if (const auto player = Instance().GetPlayer()) player->StopSynchronous(true, true);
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
    const std::shared_ptr<Player> before = GetPlayer();
    if (!inPlayer && !before) return;
    if (before && before != inPlayer && before->IsRecording()) before->StopSynchronous(true, true);
    lumaudiodevice::CycleFunction cycle;
    boost::function<void(bool)> onChanged;
    if (inPlayer) {
        cycle = [player = inPlayer, this](std::uint32_t inSamples) {
            player->mTransport->RunCycle(inSamples, mStreamWritesToDevice);
        };
        const std::weak_ptr<Player> connected = inPlayer;
        onChanged = [connected](bool inIsLost) {
            MainThread::CallFunction([connected, inIsLost] {
                const std::shared_ptr<Player> player = connected.lock();
                const bool isReplaced = lumaudiodevice::GetCurrentDevice() != nullptr;
                if (!player || (inIsLost && isReplaced)) return;  // it may have begun anew
                player->StopSynchronous(true, true);
                if (!inIsLost && player->IsInputMonitoring()) player->SetInputMonitoring(true);
            });
        };
    }
    lumaudiodevice::SetCycleFunction(std::move(cycle));
    lumaudiodevice::SetDeviceChangedFunction(std::move(onChanged));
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
