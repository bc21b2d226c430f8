/*
 * Checks what the mixing components of a clip cost in memory and in time to make, and what letting
 * go of untouched automation controls allocates. The two memory figures are set against 1024
 * bytes, so their ratios read as KB. The time is set against plain small allocations, which ties
 * it to the speed of the machine's allocator.
 */
#include "Harness.h"
#include "Memory.h"

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
constexpr std::size_t kClips = 10'000;

/// What every clip of a session has, used or not.
struct ClipComponents {
    // The initializers run for each ClipComponents made, so a default one already owns five
    // separate components.
    vtb::AudioFilterComponentRack::Ptr rack{new vtb::AudioFilterComponentRack(kStereo)};
    vtb::AudioFaderComponent::Ptr fader{new vtb::AudioFaderComponent(kStereo)};
    vtb::AudioMuteComponent::Ptr mute{new vtb::AudioMuteComponent(kStereo)};
    vtb::AudioFadeComponent::Ptr fadeIn{new vtb::AudioFadeComponent(kStereo)};
    vtb::AudioFadeComponent::Ptr fadeOut{new vtb::AudioFadeComponent(kStereo)};
};

const benchmarks::Comparison kBytes("Components: bytes for a clip's rack, fader, mute and fades, in KB", 12.0, [] {
    return benchmarks::Figures{.subject = benchmarks::MeasureBytes(1000, [] { return ClipComponents(); }),
                               .baseline = 1024.0};
});

const benchmarks::Comparison kTime("Components: making those of 10,000 clips to 100 small blocks for each", 6.0, [] {
    // The vector is a temporary, so its 10,000 sets are both made and destroyed within the timed
    // call.
    return benchmarks::Pair{.subject = [] { benchmarks::Keep(std::vector<ClipComponents>(kClips)); },
                            .baseline =
                                [] {
                                    // That is 1,000,000 blocks of 64 bytes, freed in the timed
                                    // call too. The limit of 6 thus lets a clip's components take
                                    // as long as about 600 such blocks.
                                    std::vector<std::unique_ptr<char[]>> blocks(100 * kClips);
                                    for (auto& block : blocks) block = std::make_unique<char[]>(64);
                                    benchmarks::Keep(blocks);
                                }};
});

const benchmarks::Comparison kRelease("Automation: bytes for letting go of 1,000 untouched controls, in KB", 1.0, [] {
    const vtb::AudioParameterList::Ptr controls(new vtb::AudioParameterList);
    controls->Init(1000);
    for (std::uint32_t i = 0; i < 1000; ++i) controls->SetAutomation(i, true);
    controls->SetAutomationMode(vtb::kAutomationMode_Touch, vtb::AudioParameterList::kAllParameters);
    // Everything up to here is setup. It comes before the first reading of the memory, so what it
    // allocates doesn't count.
    controls->AutomationRenderInit(64, 1.0f, true, true, 30, 0, 48000);
    const double before = benchmarks::GetAllocatedBytes();
    controls->AutomationControlReleased();
    // The difference is net: what the release frees again before it returns cancels out. With
    // 1,000 controls, 1024 bytes is about one byte for each, so even a small lasting allocation
    // for each control misses the limit.
    return benchmarks::Figures{.subject = benchmarks::GetAllocatedBytes() - before, .baseline = 1024.0};
});

}  // namespace
