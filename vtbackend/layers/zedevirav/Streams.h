/// Playback streams and recording.
#pragma once

#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/rational.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <chrono>
#include <limits>
#include <memory>
#include <type_traits>
#include <vector>

namespace zedevirav {

class PlayerTransport;
class QueuePump;
template <class T>
class StreamReading;

/// What can be played: the state of a transport, and nothing that plays.
///
/// The player calls its operations on the control thread, in this order: RecordPending, StartPending, PreRollMedia,
/// Record, Start; then Process on the playback thread; and when every stream is ready, they play. A stream without a
/// player plays from its Start on. Any thread may ask.
class Playable : public vidavad::utility::RefCountedObject {
public:
    static constexpr std::int64_t kInvalidPunchTime = std::numeric_limits<std::int64_t>::max();  // 2^63 - 1: none
    ~Playable() override;
    virtual void StartPending() { mProgress = Progress::kStarts; }
    virtual void RecordPending() {}
    virtual void Start();
    virtual void Record() { Set(mIsRecording, true); }
    virtual void Pause() { mIsPaused = true; }
    virtual void Unpause() { mIsPaused = false; }
    virtual void Stop(bool inNotify);
    virtual void StopRecord() { Set(mIsRecording, false); }
    virtual void StartScrubbing() { Set(mIsScrubbing, true); }
    virtual void StopScrubbing() { Set(mIsScrubbing, false); }
    virtual void SetLooping(bool inLooping) { Set(mIsLooping, inLooping); }
    virtual void SetStartTime(std::int64_t inTime) { Set(mStartTime, inTime); }
    virtual void SetEndTime(std::int64_t inTime) { Set(mEndTime, inTime); }
    virtual void SetLoopBackTime(std::int64_t inTime) { Set(mLoopBackTime, inTime); }
    virtual void SetPosition(std::int64_t inPosition) { mPosition = inPosition; }
    virtual void SetSpeed(float);  // negative: reverse
    virtual void SetDuration(std::int64_t inDuration) { Set(mDuration, inDuration); }
    virtual std::int64_t GetDuration() const { return mDuration; }
    virtual void SetSelection(std::int64_t inStart, std::int64_t inEnd);
    virtual void SetPunchInTime(std::int64_t inTime) { mPunchInTime = inTime; }
    virtual void SetPunchOutTime(std::int64_t inTime) { mPunchOutTime = inTime; }
    virtual void SetStopAtEndTime(bool inStops) { Set(mStopsAtEndTime, inStops); }
    virtual void SetInputMonitoring(bool inMonitoring) { mIsInputMonitoring = inMonitoring; }

    std::int64_t GetStartTime() const { return mStartTime; }  // where playing began
    std::int64_t GetEndTime() const { return HasEndTime() ? mEndTime.load() : GetDuration(); }
    bool HasEndTime() const { return mEndTime != kInvalidPunchTime; }  // false: it ends with its media
    std::int64_t GetLoopBackTime() const { return mLoopBackTime; }
    std::int64_t GetPosition() const { return mPosition; }  // moves while it plays
    std::int64_t GetSelectionStart() const { return mSelectionStart; }
    std::int64_t GetSelectionEnd() const { return mSelectionEnd; }
    std::int64_t GetPunchInTime() const { return mPunchInTime; }
    std::int64_t GetPunchOutTime() const { return mPunchOutTime; }
    float GetSpeed() const { return mSpeed; }
    /// What is recorded comes in as fast as ever, and forwards.
    float GetHeardSpeed() const { return mIsRecording ? 1.0f : mSpeed.load(); }
    bool GetStopAtEndTime() const { return mStopsAtEndTime; }
    std::int64_t GetTimeScale() const { return mTimeScale; }    // audio: sample rate; video: frame-rate numerator
    std::int64_t GetSampleSize() const { return mSampleSize; }  // audio: block size; video: frame-rate denominator
    void SetSampleSize(std::int64_t inSize) { mSampleSize = inSize; }
    bool IsPlaying() const { return mProgress == Progress::kPlays; }  // also while paused or recording
    bool IsPaused() const { return mIsPaused; }
    bool IsRecording() const { return mIsRecording; }
    bool IsScrubbing() const { return mIsScrubbing; }
    /// By a pause, in which one may scrub. A recording waits there.
    bool IsHeld() const { return mIsPaused && (!mIsScrubbing || mIsRecording); }
    bool IsStopped() const { return !IsUnderWay() && !mIsScrubbing; }
    bool IsStartPending() const { return mProgress == Progress::kStarts; }
    /// It plays, or will soon: the playback thread turns one into the other at any moment.
    bool IsUnderWay() const { return mProgress != Progress::kRests; }
    bool IsStopPending() const { return mIsStopPending; }
    bool IsLooping() const { return mIsLooping; }
    bool IsInputMonitoring() const { return mIsInputMonitoring; }
    void SetLoopOnContentDuration(bool inLoops) { Set(mLoopsOnContentDuration, inLoops); }
    void SetNotifyOnStop(bool inNotifies) { mNotifiesOnStop = inNotifies; }
    bool GetNotifyOnStop() const { return mNotifiesOnStop; }             // true at first
    boost::intrusive_ptr<RealtimeMessageQueue> GetMessageQueue() const;  // this stream's own
    void PostFunction(boost::function<void()> inFunction);               // a DeferredFunctionMessage on it

protected:
    Playable();
    bool GetLoopOnContentDuration() const { return mLoopsOnContentDuration; }
    void SetTimeScale(std::int64_t inScale) { mTimeScale = inScale; }
    QueuePump& GetQueuePump() const { return *mQueuePump; }
    float GetMovingSpeed() const { return mMovingSpeed; }  // the last one that wasn't 0
    /// Something has been set that decides on what is heard next. Control thread.
    virtual void OrderChanged() {}
    template <class Value>
    void Set(std::atomic<Value>& outValue, std::type_identity_t<Value> inValue) {
        outValue = inValue;
        OrderChanged();
    }

    std::atomic<bool> mIsRecording{false};

private:
    friend class PlayerTransport;
    enum class Progress { kRests, kStarts, kPlays };

    std::atomic<Progress> mProgress{Progress::kRests};
    std::atomic<std::int64_t> mStartTime{0}, mEndTime{kInvalidPunchTime}, mLoopBackTime{0}, mPosition{0}, mDuration{0};
    std::atomic<std::int64_t> mPunchInTime{kInvalidPunchTime}, mPunchOutTime{kInvalidPunchTime};
    std::atomic<std::int64_t> mSelectionStart{0}, mSelectionEnd{0}, mTimeScale{0}, mSampleSize{0};
    std::atomic<float> mSpeed{1.0f}, mMovingSpeed{1.0f};
    std::atomic<bool> mIsPaused{false}, mIsScrubbing{false}, mIsStopPending{false}, mIsLooping{false};
    std::atomic<bool> mIsInputMonitoring{false};
    std::atomic<bool> mStopsAtEndTime{false}, mLoopsOnContentDuration{false}, mNotifiesOnStop{true};
    const std::unique_ptr<QueuePump> mQueuePump;
};

/// A stream of a player. The signals are raised on the main thread.
class PlaybackStream : public Playable {
public:
    using Signal = boost::signals2::signal<void(const boost::intrusive_ptr<PlaybackStream>&)>;
    void StartPending() override;
    void Start() override;
    void Stop(bool inNotify) override;
    virtual void Process();                    // playback thread, when the stream starts: returns when it is ready
    virtual void PreRollMedia() {}             // control thread: begins to read ahead
    virtual void PreRollMediaSynchronous() {}  // returns when what comes first has been read
    virtual void StopSynchronous() {}          // after Stop: returns when nothing is read any more
    virtual void Flush() {}                    // the media has changed: what was read ahead is read anew
    /// Whether a new position while playing takes a new start.
    virtual bool GetDoStopRestart() const { return false; }
    virtual std::int64_t GetTotalDelay() const { return 0; }
    /// What takes time needs audio before the first sample that is heard: so many samples are rendered before a
    /// position, and nobody hears them. Control thread.
    virtual std::int64_t GetLeadIn(std::int64_t) const { return 0; }
    /// Renders the first ones of them, and returns how many. 0: not now. Between two cycles.
    virtual std::int64_t RenderLeadIn(std::int64_t, std::int64_t inCount) { return inCount; }
    virtual void UpdateAutomation(std::int64_t) {}
    virtual void BroadcastEndTimeChanged() {}  // nobody listens
    void BroadcastStreamReadySignal();
    void BroadcastStoppedSignal();  // once a run, however often it is called
    bool IsStreamReady() const { return mStreamReady == 1; }
    Signal& GetStoppedSignal() { return mStoppedSignal; }
    Signal& GetStreamReadySignal() { return mStreamReadySignal; }
    Signal& GetMediaChangedSignal() { return mMediaChangedSignal; }  // the player starts anew from where it is
    Signal& GetAbortedSignal() { return mAbortedSignal; }            // what it plays can be read no further
    void SetMessageQueueProcessingThread(int inThread);  // 0 playback thread, 1 device thread, between two blocks

protected:
    /// Control thread, while nothing plays: what waits in the stream's queue takes effect, and what is posted from then
    /// on does at once.
    void RunWaitingMessages();
    virtual bool AreSourcesReady() const { return true; }
    /// Whether all has been read that the next samples from a place on take. The render side, too.
    virtual bool HasMedia(const PlayOrder::Place&, std::int64_t) const { return true; }

    /// What follows from the settings. Whoever changes the answer otherwise, such as the media's length, calls
    /// OrderChanged.
    virtual PlayOrder MakePlayOrder() const;
    /// The order is another one: that of the player, which is its master's, or without one this stream's own. Its times
    /// are in the units of this stream. Control thread.
    virtual void FollowOrder(const PlayOrder&) {}
    void OrderChanged() override;
    bool HasPlayer() const { return mPlayer; }

    std::atomic<std::int32_t> mStreamReady{0};
    Signal mStreamReadySignal, mMediaChangedSignal, mStoppedSignal, mAbortedSignal;
    vidavad::threads::RecursiveMutex mTransportMutex;  // held around Unpause

private:
    friend class PlayerTransport;
    virtual void FollowMedia() {}  // control thread, at rest: the media may have another format by now
    /// The render side: where the next block begins.
    virtual void MoveTo(const PlayOrder::Place&, bool /*inIsJump*/) {}
    /// So many samples are rendered before the next block is heard.
    virtual void SetLeadIn(std::int64_t) {}
    /// Whether it stands where playback is heard, and not where it is rendered.
    virtual bool IsSeen() const { return false; }
    void SetRenderPosition(std::int64_t inPosition) { mRenderPosition = inPosition; }

    std::atomic<bool> mHasToldStop{true};
    PlayerTransport* mPlayer = nullptr;  // the control thread's

protected:
    std::atomic<std::int64_t> mRenderPosition{0};  // of the block that is being rendered; 0 without a player
};

/// A stream with sources, from which it reads ahead.
template <class T>
class PlaybackStreamTemplate : public PlaybackStream {
public:
    ~PlaybackStreamTemplate() override;
    void SetPosition(std::int64_t) override;
    void PreRollMedia() override;
    void PreRollMediaSynchronous() override;
    void Start() override;
    void Stop(bool inNotify) override;
    void StartScrubbing() override;
    void StopScrubbing() override;
    void Flush() override;

protected:
    PlaybackStreamTemplate();
    bool AreSourcesReady() const override;
    void FollowOrder(const PlayOrder& inOrder) override;
    void MoveTo(const PlayOrder::Place& inPlace, bool inIsJump) override;
    void SetLeadIn(std::int64_t inSamples) override;

    void StartReading();  // from the position on
    void StopReading();
    StreamReading<T>& GetReading() const { return *mReading; }

private:
    const std::unique_ptr<StreamReading<T>> mReading;
    bool mIsReading = false;
};
extern template class PlaybackStreamTemplate<AudioFrame*>;
extern template class PlaybackStreamTemplate<VideoFrame*>;

/// The file that a recording is written to. The positions are the file's own: they begin at 0 and have no gaps.
class AudioFileInterface : public virtual vidavad::utility::RefCountedInterface {  // slots in this order
public:
    virtual vidavad::UTF16String GetFullPath() = 0;
    virtual void Reset() = 0;
    virtual bool WriteChannels(std::int64_t inPosition, std::int64_t inCount,
                               const std::vector<float*>& inChannels) = 0;
    virtual void SetFormat(const zodedezezuriz::AudioFormat&) = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void EndWrite() = 0;
    /// What is refused from now on is lost: a recording has ended, and waits for its last samples.
    virtual void PrepareForLastWrites() {}
    /// How far on the timeline what is written from now on lies from where it would join the first samples. 0 at first.
    virtual void SetShift(std::int64_t) {}
};

/// Where a stream's recordings go. The control thread's, but for what the thread for recording writes.
class AudioInputSource : public vidavad::utility::RefCountedObject {
public:
    using ReadySignal =
        boost::signals2::signal<void(const boost::intrusive_ptr<AudioFileInterface>&), vidavad::utility::CallEach>;
    AudioInputSource(const zodedezezuriz::AudioChannelLayout&, std::int64_t inSampleRate,
                     boost::intrusive_ptr<AudioFileInterface>);
    AudioInputSource(const zodedezezuriz::AudioFormat&, boost::intrusive_ptr<AudioFileInterface>);
    /// A recording begins: the file starts anew if it has ended, or has samples, which somebody may be using.
    void Start();
    /// What has been recorded is written soon, and the buffers are not filled up first: the stop that follows is short.
    void PrepareForStopRecord() { mWritesSoon = true; }
    boost::intrusive_ptr<AudioFileInterface> GetAudioFileInterface() const { return mFile; }
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    /// Once for each recording, after EndWrite, also when nothing was recorded.
    ReadySignal& GetAudioInputSourceReadySignal() { return mReadySignal; }

private:
    friend class AudioRecording;
    /// The thread for recording. False: not accepted, or not all of it.
    bool Write(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels);
    void EndFile();

    const zodedezezuriz::AudioFormat mFormat;
    const boost::intrusive_ptr<AudioFileInterface> mFile;
    ReadySignal mReadySignal;
    std::atomic<bool> mWritesSoon{false}, mHasFileEnded{false};
};

class AudioRecording;

/// Plays what its sources give, or what a subclass renders, and records.
///
/// Samples are read and put in on the render side, by one thread at a time; all else belongs to the control thread.
class AudioPlaybackStream : public PlaybackStreamTemplate<AudioFrame*> {
public:
    using QueueEntry = PrefetchQueue<AudioFrame*, AudioStreamPrefetchQueue>;

    /// Comes to the control side again and again until the recording is over, and tells the stream there how far it has
    /// come: once for all that has been written since the last time.
    class RecordMessage : public RealtimeMessage {
    public:
        explicit RecordMessage(boost::intrusive_ptr<AudioPlaybackStream> inStream);
        Result ExecuteOnControlThread() override;

    private:
        const boost::intrusive_ptr<AudioPlaybackStream> mStream;
        const std::shared_ptr<AudioRecording> mRecording;
    };

    AudioPlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize, const PrefetchSourceVector<AudioFrame*>&,
                        std::int64_t inDuration, std::uint64_t inChannelBuffersPerFrame,
                        bool inFlag);                                                          // flag: always true
    explicit AudioPlaybackStream(boost::intrusive_ptr<AudioPlaybackStream> inPrefetchStream);  // null allowed
    ~AudioPlaybackStream() override;
    void Init(std::int64_t inSampleRate, std::int64_t inBlockSize, const PrefetchSourceVector<AudioFrame*>&,
              std::int64_t inDuration);
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) { mFormat = inFormat; }
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    std::uint64_t GetNumChannels() const { return mFormat.GetChannelCount(); }

    /// A block of one source, which the caller may overwrite; it stays until the next call. False: some of it is not
    /// there, and silent.
    /// While looping it goes on at the loop's start. Without sources there is silence.
    bool GetAudioData(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers);
    int GetNumSources() const;
    virtual void ResetPrefetch(int inReserved, int inSource);  // its media has changed. The render side too
    /// How far ahead of the playing position the source is read from.
    void SetInitialDelay(int inSource, std::int64_t);
    std::int64_t GetInitialDelay(int inSource) const;
    virtual PlayListData GetPlayList() const;  // that of its first source, which a player follows
    void SetHandleReverseAndAutoFades(bool inHandles) { mHandlesReverse = inHandles; }  // false at first

    bool TakesRecordingInput() const { return true; }
    void SetInputSource(boost::intrusive_ptr<AudioInputSource> inSource) { mInputSource = std::move(inSource); }
    boost::intrusive_ptr<AudioInputSource> GetAudioInputSource() const { return mInputSource; }
    /// Recorded samples have no gaps in their file, wherever they lie. False: the disk has not taken the earlier ones
    /// yet, so these are lost, and silence takes their place. Who has none for now puts in 0, and the earlier ones
    /// don't wait for them.
    bool PutAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels);
    /// Puts in what the device has kept: its input comes in also when nobody can render, or nothing more is heard. The
    /// render side.
    virtual void TakeInput() {}
    void FetchInput();  // the same from the control side
    /// False as long as it is worth waiting before so much more is put in.
    virtual bool HasRoomForRecording(std::int64_t inCount) const;
    void SetCanPunchIn(bool inCan) { mCanPunchIn = inCan; }
    void SetCanPunchOut(bool inCan) { mCanPunchOut = inCan; }
    bool CanPunchIn() const { return mCanPunchIn; }
    bool CanPunchOut() const { return mCanPunchOut; }
    virtual bool CanRecord() const { return mInputSource != nullptr; }
    virtual bool IsArmedForRecord() const { return CanRecord(); }
    virtual bool WantsAllAvailableInputs() const { return false; }
    virtual boost::intrusive_ptr<RealtimeMessage> CreateRecordMessage() { return new RecordMessage(this); }
    /// Brings a record message to the queue where those of this recording run.
    boost::intrusive_ptr<RealtimeMessage> CreatePostMessageOnRecordingQueueMessage(
        boost::intrusive_ptr<RealtimeMessage>);
    /// Returns when a recording that was stopped is over: written, and told to the stream. The queue is not needed.
    virtual void PassThroughRecordingFinishedGate(boost::intrusive_ptr<RealtimeMessageQueue> inQueue);
    boost::intrusive_ptr<AudioPlaybackStream> GetRecordingMessageQueueControlStream() { return this; }
    std::int64_t GetCurrentRenderPosition() const { return mRenderPosition; }
    /// Whether the block joins the one before, and the one behind it; where not, it is faded.
    void GetFadeInOutScrubRequest(std::int64_t inPosition, std::int64_t inCount, bool& outFadeIn, bool& outFadeOut,
                                  float& ioSpeed);
    void SetInputLatency(std::int64_t inSamples) { mInputLatency = inSamples; }
    std::int64_t GetInputLatency() const { return mInputLatency; }
    void SetOutputLatency(std::int64_t inSamples) { mOutputLatency = inSamples; }
    std::int64_t GetOutputLatency() const { return mOutputLatency; }
    void SetIsMME(bool inIs) { mIsMME = inIs; }
    bool IsMME() const { return mIsMME; }  // false on Linux

    void RecordPending() override;
    void StopRecord() override;

protected:
    friend class PlayerTransport;
    struct QueueSet;

    virtual bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers);
    virtual bool HonorLoopOnContentDuration() const { return false; }

    struct Source {
        int number;  ///< to ask for it with
        std::shared_ptr<QueueEntry> entry;
    };
    using Sources = std::vector<Source>;

    /// From now on the latter are read from, and the former no more. Gives the set for the render side, which still
    /// has all that it had: nothing else is looked at, however many sources there are. Control thread.
    std::shared_ptr<QueueSet> ExchangeSources(const Sources& inLeft, const Sources& inNew);
    /// Where on the timeline the media of a source lies now. Control thread.
    void MoveSource(const QueueEntry& inEntry, std::int64_t inStart, std::int64_t inEnd);
    /// Between two blocks on the render side: installs the set and hands back the old one. Sources that have left end
    /// with the last set that they are in, on the control side.
    void SwapPrefetchQueues(std::shared_ptr<QueueSet>& ioSet) { mQueues.swap(ioSet); }

    bool HasMedia(const PlayOrder::Place& inPlace, std::int64_t inCount) const override;
    PlayOrder MakePlayOrder() const override;
    void FollowOrder(const PlayOrder& inOrder) override;

    /// The first sample has been put in, for that position. Control thread, as the next.
    virtual void OnRecordingBegun(std::int64_t /*inPosition*/) {}
    /// So many samples more have been written; the first one was put in for the position.
    virtual void OnRecorded(std::int64_t /*inPosition*/, std::int64_t /*inCount*/) {}

private:
    struct Block;

    void PrepareBlock();
    void FollowRecording(AudioRecording& ioRecording);

    zodedezezuriz::AudioFormat mFormat;
    std::shared_ptr<QueueSet> mLatestQueues;      // the control side's
    std::shared_ptr<QueueSet> mQueues;            // the render side's while it plays
    Sources mFixedSources;                        // those that it began with
    std::size_t mMostChannels = 0;                // of the sources that there were
    std::vector<std::unique_ptr<Block>> mBlocks;  // the render side may still use an earlier one
    std::atomic<Block*> mBlock{nullptr};          // null until it is started
    std::atomic<bool> mHandlesReverse{false};
    bool mCanPunchIn = false, mCanPunchOut = false, mIsMME = false;
    std::atomic<std::int64_t> mInputLatency{0}, mOutputLatency{0};
    std::int64_t mJoinedPosition = kInvalidPunchTime;  // where the scrubbed block before ended

    boost::intrusive_ptr<AudioInputSource> mInputSource;
    // The one before stays as long: the render side may be about to leave it.
    std::shared_ptr<AudioRecording> mRecording, mRecordingBefore;
    std::atomic<AudioRecording*> mRecordingInput{nullptr};
};

/// Shows pictures with their sound: its position is that of what is heard, however late the device plays it. Whoever
/// jumps sees the picture there at once, and it waits for the sound.
class VideoPlaybackStream : public PlaybackStreamTemplate<VideoFrame*> {
public:
    using RenderCallback = boost::function<void(boost::shared_ptr<VideoFrameData>, boost::rational<std::int64_t>)>;
    VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize, const PrefetchSourceVector<VideoFrame*>&,
                        std::int64_t inDuration);
    ~VideoPlaybackStream() override;
    void StartPending() override;
    void StartScrubbing() override;
    void StopSynchronous() override;
    /// One thread. The frame stays until the next call for its source, and its picture as long as somebody has it.
    virtual bool GetFrameBuffer(int inSource, std::int64_t inFrame, VideoFrame** outFrame);
    /// Whether the picture follows the position while it is stopped.
    virtual bool UpdateFrameOnStopped() { return false; }
    virtual void RenderFrame(const boost::rational<std::int64_t>&, RenderCallback) {}

protected:
    // The sound comes first: it waits a moment for the pictures when it starts, and then they join in.
    bool AreSourcesReady() const override;
    bool HasMedia(const PlayOrder::Place&, std::int64_t) const override { return true; }
    /// Lets pictures be read anew: all, or only those that were missing. Any thread may call it, also when the stream
    /// is gone.
    boost::function<void(bool inOnlyMissing)> GetFlush() const;

private:
    bool IsSeen() const override { return true; }

    struct Source;
    std::vector<std::unique_ptr<Source>> mSources;
    std::atomic<std::chrono::steady_clock::time_point> mAwaitedSince{};
};

}  // namespace zedevirav
