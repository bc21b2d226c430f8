#include "vtbackend/layers/zedevirav/PlayerTransport.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/DeviceOutput.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace zedevirav {

PlayerTransport::PlayerTransport(boost::function<std::shared_ptr<void>()> inLockOwner)
    : mLockOwner(std::move(inLockOwner)), mQueuePump(new StreamMessageQueue) {
    mQueuePump.SetRunner(QueuePump::kDeviceThread);
    ServiceThreads::ForPlayback().Add(*this);
}

PlayerTransport::~PlayerTransport() {
    mIsActive = false;
    Stop(true);
    ServiceThreads::ForPlayback().Remove(*this);
    mQueuePump.GetQueue()->Clear();
}

// ---- Streams

/// Neither a cycle nor the playback thread is using the streams afterwards. The latter may be waiting for a function of
/// this thread.
void PlayerTransport::ComeToRest() {
    MainThread::PassThrough(mServed);
    lumaudiodevice::CyclePause();
}

void PlayerTransport::ChangeStreams(const boost::function<void()>& inChange) {
    Stop(true);
    ComeToRest();
    const lumaudiodevice::CyclePause pause;
    inChange();
}

void PlayerTransport::SetMaster(StreamPtr inStream) {
    ChangeStreams([&] {
        std::erase(mStreams, mMaster);
        mMaster = std::move(inStream);
        mAudioMaster = dynamic_cast<AudioPlaybackStream*>(mMaster.get());
        if (mMaster) mStreams.insert(mStreams.begin(), mMaster);
    });
    mMediaChanged.disconnect();
    if (mMaster) mMediaChanged = mMaster->GetMediaChangedSignal().connect([this](const StreamPtr&) { Restart(); });
}

void PlayerTransport::AddStream(StreamPtr inStream) {
    if (!inStream) return;
    mAborted.emplace_back(inStream->GetAbortedSignal().connect([this](const StreamPtr&) { Abort(); }));
    ChangeStreams([&] { mStreams.push_back(std::move(inStream)); });
}

std::int64_t PlayerTransport::ToTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const {
    return mMaster ? ToTimeScale(inTime, mMaster->GetTimeScale(), inStream.GetTimeScale()) : inTime;
}

// ---- The control thread

void PlayerTransport::Start(bool inRecords) {
    if (!mMaster) return;
    if (inRecords && (!mAudioMaster || !mAudioMaster->CanRecord() || !mAudioMaster->IsArmedForRecord())) return;
    if (mMaster->IsPaused()) Unpause();
    if (mMaster->IsScrubbing() && !mMaster->IsPlaying()) StopScrubbing();
    if (mState == State::kEnded) Stop(true);
    if (mState == State::kStopped) {
        if (!inRecords) MoveFromEnd();
        StartStreams(inRecords);
    } else if (inRecords && !mMaster->IsRecording()) {
        PunchIn();
    }
}

/// Whoever starts playback at its end wants to hear it again.
void PlayerTransport::MoveFromEnd() {
    if (mMaster->IsLooping() || IsReverse() || mMaster->GetPosition() < GetPlayedEnd()) return;
    const std::int64_t start = mMaster->GetStartTime();
    SetPosition(start < GetPlayedEnd() ? start : 0);
}

bool PlayerTransport::IsReverse() const {
    return mMaster->GetSpeed() < 0.0f;
}

/// Behind it nothing is heard while playback does not loop.
std::int64_t PlayerTransport::GetPlayedEnd() const {
    const std::int64_t duration = mMaster->GetDuration();
    return mMaster->GetStopAtEndTime() ? std::min(duration, mMaster->GetEndTime()) : duration;
}

void PlayerTransport::StartStreams(bool inRecords) {
    const std::int64_t position = mMaster->GetPosition();
    PrepareDevice();
    RunQueuesWithDevice(true);
    for (const StreamPtr& stream : mStreams) {
        stream->mStreamReady = 0;
        stream->SetStartTime(ToTimeOf(*stream, position));
        if (stream != mMaster) stream->SetPosition(ToTimeOf(*stream, position));
    }
    if (inRecords) mMaster->RecordPending();
    for (const StreamPtr& stream : mStreams) stream->StartPending();
    for (const StreamPtr& stream : mStreams) stream->PreRollMedia();
    if (inRecords) mMaster->Record();
    for (const StreamPtr& stream : mStreams) stream->Start();
    if (inRecords) mMaster->GetMessageQueue()->Post(mAudioMaster->CreateRecordMessage());
    WaitForStreams();
}

void PlayerTransport::WaitForStreams() {
    mExpectedPosition = std::numeric_limits<std::int64_t>::min();
    mHasProcessed = false;
    mState = State::kStarting;
    ServiceThreads::ForPlayback().Wake();
}

void PlayerTransport::PunchIn() {
    if (!mAudioMaster->CanPunchIn()) return;
    mMaster->RecordPending();
    mMaster->Record();
    mMaster->GetMessageQueue()->Post(mAudioMaster->CreateRecordMessage());
}

void PlayerTransport::StopRecording() {
    if (!mMaster || !mMaster->IsRecording()) return;
    if (mAudioMaster->CanPunchOut() && mMaster->IsPlaying())
        mMaster->StopRecord();
    else
        Stop(true);
}

void PlayerTransport::Stop(bool inNotify) {
    if (mState == State::kStopped) return;
    if (mMaster->IsScrubbing()) StopScrubbing();
    if (mState == State::kStopped) return;
    mState = State::kStopped;
    ComeToRest();
    mIsStopping = true;
    StopStreams(inNotify);
    mIsStopping = false;
    ResumeInputMonitoring();
}

/// Streams that come to rest stop listening to the input too.
void PlayerTransport::ResumeInputMonitoring() {
    if (!mIsActive) return;
    for (const StreamPtr& stream : mStreams)
        if (stream->IsInputMonitoring()) stream->SetInputMonitoring(true);
}

void PlayerTransport::StopStreams(bool inNotify) {
    const bool wasRecording = mMaster->IsRecording();
    for (const StreamPtr& stream : mStreams) stream->mIsStopPending = true;
    for (const StreamPtr& stream : mStreams) stream->Stop(inNotify);
    if (wasRecording) {
        mMaster->StopRecord();
        mAudioMaster->PassThroughRecordingFinishedGate(mMaster->GetMessageQueue());
    }
    for (const StreamPtr& stream : mStreams) stream->StopSynchronous();
    RunQueuesWithDevice(false);
    for (const StreamPtr& stream : mStreams) {
        stream->SetRenderPosition(0);
        stream->mIsStopPending = false;
    }
}

/// The media is not what the streams were started with. A recording goes on as it is.
void PlayerTransport::Restart() {
    if (mState == State::kStopped || mState == State::kEnded || mIsStopping) return;
    if (mMaster->IsRecording() || mMaster->IsScrubbing()) return;
    const bool wasPaused = mMaster->IsPaused();
    mState = State::kStopped;
    ComeToRest();
    mIsStopping = true;
    StopStreams(false);
    mIsStopping = false;
    StartStreams(false);
    if (wasPaused) Pause();
}

/// Nobody loses a recording because a picture is missing.
void PlayerTransport::Abort() {
    if (mMaster && !mMaster->IsRecording()) Stop(true);
}

void PlayerTransport::Pause() {
    if (mState == State::kStopped || mMaster->IsPaused()) return;
    for (const StreamPtr& stream : mStreams) stream->Pause();
    lumaudiodevice::CyclePause();
}

void PlayerTransport::Unpause() {
    if (mState == State::kStopped || !mMaster->IsPaused()) return;
    for (const StreamPtr& stream : mStreams) {
        const std::lock_guard lock(stream->mTransportMutex);
        stream->Unpause();
    }
}

void PlayerTransport::StartScrubbing() {
    if (!mMaster || mMaster->IsScrubbing()) return;
    const bool starts = mState == State::kStopped;
    if (starts) PrepareDevice();
    if (starts) RunQueuesWithDevice(true);
    for (const StreamPtr& stream : mStreams) {
        if (starts) stream->mStreamReady = 0;
        if (starts && stream != mMaster) stream->SetPosition(ToTimeOf(*stream, mMaster->GetPosition()));
        stream->StartScrubbing();
    }
    if (!starts) return;
    WaitForStreams();
}

void PlayerTransport::StopScrubbing() {
    if (!mMaster || !mMaster->IsScrubbing()) return;
    const bool stops = !mMaster->IsPlaying() && !mMaster->IsStartPending();
    if (stops) {
        mState = State::kStopped;
        ComeToRest();
    }
    for (const StreamPtr& stream : mStreams) stream->StopScrubbing();
    if (!stops) return;
    RunQueuesWithDevice(false);
    ResumeInputMonitoring();
}

void PlayerTransport::SetPosition(std::int64_t inPosition) {
    if (!mMaster) return;
    const bool moves = mState == State::kStarting || mState == State::kRunning;
    const bool restarts = moves && mMaster->GetDoStopRestart();
    if (mState == State::kEnded) Stop(true);
    for (const StreamPtr& stream : mStreams) stream->SetPosition(ToTimeOf(*stream, inPosition));
    if (restarts) Restart();
    if (mState == State::kStopped)
        for (const StreamPtr& stream : mStreams) stream->UpdateAutomation(ToTimeOf(*stream, inPosition));
}

/// While nothing plays, the queues are nobody's, and whoever pumps the control side runs everything. What was posted
/// before playback starts belongs to what is played.
void PlayerTransport::RunQueuesWithDevice(bool inWithDevice) {
    for (const StreamPtr& stream : std::vector(mStreams)) {
        if (inWithDevice) stream->GetMessageQueue()->PumpFromControlThread();
        stream->GetQueuePump().SetIsPlaying(inWithDevice);
    }
}

void PlayerTransport::PrepareDevice() {
    const auto device = lumaudiodevice::GetCurrentDevice();
    if (!device || !mAudioMaster) return;
    lumaudiodevice::SetRenderSampleRate(static_cast<float>(mMaster->GetTimeScale()));
    mAudioMaster->SetInputLatency(device->GetInputLatency());
    mAudioMaster->SetOutputLatency(device->GetOutputLatency());
}

void PlayerTransport::WaitForCycle(std::int64_t inSamples) {
    for (;;) {
        // An edit that the cycle would bring about may need something else to be read.
        for (const StreamPtr& stream : std::vector(mStreams)) stream->GetMessageQueue()->PumpFromControlThread();
        lumaudiodevice::RunBetweenCycles([this] { PumpStreams(); });
        if (IsReadyForCycle(inSamples)) return;
        if (mState == State::kRunning && !mMaster->IsRecording()) {
            const std::int64_t position = GetPlayedPosition();
            ServiceThreads::ForReading().WaitUntil([=, this] { return HasMedia(position, inSamples); });
            continue;
        }
        vidavad::threads::Gate ready(false);
        mAwaitedSamples = inSamples;
        mWaiting = &ready;
        ServiceThreads::ForPlayback().Wake();
        MainThread::PassThrough(ready);
    }
}

// ---- The playback thread

bool PlayerTransport::HasWork() const {
    return mState == State::kStarting || mMustTellEnd || mWaiting;
}

auto PlayerTransport::Serve() -> Result {
    if (mMustTellEnd.exchange(false)) {
        TellEnd();
        return kLater;  // without a main loop the player may be gone
    }
    if (mState == State::kStarting) GetReady();
    if (mWaiting && IsReadyForCycle(mAwaitedSamples)) mWaiting.exchange(nullptr)->Open();
    return HasWork() ? kLater : kDone;
}

bool PlayerTransport::AllStreams(bool (*inCondition)(const PlaybackStream&)) const {
    return std::all_of(mStreams.begin(), mStreams.end(), [=](const StreamPtr& s) { return inCondition(*s); });
}

void PlayerTransport::GetReady() {
    mServed.Close();
    if (mState == State::kStarting && !mHasProcessed &&
        AllStreams([](const PlaybackStream& inStream) { return inStream.AreSourcesReady(); })) {
        for (const StreamPtr& stream : mStreams) stream->Process();
        mHasProcessed = true;
    }
    if (mState == State::kStarting && mHasProcessed &&
        AllStreams([](const PlaybackStream& inStream) { return inStream.IsStreamReady(); }))
        Begin();
    mServed.Open();
}

void PlayerTransport::Begin() {
    for (const StreamPtr& stream : mStreams)
        if (stream->mIsStartPending.exchange(false)) stream->mIsPlaying = true;
    State starting = State::kStarting;
    mState.compare_exchange_strong(starting, State::kRunning);
}

/// The stop belongs to the control thread. Another start may be under way until it comes to it.
void PlayerTransport::TellEnd() {
    MainThread::CallFunction([this, lockOwner = mLockOwner] {
        const std::shared_ptr<void> owner = lockOwner();
        if (owner && mState == State::kEnded) Stop(true);
    });
}

// ---- The device's cycle

bool PlayerTransport::HasMedia(std::int64_t inPosition, std::int64_t inCount) {
    const std::int64_t position = IsReverse() ? std::max<std::int64_t>(inPosition - inCount, 0) : inPosition;
    return std::all_of(mStreams.begin(), mStreams.end(), [=, this](const StreamPtr& inStream) {
        return inStream->HasMedia(ToTimeOf(*inStream, position), inCount);
    });
}

bool PlayerTransport::IsReadyForCycle(std::int64_t inSamples) {
    const State state = mState;
    if (state == State::kStopped || state == State::kEnded || !mIsActive) return true;
    if (state == State::kStarting) return false;
    if (!IsMoving()) return true;
    if (mMaster->IsRecording() && !mAudioMaster->HasRoomForRecording(inSamples)) return false;
    return HasMedia(GetPlayedPosition(), inSamples);
}

bool PlayerTransport::IsMoving() const {
    return mState == State::kRunning && !mMaster->IsPaused() && mMaster->GetSpeed() != 0.0f;
}

void PlayerTransport::PumpStreams() {
    mQueuePump.PumpFromDevice();
    for (const StreamPtr& stream : mStreams) stream->GetQueuePump().PumpFromDevice();
}

void PlayerTransport::RunCycle(std::uint32_t inSamples, bool inStreamWritesToDevice) {
    PumpStreams();
    if (!mMaster || !mIsActive) return;
    if (IsMoving())
        Play(inSamples, inStreamWritesToDevice);
    else if (mMaster->IsInputMonitoring() && mState == State::kStopped)
        Pull(mMaster->GetPosition(), inSamples, inStreamWritesToDevice);
}

void PlayerTransport::Play(std::int64_t inSamples, bool inStreamWritesToDevice) {
    std::int64_t before = mMaster->GetPosition(), position = GetPlayedPosition();
    if (position != before && !mMaster->mPosition.compare_exchange_strong(before, position)) return;
    FollowPosition(position);
    if (!CanGoOn(position, inSamples)) return;
    for (std::int64_t done = 0; done < inSamples && mState == State::kRunning;) {
        const Segment segment = GetNextSegment(position, inSamples - done);
        if (segment.count == 0) return ReachEnd();
        if (segment.isAudible)
            Pull(segment.position, segment.count, inStreamWritesToDevice);
        else
            DeviceOutput::WriteSilence(segment.count);
        done += segment.count;
        // Whoever has moved the position meanwhile is right.
        if (!mMaster->mPosition.compare_exchange_strong(position, segment.next)) return;
        mExpectedPosition = position = segment.next;
        FollowPosition(position);
    }
}

/// After a start, a jump or a turn the clock holds until the first block has been read: nothing of it is lost. Later on
/// what is missing is silent, and playback keeps its time.
bool PlayerTransport::CanGoOn(std::int64_t inPosition, std::int64_t inSamples) {
    const bool isReverse = IsReverse();
    if (inPosition == mExpectedPosition && isReverse == mExpectsReverse) return true;
    if (!HasMedia(inPosition, inSamples)) return false;
    mExpectedPosition = inPosition;
    mExpectsReverse = isReverse;
    return true;
}

void PlayerTransport::ReachEnd() {
    State running = State::kRunning;
    if (!mState.compare_exchange_strong(running, State::kEnded)) return;
    mMustTellEnd = true;
    ServiceThreads::ForPlayback().Wake();
}

auto PlayerTransport::GetLoop() const -> std::optional<Loop> {
    const bool honorsContent = mAudioMaster && mAudioMaster->HonorLoopOnContentDuration();
    const Loop loop{mMaster->GetLoopBackTime(), honorsContent ? mMaster->GetDuration() : mMaster->GetEndTime()};
    return mMaster->IsLooping() && loop.end > loop.back ? std::optional(loop) : std::nullopt;
}

/// Backwards, nothing comes before the loop's start but its end; and so it is at the document's start.
std::int64_t PlayerTransport::GetPlayedPosition() const {
    const std::int64_t position = mMaster->GetPosition();
    const std::optional<Loop> loop = IsReverse() ? GetLoop() : std::nullopt;
    return loop && (position == loop->back || position <= 0) ? loop->end : position;
}

auto PlayerTransport::GetNextSegment(std::int64_t inPosition, std::int64_t inCount) const -> Segment {
    const float speed = mMaster->GetSpeed();
    const auto step = [=](std::int64_t inHeard) {
        return static_cast<std::int64_t>(static_cast<double>(inHeard) * static_cast<double>(speed));
    };
    const std::optional<Loop> loop = GetLoop();

    if (speed < 0.0f) {
        const std::int64_t first = loop && inPosition > loop->back ? loop->back : 0;
        const std::int64_t count = std::min(inCount, inPosition - first);
        if (count <= 0) return {0, inCount, inPosition, false};
        const std::int64_t next = std::max(inPosition + step(count), first);
        return {inPosition - count, count, loop && next == first ? loop->end : next, true};
    }
    // The graph and the sources go on at the loop's start by themselves, within a block too.
    if (loop) {
        const std::int64_t next = inPosition + step(inCount), end = loop->end;
        return {inPosition, inCount, next < end ? next : loop->back + (next - end) % (end - loop->back), true};
    }
    // The input is heard and recorded behind the end too.
    if (mMaster->IsRecording() && !mMaster->GetStopAtEndTime())
        return {inPosition, inCount, inPosition + step(inCount), true};
    const std::int64_t played = GetPlayedEnd();
    if (inPosition < played) {
        const std::int64_t count = std::min(inCount, played - inPosition);
        return {inPosition, count, inPosition + step(count), true};
    }
    if (mMaster->GetStopAtEndTime()) return {0, 0, 0, false};
    return {inPosition, inCount, inPosition + step(inCount), false};
}

void PlayerTransport::Pull(std::int64_t inPosition, std::int64_t inCount, bool inStreamWritesToDevice) {
    for (const StreamPtr& stream : mStreams) stream->SetRenderPosition(ToTimeOf(*stream, inPosition));
    DeviceOutput output(inCount);
    if (!mAudioMaster) return;
    float** block = nullptr;
    const bool hasData = mAudioMaster->GetAudioData(0, inPosition, inCount, &block);
    if (hasData && !inStreamWritesToDevice && block) output.Write(block, mAudioMaster->GetNumChannels());
}

void PlayerTransport::FollowPosition(std::int64_t inPosition) {
    for (const StreamPtr& stream : mStreams) {
        const std::int64_t position = ToTimeOf(*stream, inPosition);
        if (stream != mMaster) stream->mPosition = position;
        stream->FollowPosition(position);
    }
}

}  // namespace zedevirav
