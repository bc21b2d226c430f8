#include "vtbackend/layers/zedevirav/PlayerTransport.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Insist.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/DeviceOutput.h"
#include "vtbackend/layers/zedevirav/Player.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zedevirav {

using vidavad::threads::Step;

namespace {

constexpr auto kBeforeHosts = boost::signals2::at_front;  // whatever they throw

}  // namespace

PlayerTransport::PlayerTransport(const Player& inPlayer) : mPlayer(inPlayer), mQueuePump(new StreamMessageQueue) {
    mQueuePump.SetRunner(QueuePump::kDeviceThread);
}

PlayerTransport::~PlayerTransport() {
    mIsActive = false;
    vidavad::threads::InsistForAWhile("A player ended while it played", [this] { Take(&PlayerTransport::Stop, true); });
    mQueuePump.GetQueue()->Clear();
    for (const StreamPtr& stream : mStreams) Release(*stream);
    // Without a main loop the playback thread does what belongs there, and a stream may just be calling us.
    if (!vidavad::threads::HasMainLoop()) ServiceThread::ForPlayback().PassThrough();
}

// ---- Steps

/// What somebody asks for on the playback thread while there is no main loop. A control thread may be at a step, and be
/// waiting for this one: it comes back to it then.
class PlayerTransport::Errand final : public ServiceThread::Client {
public:
    Errand(PlayerTransport& ioTransport, boost::function<void()> inStep)
        : mTransport(ioTransport), mPerhapsGone(ioTransport.mPlayer.weak_from_this()), mStep(std::move(inStep)) {}

    bool HasWork() const override { return true; }
    Result Serve() override {
        const std::shared_ptr<const Player> player = mPerhapsGone.lock();
        if (player && mTransport.mIsInStep.exchange(true)) return kLater;
        const Step step;
        const std::unique_ptr<Errand> self(this);
        ServiceThread::ForPlayback().Remove(*this);
        if (player) mTransport.FinishStep(mStep);
        return kDone;
    }

private:
    PlayerTransport& mTransport;
    const std::weak_ptr<const Player> mPerhapsGone;
    const boost::function<void()> mStep;
};

/// In the middle of a step of another player it is taken at once: whoever takes the device from this one relies on its
/// having stopped.
void PlayerTransport::TakeStep(const boost::function<void()>& inStep) {
    const std::shared_ptr<const Player> player = mPlayer.weak_from_this().lock();  // who hears of it may let go of it
    const bool isNested = Step::IsUnderWay();
    ServiceThread& playback = ServiceThread::ForPlayback();
    if (player && !isNested && !vidavad::threads::HasMainLoop() && playback.IsThisThread()) {
        playback.Add(*new Errand(*this, inStep));
        return playback.Wake();
    }
    const Step step;
    while (mIsInStep.exchange(true)) {
        if (isNested) return Step::Behind([=, this, keeps = player] { TakeStep(inStep); });
        mIsInStep.wait(true);
    }
    FinishStep(inStep);
}

void PlayerTransport::FinishStep(const boost::function<void()>& inStep) {
    struct End {
        ~End() {
            isInStep = false;
            isInStep.notify_one();
        }
        std::atomic<bool>& isInStep;
    };
    const End end{mIsInStep};
    inStep();
}

// ---- Streams

void PlayerTransport::SetMaster(StreamPtr inStream) {
    mRun.reset();
    std::vector<StreamPtr> others = mStreams;
    std::erase(others, mMaster);
    SetStreams(std::move(inStream), std::move(others));
}

void PlayerTransport::ReplaceStream(StreamPtr inBefore, StreamPtr inStream) {
    if (inBefore == inStream) return;
    std::vector<StreamPtr> others = mStreams;
    std::erase(others, mMaster);
    std::erase(others, inBefore);
    std::erase(others, inStream);
    if (inStream) others.push_back(std::move(inStream));
    SetStreams(mMaster, std::move(others));
}

/// While a run goes on, its master stays, and others come and go.
void PlayerTransport::SetStreams(StreamPtr inMaster, std::vector<StreamPtr> inOthers) {
    if (mState == State::kEnded) mRun.reset();
    const auto exchange = [&] { ExchangeStreams(std::move(inMaster), std::move(inOthers)); };
    if (mRun)
        mRun->ChangeStreams(exchange);
    else
        exchange();
}

/// What leaves ends when cycles run again: it may have to wait for one.
void PlayerTransport::ExchangeStreams(StreamPtr inMaster, std::vector<StreamPtr> inOthers) {
    std::erase(inOthers, inMaster);
    if (inMaster) inOthers.insert(inOthers.begin(), inMaster);
    mAskedMaster.Change([&](StreamPtr& outMaster) { outMaster = inMaster; });
    {
        const lumaudiodevice::CyclePause pause;
        mStreams.swap(inOthers);
        if (mMaster != inMaster) mMaster.swap(inMaster);  // the playback thread of a run that goes on may be asking it
        mAudioMaster = dynamic_cast<AudioPlaybackStream*>(mMaster.get());
        for (const StreamPtr& stream : inOthers) Release(*stream);
        for (const StreamPtr& stream : mStreams) stream->mPlayer = this;
    }
    mConnections.clear();
    for (const StreamPtr& stream : mStreams)
        mConnections.emplace_back(stream->GetAbortedSignal().connect(
            [this](const StreamPtr&) { Take(&PlayerTransport::Abort); }, kBeforeHosts));
    if (!mMaster) return;
    mConnections.emplace_back(mMaster->GetMediaChangedSignal().connect(
        [this](const StreamPtr&) {
            if (mRun) Take(&PlayerTransport::Restart);  // one that begins just now takes the media as it is
        },
        kBeforeHosts));
    UpdateOrder();
}

/// It may have another player by now.
void PlayerTransport::Release(PlaybackStream& ioStream) const {
    if (ioStream.mPlayer == this) ioStream.mPlayer = nullptr;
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
    for (const StreamPtr& stream : std::vector(mStreams)) {
        if (!mMaster) return;  // whoever hears of it may change anything
        const PlayOrder latest = mOrder.Read()->ToScale(mMaster->GetTimeScale(), stream->GetTimeScale());
        stream->FollowOrder(latest);
    }
}

// ---- Runs

void PlayerTransport::Start(bool inRecords) {
    if (!mMaster) return;
    if (inRecords && (!mAudioMaster || !mAudioMaster->CanRecord() || !mAudioMaster->IsArmedForRecord())) return;
    if (mRun && (mRun->OnlyScrubs() || mState == State::kEnded)) mRun.reset();
    if (!mRun) {
        if (!lumaudiodevice::GetCurrentDevice()) return;  // no time would pass, and no end would come
        MoveFromEnd(inRecords);
        mRun = std::make_unique<Run>(*this, inRecords ? kRecords : kPlays);
    } else {
        mRun->Unpause();
        if (inRecords && !mMaster->IsRecording()) PunchIn();
    }
}

/// Whoever starts at the end wants to hear it again, or to try another take. A recording ends where that was set, and
/// not with the media.
void PlayerTransport::MoveFromEnd(bool inRecords) {
    const PlayOrder order = *mOrder.Read();
    const bool ends = inRecords ? order.stopsAtEnd && mMaster->HasEndTime() : !order.IsReverse();
    const std::int64_t start = mMaster->GetStartTime(), end = inRecords ? mMaster->GetEndTime() : order.end;
    if (!ends || order.Loops() || mMaster->GetPosition() < end) return;
    SetPosition(start < end ? start : 0);
}

/// A recording that can't join takes playback along: half of it may have begun.
void PlayerTransport::PunchIn() {
    try {
        mRun->PunchIn();
    } catch (...) {
        mRun.reset();
        throw;
    }
}

void PlayerTransport::StopRecording() {
    if (!mRun || !mMaster->IsRecording()) return;
    if (!mAudioMaster->CanPunchOut() || !mMaster->IsPlaying()) return mRun.reset();
    mAudioMaster->FetchInput();
    mMaster->StopRecord();
}

void PlayerTransport::Stop(bool inNotify) {
    if (mRun) mRun->SetTellsEnd(inNotify);
    mRun.reset();
}

/// The media is not what the streams were started with. A recording goes on as it is.
void PlayerTransport::Restart() {
    if (!mRun || mState == State::kEnded || mMaster->IsRecording() || mMaster->IsScrubbing()) return;
    const RunKind kind = mMaster->IsPaused() ? kPauses : kPlays;
    mRun.reset();
    mRun = std::make_unique<Run>(*this, kind);
}

/// Nobody loses a recording because a picture is missing.
void PlayerTransport::Abort() {
    if (mRun && !mMaster->IsRecording()) mRun.reset();
}

void PlayerTransport::Pause() {
    if (mRun && !mRun->OnlyScrubs()) mRun->Pause();
}

void PlayerTransport::Unpause() {
    if (mRun) mRun->Unpause();
}

void PlayerTransport::StartScrubbing() {
    if (!mMaster || mMaster->IsScrubbing()) return;
    if (mState == State::kEnded) mRun.reset();
    if (mRun)
        mRun->StartScrubbing();
    else
        mRun = std::make_unique<Run>(*this, kScrubs);
}

void PlayerTransport::StopScrubbing() {
    if (!mRun || !mMaster->IsScrubbing()) return;
    if (mRun->OnlyScrubs())
        mRun.reset();
    else
        mRun->StopScrubbing();
}

void PlayerTransport::SetPosition(std::int64_t inPosition) {
    if (!mMaster) return;
    if (mState == State::kEnded) mRun.reset();
    const bool restarts = mRun && mMaster->GetDoStopRestart();
    if (mRun && !restarts) return mRun->MoveTo(inPosition);
    for (const StreamPtr& stream : mStreams) stream->SetPosition(ToTimeOf(*stream, inPosition));
    if (restarts) return Restart();
    for (const StreamPtr& stream : mStreams) stream->UpdateAutomation(ToTimeOf(*stream, inPosition));
}

void PlayerTransport::SetActive(bool inIsActive) {
    mIsActive = inIsActive;
    ServiceThread::ForPlayback().Wake();
}

void PlayerTransport::WaitForCycle(std::int64_t inSamples) {
    for (;;) {
        // An edit that the cycle would bring about may need something else to be read.
        for (const StreamPtr& stream : std::vector(mStreams)) stream->GetMessageQueue()->PumpFromControlThread();
        lumaudiodevice::RunBetweenCycles([this] { PumpStreams(); });
        if (!mRun || mRun->IsReadyForCycle(inSamples)) return;
        mRun->WaitForCycle(inSamples);
    }
}

// ---- The device's cycle

bool PlayerTransport::HasMedia(PlayOrder::Place inPlace, std::int64_t inCount) const {
    constexpr double kMostAtOnce = 65536;  // of what is read ahead, however fast it is played
    const auto order = mOrder.Read();
    const double speed = std::abs(static_cast<double>(order->speed));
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

void PlayerTransport::PumpStreams() {
    mQueuePump.PumpFromDevice();
    for (const StreamPtr& stream : mStreams) stream->GetQueuePump().PumpFromDevice();
}

void PlayerTransport::RunCycle(std::uint32_t inSamples, bool inStreamWritesToDevice) {
    PumpStreams();
    const auto output = lumaudiodevice::GetCurrentStream(false);  // null when the device is lost just now
    if (!mMaster || !mIsActive || !output) return;
    Run* const run = mClock;
    if (run && run->IsMoving()) {
        run->Play(*output, inSamples, inStreamWritesToDevice);
    } else {
        if (run) run->HearOut(inSamples);
        if (mMaster->IsInputMonitoring() && (!run || mMaster->IsHeld())) {
            output->SetSpeed(1.0);
            Pull(mMaster->GetPosition(), inSamples, inStreamWritesToDevice);
        }
    }
    if (run && mMaster->IsRecording()) run->TakeInput();
}

void PlayerTransport::Pull(std::int64_t inPosition, std::int64_t inCount, bool inStreamWritesToDevice) {
    for (const StreamPtr& stream : mStreams) stream->SetRenderPosition(ToTimeOf(*stream, inPosition));
    DeviceOutput output(inCount);
    if (!mAudioMaster) return;
    float** block = nullptr;
    const bool hasData = mAudioMaster->GetAudioData(0, inPosition, inCount, &block);
    if (hasData && !inStreamWritesToDevice && block) output.Write(block, mAudioMaster->GetNumChannels());
}

}  // namespace zedevirav
