#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"
#include "vtbackend/layers/zedevirav/Published.h"
#include "vtbackend/layers/zedevirav/ServiceThreads.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/function.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace lumaudiodevice {
class AudioDeviceStream;
}

namespace zedevirav {

/// Starts and stops the streams of a player and is their clock.
///
/// The control thread asks for a start; the playback thread lets the streams get ready and then sets the clock going;
/// the device's cycles pull the master stream and move the position. A stop first ends the other two, so that the
/// streams are at rest when they hear of it.
///
/// What is heard next is the matter of the master's play order, which all streams follow.
class PlayerTransport final : public ServiceThreads::Client {
public:
    using StreamPtr = boost::intrusive_ptr<PlaybackStream>;

    /// Gives the object that this one belongs to. It is kept as long as something runs that might end it, and what is
    /// posted does not run when it is gone.
    using GetOwner = boost::function<std::weak_ptr<void>()>;
    explicit PlayerTransport(GetOwner inGetOwner);
    ~PlayerTransport();
    PlayerTransport(const PlayerTransport&) = delete;
    PlayerTransport& operator=(const PlayerTransport&) = delete;

    // ---- Control thread
    void SetMaster(StreamPtr inStream);
    void AddStream(StreamPtr inStream);
    const StreamPtr& GetMaster() const { return mMaster; }
    const std::vector<StreamPtr>& GetStreams() const { return mStreams; }

    void Start(bool inRecords);
    void StopRecording();
    void Stop(bool inNotify);
    void Pause();
    void Unpause();
    void StartScrubbing();
    void StopScrubbing();
    void SetPosition(std::int64_t inPosition);
    /// A time of the master stream in those of another one, whose units may be pictures.
    std::int64_t ToTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const;
    std::int64_t ToEndTimeOf(const PlaybackStream& inStream, std::int64_t inTime) const;
    void SetActive(bool inIsActive);
    /// The master's settings have changed, or its media.
    void UpdateOrder();
    /// Waits until the next cycle of so many samples will be complete.
    void WaitForCycle(std::int64_t inSamples);

    // ---- Any thread
    bool IsStartPending() const { return mState == State::kStarting; }
    bool IsStopPending() const { return mIsStopping; }
    const boost::intrusive_ptr<RealtimeMessageQueue>& GetMessageQueue() const { return mQueuePump.GetQueue(); }

    // ---- The device's cycle
    void RunCycle(std::uint32_t inSamples, bool inStreamWritesToDevice);

    // ---- Playback thread
    bool HasWork() const override;
    Result Serve() override;

private:
    enum class State { kStopped, kStarting, kRunning, kEnded };

    std::shared_ptr<void> HoldOwner() const { return mGetOwner().lock(); }
    void ChangeStreams(const boost::function<void()>& inChange);
    void ComeToRest();
    void StartStreams(bool inRecords);
    void WaitForStreams();
    void StopStreams();
    void ResumeInputMonitoring();
    void Restart();
    void Abort();
    void PunchIn();
    void RunQueuesWithDevice(bool inWithDevice);
    void PrepareDevice();
    void MoveFromEnd();

    void MoveWithLeadIn(const boost::function<void()>& inMove);
    void BeginLeadIn();
    void SetLeadIn(std::int64_t inSamples);
    bool HasLeadIn() const;

    void GetReady();
    void RenderLeadIn();
    bool AllStreams(bool (*inCondition)(const PlaybackStream&)) const;
    void Begin();
    void TellEnd();

    PlayOrder::Place GetPlace(const PlaybackStream& inStream, const PlayOrder::Place& inPlace) const;
    double GetHeardSpeed(const PlayOrder& inOrder) const;
    bool HasMedia(PlayOrder::Place inPlace, std::int64_t inCount) const;
    bool IsReadyForCycle(std::int64_t inSamples);
    void PumpStreams();
    bool IsMoving() const;
    void Play(lumaudiodevice::AudioDeviceStream& ioOutput, std::int64_t inSamples, bool inStreamWritesToDevice);
    bool CanGoOn(std::int64_t inSamples);
    void ReachEnd();
    void Pull(std::int64_t inPosition, std::int64_t inCount, bool inStreamWritesToDevice);
    void MoveStreams(bool inIsJump);

    const GetOwner mGetOwner;
    QueuePump mQueuePump;  ///< the player's own queue

    /// The control thread changes them at rest.
    StreamPtr mMaster;
    AudioPlaybackStream* mAudioMaster = nullptr;  ///< null when the master is no audio
    std::vector<StreamPtr> mStreams;              ///< the master first
    boost::signals2::scoped_connection mMediaChanged, mMasterAborted;
    std::vector<boost::signals2::scoped_connection> mAborted;  ///< of the streams beside the master

    Published<PlayOrder> mOrder;
    std::atomic<State> mState{State::kStopped};
    std::atomic<bool> mIsStopping{false}, mIsActive{true};
    std::atomic<bool> mHasProcessed{false}, mMustTellEnd{false};
    vidavad::threads::Gate mServed{true};  ///< closed while the playback thread looks after the streams
    std::atomic<vidavad::threads::Gate*> mWaiting{nullptr};
    std::atomic<std::int64_t> mAwaitedSamples{0};

    std::atomic<bool> mMustBeHeard{true};  ///< nothing has been heard since a start, a pause or a lead-in
    /// Samples that are rendered before the next one is heard. The device waits for it.
    std::atomic<std::int64_t> mLeadIn{0};

    /// The device's: where playback stands, when nobody has moved it meanwhile.
    PlayOrder::Place mPlace;
    bool mIsReverse = false;
    std::atomic<bool> mMustWaitForMedia{true};  ///< the next block is the first one after a start or a jump
};

}  // namespace zedevirav
