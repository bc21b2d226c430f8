/*
 * Tests the offline operation with a mono effect whose rendering is a function given by each test.
 * The fixture makes a document of noise, creates operations on its first channel and reads their
 * results back as samples. The tests cover output shorter and longer than the region, the rest
 * around a spectral selection, failures before the effect starts, and cancelling an effect that
 * would never end by itself.
 */
#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"

#include "support/Documents.h"
#include "vtbackend/layers/vtc/ThreadedOfflineComponent.h"

#include <gtest/gtest.h>

#include <functional>

namespace vtb {
namespace {

using test::Samples;

// The region lies within the 30000 frames of noise, and is longer than the 8192 frames that the
// operation pulls at a time, so that a full result takes more than one pull.
constexpr std::int64_t kStart = 2000, kCount = 10000;

/// Writes what the test wants, mono.
class Effect : public vtc::ThreadedOfflineComponent {
public:
    using Body = std::function<void(Effect&, vtc::OfflineIInterface&, std::int64_t inStart, std::int64_t inLength)>;

    explicit Effect(Body inBody) : mBody(std::move(inBody)) {
        const LayoutList mono{zodedezezuriz::CreateMonoChannelLayout()};
        RequestIOConfiguration(mono, mono);
    }
    // Stops the rendering while mBody still exists; a base class destructor would come after the
    // members are gone. The qualified name says which Suspend runs, as a destructor does not reach
    // overrides further down.
    ~Effect() override { Effect::Suspend(); }

    vidavad::UTF16String GetID() const override { return u"Test.Offline"; }
    vidavad::UTF16String GetDisplayName() const override { return u"Test"; }
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override {}
    bool IsGenerator() const override { return isGenerator; }
    bool OwnsProgressAndCancel() override { return ownsCancel; }
    // Keeps the address itself, so that a body can write progress at a time of its choosing, as
    // the test for cancelling does.
    void SetProgressTarget(volatile float& outPercent) override { progress = &outPercent; }
    void GetOfflineCompletionText(vidavad::UTF16String& outText) override { outText = u"12 found"; }
    bool RequestIOConfiguration(const LayoutList& inInputs, const LayoutList& inOutputs) override {
        return !refusesLayouts && AudioFilter::RequestIOConfiguration(inInputs, inOutputs);
    }

    // For use within a body: output and stop are null until Render has set them. The stop flag
    // goes along to Put, for a body that is still writing when the operation ends.
    void Write(const Samples& inSamples) {
        const float* const channels[] = {inSamples.data()};
        vtc::OfflineRun::Put(*output, channels, 1, static_cast<int>(inSamples.size()), *stop);
    }

    // Set by a test before the operation runs; refusesLayouts takes effect from then on, so the
    // layout asked for in the constructor is still granted.
    bool isGenerator = false, ownsCancel = false, refusesLayouts = false;
    volatile float* progress = nullptr;
    boost::intrusive_ptr<vtc::OfflineOInterface> output;
    const std::atomic<bool>* stop = nullptr;

protected:
    void Render(vtc::OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart, std::int64_t inLength,
                const std::atomic<bool>& inStop) override {
        output = inOutputs.front();
        // The flag belongs to the caller of Render, so the pointer is good for the length of the
        // body.
        stop = &inStop;
        mBody(*this, ioInput, inStart, inLength);
    }

private:
    const Body mBody;
};

// Positions are frames of the document, not of the region, so a body adds inStart itself.
Samples Read(vtc::OfflineIInterface& ioInput, std::int64_t inPosition, std::int64_t inCount) {
    Samples samples(static_cast<std::size_t>(inCount));
    float* const channels[] = {samples.data()};
    ioInput.GetAudio(channels, 1, inPosition, static_cast<int>(inCount));
    return samples;
}

class OfflineEffectThreads : public ::testing::Test {
protected:
    using Operation = boost::intrusive_ptr<AudioOfflineProcessRenderOperation>;

    Operation Create(const boost::intrusive_ptr<Effect>& inEffect, std::int64_t inLength, bool inIsSpectral = false,
                     boost::function<bool()> inCheck = {}) const {
        return new AudioOfflineProcessRenderOperation(inEffect, u"", u"", mDocument,
                                                      {{0, mDocument->GetAudioSourceChannel(std::uint64_t{0})}}, kStart,
                                                      inLength, inIsSpectral, std::move(inCheck));
    }
    static Samples Run(const Operation& inOperation) {
        // The status is checked right after, so the call has to come back with the operation
        // ended.
        inOperation->ProcessStart(true);
        EXPECT_EQ(inOperation->GetOperationStatus(), AsyncOperation::Completed);
        AudioSelection selection;
        inOperation->GetAudioData(selection);
        // The result is read by way of a new document made from the selection, as the application
        // would get it, and the first channel is compared.
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32))[0];
    }

    test::DocumentStore mStore;
    // Declared ahead of mDocument, which is made from it.
    const Samples mNoise = test::MakeNoise(30000);
    const AudioSourceSequence::Ptr mDocument = test::MakeDocument({mNoise});
};

TEST_F(OfflineEffectThreads, GivesBackAsMuchAsItLikes) {
    const boost::intrusive_ptr<Effect> halving(
        new Effect([](Effect& ioEffect, vtc::OfflineIInterface& ioInput, std::int64_t inStart, std::int64_t inLength) {
            // Start 2000 and length 10000 make this 5000 frames from 7000 on; the operation has to
            // accept half a region.
            const Samples second = Read(ioInput, inStart + inLength / 2, inLength / 2);  // from anywhere
            ioEffect.Write(second);
            // The region starts at 2000, so an adjustment of -7 leads to 1993 and is not clamped.
            dynamic_cast<vtc::DefaultOfflineWriter&>(*ioEffect.output).SetStartAdjust(-7);
        }));
    const Operation half = Create(halving, kCount);
    EXPECT_EQ(Run(half), Samples(mNoise.begin() + kStart + kCount / 2, mNoise.begin() + kStart + kCount));
    EXPECT_EQ(half->GetStartAdjust(), -7);
    vidavad::UTF16String text;
    half->GetCompletionText(text);
    EXPECT_EQ(text, u"12 found");

    const boost::intrusive_ptr<Effect> generator(
        new Effect([](Effect& ioEffect, vtc::OfflineIInterface&, std::int64_t, std::int64_t inLength) {
            ioEffect.Write(Samples(static_cast<std::size_t>(inLength), 0.5f));
        }));
    generator->isGenerator = true;
    // Length 0 takes the duration, cut to 44100. From 2000 on the document has just 28000 frames
    // left, so this also shows that a generator's region is not shortened.
    generator->SetCurrentDuration(44100.9);
    EXPECT_EQ(Run(Create(generator, 0)), Samples(44100, 0.5f));
}

TEST_F(OfflineEffectThreads, ATailHasNothingOfTheAudioBehindTheRegion) {
    // Splits the audio of the region: the effect gets what lies between 1000 and 3000 Hz, and the
    // operation adds the rest.
    mDocument->SetSpecEditRange(kStart, kCount, 1000.0, 3000.0);
    const boost::intrusive_ptr<Effect> effect(
        new Effect([](Effect& ioEffect, vtc::OfflineIInterface& ioInput, std::int64_t inStart, std::int64_t inLength) {
            ioEffect.Write(Read(ioInput, inStart, inLength));
            // Reaches 500 frames behind the region, where the document goes on with noise. If the
            // rest were added there as well, these would not come out as 0.5.
            ioEffect.Write(Samples(500, 0.5f));
        }));
    const Samples result = Run(Create(effect, kCount, true));
    ASSERT_EQ(result.size(), static_cast<std::size_t>(kCount + 500));
    // The selected part came back unchanged, so with the rest it must add up to the noise again,
    // but for rounding.
    for (std::size_t i = 0; i < result.size(); ++i)
        ASSERT_NEAR(result[i], i < kCount ? mNoise[kStart + i] : 0.5f, 1e-5f) << i;
}

TEST_F(OfflineEffectThreads, IsNotStartedWhenSomethingIsWrong) {
    bool hasRun = false;
    const boost::intrusive_ptr<Effect> effect(
        new Effect([&](Effect&, vtc::OfflineIInterface&, std::int64_t, std::int64_t) { hasRun = true; }));
    const auto fails = [&](const Operation& inOperation) {
        inOperation->ProcessStart(true);
        // Holds for both failures: in the first the effect was never resumed, in the second it
        // must have been suspended again.
        EXPECT_TRUE(effect->IsSuspended());
        return inOperation->GetOperationStatus() == AsyncOperation::Failed && !hasRun;
    };
    EXPECT_TRUE(fails(Create(effect, kCount, false, [] { return false; })));
    const auto none = zodedezezuriz::AudioChannelLayout();
    // No inputs and no outputs are equal in number, so the constructor's check passes and the
    // failure comes on the worker. The layout is asked for before refusals begin, or it would be
    // refused itself.
    effect->RequestIOConfiguration({none}, {none});
    effect->refusesLayouts = true;
    EXPECT_TRUE(fails(Create(effect, kCount)));
}

// It writes for ever, and the operation is gone at once: nothing may still reach into it.
TEST_F(OfflineEffectThreads, EndsWithACancelledOperation) {
    // An effect that owns cancelling is told by Cancel as well; the other one has to end through
    // the stop flag when it is suspended.
    for (const bool ownsCancel : {false, true}) {
        std::atomic<bool> hasEnded{false};
        const boost::intrusive_ptr<Effect> effect(
            new Effect([&](Effect& ioEffect, vtc::OfflineIInterface& ioInput, std::int64_t inStart, std::int64_t) {
                for (int i = 0; !*ioEffect.stop; ++i) {
                    *ioEffect.progress = static_cast<float>(i % 50);
                    ioEffect.Write(Read(ioInput, inStart, 100));
                }
                hasEnded = true;
            }));
        effect->ownsCancel = ownsCancel;
        Operation operation = Create(effect, kCount);
        // Waits until the operation has left NotStarted, so that the cancel meets one that is
        // under way.
        std::thread user([&] {
            while (operation->GetOperationStatus() == AsyncOperation::NotStarted) std::this_thread::yield();
            operation->Cancel();
        });
        operation->ProcessStart(true);
        // The thread uses the operation by reference, so it has to be through before the reset
        // below.
        user.join();
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
        // The effect reports 49 at most, and a cancelled operation skips the final step to 100.
        EXPECT_LT(operation->GetProgress(), 100.0f);
        operation.reset();
        EXPECT_TRUE(effect->IsSuspended());
    }
}

}  // namespace
}  // namespace vtb
