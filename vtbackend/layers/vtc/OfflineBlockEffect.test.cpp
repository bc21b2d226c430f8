/*
 * Runs effects through OfflineBlockEffect on its real thread and compares what comes out of the
 * ring sample by sample. Process plays the host: it configures, starts, reads until the run has
 * finished, and suspends. The small effects here have a known echo or feedback, so the expected
 * output can be written down exactly. The last test starts other offline components and abandons
 * them at once.
 */
#include "vtbackend/layers/vtc/OfflineBlockEffect.h"

#include "support/TestFilter.h"
#include "vtbackend/layers/vtc/Components.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

using Samples = std::vector<float>;

// Each sample is its own position, so a shifted, lost or repeated frame shows up as a wrong
// number.
class Input : public vtc::OfflineIInterface {
public:
    std::uint64_t GetChannelCount() override { return 1; }
    bool GetAudio(float* const* outChannels, std::uint64_t, std::int64_t inPosition, int inCount) override {
        for (int i = 0; i < inCount; ++i) outChannels[0][i] = static_cast<float>(inPosition + i);
        return true;
    }
};

/// Repeats everything once, after so many frames.
class Echo : public test::TestFilter {
public:
    explicit Echo(std::size_t inDistance) : mPast(inDistance) {}
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels&) override {
        for (std::int32_t i = 0; i < inCount; ++i) {
            // The slot is read before it is overwritten, so it still holds the input from
            // mPast.size() frames ago.
            outChannels[0][i] = inChannels[0][i] + mPast[mIndex];
            mPast[mIndex] = inChannels[0][i];
            mIndex = (mIndex + 1) % mPast.size();
        }
    }

private:
    Samples mPast;
    std::size_t mIndex = 0;
};

/// What has gone in never leaves it quite, and of the sample 500 it makes nonsense.
class Feedback : public test::TestFilter {
public:
    // Once NaN is in mLast, every later sample would be NaN too; only ForgetPast gets it out.
    explicit Feedback(float inNonsense) : mNonsense(inNonsense) {}
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels&) override {
        for (std::int32_t i = 0; i < inCount; ++i)
            outChannels[0][i] = mLast = 0.5f * mLast + (inChannels[0][i] == 500.0f ? mNonsense : inChannels[0][i]);
    }
    bool ForgetPast() override {
        mLast = 0.0f;
        return true;
    }

private:
    const float mNonsense;
    float mLast = 0.0f;
};

Samples Process(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect, std::int64_t inStart,
                std::int64_t inLength, int inBlock) {
    const boost::intrusive_ptr<vtc::OfflineBlockEffect> offline(new vtc::OfflineBlockEffect(inEffect));
    const lumaudiofilterhost::AudioFilter::LayoutList mono{zodedezezuriz::CreateMonoChannelLayout()};
    offline->RequestIOConfiguration(mono, mono);
    offline->SetBlockSize(inBlock);
    offline->Resume();
    const boost::intrusive_ptr<vtc::DefaultOfflineWriter> writer(new vtc::DefaultOfflineWriter);
    // The ring is smaller than the region and than some blocks, so the rendering thread has to
    // wait for this reader again and again.
    writer->Initialize(1, 300);
    writer->SetReadWait(20);
    offline->SetOfflineInput(new Input);
    offline->SetOfflineOutput(writer);
    offline->StartOfflineProcessing(inStart, inLength);
    Samples result, block(300);
    float* const channels[] = {block.data()};
    for (;;) {
        const int count = writer->GetAudio(channels, 1, 300);
        result.insert(result.end(), block.begin(), block.begin() + count);
        // A count of 0 alone may just mean that nothing came within the 20 ms, so the run must
        // have finished as well.
        if (count == 0 && offline->OfflineProcessFinished()) break;
    }
    offline->Suspend();
    return result;
}

TEST(OfflineBlockEffectThreads, TakesOffTheLatencyAndKeepsTheTail) {
    constexpr std::int64_t kStart = 10, kLength = 1000;
    Samples region;
    for (std::int64_t i = 0; i < kLength; ++i) region.push_back(static_cast<float>(kStart + i));
    for (const int block : {1, 64, 333, 2048}) {
        EXPECT_EQ(Process(new test::TestFilter(500), kStart, kLength, block), region) << block;
        Samples echoed = region;
        // The region fills the first 1000 frames and zeros the rest up to 20000, where the echo
        // starts. That pause has to stay below the longest one that the writer bridges.
        echoed.resize(20000);  // a pause of some blocks
        echoed.insert(echoed.end(), region.begin(), region.end());
        EXPECT_EQ(Process(new Echo(20000), kStart, kLength, block), echoed) << block;
    }
}

TEST(OfflineBlockEffectThreads, WhatIsNoSoundIsSilentAndEndsWithItsBlock) {
    for (const float nonsense : {NAN, 1e30f}) {
        // The start is 1 because sample 0 would be silent by itself. Sample 500 then has index
        // 499, in block 7, so exactly the indices 448 to 511 must be zero; from 512 on the effect
        // sounds again.
        const Samples result = Process(new Feedback(nonsense), 1, 1000, 64);
        for (std::size_t i = 0; i < 1000; ++i) EXPECT_EQ(result[i] == 0.0f, i / 64 == 499 / 64) << i;
    }
}

/// The host has given up before it read anything; the thread must not outlive the effect that it renders.
TEST(OfflineComponentsThreads, ARunEndsWithItsEffectAlsoWhenThatWasNeverResumed) {
    for (const bool isSplitter : {false, true}) {
        const boost::intrusive_ptr<vtc::DefaultOfflineWriter> writer(new vtc::DefaultOfflineWriter);
        // Ten frames of room for a run of 1000, and no reader: the thread soon waits for room that
        // nobody makes. The effect is declared after the writer and so is released first, in the
        // middle of its run.
        writer->Initialize(1, 10);
        boost::intrusive_ptr<vtc::AudioOfflineComponent> effect;
        if (isSplitter)
            effect = vtc::components::CreateFrequencyBandSplitter({});
        else
            effect = vtc::components::CreateClickPopEliminator();
        effect->SetOfflineInput(new Input);
        effect->SetOfflineOutput(writer);
        effect->StartOfflineProcessing(0, 1000);
    }
}

}  // namespace
