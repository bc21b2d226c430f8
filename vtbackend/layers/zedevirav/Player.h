/// The player and the device renderer that it plays through.
#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace lumaudiodevice {
class AudioDeviceStream;
}

namespace zedevirav {

class Player {  // held by std::shared_ptr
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
    virtual bool IsInputMonitoring() const;
    virtual void SetInputMonitoring(bool);
    virtual void Pause();
    virtual void Unpause();
    virtual void StopSynchronous(bool inNotify, bool inFlag);  // callers pass (true, true)
    virtual std::int64_t GetSelectionStart() const;
    virtual std::int64_t GetSelectionEnd() const;
    virtual std::int64_t GetPosition() const;

    void Play();  // what the application calls
    void Record();
    void StartScrubbing();
    void StopScrubbing();
    void Activate();
    void Deactivate();
    void SetMasterPlaybackStream(boost::intrusive_ptr<PlaybackStream>);
    boost::intrusive_ptr<PlaybackStream> GetMasterPlaybackStream() const;
    void AddPlaybackStream(boost::intrusive_ptr<PlaybackStream>);
    void SetVideoPlaybackStream(boost::intrusive_ptr<VideoPlaybackStream>);
    void SetSyncStreamingStateToMasterClock(bool);
    boost::intrusive_ptr<RealtimeMessageQueue> GetMessageQueue() const;  // the player's own
    void SetStartTime(std::int64_t);                                     // these go to every stream
    void SetEndTime(std::int64_t);
    void SetLoopBackTime(std::int64_t);
    void SetLooping(bool);
    void SetPosition(std::int64_t);
    void SetSpeed(float);
    void SetSelection(std::int64_t inStart, std::int64_t inEnd);

private:
    enum class Transport { kStopped, kPlaying, kRecording, kScrubbing };

    // The control side writes these, every thread may ask.
    std::atomic<Transport> mTransport{Transport::kStopped};
    std::atomic<bool> mPaused{false}, mMonitoring{false};
    std::atomic<std::int64_t> mSelectionStart{0}, mSelectionEnd{0}, mPosition{0};
};

class AudioDeviceRenderer {
public:
    static constexpr std::int32_t kMaxProcessingBlockSize = 8192;
    static void Initialize();
    static void Terminate();
    static AudioDeviceRenderer& Instance();     // works before Initialize
    std::shared_ptr<Player> GetPlayer() const;  // empty at first
    bool CanBeRendered(float inSampleRate) const;
    void SetAudioStreamWritesDirectlyToDeviceStreams(bool);
    void RegisterPlaybackStream(boost::intrusive_ptr<PlaybackStream>);
    void ConnectToPlayer(std::shared_ptr<Player>);                                   // empty: none
    boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> GetInputStream() const;  // null without a device
    boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> GetOutputStream() const;

private:
    AudioDeviceRenderer() = default;

    mutable std::mutex mLock;  // guards the pointer; the player is released outside it
    std::shared_ptr<Player> mPlayer;
};

}  // namespace zedevirav
