#include "vtbackend/layers/zedevirav/PlayerTransport.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Insist.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/DeviceOutput.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace zedevirav {

namespace {

constexpr std::int64_t kUnknownLeadIn = std::numeric_limits<std::int64_t>::max();

}  // namespace

PlayerTransport::PlayerTransport(GetOwner inGetOwner)
    : mGetOwner(std::move(inGetOwner)), mQueuePump(new StreamMessageQueue) {
    mQueuePump.SetRunner(QueuePump::kDeviceThread);
    ServiceThreads::ForPlayback().Add(*this);
}

PlayerTransport::~PlayerTransport() {
    mIsActive = false;
    vidavad::threads::InsistForAWhile("A player ended while it played", [this] { Stop(true); });
    ServiceThreads::ForPlayback().Remove(*this);
    mQueuePump.GetQueue()->Clear();
    for (const StreamPtr& stream : mStreams) stream->mPlayer = nullptr;
    // Without a main loop the playback thread does what belongs there, and a stream may just be calling us.
    if (!vidavad::threads::HasMainLoop()) ServiceThreads::ForPlayback().PassThrough();
}

// ---- Streams

/// Neither a cycle nor the playback thread is using the streams afterwards. The latter may be waiting for a function of
/// this thread.
void PlayerTransport::ComeToRest() {
    MainThread::PassThrough(mServed);
    lumaudiodevice::CyclePause();
}

void PlayerTransport::ChangeStreams(const boost::function<void()>& inChange) {
    const auto owner = HoldOwner();
    Stop(true);
    ComeToRest();
    {
        const lumaudiodevice::CyclePause pause;
        inChange();
        for (const StreamPtr& stream : mStreams) stream->mPlayer = this;
    }
    UpdateOrder();
}

void PlayerTransport::SetMaster(StreamPtr inStream) {
    ChangeStreams([&] {
        if (mMaster) mMaster->mPlayer = nullptr;
        std::erase(mStreams, mMaster);
        mMaster = std::move(inStream);
        mAudioMaster = dynamic_cast<AudioPlaybackStream*>(mMaster.get());
        if (mMaster) mStreams.insert(mStreams.begin(), mMaster);
    });
    mMediaChanged.disconnect();
    mMasterAborted.disconnect();
    if (!mMaster) return;
    mMediaChanged = mMaster->GetMediaChangedSignal().connect([this](const StreamPtr&) { Restart(); });
    mMasterAborted = mMaster->GetAbortedSignal().connect([this](const StreamPtr&) { Abort(); });
}

void PlayerTransport::AddStream(StreamPtr inStream) {
    if (!inStream) return;
    mAborted.emplace_back(inStream->GetAbortedSignal().connect([this](const StreamPtr&) { Abort(); }));
    ChangeStreams([&] { mStreams.push_back(std::move(inStream)); });
}

std::int64_t PlayerTransport::ToTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const {
    return mMaster ? ToTimeScale(inTime, mMaster->GetTimeScale(), inStream.GetTimeScale()) : inTime;
}

std::int64_t PlayerTransport::ToEndTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const {
    return mMaster ? ToTimeScaleOfEnd(inTime, mMaster->GetTimeScale(), inStream.GetTimeScale()) : inTime;
}

PlayOrder::Place PlayerTransport::GetPlace(const PlaybackStream& inStream, const PlayOrder::Place& inPlace) const {
    return {ToTimeOf(inStream, inPlace.position), inPlace.turn};
}

void PlayerTransport::UpdateOrder() {
    if (!mMaster) return;
    const PlayOrder order = mMaster->MakePlayOrder();
    mOrder.Change([&](PlayOrder& outOrder) { outOrder = order; });
    for (const StreamPtr& stream : std::vector(mStreams))
        stream->FollowOrder(order.ToScale(mMaster->GetTimeScale(), stream->GetTimeScale()));
}

// ---- The control thread

void PlayerTransport::Start(bool inRecords) {
    const auto owner = HoldOwner();
    if (!mMaster) return;
    if (inRecords && (!mAudioMaster || !mAudioMaster->CanRecord() || !mAudioMaster->IsArmedForRecord())) return;
    if (mMaster->IsPaused()) Unpause();
    if (mMaster->IsScrubbing() && !mMaster->IsPlaying()) StopScrubbing();
    if (mState == State::kEnded) Stop(true);
    if (mState == State::kStopped) {
        if (!lumaudiodevice::GetCurrentDevice()) return;  // no time would pass, and no end would come
        if (!inRecords) MoveFromEnd();
        StartStreams(inRecords);
    } else if (inRecords && !mMaster->IsRecording()) {
        PunchIn();
    }
}

/// Whoever starts playback at its end wants to hear it again.
void PlayerTransport::MoveFromEnd() {
    const PlayOrder order = *mOrder.Read();
    const std::int64_t start = mMaster->GetStartTime();
    if (order.Loops() || order.IsReverse() || mMaster->GetPosition() < order.end) return;
    SetPosition(start < order.end ? start : 0);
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
    mMustWaitForMedia = true;
    mHasProcessed = false;
    BeginLeadIn();
    mState = State::kStarting;
    ServiceThreads::ForPlayback().Wake();
}

/// Nothing is rendered while playback moves.
void PlayerTransport::MoveWithLeadIn(const boost::function<void()>& inMove) {
    mLeadIn = kUnknownLeadIn;
    lumaudiodevice::CyclePause();
    try {
        inMove();
        BeginLeadIn();
    } catch (...) {
        SetLeadIn(0);  // it goes on all the same
        throw;
    }
}

/// Playback goes on somewhere else: whatever takes time has got there what comes before.
void PlayerTransport::BeginLeadIn() {
    mMustBeHeard = true;
    SetLeadIn(mMaster->GetLeadIn(mMaster->GetPosition()));
}

void PlayerTransport::SetLeadIn(std::int64_t inSamples) {
    for (const StreamPtr& stream : mStreams) stream->SetLeadIn(inSamples);
    mLeadIn = inSamples;
    ServiceThreads::ForPlayback().Wake();
}

/// What is rendered keeps the device waiting, so only a player that it hears does it.
bool PlayerTransport::HasLeadIn() const {
    return mState == State::kRunning && mIsActive && !mMaster->IsPaused() && mLeadIn > 0;
}

void PlayerTransport::SetActive(bool inIsActive) {
    mIsActive = inIsActive;
    ServiceThreads::ForPlayback().Wake();
}

void PlayerTransport::PunchIn() {
    if (!mAudioMaster->CanPunchIn()) return;
    mMaster->RecordPending();
    mMaster->Record();
    mMaster->GetMessageQueue()->Post(mAudioMaster->CreateRecordMessage());
}

void PlayerTransport::StopRecording() {
    const auto owner = HoldOwner();
    if (!mMaster || !mMaster->IsRecording()) return;
    if (!mAudioMaster->CanPunchOut() || !mMaster->IsPlaying()) return Stop(true);
    mAudioMaster->FetchInput();
    mMaster->StopRecord();
}

void PlayerTransport::Stop(bool inNotify) {
    if (mState == State::kStopped) return;
    const auto owner = HoldOwner();
    if (mMaster->IsScrubbing()) StopScrubbing();
    if (mState == State::kStopped) return;
    const std::vector<StreamPtr> streams = mStreams;
    StopStreams();
    ResumeInputMonitoring();
    // Only now: whoever hears of it may start again, or let go of the player and its streams.
    for (const StreamPtr& stream : streams)
        if (inNotify && stream->GetNotifyOnStop()) stream->BroadcastStoppedSignal();
}

/// Streams that come to rest stop listening to the input too.
void PlayerTransport::ResumeInputMonitoring() {
    if (!mIsActive) return;
    for (const StreamPtr& stream : mStreams)
        if (stream->IsInputMonitoring()) stream->SetInputMonitoring(true);
}

void PlayerTransport::StopStreams() {
    mState = State::kStopped;
    ComeToRest();
    mIsStopping = true;
    const bool wasRecording = mMaster->IsRecording();
    if (wasRecording) mAudioMaster->FetchInput();
    for (const StreamPtr& stream : mStreams) stream->mIsStopPending = true;
    const auto stop = [](const auto& inStep) { vidavad::threads::InsistForAWhile("A stream goes on in part", inStep); };
    for (const StreamPtr& stream : mStreams) stop([&] { stream->Stop(false); });
    if (wasRecording) {
        stop([&] { mMaster->StopRecord(); });
        stop([&] { mAudioMaster->PassThroughRecordingFinishedGate(mMaster->GetMessageQueue()); });
    }
    for (const StreamPtr& stream : mStreams) stop([&] { stream->StopSynchronous(); });
    RunQueuesWithDevice(false);
    for (const StreamPtr& stream : mStreams) {
        stream->SetRenderPosition(0);
        stream->mIsStopPending = false;
    }
    mIsStopping = false;
}

/// The media is not what the streams were started with. A recording goes on as it is.
void PlayerTransport::Restart() {
    const auto owner = HoldOwner();
    if (mState == State::kStopped || mState == State::kEnded || mIsStopping) return;
    if (mMaster->IsRecording() || mMaster->IsScrubbing()) return;
    const bool wasPaused = mMaster->IsPaused();
    StopStreams();
    StartStreams(false);
    if (wasPaused) Pause();
}

/// Nobody loses a recording because a picture is missing.
void PlayerTransport::Abort() {
    const auto owner = HoldOwner();
    if (mMaster && !mMaster->IsRecording()) Stop(true);
}

void PlayerTransport::Pause() {
    if (mState == State::kStopped || mMaster->IsPaused()) return;
    for (const StreamPtr& stream : mStreams) stream->Pause();
    lumaudiodevice::CyclePause();
}

void PlayerTransport::Unpause() {
    if (mState == State::kStopped || !mMaster->IsPaused()) return;
    MoveWithLeadIn([this] {
        for (const StreamPtr& stream : mStreams) {
            const std::lock_guard lock(stream->mTransportMutex);
            stream->Unpause();
        }
    });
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
    const auto owner = HoldOwner();
    if (!mMaster || !mMaster->IsScrubbing()) return;
    const bool stops = !mMaster->IsUnderWay();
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
    const auto owner = HoldOwner();
    if (!mMaster) return;
    const bool moves = mState == State::kStarting || mState == State::kRunning;
    const bool restarts = moves && mMaster->GetDoStopRestart();
    if (mState == State::kEnded) Stop(true);
    // Whoever scrubs or records would notice the pause.
    const bool hasLeadIn =
        moves && !mMaster->IsScrubbing() && !mMaster->IsRecording() && mMaster->GetLeadIn(inPosition) > 0;
    const auto move = [&] {
        for (const StreamPtr& stream : mStreams) stream->SetPosition(ToTimeOf(*stream, inPosition));
        if (restarts) Restart();
    };
    if (hasLeadIn)
        MoveWithLeadIn(move);
    else
        move();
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
    mMaster->FollowMedia();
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
        if (mState == State::kRunning && !mMaster->IsRecording() && mLeadIn == 0) {
            const PlayOrder::Place place{mMaster->GetPosition()};
            ReadingThreads::Instance().WaitUntil([=, this] { return HasMedia(place, inSamples); });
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
    return mState == State::kStarting || mMustTellEnd || mWaiting || HasLeadIn();
}

auto PlayerTransport::Serve() -> Result {
    if (mMustTellEnd.exchange(false)) {
        TellEnd();
        return kLater;  // without a main loop the player may be gone
    }
    mServed.Close();
    if (mState == State::kStarting) GetReady();
    if (HasLeadIn()) RenderLeadIn();
    mServed.Open();
    if (mWaiting && IsReadyForCycle(mAwaitedSamples)) mWaiting.exchange(nullptr)->Open();
    return HasWork() ? kLater : kDone;
}

bool PlayerTransport::AllStreams(bool (*inCondition)(const PlaybackStream&)) const {
    return std::all_of(mStreams.begin(), mStreams.end(), [=](const StreamPtr& s) { return inCondition(*s); });
}

void PlayerTransport::GetReady() {
    if (mState == State::kStarting && !mHasProcessed &&
        AllStreams([](const PlaybackStream& inStream) { return inStream.AreSourcesReady(); })) {
        for (const StreamPtr& stream : mStreams) stream->Process();
        mHasProcessed = true;
    }
    if (mState == State::kStarting && mHasProcessed &&
        AllStreams([](const PlaybackStream& inStream) { return inStream.IsStreamReady(); }))
        Begin();
}

/// As far as it has been read. Whoever moves playback meanwhile is right.
void PlayerTransport::RenderLeadIn() {
    for (std::int64_t left = mLeadIn; left > 0 && left != kUnknownLeadIn; left = mLeadIn) {
        const std::int64_t position = mMaster->GetPosition();
        if (!HasMedia({position}, std::min(left, kPrefetchFrameLength))) return;
        const lumaudiodevice::CyclePause pause;
        if (mLeadIn != left || position != mMaster->GetPosition()) continue;
        PumpStreams();  // as each cycle does
        const std::int64_t rendered = mMaster->RenderLeadIn(position, left);
        if (rendered == 0) return;
        for (const StreamPtr& stream : mStreams) stream->SetLeadIn(left - rendered);
        mLeadIn.compare_exchange_strong(left, left - rendered);
    }
}

/// At no moment does a stream count as stopped.
void PlayerTransport::Begin() {
    for (const StreamPtr& stream : mStreams) {
        if (!stream->mIsStartPending) continue;
        stream->mIsPlaying = true;
        stream->mIsStartPending = false;
    }
    State starting = State::kStarting;
    mState.compare_exchange_strong(starting, State::kRunning);
}

/// The stop belongs to the control thread. Another start may be under way until it comes to it.
void PlayerTransport::TellEnd() {
    MainThread::CallFunction([this, perhapsGone = mGetOwner()] {
        const std::shared_ptr<void> owner = perhapsGone.lock();
        if (owner && mState == State::kEnded) Stop(true);
    });
}

// ---- The device's cycle

bool PlayerTransport::HasMedia(PlayOrder::Place inPlace, std::int64_t inCount) const {
    constexpr double kMostAtOnce = 65536;  // of what is read ahead, however fast it is played
    const auto order = mOrder.Read();
    const double speed = GetHeardSpeed(*order);
    if (speed != 1.0)
        inCount = static_cast<std::int64_t>(std::ceil(std::min(static_cast<double>(inCount) * speed, kMostAtOnce)));
    while (inCount > 0) {
        const PlayOrder::Piece piece = order->GetPiece(inPlace, inCount);
        if (!piece.isHeard) return true;
        for (const StreamPtr& stream : mStreams)
            if (!stream->HasMedia(GetPlace(*stream, inPlace), piece.count)) return false;
        inCount -= piece.count;
        inPlace = piece.next;
    }
    return true;
}

bool PlayerTransport::IsReadyForCycle(std::int64_t inSamples) {
    const State state = mState;
    if (state == State::kStopped || state == State::kEnded || !mIsActive) return true;
    if (state == State::kStarting) return false;
    if (!IsMoving()) return true;
    if (mLeadIn > 0) return false;
    if (mMaster->IsRecording() && !mAudioMaster->HasRoomForRecording(inSamples)) return false;
    return HasMedia({mMaster->GetPosition()}, inSamples);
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
    const auto output = lumaudiodevice::GetCurrentStream(false);  // null when the device is lost just now
    if (!mMaster || !mIsActive || !output) return;
    if (IsMoving()) {
        Play(*output, inSamples, inStreamWritesToDevice);
    } else if (mMaster->IsInputMonitoring() && (mState == State::kStopped || mMaster->IsPaused())) {
        output->SetSpeed(1.0);
        Pull(mMaster->GetPosition(), inSamples, inStreamWritesToDevice);
    }
}

void PlayerTransport::Play(lumaudiodevice::AudioDeviceStream& ioOutput, std::int64_t inSamples,
                           bool inStreamWritesToDevice) {
    const auto order = mOrder.Read();
    const std::int64_t position = mMaster->GetPosition();
    const bool isJump = position != mPlace.position;
    if (isJump) mPlace = {position};
    if (isJump) ioOutput.Forget();
    if (isJump || order->IsReverse() != mIsReverse) mMustWaitForMedia = true;
    mIsReverse = order->IsReverse();
    MoveStreams(isJump);
    if (!CanGoOn(inSamples)) return;
    ioOutput.SetSpeed(GetHeardSpeed(*order));
    const auto getMissing = [&] {
        return std::int64_t{ioOutput.GetNumSamplesMissing(static_cast<std::uint32_t>(inSamples))};
    };
    // As much is played as comes in: what is left of another speed would leave a gap in the recording.
    if (mMaster->IsRecording() && getMissing() != inSamples) ioOutput.Forget();
    const auto input = lumaudiodevice::GetCurrentStream(true);
    while (mState == State::kRunning) {
        const std::int64_t missing = getMissing();
        if (missing == 0) return;
        const PlayOrder::Piece piece = order->GetPiece(mPlace, std::min(missing, inSamples));
        if (piece.count == 0) return ReachEnd();
        const std::uint64_t written = ioOutput.GetPosition();
        if (piece.isHeard)
            Pull(piece.start, piece.count, inStreamWritesToDevice);
        else
            DeviceOutput::WriteSilence(piece.count);
        if (input && piece.isHeard && mMaster->IsRecording()) input->Keep(static_cast<std::uint32_t>(piece.count));
        // Whoever has moved the position meanwhile is right.
        std::int64_t before = mPlace.position;
        if (!mMaster->mPosition.compare_exchange_strong(before, piece.next.position)) return;
        mPlace = piece.next;
        MoveStreams(false);
        if (ioOutput.GetPosition() == written) return;  // the device is lost
    }
}

/// What is recorded comes in as fast as ever.
double PlayerTransport::GetHeardSpeed(const PlayOrder& inOrder) const {
    return mMaster->IsRecording() ? 1.0 : std::abs(static_cast<double>(inOrder.speed));
}

/// After a start, a jump or a turn the clock holds until the first block has been read: nothing of it is lost. Later on
/// what is missing is silent, and playback keeps its time. Cycles that the device has missed, as while a lead-in was
/// rendered, don't count before the first sound.
bool PlayerTransport::CanGoOn(std::int64_t inSamples) {
    if (mLeadIn > 0 || (mMustBeHeard && lumaudiodevice::IsCycleUnheard())) return false;
    if (mMustWaitForMedia && HasMedia(mPlace, inSamples)) mMustWaitForMedia = false;
    if (mMustWaitForMedia) return false;
    mMustBeHeard = false;
    return true;
}

void PlayerTransport::ReachEnd() {
    State running = State::kRunning;
    if (!mState.compare_exchange_strong(running, State::kEnded)) return;
    mMustTellEnd = true;
    ServiceThreads::ForPlayback().Wake();
}

void PlayerTransport::Pull(std::int64_t inPosition, std::int64_t inCount, bool inStreamWritesToDevice) {
    for (const StreamPtr& stream : mStreams) stream->SetRenderPosition(ToTimeOf(*stream, inPosition));
    DeviceOutput output(inCount);
    if (!mAudioMaster) return;
    float** block = nullptr;
    const bool hasData = mAudioMaster->GetAudioData(0, inPosition, inCount, &block);
    if (hasData && !inStreamWritesToDevice && block) output.Write(block, mAudioMaster->GetNumChannels());
}

void PlayerTransport::MoveStreams(bool inIsJump) {
    for (const StreamPtr& stream : mStreams) {
        const PlayOrder::Place place = GetPlace(*stream, mPlace);
        if (stream != mMaster) stream->mPosition = place.position;
        stream->MoveTo(place, inIsJump);
    }
}

}  // namespace zedevirav
