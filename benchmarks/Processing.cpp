/*
 * Times two whole operations, an effects rack and a normalization, against the least work they
 * imply. Each baseline reads the document, runs the processing over plain buffers, writes an audio
 * file and builds peak data. One helper walks the document's length block by block for all of
 * these steps and hands each the same pair of buffers. The document is built once for a
 * comparison, while operations, buffers and files are new in each run.
 */
#include "HourOfStereo.h"

#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/NormalizeRenderOperation.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <memory>

namespace {

using benchmarks::HourOfStereo;
using lumaudiofilters::ParametricEQ;

// Subject and baseline set the same parameter to the same value, so both filters do equal work.
constexpr std::uint32_t kGain = ParametricEQ::GetIndex(2, ParametricEQ::kGain);
constexpr float kAudibleGain = 0.75f;

vtb::AudioSourceChannelGroup GetChannels(const HourOfStereo& inDocument) {
    return {{0, inDocument.sequence->GetAudioSourceChannel(std::uint64_t{0})},
            {1, inDocument.sequence->GetAudioSourceChannel(std::uint64_t{1})}};
}

/// What an operation cannot do without, one step after the other.
class BareSteps {
public:
    // The right buffer is copied from the left, which works because mLeft is declared first. The
    // block must be positive, or the loop in ForEachBlock would not end.
    explicit BareSteps(std::int64_t inBlock)
        : mBlock(inBlock), mLeft(static_cast<std::size_t>(inBlock), 0.25f), mRight(mLeft) {}

    // Steps may write to the channels, and nothing refills them between blocks or between calls.
    // Each block therefore starts from what the last one left, and WriteAudio stores the processed
    // values. The last count may be smaller than the block.
    template <class Step>
    void ForEachBlock(const Step& inStep) {
        float* const channels[] = {mLeft.data(), mRight.data()};
        for (std::int64_t start = 0; start < HourOfStereo::kLength; start += mBlock)
            inStep(start, std::min(mBlock, HourOfStereo::kLength - start), channels);
    }
    void WriteAudio(const HourOfStereo& inDocument) {
        const auto file =
            vtb::afs::AudioFileSystem::AudioFileCreateNormal(48'000, inDocument.format.GetChannelLayout());
        ForEachBlock([&](std::int64_t inStart, std::int64_t inCount, float* const* inChannels) {
            file->WriteChannels(inStart, inCount, {inChannels[0], inChannels[1]}, 0, 0);
        });
        // The flush belongs to the cost: without it, written data might still wait in memory when
        // the timing ends.
        file->FlushWrittenDataToDisk();
    }
    // The peaks are dropped on return; only the work of making them matters.
    void WriteOverview() {
        const auto peaks = vtb::pk::CreatePeakChannels(2, 0);
        ForEachBlock([&](std::int64_t inStart, std::int64_t inCount, float* const* inChannels) {
            for (std::size_t c = 0; c < 2; ++c) peaks[c]->AddAudioData(inStart, inCount, inChannels[c]);
        });
    }

private:
    // Members are initialized in this order, whatever the constructor's list says, so mLeft has to
    // stay ahead of mRight.
    const std::int64_t mBlock;
    std::vector<float> mLeft, mRight;
};

const benchmarks::Comparison kRack("Hour of stereo: applying an equalizer to its bare steps", 1.5, [] {
    const auto document = std::make_shared<HourOfStereo>();
    const auto rack = document->sequence->GetAudioFilterComponentRack();
    // Slot 0 must be filled before its effect can be fetched and given the gain. This happens
    // once, outside the timed work.
    rack->SetSlotEffect(0, lumaudiofilters::kParametricEQID, true, nullptr);
    rack->GetSlotEffect(0)->SetParameter(kGain, kAudibleGain);
    const std::int64_t block = vtb::perf::GetSequenceRendererBlockSize();
    const auto apply = [=] {
        // Each run needs an operation of its own; the pointer releases it when the run ends.
        const boost::intrusive_ptr<vtb::AsyncOperation> operation(new vtb::AudioEffectsRackRenderOperation(
            u"", u"", document->sequence, GetChannels(*document), 0, HourOfStereo::kLength));
        operation->ProcessStart(true);
    };
    const auto doBareSteps = [=] {
        BareSteps steps(block);
        document->Read(block);
        const auto effect =
            lumaudiofilterhost::AudioFilterFactory::GetInstance().CreateAudioFilter(lumaudiofilters::kParametricEQID);
        effect->SetSampleRate(48'000.0f);
        // The largest count that ForEachBlock passes is this block, so no call to the effect
        // exceeds the size announced here. All settings are made before Resume.
        effect->SetBlockSize(static_cast<std::int32_t>(block));
        effect->SetParameter(kGain, kAudibleGain);
        effect->Resume();
        steps.ForEachBlock([&](std::int64_t, std::int64_t inCount, float* const* ioChannels) {
            // New for each block, so that no mark from an earlier block carries over.
            lumaudiofilterhost::AudioFilter::SilentChannels silent;
            effect->ProcessWithMapping(ioChannels, ioChannels, static_cast<std::int32_t>(inCount), silent);
        });
        steps.WriteAudio(*document);
        steps.WriteOverview();
    };
    return benchmarks::Pair{.subject = apply, .baseline = doBareSteps};
});

const benchmarks::Comparison kNormalize("Hour of stereo: normalizing to its bare steps", 1.5, [] {
    const auto document = std::make_shared<HourOfStereo>();
    // The size comes from another setting than the one the rack comparison uses.
    const std::int64_t block = vtb::perf::GetProcessingBlockSize();
    const auto normalize = [=] {
        const boost::intrusive_ptr<vtb::AsyncOperation> operation(
            new vtb::NormalizeRenderOperation(u"", u"", document->sequence, GetChannels(*document), 0,
                                              HourOfStereo::kLength, true, 50.0, false, 0.0, false, false));
        operation->ProcessStart(true);
    };
    const auto doBareSteps = [=] {
        BareSteps steps(block);
        document->Read(block);  // to measure it
        document->Read(block);  // to scale it
        // The factor is close to one because it piles up in the buffers: after 10,000 blocks it
        // amounts to about 2.72, which takes 0.25 to about 0.68.
        steps.ForEachBlock([](std::int64_t, std::int64_t inCount, float* const* ioChannels) {
            for (std::size_t c = 0; c < 2; ++c)
                vuridevideraz::utility::MulConstant_InPlace(static_cast<std::size_t>(inCount), ioChannels[c], 1.0001f);
        });
        steps.WriteAudio(*document);
        steps.WriteOverview();
    };
    return benchmarks::Pair{.subject = normalize, .baseline = doBareSteps};
});

}  // namespace
