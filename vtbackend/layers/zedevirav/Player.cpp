#include "vtbackend/layers/zedevirav/Player.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <utility>

namespace zedevirav {

Player::Player() = default;
Player::~Player() = default;

// Players are made one by one and share nothing that would have to be started.
void Player::Initialize(int) {}
void Player::Terminate() {}

std::shared_ptr<Player> Player::Create() {
    struct Made : Player {};
    return std::make_shared<Made>();
}

bool Player::IsPlaying() const {
    const Transport transport = mTransport;
    return transport == Transport::kPlaying || transport == Transport::kRecording;
}
bool Player::IsRecording() const {
    return mTransport == Transport::kRecording;
}
bool Player::IsScrubbing() const {
    return mTransport == Transport::kScrubbing;
}
bool Player::IsStopped() const {
    return mTransport == Transport::kStopped;
}
bool Player::IsPaused() const {
    return mPaused;
}
bool Player::IsInputMonitoring() const {
    return mMonitoring;
}

// The transport changes at the call: there is no stream that would have to get ready for it first.
bool Player::IsStartPending() const {
    return false;
}
bool Player::IsRecordPending() const {
    return false;
}
bool Player::IsScrubPending() const {
    return false;
}
bool Player::IsStopPending() const {
    return false;
}

void Player::SetInputMonitoring(bool inMonitoring) {
    mMonitoring = inMonitoring;
}
void Player::Pause() {
    mPaused = true;
}
void Player::Unpause() {
    mPaused = false;
}
void Player::Play() {
    mTransport = Transport::kPlaying;
}
void Player::Record() {
    mTransport = Transport::kRecording;
}
void Player::StartScrubbing() {
    mTransport = Transport::kScrubbing;
}
void Player::StopScrubbing() {
    Transport scrubbing = Transport::kScrubbing;
    mTransport.compare_exchange_strong(scrubbing, Transport::kStopped);
}
void Player::StopSynchronous(bool, bool) {
    mTransport = Transport::kStopped;
    mPaused = false;
}

std::int64_t Player::GetSelectionStart() const {
    return mSelectionStart;
}
std::int64_t Player::GetSelectionEnd() const {
    return mSelectionEnd;
}
std::int64_t Player::GetPosition() const {
    return mPosition;
}
void Player::SetPosition(std::int64_t inPosition) {
    mPosition = inPosition;
}
void Player::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    mSelectionStart = inStart;
    mSelectionEnd = inEnd;
}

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

void AudioDeviceRenderer::ConnectToPlayer(std::shared_ptr<Player> inPlayer) {
    const std::lock_guard lock(mLock);
    mPlayer.swap(inPlayer);
}

boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> AudioDeviceRenderer::GetInputStream() const {
    return lumaudiodevice::GetCurrentStream(true);
}

boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> AudioDeviceRenderer::GetOutputStream() const {
    return lumaudiodevice::GetCurrentStream(false);
}

}  // namespace zedevirav
