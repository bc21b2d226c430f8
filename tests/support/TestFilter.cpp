/*
 * Two effects whose output a test can work out by itself. TestFilter sends main and side channels
 * through one delay line of fixed latency, LookAhead reads its own ring of past samples at a
 * distance that can change between blocks. An Installation registers a maker under the effect's
 * id, and its destructor registers an empty one in its place. Resume() has to come before
 * TestFilter's ForgetPast() and ProcessWithMapping(), as it makes the delay line and counts the
 * channels that they use.
 */
#include "support/TestFilter.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"

#include <stdexcept>

namespace test {

TestFilter::TestFilter(std::int64_t inLatency, std::uint32_t inParameters)
    : mLatency(inLatency), mParameters(inParameters) {
    for (auto& parameter : mParameters) parameter = 1.0f;
}

TestFilter::Installation::Installation(std::int64_t inLatency, std::uint32_t inParameters,
                                       const zodedezezuriz::AudioChannelLayout& inSideChain) {
    // Captures by copy, because the maker is called long after the constructor's arguments have
    // gone.
    lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(kID, u"Test Filter", [=] {
        const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> filter(new TestFilter(inLatency, inParameters));
        if (!inSideChain.empty()) filter->SetSideChainTargetBus({inSideChain, kBusType_SideChain});
        return filter;
    });
}

TestFilter::Installation::~Installation() {
    lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(kID, {}, {});
}

void TestFilter::SetParameterCount(std::uint32_t inCount) {
    // Atomics can be neither copied nor moved, so the vector can't be resized and a new one is
    // swapped in. All former values are lost. Processing reads parameter 0, so at least one must
    // remain.
    std::vector<std::atomic<float>>(inCount).swap(mParameters);
    for (auto& parameter : mParameters) parameter = 1.0f;
    SendParameterPropertiesChanged();
}

void TestFilter::Resume() {
    // Both refusals come before any member changes, so a failed start leaves the former delay line
    // and counts.
    if (!sHasLicence) throw std::runtime_error("no licence");
    if (onResume) onResume();
    mMainChannels = GetNumberOfInputChannels();
    mSideChannels = GetSideChainTargetBusChannelCount();
    // Side channels lie behind the main ones in the same line, so both come out equally late.
    mDelay = new lumaudiofilterhost::DelayLine(GetBlockSize(), mLatency, mMainChannels + mSideChannels);
    AudioFilter::Resume();
}

bool TestFilter::ForgetPast() {
    mDelay->Reset(true);
    return true;
}

boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> TestFilter::GetParameterInfo(
    std::uint32_t inIndex) const {
    if (inIndex >= mParameters.size()) return nullptr;
    return new lumaudiofilters::EffectParameter(u"Gain", u"", 0.0f, 1.0f, 1.0f);
}

void TestFilter::ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                                    SilentChannels&) {
    ++mProcessedBlocks;
    // Written before it is read, or a latency of 0 couldn't return this very block.
    mDelay->WriteData(inChannels, inCount);
    float** delayed = mDelay->GetDelayedOutput(inCount);
    for (std::uint32_t c = 0; c < mMainChannels; ++c)
        for (std::int32_t i = 0; i < inCount; ++i) {
            float sample = delayed[c][i] * mParameters[0];
            // The gain doesn't touch the side chain: 0.5 at gain 0.5 with 0.25 from the side gives
            // 0.5.
            for (std::uint32_t s = 0; s < mSideChannels; ++s) sample += delayed[mMainChannels + s][i];
            outChannels[c][i] = sample;
        }
}

LookAhead::Installation::Installation() {
    lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(
        kID, u"Look Ahead", [] { return boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>(new LookAhead); });
}

LookAhead::Installation::~Installation() {
    lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(kID, {}, {});
}

LookAhead::LookAhead() : TestFilter(0, 2) {
    for (std::vector<float>& past : mPast) past.resize(2 * kFarthest);
    // The base constructor left it at 1, the farthest look. The base setter is called so that no
    // latency change is sent during construction.
    TestFilter::SetParameter(1, 0.0f);
}

void LookAhead::SetParameter(std::uint32_t inIndex, float inValue) {
    TestFilter::SetParameter(inIndex, inValue);
    if (inIndex == 1) SendLatencyChanged();
}

void LookAhead::ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                                   SilentChannels&) {
    // Read once, so that a turn of the parameter takes effect at the start of a block.
    const std::int64_t latency = GetInitialDelay();
    for (std::size_t c = 0; c < 2; ++c)
        for (std::int32_t i = 0; i < inCount; ++i) {
            const auto at = [&](std::int64_t inTime) -> float& {
                return mPast[c][static_cast<std::size_t>(inTime) % mPast[c].size()];
            };
            at(mPosition + i) = inChannels[c][i];
            // Adding the ring's whole size keeps the time from going below zero: at position 0
            // with latency 100 it reads slot 16284, which is still silent.
            outChannels[c][i] = at(mPosition + i + 2 * kFarthest - latency) * GetParameter(0);
        }
    mPosition += inCount;
}

}  // namespace test
