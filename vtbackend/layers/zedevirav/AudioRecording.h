#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace zedevirav {

/// Samples that follow each other in time.
struct RecordBuffer {
    static constexpr std::int64_t kLength = 16384;

    explicit RecordBuffer(std::size_t inChannels) : samples(inChannels, kLength) {}

    std::int64_t position = 0, size = 0;
    const ScopedAudioBuffer samples;
};

/// The buffers of one recording. The render side fills them and hands them to the record message, which brings them to
/// the control side and comes back with them empty.
///
/// They hold twenty seconds, for a main thread that is busy. As the one that was emptied last is filled first, the
/// others take no memory until they are needed.
class AudioRecording {
public:
    explicit AudioRecording(boost::intrusive_ptr<AudioInputSource> inSource);

    // ---- The render side, one thread at a time
    /// False: there is no room, and nothing of the block is kept.
    bool Put(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels);
    /// Takes an empty buffer back, and hands out the next full one; when the recording ends or somebody asks for it,
    /// also one that is not full. Null: nothing is ready.
    RecordBuffer* Exchange(RecordBuffer* inEmpty, bool inWritesSoon);
    bool IsDrained() const { return mIsEnding && mFull.empty() && !mCurrent; }

    // ---- The control side
    /// What is put in from now on does not belong to the recording.
    void End() { mIsEnding = true; }
    bool IsEnding() const { return mIsEnding; }

    // ---- Any thread
    AudioInputSource& GetSource() const { return *mSource; }
    bool HasRoom(std::int64_t inCount) const { return mRoom >= inCount; }

    std::atomic<bool> hasMessage{false};     ///< somebody brings the buffers to the control side
    vidavad::threads::Gate finished{false};  ///< everything is written

private:
    void TakeNextBuffer(std::int64_t inPosition);
    void UpdateRoom();

    const boost::intrusive_ptr<AudioInputSource> mSource;
    const std::size_t mChannels;
    std::vector<std::unique_ptr<RecordBuffer>> mBuffers;
    std::vector<RecordBuffer*> mFree, mFull;  ///< with room for all
    RecordBuffer* mCurrent = nullptr;
    std::atomic<std::int64_t> mRoom{0};
    std::atomic<bool> mIsEnding{false};
};

}  // namespace zedevirav
