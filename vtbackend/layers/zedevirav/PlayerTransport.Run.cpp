/// One run, from its start to its end.
#include "vtbackend/layers/zedevirav/PlayerTransport.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/vidavad/Insist.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/DeviceOutput.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace zedevirav {

using vidavad::threads::Step;

namespace {

constexpr std::int64_t kUnknownLeadIn = std::numeric_limits<std::int64_t>::max();

/// The device's time when the present cycle began. Nobody has read its input yet.
std::int64_t GetCycleStart() {
    const auto input = lumaudiodevice::GetCurrentStream(true);
    return input ? static_cast<std::int64_t>(input->GetPosition() + input->GetNumSamplesKept()) : 0;
}

}  // namespace

// ---- The control thread

/// From now on no cycle renders streams that are half begun, as it does at rest for whoever listens to the input.
PlayerTransport::Run::Run(PlayerTransport& ioTransport)
    : mTransport(ioTransport),
      mHeard(AudioDeviceRenderer::Instance().GetHeardTimeline()),
      mState(ioTransport.mState),
      mMaster(ioTransport.mMaster),
      mStreams(ioTransport.mStreams) {
    mState = State::kStarting;
    mTransport.mClock = this;
    const lumaudiodevice::CyclePause pause;
    mHeard.Clear();
}

/// The other constructor is through: whatever throws from here on ends the run.
PlayerTransport::Run::Run(PlayerTransport& ioTransport, RunKind inKind) : Run(ioTransport) {
    mKind = inKind;
    PrepareDevice();
    mTransport.mQueuePump.SetIsPlaying(true);
    RunQueuesWithDevice(mStreams, true);
    StartStreams(mStreams, mKind);
    BeginLeadIn();
    if (mKind == kPauses) Pause();  // before it is ready: no cycle gets in between
    ServiceThread::ForPlayback().Add(*this);
    ServiceThread::ForPlayback().Wake();
}

PlayerTransport::Run::~Run() {
    mState = State::kStopping;
    MainThread::PassThrough(mServed);  // the playback thread may be waiting for a function of this one
    ServiceThread::ForPlayback().Remove(*this);
    lumaudiodevice::CyclePause();
    StopStreams(mStreams, mKind);
    RunQueuesWithDevice(mStreams, false);
    mTransport.mQueuePump.SetIsPlaying(false);
    mTransport.mClock = nullptr;
    lumaudiodevice::CyclePause();
    for (const StreamPtr& stream : mStreams)
        if (stream->IsSeen()) stream->mPosition = mTransport.ToTimeOf(*stream, mMaster->GetPosition());
    mState = State::kStopped;
    if (mWaiting) mWaiting.exchange(nullptr)->Open();
    TellStopped(mStreams);
}

void PlayerTransport::Run::PrepareDevice() {
    mMaster->FollowMedia();
    if (mTransport.mAudioMaster) lumaudiodevice::SetRenderSampleRate(static_cast<float>(mMaster->GetTimeScale()));
    TakeLatency();
}

/// False: it is not the last word.
bool PlayerTransport::Run::TakeLatency() {
    const auto device = lumaudiodevice::GetCurrentDevice();
    if (!device || !mTransport.mAudioMaster) return true;
    const bool isMeasured = lumaudiodevice::IsLatencyMeasured();  // first
    mTransport.mAudioMaster->SetInputLatency(device->GetInputLatency());
    mTransport.mAudioMaster->SetOutputLatency(device->GetOutputLatency());
    return isMeasured;
}

/// While nothing plays, the queues are nobody's, and whoever pumps the control side runs everything. What was posted
/// before playback starts belongs to what is played.
void PlayerTransport::Run::RunQueuesWithDevice(const Streams& inStreams, bool inWithDevice) {
    for (const StreamPtr& stream : inStreams) {
        if (inWithDevice) stream->GetMessageQueue()->PumpFromControlThread();
        stream->GetQueuePump().SetIsPlaying(inWithDevice);
    }
}

void PlayerTransport::Run::StartStreams(const Streams& inStreams, RunKind inKind) {
    const std::int64_t position = mMaster->GetPosition();
    for (const StreamPtr& stream : inStreams) {
        stream->mStreamReady = 0;
        if (inKind != kScrubs) stream->SetStartTime(mTransport.ToTimeOf(*stream, position));
        if (stream != mMaster) stream->SetPosition(mTransport.ToTimeOf(*stream, position));
        if (inKind == kScrubs) stream->StartScrubbing();
    }
    if (inKind == kScrubs) return;
    if (inKind == kRecords) mMaster->RecordPending();
    for (const StreamPtr& stream : inStreams) stream->StartPending();
    for (const StreamPtr& stream : inStreams) stream->PreRollMedia();
    if (inKind == kRecords) mMaster->Record();
    for (const StreamPtr& stream : inStreams) stream->Start();
    if (inKind == kRecords) mMaster->GetMessageQueue()->Post(mTransport.mAudioMaster->CreateRecordMessage());
}

void PlayerTransport::Run::StopStreams(const Streams& inStreams, RunKind inKind) {
    const auto stop = [](const auto& inStep) { vidavad::threads::InsistForAWhile("A stream goes on in part", inStep); };
    const auto stopAll = [&](const auto& inStep) {
        for (const StreamPtr& stream : inStreams) stop([&] { inStep(*stream); });
    };
    if (inKind == kRecords && mMaster->IsRecording()) stop([&] { mTransport.mAudioMaster->FetchInput(); });
    stopAll([](PlaybackStream& ioStream) { ioStream.mIsStopPending = true; });
    if (mMaster->IsScrubbing()) stopAll([](PlaybackStream& ioStream) { ioStream.StopScrubbing(); });
    if (inKind != kScrubs) stopAll([](PlaybackStream& ioStream) { ioStream.Stop(false); });
    if (inKind == kRecords) {
        stop([&] { mMaster->StopRecord(); });
        stop([&] { mTransport.mAudioMaster->PassThroughRecordingFinishedGate(mMaster->GetMessageQueue()); });
    }
    stopAll([](PlaybackStream& ioStream) { ioStream.StopSynchronous(); });
    for (const StreamPtr& stream : inStreams) {  // whatever has thrown on its way
        stream->mProgress = Playable::Progress::kRests;
        stream->mIsPaused = stream->mIsScrubbing = stream->mIsRecording = stream->mIsStopPending = false;
        stream->SetRenderPosition(0);
    }
}

/// Those that rest by then: who hears that a take is ready may have begun the next one. Streams that come to rest have
/// stopped listening to the input too.
void PlayerTransport::Run::TellStopped(const Streams& inStreams) const {
    for (const StreamPtr& stream : inStreams) {
        Step::Behind([stream, tells = mTellsEnd] {
            const PlayerTransport* const player = stream->mPlayer;
            if (!stream->IsStopped()) return;
            if (player && player->mIsActive && stream->IsInputMonitoring()) stream->SetInputMonitoring(true);
            if (tells && stream->GetNotifyOnStop()) stream->BroadcastStoppedSignal();
        });
    }
}

void PlayerTransport::Run::ChangeStreams(const boost::function<void()>& inChange) {
    struct Change {
        explicit Change(std::atomic<bool>& ioIsUnderWay) : isUnderWay(ioIsUnderWay) { isUnderWay = true; }
        ~Change() {
            isUnderWay = false;
            ServiceThread::ForPlayback().Wake();
        }
        std::atomic<bool>& isUnderWay;
    };
    const Change change(mAreStreamsChanging);
    MainThread::PassThrough(mServed);
    const Streams before = mStreams;
    inChange();
    const auto getOthers = [](const Streams& inStreams, const Streams& inThanThese) {
        Streams others = inStreams;
        std::erase_if(others, [&](const StreamPtr& inStream) {
            return std::find(inThanThese.begin(), inThanThese.end(), inStream) != inThanThese.end();
        });
        return others;
    };
    const Streams left = getOthers(before, mStreams), joined = getOthers(mStreams, before);
    const RunKind kind = OnlyScrubs() ? kScrubs : kPlays;
    const auto end = [&](const Streams& inStreams) {
        StopStreams(inStreams, kind);
        RunQueuesWithDevice(inStreams, false);
        TellStopped(inStreams);
    };
    end(left);
    try {
        RunQueuesWithDevice(joined, true);
        StartStreams(joined, kind);
        for (const StreamPtr& stream : joined) JoinIn(*stream);
    } catch (...) {  // they rest until the next start
        end(joined);
        throw;
    }
}

/// It does what the master does.
void PlayerTransport::Run::JoinIn(PlaybackStream& ioStream) const {
    if (mMaster->IsPaused()) ioStream.Pause();
    if (mMaster->IsScrubbing() && !ioStream.IsScrubbing()) ioStream.StartScrubbing();
    if (mMaster->IsPlaying()) ioStream.mProgress = Playable::Progress::kPlays;
    if (!mHasProcessed) return;
    ioStream.mStreamReady = 1;
    ioStream.BroadcastStreamReadySignal();
}

void PlayerTransport::Run::PunchIn() {
    if (!mTransport.mAudioMaster || !mTransport.mAudioMaster->CanPunchIn()) return;
    mKind = kRecords;
    mMaster->RecordPending();
    mMaster->Record();
    mMaster->GetMessageQueue()->Post(mTransport.mAudioMaster->CreateRecordMessage());
}

/// Whoever scrubs goes on with it in the pause, for which the streams are started anew.
void PlayerTransport::Run::Pause() {
    if (mMaster->IsPaused()) return;
    const bool scrubs = mMaster->IsScrubbing();
    StopScrubbing();
    for (const StreamPtr& stream : mStreams) stream->Pause();
    {
        const lumaudiodevice::CyclePause pause;
        mHeard.Break();
    }
    if (scrubs) StartScrubbing();
}

/// Whoever scrubs in a pause has let go then: the streams were started for that, and begin anew.
void PlayerTransport::Run::Unpause() {
    if (!mMaster->IsPaused()) return;
    StopScrubbing();
    MoveWithLeadIn([this] {
        for (const StreamPtr& stream : mStreams) {
            const std::lock_guard lock(stream->mTransportMutex);
            stream->Unpause();
        }
    });
}

void PlayerTransport::Run::StartScrubbing() {
    const auto start = [this] {
        for (const StreamPtr& stream : mStreams) stream->StartScrubbing();
    };
    if (mMaster->IsPaused())
        MoveWithLeadIn(start);
    else
        start();
}

void PlayerTransport::Run::StopScrubbing() {
    if (!mMaster->IsScrubbing()) return;
    Move(mMaster->GetPosition(), [this] {
        for (const StreamPtr& stream : mStreams) stream->StopScrubbing();
    });
}

void PlayerTransport::Run::MoveTo(std::int64_t inPosition) {
    const auto move = [=, this] {
        for (const StreamPtr& stream : mStreams) stream->SetPosition(mTransport.ToTimeOf(*stream, inPosition));
    };
    if (mMaster->IsScrubbing())
        move();  // he would notice the pause
    else
        Move(inPosition, move);
}

/// A recording would miss what comes in while nothing is rendered.
void PlayerTransport::Run::Move(std::int64_t inPosition, const boost::function<void()>& inMove) {
    if (!mMaster->IsRecording() && mMaster->GetLeadIn(inPosition) > 0)
        MoveWithLeadIn(inMove);
    else
        inMove();
}

/// Nothing is rendered while playback moves.
void PlayerTransport::Run::MoveWithLeadIn(const boost::function<void()>& inMove) {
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
void PlayerTransport::Run::BeginLeadIn() {
    mMustBeHeard = true;
    SetLeadIn(mMaster->GetLeadIn(mMaster->GetPosition()));
}

void PlayerTransport::Run::SetLeadIn(std::int64_t inSamples) {
    for (const StreamPtr& stream : mStreams) stream->SetLeadIn(inSamples);
    mLeadIn = inSamples;
    ServiceThread::ForPlayback().Wake();
}

bool PlayerTransport::Run::IsReadyForCycle(std::int64_t inSamples) const {
    const State state = mState;
    if (!mTransport.mIsActive) return true;
    if (state == State::kEnded) return !mMustTellEnd;
    if (state == State::kStarting) return false;
    if (!IsMoving()) return true;
    if (mLeadIn > 0) return false;
    if (mMaster->IsRecording() && !mTransport.mAudioMaster->HasRoomForRecording(inSamples)) return false;
    return mTransport.HasMedia({mMaster->GetPosition()}, inSamples);
}

void PlayerTransport::Run::WaitForCycle(std::int64_t inSamples) {
    if (mState == State::kRunning && !mMaster->IsRecording() && mLeadIn == 0) {
        const PlayOrder::Place place{mMaster->GetPosition()};
        ReadingThreads::Instance().WaitUntil([=, this] { return mTransport.HasMedia(place, inSamples); });
        return;
    }
    vidavad::threads::Gate ready(false);
    mAwaitedSamples = inSamples;
    mWaiting = &ready;
    ServiceThread::ForPlayback().Wake();
    MainThread::PassThrough(ready);
}

// ---- The playback thread

/// What is rendered keeps the device waiting, so only a player that it hears does it.
bool PlayerTransport::Run::HasLeadIn() const {
    return mState == State::kRunning && mTransport.mIsActive && !mMaster->IsHeld() && mLeadIn > 0;
}

bool PlayerTransport::Run::HasWork() const {
    return mState == State::kStarting || mMustTellEnd || mWaiting || HasLeadIn();
}

auto PlayerTransport::Run::Serve() -> Result {
    if (mMustTellEnd.exchange(false)) TellEnd();
    mServed.Close();
    const bool canServe = !mAreStreamsChanging;
    if (canServe && mState == State::kStarting) GetReady();
    if (canServe && HasLeadIn()) RenderLeadIn();
    const bool isReady = canServe && mWaiting && IsReadyForCycle(mAwaitedSamples);
    mServed.Open();
    if (isReady) mWaiting.exchange(nullptr)->Open();
    return HasWork() ? kLater : kDone;
}

/// Nobody waits for a stream that could not join.
void PlayerTransport::Run::GetReady() {
    Streams streams = mStreams;
    std::erase_if(streams, [](const StreamPtr& inStream) { return inStream->IsStopped(); });
    const auto areAll = [&](const auto& inCondition) {
        return std::all_of(streams.begin(), streams.end(), inCondition);
    };
    const auto isReady = [](const StreamPtr& inStream) { return inStream->AreSourcesReady(); };
    if (!mHasProcessed && areAll(isReady) && TakeLatency()) {
        for (const StreamPtr& stream : streams) stream->Process();
        mHasProcessed = true;
    }
    const auto canPlay = [](const StreamPtr& inStream) { return inStream->IsStreamReady(); };
    if (!mHasProcessed || mState != State::kStarting || !areAll(canPlay)) return;
    for (const StreamPtr& stream : streams) {
        auto starting = Playable::Progress::kStarts;
        stream->mProgress.compare_exchange_strong(starting, Playable::Progress::kPlays);
    }
    State starting = State::kStarting;
    mState.compare_exchange_strong(starting, State::kRunning);
}

/// As far as it has been read. Whoever moves playback meanwhile is right.
void PlayerTransport::Run::RenderLeadIn() {
    for (std::int64_t left = mLeadIn; left > 0 && left != kUnknownLeadIn; left = mLeadIn) {
        const std::int64_t position = mMaster->GetPosition();
        if (!mTransport.HasMedia({position}, std::min(left, kPrefetchFrameLength))) return;
        const lumaudiodevice::CyclePause pause;
        if (mLeadIn != left || position != mMaster->GetPosition()) continue;
        mTransport.PumpStreams();  // as each cycle does
        const std::int64_t rendered = mMaster->RenderLeadIn(position, left);
        if (rendered == 0) return;
        for (const StreamPtr& stream : mStreams) stream->SetLeadIn(left - rendered);
        mLeadIn.compare_exchange_strong(left, left - rendered);
    }
}

/// The stop belongs to the control thread. Another run may be under way until it comes to it.
void PlayerTransport::Run::TellEnd() {
    MainThread::CallFunction([transport = &mTransport, perhapsGone = mTransport.mPlayer.weak_from_this()] {
        const auto player = perhapsGone.lock();
        const auto end = [=] {
            if (transport->mState == State::kEnded) transport->Stop(true);
        };
        if (player) transport->TakeStep(end);
    });
}

// ---- The device's cycle

bool PlayerTransport::Run::IsMoving() const {
    return mState == State::kRunning && !mMaster->IsHeld() && mMaster->GetHeardSpeed() != 0.0f;
}

void PlayerTransport::Run::Play(lumaudiodevice::AudioDeviceStream& ioOutput, std::int64_t inSamples,
                                bool inStreamWritesToDevice) {
    const auto order = mTransport.mOrder.Read();
    const std::int64_t position = mMaster->GetPosition();
    const bool isJump = position != mPlace.position;
    if (isJump) mPlace = {position};
    if (isJump) ioOutput.Forget();
    if (isJump || order->IsReverse() != mIsReverse) mMustWaitForMedia = true;
    mIsReverse = order->IsReverse();
    const std::int64_t latency = mTransport.mAudioMaster ? ToPlayed(mTransport.mAudioMaster->GetOutputLatency()) : 0;
    MoveStreams(isJump, latency);
    if (!CanGoOn(inSamples)) return;
    ioOutput.SetSpeed(std::abs(static_cast<double>(order->speed)));
    const auto getMissing = [&] {
        return std::int64_t{ioOutput.GetNumSamplesMissing(static_cast<std::uint32_t>(inSamples))};
    };
    // As much is played as comes in: what is left of another speed would leave a gap in the recording.
    if (mMaster->IsRecording() && getMissing() != inSamples) ioOutput.Forget();
    std::int64_t time = GetCycleStart() + inSamples - getMissing();  // what is left is heard first
    while (mState == State::kRunning) {
        const std::int64_t missing = getMissing();
        if (missing == 0) return;
        const PlayOrder::Piece piece = order->GetPiece(mPlace, std::min(missing, inSamples));
        if (piece.count == 0) return ReachEnd(time);
        const std::uint64_t written = ioOutput.GetPosition();
        if (piece.isHeard && order->speed == 1.0f) mHeard.Add(time, piece.start, piece.count, order->MovesAbout());
        if (piece.isHeard)
            mTransport.Pull(piece.start, piece.count, inStreamWritesToDevice);
        else
            DeviceOutput::WriteSilence(piece.count);
        time += piece.count;
        // Whoever has moved the position meanwhile is right.
        std::int64_t before = mPlace.position;
        if (!mMaster->mPosition.compare_exchange_strong(before, piece.next.position)) return;
        mPlace = piece.next;
        mUnheard += piece.count;
        MoveStreams(false, latency);
        if (ioOutput.GetPosition() == written) return;  // the device is lost
    }
}

/// While nobody can take it, it waits.
void PlayerTransport::Run::TakeInput() {
    mTransport.mAudioMaster->TakeInput();
    const auto input = lumaudiodevice::GetCurrentStream(true);
    if (input && mHeard.IsAnswered(static_cast<std::int64_t>(input->GetPosition()))) input->Keep();
}

/// After a start, a jump or a turn the clock holds until the first block has been read: nothing of it is lost. Later on
/// what is missing is silent, and playback keeps its time. Cycles that the device has missed, as while a lead-in was
/// rendered, don't count before the first sound.
bool PlayerTransport::Run::CanGoOn(std::int64_t inSamples) {
    if (mLeadIn > 0 || (mMustBeHeard && lumaudiodevice::IsCycleUnheard())) return false;
    if (mMustWaitForMedia && mTransport.HasMedia(mPlace, inSamples)) mMustWaitForMedia = false;
    if (mMustWaitForMedia) return false;
    mMustBeHeard = false;
    return true;
}

/// Whoever moves the position meanwhile has the last word, or what is read ahead would be what he has left.
void PlayerTransport::Run::MoveStreams(bool inIsJump, std::int64_t inMostUnheard) {
    PlayOrder::Place place = mPlace;
    for (bool isJump = inIsJump;; isJump = true) {
        FindHeardPlace(place, isJump, inMostUnheard);
        for (const StreamPtr& stream : mStreams) {
            const PlayOrder::Place streamPlace = mTransport.GetPlace(*stream, stream->IsSeen() ? mHeardPlace : place);
            if (stream != mMaster) stream->mPosition = streamPlace.position;
            stream->MoveTo(streamPlace, isJump);
        }
        const std::int64_t position = mMaster->GetPosition();
        if (position == place.position) return;
        place = {position};
    }
}

/// The device plays a moment later what is rendered. After a jump, or when something else follows from now on, the
/// heard place waits there for its sound.
void PlayerTransport::Run::FindHeardPlace(const PlayOrder::Place& inRendered, bool inIsJump,
                                          std::int64_t inMostUnheard) {
    const auto order = mTransport.mOrder.Read();
    const bool follows = !inIsJump && order->Move(mHeardPlace, mUnheard).position == inRendered.position;
    const std::int64_t unheard = follows ? std::min(mUnheard, inMostUnheard) : 0;
    mHeardPlace = follows ? order->Move(mHeardPlace, mUnheard - unheard) : inRendered;
    mUnheard = unheard;
}

void PlayerTransport::Run::HearOut(std::int64_t inSamples) {
    if (mUnheard > 0 && mMaster->GetPosition() == mPlace.position)
        MoveStreams(false, std::max<std::int64_t>(mUnheard - ToPlayed(inSamples), 0));
}

/// So much is played in a time of the device.
std::int64_t PlayerTransport::Run::ToPlayed(std::int64_t inSamples) const {
    return std::llround(static_cast<double>(inSamples) *
                        std::abs(static_cast<double>(mTransport.mOrder.Read()->speed)));
}

/// A recording waits there for what was played to the last sounds.
void PlayerTransport::Run::ReachEnd(std::int64_t inTime) {
    if (mMaster->IsRecording() && mHeard.IsAnswered(inTime)) return;
    State running = State::kRunning;
    if (!mState.compare_exchange_strong(running, State::kEnded)) return;
    mMustTellEnd = true;
    ServiceThread::ForPlayback().Wake();
}

}  // namespace zedevirav
