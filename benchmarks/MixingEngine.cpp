/*
 * Measures what the mixing engine adds around a filter, how the equalizer grows with its channels,
 * and what parameters and automation cost. ManyParameters is a working equalizer that reports more
 * parameters than it has; the Make functions wrap it in a component or a group, and Player starts
 * the result and feeds it blocks. The baselines run the bare filter, a smaller case or a plain
 * sort. Ride and TimeFastest serve the one case whose work cannot be repeated on the same object.
 */
#include "Harness.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <memory>
#include <random>
#include <vector>

namespace {

using lumaudiofilterhost::AudioFilter;
using lumaudiofilters::ParametricEQ;
using FilterPtr = boost::intrusive_ptr<AudioFilter>;

constexpr std::int64_t kBlock = 512;
constexpr int kBlocks = 200;
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// A five-band equalizer at work, with parameters that do nothing behind its own.
class ManyParameters : public ParametricEQ {
public:
    explicit ManyParameters(std::uint32_t inParameters) : mExtra(inParameters) {
        // The call names the base class, so it is bound to the equalizer's own SetParameter. Every
        // band gets the same normalized gain.
        for (std::uint32_t band = 0; band < kBandCount; ++band) ParametricEQ::SetParameter(GetIndex(band, kGain), 0.6f);
    }
    // Only the count is raised. The additional indices come after those of the equalizer, so its
    // own parameters keep their places.
    std::uint32_t GetParameterCount() const override { return ParametricEQ::GetParameterCount() + mExtra; }

private:
    std::uint32_t mExtra;
};

// The filter is configured but not resumed. Whoever runs it without a component around it must
// call Resume first.
FilterPtr MakeEqualizer(std::uint32_t inExtraParameters = 0) {
    const FilterPtr equalizer(new ManyParameters(inExtraParameters));
    equalizer->SetSampleRate(48000.0f);
    equalizer->SetBlockSize(kBlock);
    return equalizer;
}

struct Buffers {
    vtb::AudioBuffer in{kBlock, kStereo}, out{kBlock, kStereo};
    Buffers() {
        // The fixed seed gives every Buffers the same samples, from 0 to 0.999, so that subject
        // and baseline filter the same input.
        std::mt19937 random(1);
        for (int c = 0; c < 2; ++c)
            for (int i = 0; i < kBlock; ++i) in.GetBufferPtr()[c][i] = static_cast<float>(random() % 1000) / 1000.0f;
        in.SetDataSize(kBlock);
    }
};

/// A component that plays, with the effects that it was given.
struct Player {
    explicit Player(const vtb::AudioComponent::Ptr& inComponent) : component(inComponent) {
        // The queue and the block size are set before Start, which finds the component fully
        // configured.
        component->SetMessageQueue(context->GetMessageQueue());
        component->SetProcSize(kBlock);
        // The end is 2^40 samples away, about 265 days at 48,000 a second. One Play moves on by
        // 102,400 samples, so no benchmark comes near it.
        component->Start(0, 1LL << 40, 0, true, false, context);
    }
    // The position is kept between calls, so each run continues where the last one stopped and the
    // component sees no jump in time.
    void Play() {
        for (int i = 0; i < kBlocks; ++i, position += kBlock)
            component->ProcessBlock(position, &buffers.in, &buffers.out, kBlock, position, true);
        benchmarks::Keep(buffers.out);
    }

    // Stands before the component, so that it is destroyed after it. The component has been given
    // the queue of this context and the context itself.
    const boost::intrusive_ptr<vtb::RenderingContext> context{
        new vtb::RenderingContext(vtb::kRenderingContext_Offline)};
    const vtb::AudioComponent::Ptr component;
    Buffers buffers;
    std::int64_t position = 0;
};

vtb::AudioComponent::Ptr MakeComponent(std::uint32_t inExtraParameters = 0) {
    const vtb::AudioFilterComponent::Ptr component(new vtb::AudioFilterComponent(kStereo));
    component->SetVtComponent(MakeEqualizer(inExtraParameters));
    return component;
}

vtb::AudioComponentGroup::Ptr MakeGroup(int inEffects, std::uint32_t inExtraParameters = 0) {
    const vtb::AudioComponentGroup::Ptr group(new vtb::AudioComponentGroup(kStereo));
    vtb::AudioComponentGroup::ComponentList effects;
    for (int i = 0; i < inEffects; ++i) effects.push_back(MakeComponent(inExtraParameters));
    group->LoadEffectList(effects);
    // The group has two bypass switches, and both are turned off so that neither keeps the effects
    // out of the comparison.
    group->SetBypass(false);
    group->SetGroupControlBypass(false);
    return group;
}

const benchmarks::Comparison kGroup("Rack: 16 equalizers in a group to the bare equalizers", 1.1, [] {
    const auto player = std::make_shared<Player>(MakeGroup(16));
    const auto buffers = std::make_shared<Buffers>();
    std::vector<FilterPtr> equalizers;
    for (int i = 0; i < 16; ++i) {
        equalizers.push_back(MakeEqualizer());
        // No component does this for the bare equalizers, so they are resumed here, before their
        // first block.
        equalizers.back()->Resume();
    }
    return benchmarks::Pair{.subject = [=] { player->Play(); },
                            .baseline =
                                [=] {
                                    for (int block = 0; block < kBlocks; ++block) {
                                        // The first equalizer reads the input and writes to the
                                        // output buffer; the other 15 work in place on that
                                        // buffer. The input stays as it was, so each block starts
                                        // from the same samples.
                                        float** from = buffers->in.GetBufferPtr();
                                        for (const FilterPtr& equalizer : equalizers) {
                                            lumaudiofilterhost::AudioFilter::SilentChannels silent;
                                            equalizer->ProcessWithMapping(from, buffers->out.GetBufferPtr(), kBlock,
                                                                          silent);
                                            from = buffers->out.GetBufferPtr();
                                        }
                                    }
                                    benchmarks::Keep(buffers->out);
                                }};
});

/// A five-band equalizer with every band at work.
benchmarks::Pair CompareEqualizer(std::uint64_t inChannels) {
    // Builds one filter for a given number of channels and returns the function that runs it. The
    // lambda keeps the filter and its block alive.
    const auto makePass = [](std::uint64_t inCount) {
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inCount, 48000);
        const FilterPtr equalizer(new ManyParameters(0));
        const AudioFilter::BusList buses = {{format.GetChannelLayout(), AudioFilter::kBusType_Main}};
        // The buses come first, then rate and block size, and Resume last, so that the filter
        // starts with its final number of channels.
        equalizer->SetBusConfiguration(buses, buses);
        equalizer->SetSampleRate(48000.0f);
        equalizer->SetBlockSize(kBlock);
        equalizer->Resume();
        const auto block = std::make_shared<vtb::AudioBuffer>(kBlock, format);
        for (std::uint64_t c = 0; c < inCount; ++c) std::fill_n(block->GetBufferPtr()[c], kBlock, 0.1f);
        return [=] {
            for (int i = 0; i < kBlocks; ++i) {
                lumaudiofilterhost::AudioFilter::SilentChannels silent;
                // Source and target are the same block, so each pass filters what the one before
                // has left.
                equalizer->ProcessWithMapping(block->GetBufferPtr(), block->GetBufferPtr(), kBlock, silent);
            }
            benchmarks::Keep(*block);
        };
    };
    return {.subject = makePass(inChannels), .baseline = makePass(1)};
}

// Channels filtered one by one would cost twice as much as a single one here, and six times as
// much in the case below.
const benchmarks::Comparison kStereoEqualizer("Equalizer: stereo to one channel", 1.2,
                                              [] { return CompareEqualizer(2); });
const benchmarks::Comparison kSurroundEqualizer("Equalizer: 5.1 to one channel", 3.2,
                                                [] { return CompareEqualizer(6); });

const benchmarks::Comparison kParameters("Effect: playing with 1,000 parameters at rest to playing with none", 1.05,
                                         [] {
                                             // Both have the equalizer's own parameters; the 1,000
                                             // come on top of them and are never changed.
                                             const auto many = std::make_shared<Player>(MakeComponent(1000)),
                                                        one = std::make_shared<Player>(MakeComponent());
                                             return benchmarks::Pair{.subject = [=] { many->Play(); },
                                                                     .baseline = [=] { one->Play(); }};
                                         });

const benchmarks::Comparison kStart("Rack: starting 16 effects of 1,000 parameters to 16 of 100", 20.0, [] {
    const auto start = [](const std::shared_ptr<Player>& inPlayer) {
        // Player has already started the component in its constructor, and later runs find it
        // started by the one before, so each run has to stop it first.
        inPlayer->component->Stop();
        inPlayer->component->Start(0, 1LL << 40, 0, true, false, inPlayer->context);
        // Handles what waits for the control thread within the run, so that it does not pile up
        // from one run to the next.
        inPlayer->context->GetMessageQueue()->PumpFromControlThread();
    };
    // The title counts the equalizer's own 25 parameters as well: 975 + 25 are 1,000, and 75 + 25
    // are 100.
    const auto many = std::make_shared<Player>(MakeGroup(16, 975)), few = std::make_shared<Player>(MakeGroup(16, 75));
    return benchmarks::Pair{.subject = [=] { start(many); }, .baseline = [=] { start(few); }};
});

/// One ride of a fader, recorded and not yet merged.
class Ride {
public:
    static constexpr int kPoints = 50'000;

    Ride() {
        mParameter->SetAutomatable(true);
        mParameter->SetAutomationMode(vtb::kAutomationMode_Touch);
        // Automation is made ready after the mode is set and before the first point is recorded.
        mParameter->AutomationRenderInit(kBlock, 0.0f, true, true, 30, 0, 48000);
        std::mt19937 random(1);
        for (std::int64_t i = 0; i < kPoints; ++i) {
            // Each block sets a new value, updates the control and then records, all at the same
            // position. The random values make neighbouring points differ, so the ride is not a
            // flat line.
            mParameter->SetParameterValue(static_cast<float>(random() % 1000) / 1000.0f);
            mParameter->UpdateControl(i * kBlock, i * kBlock);
            mParameter->Record(i * kBlock);
        }
    }
    // The range ends at 25,600,000, one block behind the last point at 25,599,488, so it takes in
    // the whole ride.
    void Merge() { mParameter->CommitRecordedKeyframes(0, kPoints * kBlock, 48000); }

private:
    const vtb::AudioParameter::Ptr mParameter{new vtb::AudioParameter};
};

// Each of the 20 rounds prepares fresh work, and only the function that comes back is timed. The
// fastest round is the one least disturbed by other work on the machine. What the function owns is
// released after the measurement.
double TimeFastest(const std::function<std::function<void()>()>& inPrepare) {
    double fastest = std::numeric_limits<double>::max();
    for (int i = 0; i < 20; ++i) {
        const std::function<void()> run = inPrepare();
        fastest = std::min(fastest, benchmarks::MeasureSeconds(run));
    }
    return fastest;
}

// A ride can be merged only once, so the recording is made outside the time that counts.
const benchmarks::Comparison kMerge("Automation: merging a ride of 50,000 points to sorting them", 1.0, [] {
    std::vector<vtc::KeyframeBase<float>> points(Ride::kPoints);
    // The points get rising times, one for each block, and are then shuffled with a fixed seed, so
    // that every run sorts the same disorder.
    for (std::size_t i = 0; i < points.size(); ++i) points[i] = {0.5f, static_cast<std::int64_t>(i) * kBlock};
    std::shuffle(points.begin(), points.end(), std::mt19937(1));
    // Both sides are already measured here, so this returns figures and not a pair of functions to
    // run.
    return benchmarks::Figures{.subject = TimeFastest([] {
                                   const auto ride = std::make_shared<Ride>();
                                   return [=] { ride->Merge(); };
                               }),
                               .baseline = TimeFastest([&] {
                                   // Each round sorts a new copy of the shuffled points, because
                                   // points that are in order already would take a different time.
                                   const auto copy = std::make_shared<decltype(points)>(points);
                                   return [=] {
                                       std::sort(copy->begin(), copy->end());
                                       benchmarks::Keep(*copy);
                                   };
                               })};
});

}  // namespace
