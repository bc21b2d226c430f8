#include "vtbackend/layers/vtc/OfflineBlockEffect.h"

#include "vtbackend/layers/dsp/Audible.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtc {

namespace {

constexpr double kLongestPause = 1.0;  // seconds: echoes may be so far apart
constexpr double kLongestTail = 60.0;  // seconds: some effects never fall silent

}  // namespace

OfflineBlockEffect::OfflineBlockEffect(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect)
    : mEffect(std::move(inEffect)) {}

OfflineBlockEffect::~OfflineBlockEffect() {
    if (!IsSuspended()) OfflineBlockEffect::Suspend();
}

void OfflineBlockEffect::Resume() {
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
    if (inOutputs.empty()) return;
    const std::uint32_t channelCount = std::max(GetNumberOfInputChannels(), GetNumberOfOutputChannels());
    const auto used = static_cast<std::uint32_t>(std::min<std::uint64_t>(ioInput.GetChannelCount(), channelCount));
    const int block = std::max(static_cast<int>(std::min<std::uint32_t>(static_cast<std::uint32_t>(GetBlockSize()),
                                                                        GetMaxProcessingBlockSize())),
                               1);
    dsp::AudioBuffer input(channelCount, static_cast<std::uint32_t>(block)), output(input), silence(input);

    std::int64_t toSkip = mEffect->GetInitialDelay();
    std::int64_t toWrite = inLength;  // what follows is the tail
    std::int64_t pause = 0, tail = 0;
    const auto write = [&](const float* const* inChannels, int inCount) {
        return OfflineRun::Put(*inOutputs.front(), inChannels, used, inCount, inStop);
    };
    const auto longestPause = static_cast<std::int64_t>(kLongestPause * GetSampleRate());
    const auto longestTail = static_cast<std::int64_t>(kLongestTail * GetSampleRate());
    for (std::int64_t done = 0; !inStop && pause < longestPause && tail < longestTail; done += block) {
        const int read = static_cast<int>(std::clamp<std::int64_t>(inLength - done, 0, block));
        float** const in = input.GetBuffersAsFloats();
        for (std::uint32_t c = 0; c < channelCount; ++c) std::fill_n(in[c] + read, block - read, 0.0f);
        if (read > 0) ioInput.GetAudio(in, used, inStart + done, read);

        std::uint64_t silent = 0;
        float** const out = output.GetBuffersAsFloats();
        mEffect->SetCurrentOffset(inStart + done);
        mEffect->ProcessWithMapping(in, out, block, silent);
        for (std::uint32_t c = 0; c < std::min(channelCount, 64u); ++c)
            if ((silent >> c & 1) != 0) std::fill_n(out[c], block, 0.0f);

        const int skipped = static_cast<int>(std::min<std::int64_t>(toSkip, block));
        const int written = static_cast<int>(std::min<std::int64_t>(toWrite, block - skipped));
        toSkip -= skipped;
        toWrite -= written;
        if (!write(output.GetBuffersAsFloats(skipped), written)) return;
        const int left = block - skipped - written;
        if (toWrite > 0 || left == 0) continue;

        const float* const* const rest = output.GetBuffersAsFloats(skipped + written);
        const auto audible = static_cast<int>(dsp::CountAudibleFrames(rest, used, left));
        tail += left;
        if (audible > 0) {
            for (; pause > 0; pause -= std::min<std::int64_t>(pause, block))
                if (!write(silence.GetBuffersAsFloats(), static_cast<int>(std::min<std::int64_t>(pause, block))))
                    return;
            if (!write(rest, audible)) return;
        }
        pause += left - audible;
    }
}

}  // namespace vtc
