#include "vtbackend/layers/zedevirav/Player.h"

#include "vtbackend/layers/zedevirav/PlayerTransport.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <utility>

namespace zedevirav {

Player::Player() : mTransport(std::make_unique<PlayerTransport>(*this)) {}

Player::~Player() = default;

// The threads start with the first stream.
void Player::Initialize(int) {}

void Player::Terminate() {
    ServiceThread::ForPlayback().EndIfUnused();
    ServiceThread::ForReading().EndIfUnused();
    ServiceThread::ForRecording().EndIfUnused();
    ReadingThreads::Instance().End();
}

std::shared_ptr<Player> Player::Create() {
    struct Made : Player {};
    return std::make_shared<Made>();
}

// ---- Streams

template <class Function>
void Player::ForEachStream(Function inFunction) const {
    // A copy: whoever hears of it may replace some.
    for (const auto& stream : std::vector(mTransport->GetStreams())) inFunction(*stream);
}

template <class Setter>
void Player::SetTime(Setter inSetter, std::int64_t inTime) const {
    ForEachStream([&](PlaybackStream& ioStream) { (ioStream.*inSetter)(mTransport->ToTimeOf(ioStream, inTime)); });
}

void Player::SetMasterPlaybackStream(boost::intrusive_ptr<PlaybackStream> inStream) {
    mTransport->Take(&PlayerTransport::SetMaster, std::move(inStream));
}

boost::intrusive_ptr<PlaybackStream> Player::GetMasterPlaybackStream() const {
    return mTransport->GetMaster();
}

void Player::AddPlaybackStream(boost::intrusive_ptr<PlaybackStream> inStream) {
    mTransport->Take(&PlayerTransport::ReplaceStream, nullptr, std::move(inStream));
}

void Player::SetVideoPlaybackStream(boost::intrusive_ptr<VideoPlaybackStream> inStream) {
    mTransport->Take(&PlayerTransport::ReplaceStream, std::exchange(mVideoStream, inStream), inStream);
}

void Player::SetSyncStreamingStateToMasterClock(bool) {}

boost::intrusive_ptr<RealtimeMessageQueue> Player::GetMessageQueue() const {
    return mTransport->GetMessageQueue();
}

// ---- State

bool Player::IsPlaying() const {
    const auto& master = mTransport->GetMaster();
    return master && master->IsPlaying();
}
bool Player::IsStartPending() const {
    return mTransport->IsStartPending() && !IsScrubbing();
}
bool Player::IsRecording() const {
    const auto& master = mTransport->GetMaster();
    return master && master->IsPlaying() && master->IsRecording();
}
bool Player::IsRecordPending() const {
    const auto& master = mTransport->GetMaster();
    return master && IsStartPending() && master->IsRecording();
}
bool Player::IsPaused() const {
    const auto& master = mTransport->GetMaster();
    return master && master->IsPaused();
}
bool Player::IsScrubbing() const {
    const auto& master = mTransport->GetMaster();
    return master && master->IsScrubbing();
}
bool Player::IsScrubPending() const {
    return mTransport->IsStartPending() && IsScrubbing();
}
bool Player::IsStopped() const {
    return !IsStartPending() && !IsPlaying() && !IsScrubbing();  // in this order: a start turns into playing
}
bool Player::IsStopPending() const {
    return mTransport->IsStopPending();
}
std::int64_t Player::GetPosition() const {
    const auto& master = mTransport->GetMaster();
    return master ? master->GetPosition() : mPosition.load();
}
std::int64_t Player::GetSelectionStart() const {
    const auto& master = mTransport->GetMaster();
    return master ? master->GetSelectionStart() : mSelectionStart.load();
}
std::int64_t Player::GetSelectionEnd() const {
    const auto& master = mTransport->GetMaster();
    return master ? master->GetSelectionEnd() : mSelectionEnd.load();
}

// ---- Transport

/// Only whom the device hears begins: what he runs would be missing for another player of the same document. Any other
/// does when he is activated.
void Player::Begin(Start inStart) {
    const bool isHeard = IsHeard();
    mAwaitedStart = isHeard ? nullptr : inStart;
    if (isHeard) inStart(*mTransport);
}
bool Player::IsHeard() const {
    return AudioDeviceRenderer::Instance().GetPlayer().get() == this;
}
void Player::Play() {
    Begin([](PlayerTransport& ioTransport) { ioTransport.Take(&PlayerTransport::Start, false); });
}
void Player::Record() {
    Begin([](PlayerTransport& ioTransport) { ioTransport.Take(&PlayerTransport::Start, true); });
}
void Player::StopRecord() {
    mTransport->Take(&PlayerTransport::StopRecording);
}
void Player::Pause() {
    mTransport->Take(&PlayerTransport::Pause);
}
void Player::Unpause() {
    mTransport->Take(&PlayerTransport::Unpause);
}
void Player::StopSynchronous(bool inNotify, bool) {
    mAwaitedStart = nullptr;
    mTransport->Take(&PlayerTransport::Stop, inNotify);
}
void Player::StartScrubbing() {
    const auto self = weak_from_this().lock();  // whoever hears of a stop may let go of it
    Begin([](PlayerTransport& ioTransport) { ioTransport.Take(&PlayerTransport::StartScrubbing); });
    if (mVideoStream && mVideoStream->IsScrubbing()) mVideoStream->PreRollMediaSynchronous();
}
void Player::StopScrubbing() {
    mAwaitedStart = nullptr;
    mTransport->Take(&PlayerTransport::StopScrubbing);
}
void Player::Activate() {
    mTransport->SetActive(true);
    if (mIsMonitoring) SetInputMonitoring(true);
    if (const Start start = mAwaitedStart.exchange(nullptr)) Begin(start);
}
void Player::Deactivate() {
    const auto self = weak_from_this().lock();
    StopSynchronous(true, true);
    mTransport->SetActive(false);
    ForEachStream([](PlaybackStream& ioStream) { ioStream.SetInputMonitoring(false); });
}

// ---- Settings

/// As with playback, any other listens to the input when it is activated.
void Player::SetInputMonitoring(bool inMonitoring) {
    mIsMonitoring = inMonitoring;
    const bool listens = inMonitoring && IsHeard();
    ForEachStream([=](PlaybackStream& ioStream) { ioStream.SetInputMonitoring(listens); });
}

/// Playback begins there, so a player at rest stands there.
void Player::SetStartTime(std::int64_t inTime) {
    SetTime(&PlaybackStream::SetStartTime, inTime);
    if (IsStopped()) SetPosition(inTime);
}
void Player::SetEndTime(std::int64_t inTime) {
    ForEachStream(
        [=, this](PlaybackStream& ioStream) { ioStream.SetEndTime(mTransport->ToEndTimeOf(ioStream, inTime)); });
}
void Player::SetLoopBackTime(std::int64_t inTime) {
    SetTime(&PlaybackStream::SetLoopBackTime, inTime);
}
void Player::SetLooping(bool inLooping) {
    ForEachStream([=](PlaybackStream& ioStream) { ioStream.SetLooping(inLooping); });
}
void Player::SetStopAtEndTime(bool inStops) {
    ForEachStream([=](PlaybackStream& ioStream) { ioStream.SetStopAtEndTime(inStops); });
}
void Player::SetPosition(std::int64_t inPosition) {
    mPosition = inPosition;
    mTransport->Take(&PlayerTransport::SetPosition, inPosition);
}
void Player::SetSpeed(float inSpeed) {
    ForEachStream([=](PlaybackStream& ioStream) { ioStream.SetSpeed(inSpeed); });
}
void Player::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    mSelectionStart = inStart;
    mSelectionEnd = inEnd;
    ForEachStream([=, this](PlaybackStream& ioStream) {
        ioStream.SetSelection(mTransport->ToTimeOf(ioStream, inStart), mTransport->ToEndTimeOf(ioStream, inEnd));
    });
}

}  // namespace zedevirav
