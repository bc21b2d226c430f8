/// The player and the device renderer that it plays through.
#pragma once

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/HeardTimeline.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace zedevirav {

class PlayerTransport;

/// Plays one master stream, and others in step with it.
///
/// The control thread drives it, mostly the main thread. A start returns at once; playback begins when all streams are
/// ready, and not before the player has the device, if another one has it. What an effect or a listener asks for in the
/// middle of a start or a stop comes right behind it. Any thread may ask for its state.
class Player : public std::enable_shared_from_this<Player> {  // held by std::shared_ptr
protected:
    Player();

public:
    static void Initialize(int inThreadPriority);  // the priority is unused
    static void Terminate();
    static std::shared_ptr<Player> Create();
    virtual ~Player();  // stops; releases streams and sources

    virtual bool IsPlaying() const;
    virtual bool IsStartPending() const;
    virtual bool IsRecording() const;
    virtual bool IsRecordPending() const;
    virtual bool IsPaused() const;
    virtual bool IsScrubbing() const;
    virtual bool IsScrubPending() const;
    virtual bool IsStopped() const;
    virtual bool IsStopPending() const;
    virtual bool IsInputMonitoring() const { return mIsMonitoring; }
    virtual void SetInputMonitoring(bool);
    virtual void Pause();
    virtual void Unpause();
    virtual void StopSynchronous(bool inNotify, bool inFlag);  // callers pass (true, true)
    virtual std::int64_t GetSelectionStart() const;
    virtual std::int64_t GetSelectionEnd() const;
    virtual std::int64_t GetPosition() const;

    void Play();  // what the application calls
    void Record();
    void StopRecord();  // playback goes on when the streams can do that
    void StartScrubbing();
    void StopScrubbing();
    void Activate();
    void Deactivate();  // stops; a device that is connected hears nothing of it until it is active again
    void SetMasterPlaybackStream(boost::intrusive_ptr<PlaybackStream>);
    boost::intrusive_ptr<PlaybackStream> GetMasterPlaybackStream() const;
    void AddPlaybackStream(boost::intrusive_ptr<PlaybackStream>);
    void SetVideoPlaybackStream(boost::intrusive_ptr<VideoPlaybackStream>);
    boost::intrusive_ptr<VideoPlaybackStream> GetVideoPlaybackStream() const { return mVideoStream; }
    void SetSyncStreamingStateToMasterClock(bool);                       // unused: the streams always follow the master
    boost::intrusive_ptr<RealtimeMessageQueue> GetMessageQueue() const;  // the player's own
    void SetStartTime(std::int64_t);                                     // these go to every stream
    void SetEndTime(std::int64_t);
    void SetLoopBackTime(std::int64_t);
    void SetLooping(bool);
    void SetStopAtEndTime(bool);  // otherwise playback runs on in silence
    void SetPosition(std::int64_t);
    void SetSpeed(float);
    void SetSelection(std::int64_t inStart, std::int64_t inEnd);

private:
    friend class AudioDeviceRenderer;
    using Start = void (*)(PlayerTransport&);
    void Begin(Start inStart);
    bool IsHeard() const;  ///< nobody else has the device
    template <class Function>
    void ForEachStream(Function inFunction) const;
    template <class Setter>
    void SetTime(Setter inSetter, std::int64_t inTime) const;

    std::unique_ptr<PlayerTransport> mTransport;
    std::atomic<Start> mAwaitedStart{nullptr};  ///< what was asked for while another player had the device
    boost::intrusive_ptr<VideoPlaybackStream> mVideoStream;
    std::atomic<bool> mIsMonitoring{false};
    std::atomic<std::int64_t> mPosition{0}, mSelectionStart{0}, mSelectionEnd{0};  // without a master stream
};

/// Lets the device play one player at a time. When the device is unplugged, the player stops, and whoever listens to
/// its streams hears of it; a recording keeps what has come in.
class AudioDeviceRenderer {
public:
    static constexpr std::int32_t kMaxProcessingBlockSize = lumaudiodevice::kLongestCycle;
    static void Initialize() { Instance(); }
    static void Terminate();
    static void StopPlayer();                      // whoever holds it; a recording ends with its last samples
    static AudioDeviceRenderer& Instance();        // works before Initialize
    std::shared_ptr<Player> GetPlayer() const;     // empty at first
    bool CanBeRendered(float inSampleRate) const;  // whatever the device: its streams resample
    void SetAudioStreamWritesDirectlyToDeviceStreams(bool inWrites) { mStreamWritesToDevice = inWrites; }
    void RegisterPlaybackStream(boost::intrusive_ptr<PlaybackStream>);  // tells it about the device
    /// Empty: none. Returns when no cycle uses the old one any more.
    void ConnectToPlayer(std::shared_ptr<Player>);
    boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> GetInputStream() const;  // null without a device
    boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> GetOutputStream() const;
    HeardTimeline& GetHeardTimeline() { return mHeardTimeline; }  // of the player that has the device

    /// For a device that is driven by hand, whose time does not wait: returns when the next cycle will play what it
    /// should, because playback has begun and everything has been read. Control thread.
    void WaitForPlayer(std::uint32_t inSamples) const;

private:
    AudioDeviceRenderer() = default;
    ~AudioDeviceRenderer() { ConnectToPlayer(nullptr); }  // the device may go on for longer

    mutable std::mutex mLock;  // guards the pointer; the player is released outside it
    std::shared_ptr<Player> mPlayer;
    std::atomic<bool> mStreamWritesToDevice{false};
    HeardTimeline mHeardTimeline;
};

}  // namespace zedevirav
