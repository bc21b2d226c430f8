/// Playback streams and recording.
#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/rational.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <limits>
#include <memory>
#include <set>
#include <vector>

namespace zedevirav {

class Playable : public vidavad::utility::RefCountedObject {
public:
    static constexpr std::int64_t kInvalidPunchTime = std::numeric_limits<std::int64_t>::max();  // 2^63 - 1: none
    virtual void StartPending();
    virtual void RecordPending();
    virtual void Start();
    virtual void Record();
    virtual void Pause();
    virtual void Unpause();
    virtual void Stop(bool inNotify);
    virtual void StopRecord();
    virtual void StartScrubbing();
    virtual void StopScrubbing();
    virtual void SetLooping(bool);
    virtual void SetStartTime(std::int64_t);
    virtual void SetEndTime(std::int64_t);
    virtual void SetLoopBackTime(std::int64_t);
    virtual void SetPosition(std::int64_t);
    virtual void SetSpeed(float);  // negative: reverse
    virtual void SetDuration(std::int64_t);
    virtual std::int64_t GetDuration() const;
    virtual void SetSelection(std::int64_t inStart, std::int64_t inEnd);
    virtual void SetPunchInTime(std::int64_t);
    virtual void SetPunchOutTime(std::int64_t);
    virtual void SetStopAtEndTime(bool);
    virtual void SetInputMonitoring(bool);

    std::int64_t GetStartTime() const;
    std::int64_t GetEndTime() const;
    std::int64_t GetLoopBackTime() const;
    std::int64_t GetPosition() const;
    std::int64_t GetPunchInTime() const;
    std::int64_t GetPunchOutTime() const;
    float GetSpeed() const;
    bool GetStopAtEndTime() const;
    std::int64_t GetTimeScale() const;   // audio: sample rate; video: frame-rate numerator
    std::int64_t GetSampleSize() const;  // audio: block size; video: frame-rate denominator
    void SetSampleSize(std::int64_t);
    bool IsPlaying() const;  // also while paused or recording
    bool IsPaused() const;
    bool IsRecording() const;
    bool IsScrubbing() const;
    bool IsStopped() const;
    bool IsStartPending() const;
    bool IsStopPending() const;
    bool IsLooping() const;
    bool IsInputMonitoring() const;
    void SetLoopOnContentDuration(bool);
    void SetNotifyOnStop(bool);
    bool GetNotifyOnStop() const;                                        // true at first
    boost::intrusive_ptr<RealtimeMessageQueue> GetMessageQueue() const;  // this stream's own
    void PostFunction(boost::function<void()> inFunction);               // a DeferredFunctionMessage on it
protected:
    std::int64_t GetSelectionStart() const;
    std::int64_t GetSelectionEnd() const;
    bool GetLoopOnContentDuration() const;
};

class PlaybackStream : public Playable {
public:
    using Signal = boost::signals2::signal<void(const boost::intrusive_ptr<PlaybackStream>&)>;
    virtual void Process();  // player thread, when the stream starts
    virtual void PreRollMedia();
    virtual void PreRollMediaSynchronous();  // returns when ready
    virtual void StopSynchronous();
    virtual void Flush();                                         // drops prefetched frames, reads anew
    virtual bool GetDoStopRestart() const;                        // false
    virtual bool GetStopRestartOnDynamicPositionChanges() const;  // false
    virtual std::int64_t GetTotalDelay() const;                   // 0
    virtual void UpdateAutomation(std::int64_t inPosition);
    virtual void BroadcastEndTimeChanged();
    void BroadcastStreamReadySignal();
    void BroadcastStoppedSignal();
    bool IsStreamReady() const;
    Signal& GetStoppedSignal();
    Signal& GetStreamReadySignal();
    Signal& GetMediaChangedSignal();
    void SetMessageQueueProcessingThread(int inThread);  // 0 player thread, 1 device thread
protected:
    vidavad::threads::Gate mReadyGate{true};
    std::atomic<std::int32_t> mStreamReady{0};
    Signal mStreamReadySignal, mMediaChangedSignal, mStoppedSignal;
    vidavad::threads::RecursiveMutex mTransportMutex;  // held around Unpause
};

template <class T>
class PlaybackStreamTemplate : public PlaybackStream {
public:
    void SetPosition(std::int64_t) override;

protected:
    virtual void RecyclePrefetchBuffers(std::shared_ptr<StreamPrefetchQueue<T>> inQueue);
};

class AudioFileInterface : public virtual vidavad::utility::RefCountedInterface {  // slots in this order
public:
    virtual vidavad::UTF16String GetFullPath() = 0;
    virtual void Reset() = 0;
    virtual bool WriteChannels(std::int64_t inPosition, std::int64_t inCount,
                               const std::vector<float*>& inChannels) = 0;
    virtual void SetFormat(const zodedezezuriz::AudioFormat&) = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void EndWrite() = 0;
};

class AudioInputSource : public vidavad::utility::RefCountedObject {
public:
    using ReadySignal = boost::signals2::signal<void(const boost::intrusive_ptr<AudioFileInterface>&)>;
    AudioInputSource(const zodedezezuriz::AudioChannelLayout&, std::int64_t inSampleRate,
                     boost::intrusive_ptr<AudioFileInterface>);
    AudioInputSource(const zodedezezuriz::AudioFormat&, boost::intrusive_ptr<AudioFileInterface>);
    void Start();
    void PrepareForStopRecord();
    boost::intrusive_ptr<AudioFileInterface> GetAudioFileInterface() const;
    ReadySignal& GetAudioInputSourceReadySignal();  // control thread, after EndWrite
};

class AudioPlaybackStream : public PlaybackStreamTemplate<AudioFrame*> {
public:
    using QueueEntry = PrefetchQueue<AudioFrame*, AudioStreamPrefetchQueue>;

    class RecordMessage : public RealtimeMessage {
    public:
        std::int64_t GetBufferOffset() const;  // position of the first sample
        std::int64_t GetBufferContentSize() const;
        float* const* GetBuffer() const;
        Result ExecuteOnControlThread() override;  // writes the buffer out, then content size 0
    };

    AudioPlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize, const PrefetchSourceVector<AudioFrame*>&,
                        std::int64_t inDuration, std::uint64_t inChannelBuffersPerFrame,
                        bool inFlag);                                                          // flag: always true
    explicit AudioPlaybackStream(boost::intrusive_ptr<AudioPlaybackStream> inPrefetchStream);  // null allowed
    ~AudioPlaybackStream() override;
    void Init(std::int64_t inSampleRate, std::int64_t inBlockSize, const PrefetchSourceVector<AudioFrame*>&,
              std::int64_t inDuration);
    void SetAudioFormat(const zodedezezuriz::AudioFormat&);
    const zodedezezuriz::AudioFormat& GetAudioFormat() const;
    std::uint64_t GetNumChannels() const;

    bool GetAudioData(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers);
    int GetNumSources() const;
    void SetResetPrefetchOnDataMiss(bool);
    void ResetPrefetch(int inReserved, int inSource);
    void SetInitialDelay(int inSource, std::int64_t);
    std::int64_t GetInitialDelay(int inSource) const;
    void SetHandleReverseAndAutoFades(bool);
    void SetMuteWhenNotMonitoring(bool);

    bool TakesRecordingInput() const;  // true
    void SetInputSource(boost::intrusive_ptr<AudioInputSource>);
    boost::intrusive_ptr<AudioInputSource> GetAudioInputSource() const;
    bool PutAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels);  // false: dropped
    void SetCanPunchIn(bool);
    void SetCanPunchOut(bool);
    virtual bool CanRecord() const;
    virtual bool IsArmedForRecord() const;
    virtual bool WantsAllAvailableInputs() const;  // false
    virtual boost::intrusive_ptr<RealtimeMessage> CreateRecordMessage();
    boost::intrusive_ptr<RealtimeMessage> CreatePostMessageOnRecordingQueueMessage(
        boost::intrusive_ptr<RealtimeMessage>);
    boost::intrusive_ptr<AudioPlaybackStream> GetRecordingMessageQueueControlStream();
    std::int64_t GetCurrentRenderPosition() const;
    void GetFadeInOutScrubRequest(std::int64_t inPosition, std::int64_t inCount, bool& outFadeIn, bool& outFadeOut,
                                  float& ioSpeed);
    void SetExtraDeviceChannelOutput(const std::set<int>& inChannels, bool inUpdate);
    void SetInputLatency(std::int64_t);
    std::int64_t GetInputLatency() const;
    void SetOutputLatency(std::int64_t);
    std::int64_t GetOutputLatency() const;
    void SetIsMME(bool);
    bool IsMME() const;  // false on Linux
protected:
    virtual bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers);
    virtual bool HonorLoopOnContentDuration() const;
    virtual void PassThroughRecordingFinishedGate(boost::intrusive_ptr<RealtimeMessageQueue> inQueue);
    std::vector<QueueEntry*> mPrefetchQueues;  // replaced together, under the stream's lock
    std::int32_t mPrefetchQueueCount = 0;
    std::unique_ptr<AudioFrame*[]> mCurrentFrames;  // one per queue, null at first
    std::unique_ptr<ScopedAudioBuffer> mScratch;    // channel buffers per frame x block size
};

class VideoPlaybackStream : public PlaybackStreamTemplate<VideoFrame*> {
public:
    using RenderCallback = boost::function<void(boost::shared_ptr<VideoFrameData>, boost::rational<std::int64_t>)>;
    VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize, const PrefetchSourceVector<VideoFrame*>&,
                        std::int64_t inDuration);
    void SetPrefetchCorrection(bool);  // skip frames to keep up
    virtual bool GetFrameBuffer(int inSource, std::int64_t inFrame, VideoFrame** outFrame);
    virtual bool UpdateFrameOnStopped();
    virtual void RenderFrame(const boost::rational<std::int64_t>& inPosition, RenderCallback);
};

}  // namespace zedevirav
