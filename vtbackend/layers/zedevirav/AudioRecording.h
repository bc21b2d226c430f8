#pragma once

#include "vtbackend/layers/zedevirav/ServiceThread.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace zedevirav {

/// Samples that follow each other in time.
struct RecordBuffer {
    static constexpr std::int64_t kLength = 16384;

    explicit RecordBuffer(std::size_t inChannels) : samples(inChannels, kLength) {}

    std::int64_t start = 0;             ///< in the recording
    std::int64_t shift = 0;             ///< see AudioFileInterface::SetShift
    std::atomic<std::int64_t> size{0};  ///< grows while the device fills it
    std::atomic<RecordBuffer*> next{nullptr};
    const ScopedAudioBuffer samples;
};

/// The samples of one recording on their way from the device to its file.
///
///     device's thread ── Put ──► buffers ── Serve ──► file
///
/// The thread for recording brings them there, however busy all others are. The buffers hold twenty seconds, for a disk
/// that does not answer. When they are full, or the disk refuses them for longer, silence stands for what is lost, and
/// the rest keeps its time. As the buffer that was emptied last is filled first, the others take no memory until they
/// are needed.
class AudioRecording final : public ServiceThread::Client {
public:
    explicit AudioRecording(boost::intrusive_ptr<AudioInputSource> inSource);
    ~AudioRecording();
    AudioRecording(const AudioRecording&) = delete;
    AudioRecording& operator=(const AudioRecording&) = delete;

    // ---- The render side, one thread at a time
    /// False: there is no room. Without samples, nothing comes for now, and what has come is written however little.
    bool Put(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels);

    // ---- The control side
    /// What is put in from now on does not belong to the recording.
    void End();
    /// Returns when the last sample has been written and the file has ended. That needs neither the device nor the
    /// calling thread.
    void WaitForEnd();
    AudioInputSource& GetSource() const { return *mSource; }

    /// What the stream has heard of. Without a main loop, the control side is more than one thread.
    struct Told {
        std::recursive_mutex lock;  ///< held while the stream hears of more: a listener may end the recording
        std::atomic<std::int64_t> samples{0};
        std::atomic<bool> hasBegun{false}, isOver{false};
        std::atomic<bool> isPosted{false};  ///< the main thread is about to tell it
    } told;

    // ---- Any thread
    bool HasNews() const {
        return mWritten > told.samples || (HasBegun() && !told.hasBegun) || (mHasEnded && !told.isOver);
    }
    bool HasBegun() const { return mHasBegun; }
    std::int64_t GetStart() const { return mStart; }      ///< position of the first sample, once there is one
    std::int64_t GetWritten() const { return mWritten; }  ///< samples in the file, with the silence between them
    bool IsEnding() const { return mIsEnding; }
    bool HasEnded() const { return mHasEnded; }  ///< nothing more is written
    /// False as long as it is worth waiting for.
    bool HasRoom(std::int64_t inCount) const;

    // ---- The thread for recording
    bool HasWork() const override { return mFilled > 0 || ((mIsEnding || mSource->mWritesSoon) && !mHasEnded); }
    Result Serve() override;

private:
    using Clock = std::chrono::steady_clock;  // the disk's time, whatever the engine's clock does

    void Append(std::int64_t inCount, const float* const* inChannels, std::int64_t inShift);
    void TakeNextBuffer(std::int64_t inStart, std::int64_t inShift);
    std::int64_t GetRoom() const { return mFreeCount * RecordBuffer::kLength; }
    bool WriteUpTo(std::int64_t inEnd, bool inHasMoreTries);
    void SetFree(RecordBuffer& ioBuffer);

    const boost::intrusive_ptr<AudioInputSource> mSource;
    const std::size_t mChannels;
    std::vector<std::unique_ptr<RecordBuffer>> mBuffers;

    /// Those that the device takes from the top, and the other thread lays back.
    std::atomic<RecordBuffer*> mFree{nullptr};
    std::atomic<std::int64_t> mFreeCount{0};
    std::atomic<std::int64_t> mFilled{0};  ///< buffers that get no more samples, and are not written yet

    // The device's
    RecordBuffer* mLast = nullptr;
    std::int64_t mPassed = 0;  ///< samples, also lost ones
    std::atomic<bool> mIsPutting{false};
    std::atomic<std::int64_t> mStart{0};
    std::atomic<bool> mHasBegun{false};

    // The thread's for recording
    RecordBuffer* mFirst = nullptr;
    std::int64_t mDone = 0;   ///< samples of the first buffer
    bool mIsSettled = false;  ///< the first buffer no longer counts as filled
    bool mIsFileEnded = false;
    Clock::time_point mNextTry{};
    std::atomic<bool> mIsRefused{false};
    std::atomic<std::int64_t> mWritten{0};

    std::atomic<bool> mIsEnding{false}, mHasEnded{false};
};

}  // namespace zedevirav
