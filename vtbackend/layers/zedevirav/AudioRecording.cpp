#include "vtbackend/layers/zedevirav/AudioRecording.h"

#include "vtbackend/layers/vidavad/Insist.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

namespace {

constexpr std::int64_t kSeconds = 20, kLeastBuffers = 8;
constexpr std::chrono::seconds kPauseAfterRefusal{1};

}  // namespace

AudioRecording::AudioRecording(boost::intrusive_ptr<AudioInputSource> inSource)
    : mSource(std::move(inSource)), mChannels(mSource->GetAudioFormat().GetChannelCount()) {
    const std::int64_t samples = kSeconds * mSource->GetAudioFormat().GetSampleRate();
    for (std::int64_t i = 0; i <= samples / RecordBuffer::kLength + kLeastBuffers; ++i) {
        mBuffers.push_back(std::make_unique<RecordBuffer>(mChannels));
        if (i > 0) SetFree(*mBuffers.back());
    }
    mFirst = mLast = mBuffers.front().get();
    ServiceThread::ForRecording().Add(*this);
}

AudioRecording::~AudioRecording() {
    ServiceThread::ForRecording().Remove(*this);
}

// ---- The render side

bool AudioRecording::Put(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels) {
    mIsPutting = true;  // first: who ends the recording either sees it, or is seen
    bool isKept = true;
    if (!mIsEnding && inCount > 0) {
        if (!mHasBegun) mStart = inPosition;
        mHasBegun = true;
        isKept = GetRoom() >= inCount;
        if (isKept) Append(inCount, inChannels, inPosition - mStart - mPassed);
        mPassed += inCount;
    }
    if (!mIsEnding && inCount == 0 && mLast->size > 0 && mFreeCount > 0) TakeNextBuffer(mPassed, mLast->shift);
    mIsPutting.store(false, std::memory_order_release);
    if (mFilled > 0) ServiceThread::ForRecording().Wake();
    return isKept;
}

void AudioRecording::Append(std::int64_t inCount, const float* const* inChannels, std::int64_t inShift) {
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t start = mPassed + done;
        if (mLast->size == RecordBuffer::kLength || mLast->start + mLast->size != start || mLast->shift != inShift)
            TakeNextBuffer(start, inShift);
        const std::int64_t size = mLast->size, count = std::min(inCount - done, RecordBuffer::kLength - size);
        for (std::size_t c = 0; c < mChannels; ++c) {
            float* const target = mLast->samples.GetBuffers()[c] + size;
            if (inChannels[c])
                std::copy_n(inChannels[c] + done, count, target);
            else
                std::fill_n(target, count, 0.0f);
        }
        mLast->size.store(size + count, std::memory_order_release);  // the default waits for memory
        if (size + count == RecordBuffer::kLength) ++mFilled;
        done += count;
    }
}

void AudioRecording::TakeNextBuffer(std::int64_t inStart, std::int64_t inShift) {
    RecordBuffer* buffer = mFree;
    while (!mFree.compare_exchange_weak(buffer, buffer->next)) {
    }  // only this side takes any
    --mFreeCount;
    buffer->start = inStart;
    buffer->shift = inShift;
    buffer->size = 0;
    buffer->next = nullptr;
    const bool isCutShort = mLast->size < RecordBuffer::kLength;
    std::exchange(mLast, buffer)->next = buffer;
    if (isCutShort) ++mFilled;
}

// ---- Both

/// Nobody knows when a disk that refuses samples takes them again.
bool AudioRecording::HasRoom(std::int64_t inCount) const {
    return GetRoom() >= inCount || mIsRefused;
}

void AudioRecording::SetFree(RecordBuffer& ioBuffer) {
    RecordBuffer* top = mFree;
    do ioBuffer.next = top;
    while (!mFree.compare_exchange_weak(top, &ioBuffer));
    ++mFreeCount;
}

void AudioRecording::End() {
    mIsEnding = true;
    ServiceThread::ForRecording().Wake();
}

void AudioRecording::WaitForEnd() {
    ServiceThread::ForRecording().WaitUntil([this] { return HasEnded(); });
}

// ---- The thread for recording

/// One buffer at a time, so that all recordings have their turn.
auto AudioRecording::Serve() -> Result {
    const bool isLastRound = mIsEnding && !mIsPutting;  // asked first: nothing comes in afterwards
    if (!isLastRound && Clock::now() < mNextTry) return kLater;
    RecordBuffer& buffer = *mFirst;
    RecordBuffer* const next = buffer.next;  // once there is one, the buffer does not grow
    const std::int64_t size = buffer.size;
    const bool isFilled = next || size == RecordBuffer::kLength, isWanted = isLastRound || mSource->mWritesSoon;
    if (size > mDone && (isFilled || isWanted) && !WriteUpTo(size, !isLastRound)) return kLater;
    if (isFilled && !std::exchange(mIsSettled, true)) --mFilled;
    if (next) {
        mFirst = next;
        mDone = 0;
        mIsSettled = false;
        SetFree(buffer);
        return kMore;
    }
    if (!isLastRound) return mIsEnding || isWanted ? kLater : kDone;
    if (!std::exchange(mIsFileEnded, true)) mSource->EndFile();
    mHasEnded = true;
    return kDone;
}

/// False: the disk has refused them, and there will be another try.
bool AudioRecording::WriteUpTo(std::int64_t inEnd, bool inHasMoreTries) {
    const std::int64_t done = inHasMoreTries ? mDone : std::exchange(mDone, inEnd);
    if (!inHasMoreTries && mSource->mFile) mSource->mFile->PrepareForLastWrites();
    if (mSource->mFile) mSource->mFile->SetShift(mFirst->shift);
    const auto write = [&] {
        std::vector<float*> channels(mFirst->samples.GetBuffers(), mFirst->samples.GetBuffers() + mChannels);
        for (float*& channel : channels) channel += done;
        return mSource->Write(mFirst->start + done, inEnd - done, channels);
    };
    mNextTry = Clock::now() + kPauseAfterRefusal;  // first: the file may throw
    mIsRefused = !vidavad::threads::Insist(write, kPauseAfterRefusal);
    if (mIsRefused) return !inHasMoreTries;
    mNextTry = {};
    mDone = inEnd;
    mWritten = mFirst->start + inEnd;
    return true;
}

}  // namespace zedevirav
