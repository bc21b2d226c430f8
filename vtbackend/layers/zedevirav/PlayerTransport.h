#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/Published.h"
#include "vtbackend/layers/zedevirav/HeardTimeline.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/function.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <vector>

namespace lumaudiodevice {
class AudioDeviceStream;
}

namespace zedevirav {

class Player;

/// Starts and stops the streams of a player: it holds them, and the run that plays them.
///
/// The player is kept as long as something runs that might end it, and what is posted does not run when it is gone.
class PlayerTransport {
public:
    using StreamPtr = boost::intrusive_ptr<PlaybackStream>;
    enum class State { kStopped, kStarting, kRunning, kEnded, kStopping };

    explicit PlayerTransport(const Player& inPlayer);
    ~PlayerTransport();
    PlayerTransport(const PlayerTransport&) = delete;
    PlayerTransport& operator=(const PlayerTransport&) = delete;

    // ---- Control thread
    /// Takes one of the steps below. Whoever asks for one in the middle of another, because he hears of something or an
    /// effect calls him, gets it right behind that, when hosts are told.
    template <class... Values>
    void Take(void (PlayerTransport::*inStep)(Values...), std::type_identity_t<Values>... inValues) {
        TakeStep([=, this] { (this->*inStep)(inValues...); });
    }
    void SetMaster(StreamPtr inStream);
    void ReplaceStream(StreamPtr inBefore, StreamPtr inStream);  ///< null for none
    void Start(bool inRecords);
    void StopRecording();
    void Stop(bool inNotify);
    void Pause();
    void Unpause();
    void StartScrubbing();
    void StopScrubbing();
    void SetPosition(std::int64_t inPosition);

    const std::vector<StreamPtr>& GetStreams() const { return mStreams; }
    /// A time of the master stream in those of another one, whose units may be pictures.
    std::int64_t ToTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const;
    std::int64_t ToEndTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const;
    void SetActive(bool inIsActive);
    /// The master's settings have changed, or its media.
    void UpdateOrder();
    /// Waits until the next cycle of so many samples will be complete.
    void WaitForCycle(std::int64_t inSamples);

    // ---- Any thread
    StreamPtr GetMaster() const { return *mAskedMaster.Read(); }
    bool IsStartPending() const { return mState == State::kStarting; }
    bool IsStopPending() const { return mState == State::kStopping; }
    const boost::intrusive_ptr<RealtimeMessageQueue>& GetMessageQueue() const { return mQueuePump.GetQueue(); }

    // ---- The device's cycle
    void RunCycle(std::uint32_t inSamples, bool inStreamWritesToDevice);

private:
    class Errand;
    class Run;
    enum RunKind { kPlays, kPauses, kRecords, kScrubs };  ///< kPauses: plays when the pause is over

    void TakeStep(const boost::function<void()>& inStep);
    void FinishStep(const boost::function<void()>& inStep);  ///< mIsInStep is set
    void SetStreams(StreamPtr inMaster, std::vector<StreamPtr> inOthers);
    void ExchangeStreams(StreamPtr inMaster, std::vector<StreamPtr> inOthers);
    void Release(PlaybackStream& ioStream) const;
    void PunchIn();
    void Restart();
    void Abort();
    void MoveFromEnd(bool inRecords);

    PlayOrder::Place GetPlace(const PlaybackStream& inStream, const PlayOrder::Place& inPlace) const;
    bool HasMedia(PlayOrder::Place inPlace, std::int64_t inCount) const;
    void PumpStreams();
    void Pull(std::int64_t inPosition, std::int64_t inCount, bool inStreamWritesToDevice);

    const Player& mPlayer;
    QueuePump mQueuePump;  ///< the player's own queue

    /// They change between two cycles, and while the playback thread leaves them alone: whoever belongs to one of these
    /// may use them without a lock.
    StreamPtr mMaster;
    AudioPlaybackStream* mAudioMaster = nullptr;          ///< null when the master is no audio
    std::vector<StreamPtr> mStreams;                      ///< the master first
    vidavad::threads::Published<StreamPtr> mAskedMaster;  ///< the master for whoever asks for its state
    std::vector<boost::signals2::scoped_connection> mConnections;
    vidavad::threads::Published<PlayOrder> mOrder;

    std::atomic<bool> mIsInStep{false};
    std::unique_ptr<Run> mRun;                   ///< null: playback is at rest
    std::atomic<Run*> mClock{nullptr};           ///< the same for the device, also while one begins
    std::atomic<State> mState{State::kStopped};  ///< the run's
    std::atomic<bool> mIsActive{true};
};

/// One run of playback, and its clock: it begins with this object, and ends with it.
///
/// The constructor lets the streams start, step by step; when one throws, the destructor takes back what had begun. The
/// playback thread lets them get ready and then sets the clock going; the device's cycles pull the master stream and
/// move the position. The destructor first ends those two, so that the streams are at rest when they hear of it.
class PlayerTransport::Run final : public ServiceThread::Client {
public:
    // ---- Control thread
    Run(PlayerTransport& ioTransport, RunKind inKind);
    ~Run();
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

    bool OnlyScrubs() const { return mKind == kScrubs; }
    void SetTellsEnd(bool inTells) { mTellsEnd = inTells; }
    /// The function exchanges streams of the transport, but not the master. Nobody waits for those that join in.
    void ChangeStreams(const boost::function<void()>& inChange);
    void PunchIn();
    void Pause();
    void Unpause();
    void StartScrubbing();  ///< in the middle of playback, or in a pause
    void StopScrubbing();
    void MoveTo(std::int64_t inPosition);
    bool IsReadyForCycle(std::int64_t inSamples) const;
    /// Returns when that may have changed. The run may be gone by then.
    void WaitForCycle(std::int64_t inSamples);

    // ---- The device's cycle
    bool IsMoving() const;
    void Play(lumaudiodevice::AudioDeviceStream& ioOutput, std::int64_t inSamples, bool inStreamWritesToDevice);
    /// What was played to the last sounds comes in when nothing more is heard.
    void TakeInput();
    /// Nothing is rendered in this cycle, but the last sounds may still be heard.
    void HearOut(std::int64_t inSamples);

    // ---- Playback thread
    bool HasWork() const override;
    Result Serve() override;

private:
    explicit Run(PlayerTransport& ioTransport);

    void PrepareDevice();
    bool TakeLatency();
    using Streams = std::vector<StreamPtr>;
    static void RunQueuesWithDevice(const Streams& inStreams, bool inWithDevice);
    void StartStreams(const Streams& inStreams, RunKind inKind);
    void StopStreams(const Streams& inStreams, RunKind inKind);
    void TellStopped(const Streams& inStreams) const;
    void JoinIn(PlaybackStream& ioStream) const;

    void Move(std::int64_t inPosition, const boost::function<void()>& inMove);
    void MoveWithLeadIn(const boost::function<void()>& inMove);
    void BeginLeadIn();
    void MoveStreams(bool inIsJump, std::int64_t inMostUnheard);
    std::int64_t ToPlayed(std::int64_t inSamples) const;
    void FindHeardPlace(const PlayOrder::Place& inRendered, bool inIsJump, std::int64_t inMostUnheard);
    void SetLeadIn(std::int64_t inSamples);
    bool HasLeadIn() const;

    void GetReady();
    void RenderLeadIn();
    void TellEnd();
    bool CanGoOn(std::int64_t inSamples);
    void ReachEnd(std::int64_t inTime);

    PlayerTransport& mTransport;
    HeardTimeline& mHeard;
    std::atomic<State>& mState;
    const StreamPtr& mMaster;
    const std::vector<StreamPtr>& mStreams;
    RunKind mKind = kPlays;
    bool mTellsEnd = true;

    std::atomic<bool> mHasProcessed{false}, mMustTellEnd{false};
    std::atomic<bool> mAreStreamsChanging{false};
    vidavad::threads::Gate mServed{true};  ///< closed while the playback thread looks after the streams
    std::atomic<vidavad::threads::Gate*> mWaiting{nullptr};
    std::atomic<std::int64_t> mAwaitedSamples{0};

    std::atomic<bool> mMustBeHeard{true};  ///< nothing has been heard since a start, a pause or a lead-in
    /// Samples that are rendered before the next one is heard. The device waits for it.
    std::atomic<std::int64_t> mLeadIn{0};

    /// The device's: where playback stands, when nobody has moved it meanwhile.
    PlayOrder::Place mPlace;
    PlayOrder::Place mHeardPlace;  ///< so many samples behind it
    std::int64_t mUnheard = 0;
    bool mIsReverse = false;
    bool mMustWaitForMedia = true;  ///< the next block is the first one after a start or a jump
};

}  // namespace zedevirav
