/*
 * Carries audio from a rendering thread to one reader through a ring for each channel. The writer
 * alone moves mWriteIndex and the reader alone mReadIndex; they meet in the atomic mFill, which
 * also tells a full ring from an empty one when the indices are equal. The gates only shorten the
 * waiting: each wait has a time limit, and mFill is looked at again afterwards.
 */
#include "vtbackend/layers/vtc/Offline.h"

#include <algorithm>

namespace vtc {

namespace {

/// Both sides look again so often, for the device does not wake anybody.
constexpr int kStepMilliseconds = 1, kLongestWaitSteps = 50;

/// Calls with the index in the ring, the index in the block, and the count, for one or two pieces.
template <class Function>
void ForRingPieces(int inCapacity, int inIndex, int inCount, Function inFunction) {
    // With a capacity of 300, index 250 and count 100, the pieces are 50 frames at 250 and 50 at
    // 0.
    const int first = std::min(inCount, inCapacity - inIndex);
    inFunction(inIndex, 0, first);
    if (first < inCount) inFunction(0, first, inCount - first);
}

}  // namespace

void DefaultOfflineWriter::Initialize(std::uint64_t inChannels, int inCapacity) {
    mRings.assign(inChannels, std::vector<float>(static_cast<std::size_t>(inCapacity)));
    mCapacity = inCapacity;
    mFill = mWriteIndex = mReadIndex = 0;
}

void DefaultOfflineWriter::SetOpenToWrite(bool inIsOpen) {
    mOpenToWrite = inIsOpen;
    if (inIsOpen) return;
    mSpaceAvailable.Open();
    mDataAvailable.Open();
}

// ---- The writer

int DefaultOfflineWriter::WaitForRoom() {
    for (int step = 0; mOpenToWrite && step <= kLongestWaitSteps; ++step) {
        // Closing comes before the look at mFill: if the reader makes room in between, its Open
        // still counts and the wait ends at once.
        mSpaceAvailable.Close();
        if (mFill < mCapacity) return mCapacity - mFill;
        mSpaceAvailable.PassThrough(kStepMilliseconds);
    }
    return 0;
}

void DefaultOfflineWriter::Append(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                                  int inCount) {
    for (std::size_t c = 0; c < std::min<std::size_t>(mRings.size(), inChannelCount); ++c)
        ForRingPieces(mCapacity, mWriteIndex, inCount, [&](int inRing, int inBlock, int inPiece) {
            std::copy_n(inChannels[c] + inOffset + inBlock, inPiece, mRings[c].begin() + inRing);
        });
    mWriteIndex = (mWriteIndex + inCount) % mCapacity;
    // Raised only after the copy, so the reader never counts frames that are not yet in the ring.
    mFill += inCount;
    mDataAvailable.Open();
}

int DefaultOfflineWriter::PutAudio(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                                   int inCount) {
    const int count = std::min(inCount, WaitForRoom());
    if (count <= 0) return 0;
    Append(inChannels, inChannelCount, inOffset, count);
    return count;
}

void DefaultOfflineWriter::Flush() {
    while (mOpenToWrite && mFill > 0) {
        mSpaceAvailable.Close();
        if (mFill > 0) mSpaceAvailable.PassThrough(kStepMilliseconds);
    }
}

// ---- The reader

int DefaultOfflineWriter::GetAudio(float* const* outChannels, std::uint64_t inChannels, int inMaximum) {
    const int wait = mReadWait;
    if (wait > 0 && mFill == 0) {
        mDataAvailable.Close();
        if (mFill == 0 && mOpenToWrite) mDataAvailable.PassThrough(wait);
    }
    // The writer can only add to mFill meanwhile, so these frames stay valid while they are
    // copied.
    const int count = std::min(inMaximum, mFill.load());
    for (std::size_t c = 0; c < inChannels; ++c) {
        const bool hasRing = c < mRings.size();
        if (hasRing && count > 0)
            ForRingPieces(mCapacity, mReadIndex, count, [&](int inRing, int inBlock, int inPiece) {
                std::copy_n(mRings[c].begin() + inRing, inPiece, outChannels[c] + inBlock);
            });
        const int filled = hasRing ? count : 0;
        std::fill_n(outChannels[c] + filled, inMaximum - filled, 0.0f);
    }
    if (count <= 0) return 0;
    mReadIndex = (mReadIndex + count) % mCapacity;
    mFill -= count;
    // A reader that does not wait leaves the gate alone; the writer then finds the room at its
    // next look, a step later.
    if (wait > 0) mSpaceAvailable.Open();
    return count;
}

}  // namespace vtc
