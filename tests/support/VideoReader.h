/// A media file of numbered pictures, which come when the test wants them.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/zedevirav/Frames.h"

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

namespace test {

// The size only has to leave room for the number that Draw() writes at the start of a picture.
// Rates that are no whole number take both arguments, such as 30000 and 1001.
inline vtb::VideoFormat MakeVideoFormat(std::int64_t inNumerator = 25, std::int64_t inDenominator = 1) {
    vtb::VideoFormat format;
    format.SetSize(16, 8);
    format.SetFrameRate(inNumerator, inDenominator);
    return format;
}

/// Delivers at once, or asynchronously when the test says.
class VideoReader : public vtb::MediaReader {
public:
    using Ptr = boost::intrusive_ptr<VideoReader>;

    std::atomic<bool> isAsync{false}, throwsOnRequests{false};
    // Its result becomes that of ReadVideoFrame(). It is called without the lock, so it may block
    // there or ask the reader for its lists.
    std::function<bool(int)> onRead = [](int) { return true; };  // on the reading thread
    // A new quality starts the list afresh and each requested format adds its flags, so the order
    // of the calls can be seen: a quality and then two formats leave three entries.
    std::vector<int> qualitiesAndFlags;

    /// What the picture says; -1 when it is none.
    static int GetNumber(zedevirav::VideoFrameData& ioPicture) {
        auto& content = dynamic_cast<vtb::VideoFrameContent&>(ioPicture);
        // Asked before the memory is touched, since such pictures carry no number.
        if (content.IsBlackFrame() || content.IsNoOpFrame()) return -1;
        return *static_cast<const int*>(content.GetVideoFrameBaseAddress());
    }
    std::vector<int> GetAskedFrames() const {
        const std::lock_guard lock(mLock);
        return mAsked;
    }
    void ForgetAskedFrames() {
        const std::lock_guard lock(mLock);
        mAsked.clear();
    }
    void Deliver(int inFrame, bool inSucceeds) {
        std::pair<zedevirav::VideoFrame*, VideoFrameReadCallback> read;
        {
            const std::lock_guard lock(mLock);
            // Throws std::out_of_range if the frame isn't pending, because nobody asked for it or
            // it was delivered already.
            read = mPending.at(inFrame);
            // Removed before the callback runs, so that the callback no longer finds it counted as
            // pending and may ask for the same frame again.
            mPending.erase(inFrame);
        }
        if (inSucceeds) {
            auto& content = dynamic_cast<vtb::VideoFrameContent&>(*read.first->data);
            // Only a read that succeeds gets a buffer, and it must have it before Draw() writes
            // there.
            content.ReserveBuffer(mVideoFormat);
            Draw(inFrame, content);
        }
        // Called without the lock: the mutex isn't recursive, and a callback that asks the reader
        // for anything would wait for itself. A failed read gets a null picture.
        read.second(inFrame, inSucceeds ? read.first : nullptr);
    }

    /// What the reader never delivers keeps whoever asked for it, and he has the reader.
    void ForgetPending() {
        decltype(mPending) pending;  // goes when the lock has gone
        const std::lock_guard lock(mLock);
        // Swapped out instead of cleared, because destroying the callbacks may release objects
        // that call the reader or hold the last reference to it, which mustn't happen under its
        // own lock.
        pending.swap(mPending);
    }

    void SetVideoQuality(zodedezezuriz::RenderQuality inQuality) override {
        const std::lock_guard lock(mLock);
        qualitiesAndFlags = {inQuality};
    }
    void SetRequestedVideoFormat(vtb::VideoFormat, int inFlags) override {
        const std::lock_guard lock(mLock);
        qualitiesAndFlags.push_back(inFlags);
    }
    bool ReadVideoFrame(int inFrame, vtb::VideoFrameContent* outContent) override {
        {
            const std::lock_guard lock(mLock);
            mAsked.push_back(inFrame);
        }
        // No buffer is reserved here, so the caller has to bring one. The picture is drawn before
        // onRead, and is there even if that says the read failed.
        Draw(inFrame, *outContent);
        return onRead(inFrame);
    }
    bool CanReadVideoAsync() const override {
        if (throwsOnRequests) throw std::bad_alloc();
        return isAsync;
    }
    bool ReadVideoFrameAsync(int inFrame, zedevirav::VideoFrame* outFrame, VideoFrameReadCallback inCallback) override {
        const std::lock_guard lock(mLock);
        mAsked.push_back(inFrame);
        // Holds the frame by a bare pointer, so it must live until Deliver() has called back. A
        // second request for a frame that is still pending takes the place of the first, whose
        // callback then never comes.
        mPending[inFrame] = {outFrame, inCallback};
        return true;
    }
    std::uint64_t GetNumPendingVideoReads() const override {
        const std::lock_guard lock(mLock);
        return mPending.size();
    }
    void CancelPendingVideoReads() override {  // too late for all of them
        // What is pending stays so, until Deliver() or ForgetPending().
        if (throwsOnRequests) throw std::bad_alloc();
    }

    boost::signals2::connection ConnectMediaChanged(const boost::signals2::signal<void()>::slot_type&) override {
        return {};
    }
    vidavad::UTF16String GetTitle() override { return {}; }
    const zodedezezuriz::AudioFormat& GetFormat() const override { return mAudioFormat; }
    std::int64_t GetSampleCount() const override { return 0; }
    int GetBitRate() const override { return 0; }
    vidavad::UTF16String GetFormatName() override { return {}; }
    vidavad::UTF16String GetFormatDescription() override { return {}; }
    bool IsMediaPending(float*) const override { return false; }
    ExtendedError ReadChannels(std::int64_t, std::int64_t, const std::vector<void*>&, std::int64_t&) override {
        return kExtendedError_Failed;
    }
    int GetVideoFrameCount() const override { return 1000; }
    const vtb::VideoFormat& GetVideoFormat() const override { return mVideoFormat; }
    boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() override { return 0; }
    void CloseVideo() override {}
    bool Close() override { return true; }

private:
    static void Draw(int inFrame, vtb::VideoFrameContent& ioContent) {
        *static_cast<int*>(ioContent.GetVideoFrameBaseAddress()) = inFrame;
    }

    zodedezezuriz::AudioFormat mAudioFormat;
    const vtb::VideoFormat mVideoFormat = MakeVideoFormat();
    mutable std::mutex mLock;  // guards what follows
    std::vector<int> mAsked;
    std::map<int, std::pair<zedevirav::VideoFrame*, VideoFrameReadCallback>> mPending;
};

}  // namespace test
