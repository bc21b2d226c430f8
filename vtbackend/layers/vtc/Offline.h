/// Effects that read and write whole recordings, and the makers of analysers and processors.
#pragma once

#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtc {

class OfflineIInterface : public vidavad::utility::RefCountedObject {  // slots in this order
public:
    virtual std::uint64_t GetChannelCount() = 0;
    virtual bool GetAudio(float* const* outChannels, std::uint64_t inChannels, std::int64_t inPosition,
                          int inCount) = 0;
};
class OfflineOInterface : public vidavad::utility::RefCountedObject {
public:
    virtual std::uint64_t GetChannelCount() = 0;
    virtual void SetOpenToWrite(bool) = 0;
    virtual void Flush() = 0;  // waits until all is taken or the output is closed
    virtual int PutAudio(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                         int inCount) = 0;
};
/// A ring between an effect's thread, which writes, and one reader. Neither holds a lock while it copies, and a reader
/// that does not wait takes none at all: it may be the device.
class DefaultOfflineWriter : public OfflineOInterface {  // slots continue in this order
public:
    std::uint64_t GetChannelCount() override { return mRings.size(); }
    void SetOpenToWrite(bool) override;
    void Flush() override;
    int PutAudio(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                 int inCount) override;                                 // 0 when closed, or full for 50 ms
    virtual void Initialize(std::uint64_t inChannels, int inCapacity);  // at rest
    /// Returns the frames that there are; the rest of the buffers is cleared.
    virtual int GetAudio(float* const* outChannels, std::uint64_t inChannels, int inMaximum);
    virtual void SetStartAdjust(std::int64_t inFrames) { mStartAdjust = inFrames; }
    virtual std::int64_t GetStartAdjust() const { return mStartAdjust; }
    boost::signals2::signal<void()>& GetMediaReadySignal() { return mMediaReadySignal; }
    void SetReadWait(int inMilliseconds) { mReadWait = inMilliseconds; }  // how long GetAudio may wait; 0 at first
protected:
    /// The frames that can be written now, after a wait for the first; only the writer makes them fewer.
    int WaitForRoom();
    void Append(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset, int inCount);
    int GetCapacity() const { return mCapacity; }
    int GetFill() const { return mFill; }

private:
    std::vector<std::vector<float>> mRings;
    int mCapacity = 0, mWriteIndex = 0, mReadIndex = 0;
    std::atomic<int> mFill{0}, mReadWait{0};
    std::atomic<std::int64_t> mStartAdjust{0};
    vidavad::threads::Gate mDataAvailable{false}, mSpaceAvailable{true};
    std::atomic<bool> mOpenToWrite{true};
    boost::signals2::signal<void()> mMediaReadySignal;
};

class AudioOfflineComponent : public lumaudiofilterhost::AudioFilter {  // slots in this order
public:
    virtual void SetOfflineInput(boost::intrusive_ptr<OfflineIInterface>) = 0;  // null detaches
    virtual void SetOfflineOutput(boost::intrusive_ptr<OfflineOInterface>) = 0;
    virtual void GetOfflineCompletionText(vidavad::UTF16String& outText) = 0;
    virtual void StartOfflineProcessing(std::int64_t inStart, std::int64_t inLength) = 0;
    virtual bool OwnsProgressAndCancel() = 0;
    virtual void SetProgressTarget(volatile float& outPercent) = 0;
    virtual void CancelOfflineProcessing() = 0;  // any thread
    virtual bool OfflineProcessFinished() = 0;
};

class DSPKernelFactory {  // the caller owns the result; null when unknown
public:
    static dsp::DSPAnalyzer* CreateAnalyzer(const vidavad::UTF8String& inName, float inSampleRate, int inChannels);
    static dsp::DSPProcess* CreateProcessor(const vidavad::UTF8String& inName, float inSampleRate, int inChannels);
    using AnalyzerMaker = boost::function<dsp::DSPAnalyzer*(float, int)>;
    using ProcessorMaker = boost::function<dsp::DSPProcess*(float, int)>;
    static void RegisterAnalyzer(const vidavad::UTF8String& inName, AnalyzerMaker);
    static void RegisterProcessor(const vidavad::UTF8String& inName, ProcessorMaker);
};

}  // namespace vtc
