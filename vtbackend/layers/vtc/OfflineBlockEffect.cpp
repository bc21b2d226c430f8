/*
 * Renders a region through a block effect on the offline thread. Render reads a block of input,
 * ProcessBlock runs the effect and silences damaged channels, and RegionWriter decides which
 * frames reach the output. Behind the region the effect is fed zeros until RegionWriter finds that
 * the tail has ended or the run is stopped. A damaged block does not end the run; it sets
 * mHasFailed, from which the completion text is made.
 */
#include "vtbackend/layers/vtc/OfflineBlockEffect.h"

#include "vtbackend/layers/dsp/Audible.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace vtc {

namespace {

constexpr double kLongestPause = 1.0;  // seconds: echoes may be so far apart
constexpr double kLongestTail = 60.0;  // seconds: some effects never fall silent

/// Passes on what an effect gives: not the silence of its latency, then the region, then all that still sounds behind
/// it. A pause in there is only written when something follows.
class RegionWriter {
public:
    using Put = std::function<bool(const float* const* inChannels, int inCount)>;  // false: stop

    RegionWriter(std::int64_t inLatency, std::int64_t inLength, float inSampleRate, std::uint32_t inChannels, Put inPut)
        : mToSkip(inLatency),
          mToWrite(inLength),
          mLongestPause(static_cast<std::int64_t>(kLongestPause * inSampleRate)),
          mLongestTail(static_cast<std::int64_t>(kLongestTail * inSampleRate)),
          mSilence(inChannels, kPieceOfSilence),
          mPut(std::move(inPut)) {}

    // Both counters move only behind the region, so neither a long latency nor silence within the
    // region can end the run early.
    bool IsFinished() const { return mPause >= mLongestPause || mTail >= mLongestTail; }

    /// False: stop.
    bool Write(dsp::AudioBuffer& inBlock) {
        // With a latency of 500, a length of 1000 and blocks of 333, the first block is skipped
        // whole; the second loses 167 frames and gives 166. The fifth gives the last 168 of the
        // region and leaves 165 for the tail.
        const int count = static_cast<int>(inBlock.GetFrameCount());
        const int skipped = static_cast<int>(std::min<std::int64_t>(mToSkip, count));
        const int written = static_cast<int>(std::min<std::int64_t>(mToWrite, count - skipped));
        mToSkip -= skipped;
        mToWrite -= written;
        if (!mPut(inBlock.GetBuffersAsFloats(skipped), written)) return false;
        const int left = count - skipped - written;
        return left == 0 || WriteTail(inBlock.GetBuffersAsFloats(skipped + written), left);
    }

private:
    static constexpr std::uint32_t kPieceOfSilence = 2048;

    bool WriteTail(const float* const* inChannels, int inCount) {
        const auto audible = static_cast<int>(dsp::CountAudibleFrames(inChannels, mSilence.GetChannelCount(), inCount));
        mTail += inCount;
        // The held-back pause has to go out before the new sound to keep its distance. Silence
        // after the last sound stays in mPause and is never written.
        if (audible > 0 && !(WritePause() && mPut(inChannels, audible))) return false;
        mPause += inCount - audible;
        return true;
    }

    bool WritePause() {
        while (mPause > 0) {
            // A pause of 5000 frames goes out as 2048, 2048 and 904, so one small silent buffer
            // serves for any length.
            const int count = static_cast<int>(std::min<std::int64_t>(mPause, kPieceOfSilence));
            if (!mPut(mSilence.GetBuffersAsFloats(), count)) return false;
            mPause -= count;
        }
        return true;
    }

    std::int64_t mToSkip, mToWrite;
    const std::int64_t mLongestPause, mLongestTail;
    std::int64_t mPause = 0, mTail = 0;  // frames since the last sound; and behind the region
    dsp::AudioBuffer mSilence;
    const Put mPut;
};

}  // namespace

bool OfflineBlockEffect::SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) {
    // The effect is asked first; if it refuses, the base class keeps its old configuration and the
    // two do not drift apart.
    return mEffect->SetBusConfiguration(inInputs, inOutputs) &&
           ThreadedOfflineComponent::SetBusConfiguration(inInputs, inOutputs);
}

void OfflineBlockEffect::Resume() {
    // The effect has to get this object's configuration before it resumes with it.
    mEffect->CopyConfiguration(*this);
    mEffect->Resume();
    AudioFilter::Resume();
}

void OfflineBlockEffect::Suspend() {
    ThreadedOfflineComponent::Suspend();
    if (!mEffect->IsSuspended()) mEffect->Suspend();
}

void OfflineBlockEffect::Render(OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart,
                                std::int64_t inLength, const std::atomic<bool>& inStop) {
    mHasFailed = false;
    if (inOutputs.empty()) return;
    // The buffers are as wide as the larger side of the effect, but only the channels that the
    // input also has are read and written.
    const std::uint32_t channelCount = std::max(GetNumberOfInputChannels(), GetNumberOfOutputChannels());
    const auto used = static_cast<std::uint32_t>(std::min<std::uint64_t>(ioInput.GetChannelCount(), channelCount));
    // At least one frame, or the loop below would never advance.
    const std::uint32_t block =
        std::max(std::min(static_cast<std::uint32_t>(GetBlockSize()), GetMaxProcessingBlockSize()), 1u);
    dsp::AudioBuffer input(channelCount, block), output(input);
    RegionWriter writer(mEffect->GetCheckedDelay(), inLength, GetSampleRate(), used,
                        [&](const float* const* inChannels, int inCount) {
                            return OfflineRun::Put(*inOutputs.front(), inChannels, used, inCount, inStop);
                        });
    for (std::int64_t done = 0; !inStop && !writer.IsFinished(); done += block) {
        // For a length of 1000 and blocks of 64, the block at 960 reads 40 frames. The next one
        // would get -24, which the clamp makes 0, and from there on only silence goes in.
        const int read = static_cast<int>(std::clamp<std::int64_t>(inLength - done, 0, block));
        if (read > 0) ioInput.GetAudio(input.GetBuffersAsFloats(), used, inStart + done, read);
        for (std::uint32_t c = 0; c < channelCount; ++c)
            std::fill_n(input.GetBuffersAsFloats(read)[c], block - static_cast<std::uint32_t>(read), 0.0f);
        ProcessBlock(inStart + done, input, output);
        if (!writer.Write(output)) return;
    }
}

void OfflineBlockEffect::ProcessBlock(std::int64_t inPosition, dsp::AudioBuffer& inInput, dsp::AudioBuffer& outOutput) {
    SilentChannels silent;
    float** const out = outOutput.GetBuffersAsFloats();
    mEffect->SetCurrentOffset(inPosition);
    mEffect->ProcessWithMapping(inInput.GetBuffersAsFloats(), out, static_cast<std::int32_t>(inInput.GetFrameCount()),
                                silent);
    bool isDamaged = false;
    for (std::uint32_t c = 0; c < outOutput.GetChannelCount(); ++c) {
        const std::uint32_t count = outOutput.GetFrameCount();
        // A channel marked silent counts as sound without a look at its samples, which are then
        // overwritten with zeros.
        const bool isSound = silent[c] || vuridevideraz::utility::IsWithin(count, out[c], dsp::kLoudestSound);
        if (silent[c] || !isSound) std::fill_n(out[c], count, 0.0f);
        // One bad channel is enough to reset the whole effect, but the good channels of this block
        // keep their audio.
        isDamaged |= !isSound;
    }
    if (!isDamaged) return;
    mEffect->ForgetPast();  // or one bad sample would ring in it to the end of the recording
    mHasFailed = true;
}

void OfflineBlockEffect::GetOfflineCompletionText(vidavad::UTF16String& outText) {
    outText = mHasFailed ? vidavad::ZString(
                               "$$$/vtc/OfflineBlockEffect/Failed=The effect did not give valid audio. "
                               "There is silence where it failed.")
                         : vidavad::UTF16String();
}

}  // namespace vtc
