/*
 * Fills buffers with very faint noise or with zeros, and checks them for silence. The noise
 * functions go channel by channel and piece by piece down to FillPiece, which takes its samples
 * from one of two fixed tables through GetNoiseBuffer. Three atomic flags, shared by all callers,
 * decide whether there is noise, which table serves, and whether true silence replaces it. Before
 * Initialize and after Terminate, overwriting gives zeros and adding changes nothing.
 */
#include "vtbackend/core/SilenceUtils.h"

#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

namespace vtb::SilenceUtils {

namespace {

namespace vectors = vuridevideraz::utility;

constexpr std::size_t kNoiseSamples = 81920;
constexpr std::int64_t kLongestPiece = 65536;
constexpr int kOffsets = 1024, kOffsetStep = 16;  // the last offset and the longest piece end inside the noise
// 1023 x 16 + 65536 is 81904, which fits into 81920.
static_assert((kOffsets - 1) * kOffsetStep + kLongestPiece <= static_cast<std::int64_t>(kNoiseSamples));

constexpr double kLoudness = 1e-18;  // from the lowest to the highest sample
constexpr std::uint32_t kDeterministicSeed = 257;

/// Made once, before the flags that lead to it are set, and never freed: work that the end of the engine leaves behind
/// may still read it.
struct Noise {
    explicit Noise(dsp::WhiteNoise inRandom) {
        for (float& sample : samples) sample = static_cast<float>((inRandom.fRandom() - 0.5) * kLoudness);
    }
    // Sixteen floats are 64 bytes, so each offset at which a piece may start keeps this alignment.
    alignas(64) float samples[kNoiseSamples];
};

const float* GetUsualNoise() {
    static const Noise sNoise{dsp::WhiteNoise()};
    return sNoise.samples;
}

const float* GetDeterministicNoise() {
    static const Noise sNoise{dsp::WhiteNoise(kDeterministicSeed)};
    return sNoise.samples;
}

std::atomic<bool> sHasNoise{false};
std::atomic<bool> sIsDeterministic{false};
std::atomic<bool> sUseTrueSilence{false};

/// Calls inFill (channel samples from the offset on) for every channel that there is.
template <class Fill>
void ForEachChannel(float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset, const Fill& inFill) {
    if (!inChannels) return;
    for (std::uint64_t channel = 0; channel < inChannelCount; ++channel) {
        // The offset is applied after the check for null, so a missing channel is skipped rather
        // than turned into a wild pointer.
        if (inChannels[channel]) inFill(inChannels[channel] + inOffset);
    }
}

// Without a table, adding leaves the samples alone and overwriting writes zeros. The count may not
// exceed kLongestPiece, or GetNoiseBuffer gives no noise.
void FillPiece(float* outSamples, std::int64_t inCount, bool inAdd) {
    const auto count = static_cast<std::size_t>(inCount);
    const float* noise = GetNoiseBuffer(inCount);
    if (noise && inAdd) {
        vectors::Add_InPlace(count, noise, outSamples);
    } else if (noise) {
        vectors::Copy(count, noise, outSamples);
    } else if (!inAdd) {
        vectors::Zero(count, outSamples);
    }
}

}  // namespace

bool Initialize() {
    GetUsualNoise();  // makes it
    sHasNoise = true;
    // This replaces the flag, so an earlier call of UseTrueSilenceInsteadOfNoise lasts only if the
    // setting is on too.
    sUseTrueSilence = GetDebugDatabaseFlag(vidavad::debug::DebugDatabase::Instance(),
                                           "vtb.SilenceUtils.UseTrueSilenceInsteadOfNoise", false);
    return true;
}

void Terminate() {
    sHasNoise = false;
}

bool UseDeterministicNoiseBuffer() {
    GetDeterministicNoise();  // makes it
    sIsDeterministic = true;
    return true;
}

bool IsUsingDeterministicNoiseBuffer() {
    return sIsDeterministic;
}

bool UseTrueSilenceInsteadOfNoise() {
    sUseTrueSilence = true;
    return true;
}

void FillBufferWithNoise(float* outSamples, std::int64_t inCount, bool inAdd) {
    if (!outSamples) return;
    if (sUseTrueSilence) {
        // Adding silence changes nothing, so only overwriting has work to do.
        if (!inAdd) FillBufferWithSilence(outSamples, inCount);
        return;
    }
    // 100000 samples make pieces of 65536 and 34464. Each piece asks for noise anew: usually from
    // a random offset, in deterministic mode from the start of the table.
    for (std::int64_t start = 0; start < inCount; start += kLongestPiece)
        FillPiece(outSamples + start, std::min(inCount - start, kLongestPiece), inAdd);
}

void FillBuffersWithNoise(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                          std::int64_t inOffset, bool inAdd) {
    ForEachChannel(outChannels, inChannelCount, inOffset,
                   [=](float* outSamples) { FillBufferWithNoise(outSamples, inCount, inAdd); });
}

void FillBufferWithSilence(float* outSamples, std::int64_t inCount) {
    if (outSamples && inCount > 0) vectors::Zero(static_cast<std::size_t>(inCount), outSamples);
}

void FillBuffersWithSilence(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                            std::int64_t inOffset) {
    ForEachChannel(outChannels, inChannelCount, inOffset,
                   [=](float* outSamples) { FillBufferWithSilence(outSamples, inCount); });
}

void SilenceDamage(float* const* ioChannels, std::uint64_t inChannelCount, std::int64_t inCount) {
    ForEachChannel(ioChannels, inChannelCount, 0, [=](float* ioSamples) {
        // The range test comes first, so a buffer without damage is only read, not written.
        if (inCount <= 0 ||
            vectors::IsWithin(static_cast<std::size_t>(inCount), ioSamples, std::numeric_limits<float>::max()))
            return;
        // NaN and both infinities become 0; finite samples stay, however large.
        std::replace_if(
            ioSamples, ioSamples + inCount, [](float inSample) { return !std::isfinite(inSample); }, 0.0f);
    });
}

bool CheckBufferForSilence(const float* inSamples, std::int64_t inCount) {
    // No samples count as silent, and so does -0.0, which equals 0. Faint noise does not, as the
    // comparison is exact.
    return !inSamples || inCount <= 0 ||
           std::all_of(inSamples, inSamples + inCount, [](float inSample) { return inSample == 0.0f; });
}

bool CheckBuffersForSilence(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                            std::int64_t inOffset) {
    return !inChannels || std::all_of(inChannels, inChannels + inChannelCount, [=](const float* inSamples) {
        return !inSamples || CheckBufferForSilence(inSamples + inOffset, inCount);
    });
}

const float* GetNoiseBuffer(std::int64_t inCount) {
    // Null tells the caller to do without noise, as FillPiece does; longer requests could run past
    // the table.
    if (!sHasNoise || inCount > kLongestPiece) return nullptr;
    // The remainder is taken first: a random 1030 gives 6 and so offset 96.
    return sIsDeterministic ? GetDeterministicNoise()
                            : GetUsualNoise() + vidavad::utility::Rand() % kOffsets * kOffsetStep;
}

}  // namespace vtb::SilenceUtils
