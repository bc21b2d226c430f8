#include "vtbackend/MixingEngine/components/SideChainInput.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace vectors = vuridevideraz::utility;

SideChainInput::Sum::Sum(std::size_t inChannelCount, std::int64_t inBlockSize)
    : samples(inChannelCount * static_cast<std::size_t>(inBlockSize)), channels(inChannelCount), size(inBlockSize) {
    for (std::size_t c = 0; c < inChannelCount; ++c)
        channels[c] = samples.data() + c * static_cast<std::size_t>(inBlockSize);
}

void SideChainInput::Sum::Clear() {
    for (float* channel : channels) vectors::Zero(static_cast<std::size_t>(count), channel);
    count = 0;
}

// ---- Control side

void SideChainInput::SetChannelCount(std::uint32_t inCount) {
    if (mChannelCount.exchange(inCount) == inCount) return;
    ReplaceSum();
    mEffect.ReplaceForRenderSide(mLine, CreateLine());
}

void SideChainInput::ReplaceSum() {
    Sum sum(mChannelCount, mChannelCount == 0 ? 0 : mEffect.GetProcSize());
    const std::lock_guard lock(mSumLock);
    std::swap(mSum, sum);  // the old one is freed without the lock
}

boost::intrusive_ptr<SideChainInput::Line> SideChainInput::CreateLine() const {
    return mChannelCount == 0 ? nullptr : new Line(mEffect.GetProcSize(), mDelay, mChannelCount);
}

void SideChainInput::SetDelay(std::int64_t inSamples) {
    if (mDelay.exchange(inSamples) != inSamples && mChannelCount != 0)
        mEffect.ReplaceForRenderSide(mLine, CreateLine());
}

SideChainInput::MessagePtr SideChainInput::CreateSetDelayMessage(std::int64_t inSamples) {
    if (mDelay.exchange(inSamples) == inSamples || mChannelCount == 0) return nullptr;
    return mLine.CreateExchangeMessage(&mEffect, CreateLine());
}

void SideChainInput::Start() {
    if (mChannelCount == 0) return;
    ReplaceSum();
    mLine.Install(CreateLine());
}

// ---- Render side

void SideChainInput::BeginCycle() {
    mSum.Clear();
    ++mCycle;
}

void SideChainInput::Add(float* const* inChannels, std::size_t inChannelCount, std::int64_t inCount, Sender& ioSender) {
    const std::unique_lock lock(mSumLock, std::try_to_lock);
    if (!lock || inCount > mSum.size) return;
    // Who comes again has begun another cycle; the effect does not run, and what it missed is gone.
    if (ioSender.cycle == mCycle) BeginCycle();
    ioSender.cycle = mCycle;
    for (std::size_t c = 0; c < std::min(inChannelCount, mSum.channels.size()); ++c)
        vectors::Add_InPlace(static_cast<std::size_t>(inCount), inChannels[c], mSum.channels[c]);
    mSum.count = std::max(mSum.count, inCount);
}

void SideChainInput::Take(std::int64_t inSequencePosition, std::int64_t inCount) {
    mTakenPosition = inSequencePosition;
    mTakenCount = 0;
    Line* const line = mLine.Get();
    const std::unique_lock lock(mSumLock, std::try_to_lock);
    if (!line || !lock || inCount > mSum.size || line->GetChannelCount() > mSum.channels.size()) return;
    line->WriteData(mSum.channels.data(), inCount);
    mTakenCount = inCount;
    BeginCycle();
}

bool SideChainInput::Read(std::int64_t inSequencePosition, std::int64_t inCount, float** outChannels,
                          std::size_t inChannelCount) {
    Line* const line = mLine.Get();
    const std::int64_t offset = inSequencePosition - mTakenPosition;
    if (!line || line->GetChannelCount() != inChannelCount || offset < 0 || offset + inCount > mTakenCount)
        return false;
    float** const block = line->GetDelayedOutput(mTakenCount);
    for (std::size_t c = 0; c < inChannelCount; ++c) outChannels[c] = block[c] + offset;
    return true;
}

}  // namespace vtb
