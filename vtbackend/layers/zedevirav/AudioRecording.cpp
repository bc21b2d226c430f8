#include "vtbackend/layers/zedevirav/AudioRecording.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

namespace {

constexpr std::size_t kBufferCount = 64;

}  // namespace

AudioRecording::AudioRecording(boost::intrusive_ptr<AudioInputSource> inSource)
    : mSource(std::move(inSource)), mChannels(mSource->GetAudioFormat().GetChannelCount()) {
    for (std::size_t i = 0; i < kBufferCount; ++i) {
        mBuffers.push_back(std::make_unique<RecordBuffer>(mChannels));
        mFree.push_back(mBuffers.back().get());
    }
    mFull.reserve(kBufferCount);
    UpdateRoom();
}

bool AudioRecording::Put(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels) {
    if (mIsEnding || inCount <= 0) return true;
    if (!HasRoom(inCount)) return false;
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t position = inPosition + done;
        if (!mCurrent || mCurrent->size == RecordBuffer::kLength || mCurrent->position + mCurrent->size != position)
            TakeNextBuffer(position);
        const std::int64_t count = std::min(inCount - done, RecordBuffer::kLength - mCurrent->size);
        for (std::size_t c = 0; c < mChannels; ++c) {
            float* const target = mCurrent->samples.GetBuffers()[c] + mCurrent->size;
            if (inChannels[c])
                std::copy_n(inChannels[c] + done, count, target);
            else
                std::fill_n(target, count, 0.0f);
        }
        mCurrent->size += count;
        done += count;
    }
    UpdateRoom();
    return true;
}

void AudioRecording::TakeNextBuffer(std::int64_t inPosition) {
    if (mCurrent) mFull.push_back(mCurrent);
    mCurrent = mFree.back();
    mFree.pop_back();
    mCurrent->position = inPosition;
    mCurrent->size = 0;
}

/// A block may begin a new buffer where it does not continue the last one, so the rest of that does not count.
void AudioRecording::UpdateRoom() {
    mRoom = static_cast<std::int64_t>(mFree.size()) * RecordBuffer::kLength;
}

RecordBuffer* AudioRecording::Exchange(RecordBuffer* inEmpty, bool inWritesSoon) {
    if (inEmpty) mFree.push_back(inEmpty);
    RecordBuffer* next = nullptr;
    if (!mFull.empty()) {
        next = mFull.front();
        mFull.erase(mFull.begin());
    } else if (mCurrent && (mIsEnding || inWritesSoon || mCurrent->size == RecordBuffer::kLength)) {
        next = mCurrent;
        mCurrent = nullptr;
    }
    UpdateRoom();
    return next;
}

}  // namespace zedevirav
