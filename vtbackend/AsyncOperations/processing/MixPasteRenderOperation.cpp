#include "vtbackend/AsyncOperations/processing/MixPasteRenderOperation.h"

#include "vtbackend/AudioSourceSequence/interfaces/AudioInterfaceWrappers.h"
#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"
#include "vtbackend/core/CrossfadeUtils.h"
#include "vtbackend/core/PerformanceSettings.h"

#include <algorithm>
#include <utility>

namespace vtb {

/// The frames of the result, counted from its start.
struct MixPasteRenderOperation::Plan {
    std::int64_t total = 0;
    std::int64_t copies = 0;    ///< so many of them hold copied audio
    std::int64_t period = 0;    ///< after which the copied audio begins anew; 0: it goes on
    std::int64_t replaced = 0;  ///< so many frames of the document go
    std::int64_t fade = 0;      ///< at both ends
};

MixPasteRenderOperation::MixPasteRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription,
                                                 AudioSourceSequence::Ptr inDocument,
                                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                 std::int64_t inDestinationLength, std::int64_t inCopiedLength,
                                                 const MixPasteSettings& inSettings)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inCopiedLength),
      mSettings(inSettings),
      mDestinationLength(inDestinationLength) {
    mSettings.repeatCount = mSettings.repeat ? std::max(mSettings.repeatCount, 0) : 1;
}

void MixPasteRenderOperation::SetCopiedAudio(AudioSourceSequence::Ptr inCopied) {
    mCopied = std::move(inCopied);
}

void MixPasteRenderOperation::SetSpectralParams(float inLow, float inHigh,
                                                boost::intrusive_ptr<spectral::BitMask> inMask) {
    mLowFrequency = inLow;
    mHighFrequency = inHigh;
    mMask = spectral::BitMask::CreateByCopy(inMask);
}

bool MixPasteRenderOperation::IsSpectral() const {
    return mLowFrequency != 0.0f || mHighFrequency != 1.0f || mMask;
}

/// False for a mode that there isn't.
bool MixPasteRenderOperation::MakePlan(Plan& outPlan) const {
    const std::int64_t allCopies = GetLength() * mSettings.repeatCount;
    const std::int64_t destination = mDestinationLength != 0 ? mDestinationLength : allCopies;
    const std::int64_t copied = mCopied->GetDuration();
    switch (mSettings.mode) {
        case MixPasteSettings::kMode_Insert:
            outPlan = {allCopies, allCopies, GetLength(), mDestinationLength, std::min(allCopies, copied) / 2};
            break;
        case MixPasteSettings::kMode_Mix:
        case MixPasteSettings::kMode_Replace:
        case MixPasteSettings::kMode_Modulate: {
            outPlan = {destination, std::min(allCopies, destination), GetLength(), destination, 0};
            const bool isMix = mSettings.mode == MixPasteSettings::kMode_Mix;
            const bool isLongEnough = copied >= destination && (mDestinationLength != 0 || mSettings.repeatCount == 1);
            const bool onlyAdds = isMix && mSettings.existingVolume == 1.0 && mSettings.repeatCount == 1;
            if (mSettings.mode != MixPasteSettings::kMode_Replace && (isLongEnough || onlyAdds)) {
                outPlan.copies = destination;
                outPlan.period = 0;
            }
            outPlan.fade = outPlan.copies / 2;
            break;
        }
        default:
            return false;
    }
    const double fade = mSettings.crossfade ? mCopied->GetSampleRate() * mSettings.crossfadeTime / 1000.0 : 0.0;
    outPlan.fade =
        static_cast<std::int64_t>(std::clamp(fade, 0.0, static_cast<double>(std::max(outPlan.fade, std::int64_t{0}))));
    return true;
}

/// One run over the result, a block at a time.
class MixPasteRenderOperation::Pasting {
public:
    Pasting(MixPasteRenderOperation& ioOperation, const Plan& inPlan, std::int64_t inBlock)
        : mOperation(ioOperation),
          mPlan(inPlan),
          mSettings(ioOperation.mSettings),
          mChannelCount(ioOperation.GetChannels().size()),
          mCopiedGain(static_cast<float>(mSettings.invertCopied ? -mSettings.copiedVolume : mSettings.copiedVolume)),
          mExistingGain(static_cast<float>(mSettings.existingVolume)),
          mIsSpectral(ioOperation.IsSpectral()),
          mExisting(new AudioSourceChannelGroupInterface(ioOperation.GetChannels(), ioOperation.GetStart())),
          mSelected(mIsSpectral ? CreateSelectedSource() : nullptr),
          mCopied(new AudioSourceSequenceSpectralInterface(ioOperation.mCopied, 0, false)) {
        const auto channels = static_cast<std::uint32_t>(mChannelCount), block = static_cast<std::uint32_t>(inBlock);
        for (dsp::AudioBuffer* buffer : {&mResultBuffer, &mSelectedBuffer, &mCopiedBuffer})
            buffer->Init(channels, block);
    }

    float* const* RenderBlock(std::int64_t inDone, std::int64_t inCount) {
        const std::int64_t pasted = std::clamp<std::int64_t>(mPlan.copies - inDone, 0, inCount);
        // Behind what an insertion replaces, the document goes on by itself.
        const std::int64_t kept = mIsSpectral ? std::clamp<std::int64_t>(mPlan.replaced - inDone, 0, pasted) : 0;
        if (mIsSpectral || UsesExisting()) Read(*mExisting, mResultBuffer, inDone, inCount);
        if (mIsSpectral) Read(*mSelected, mSelectedBuffer, inDone, inCount);
        if (pasted > 0) ReadCopied(inDone, pasted);
        float** const result = mResultBuffer.GetBuffersAsFloats();
        for (std::size_t i = 0; i < mChannelCount; ++i) {
            const float* const selected = mSelectedBuffer.GetBuffersAsFloats()[i];
            const float* const copied = mCopiedBuffer.GetBuffersAsFloats()[i];
            PasteSpectral(result[i], selected, copied, kept);
            Paste(result[i] + kept, copied + kept, pasted - kept);
            LeaveBehindCopies(result[i] + pasted, selected + pasted, inCount - pasted);
        }
        if (mPlan.fade > 0) Crossfade(inDone, inCount);
        return mResultBuffer.GetBuffersAsFloats();
    }

private:
    using Source = boost::intrusive_ptr<BasicIAudioInterface>;

    bool UsesExisting() const {
        return mSettings.mode == MixPasteSettings::kMode_Mix || mSettings.mode == MixPasteSettings::kMode_Modulate;
    }

    /// Reads what the given band or mask holds of the existing audio. A mask spans one copy, a band everything.
    Source CreateSelectedSource() const {
        const std::int64_t copied = mOperation.mCopied->GetDuration();
        const auto rate = static_cast<float>(mOperation.mCopied->GetSampleRate());
        AudioSourceChannelGroup channels;
        for (const auto& [index, channel] : mOperation.GetChannels()) {
            const AudioSourceChannel::Ptr copy = AudioSourceChannel::CreateByCopy(channel);
            copy->SetSpecEditBitMask(mOperation.mMask);
            copy->SetSpecEditRange(mOperation.GetStart(), mOperation.mMask ? copied : std::max(copied, mPlan.total),
                                   rate * mOperation.mLowFrequency * 0.5f, rate * mOperation.mHighFrequency * 0.5f);
            channels[index] = copy;
        }
        return new AudioSourceChannelGroupSpectralInterface(channels, mOperation.GetStart(), false);
    }

    void Read(BasicIAudioInterface& ioSource, dsp::AudioBuffer& outBuffer, std::int64_t inPosition,
              std::int64_t inCount) const {
        if (!ioSource.GetAudio(outBuffer.GetBuffersAsFloats(), mChannelCount, inPosition, inCount))
            throw AsyncOperationException(CreateAudioReadError());
    }

    void ReadCopied(std::int64_t inDone, std::int64_t inCount) {
        if (mPlan.period == 0) return Read(*mCopied, mCopiedBuffer, inDone, inCount);
        float** const buffers = mCopiedBuffer.GetBuffersAsFloats();
        if (!GetAudioLooped(mCopied, mPlan.period, inDone % mPlan.period, inCount, {buffers, buffers + mChannelCount}))
            throw AsyncOperationException(CreateAudioReadError());
    }

    void Paste(float* ioExisting, const float* inCopied, std::int64_t inCount) const {
        switch (mSettings.mode) {
            case MixPasteSettings::kMode_Mix:
                for (std::int64_t i = 0; i < inCount; ++i)
                    ioExisting[i] = mExistingGain * ioExisting[i] + mCopiedGain * inCopied[i];
                break;
            case MixPasteSettings::kMode_Modulate:
                for (std::int64_t i = 0; i < inCount; ++i)
                    ioExisting[i] = (mExistingGain * ioExisting[i]) * (mCopiedGain * inCopied[i]);
                break;
            default:
                for (std::int64_t i = 0; i < inCount; ++i) ioExisting[i] = mCopiedGain * inCopied[i];
        }
    }

    /// The same with the selected part of the existing audio; the rest of it stays.
    void PasteSpectral(float* ioExisting, const float* inSelected, const float* inCopied, std::int64_t inCount) const {
        switch (mSettings.mode) {
            case MixPasteSettings::kMode_Mix:
                for (std::int64_t i = 0; i < inCount; ++i)
                    ioExisting[i] += (mExistingGain - 1.0f) * inSelected[i] + mCopiedGain * inCopied[i];
                break;
            case MixPasteSettings::kMode_Modulate:
                for (std::int64_t i = 0; i < inCount; ++i)
                    ioExisting[i] =
                        inSelected[i] * mExistingGain * inCopied[i] * mCopiedGain + (ioExisting[i] - inSelected[i]);
                break;
            default:
                for (std::int64_t i = 0; i < inCount; ++i)
                    ioExisting[i] = (ioExisting[i] - inSelected[i]) + mCopiedGain * inCopied[i];
        }
    }

    /// Mixing adds nothing there; everything else takes out what it replaces.
    void LeaveBehindCopies(float* ioExisting, const float* inSelected, std::int64_t inCount) const {
        if (mSettings.mode == MixPasteSettings::kMode_Mix) return;
        for (std::int64_t i = 0; i < inCount; ++i) ioExisting[i] = mIsSpectral ? ioExisting[i] - inSelected[i] : 0.0f;
    }

    /// The head comes out of the audio that the region began with, and the tail leads into what it ended with. An
    /// insertion has nothing to fade with at the ends of the document.
    void Crossfade(std::int64_t inDone, std::int64_t inCount) {
        const std::int64_t start = mOperation.GetStart(), duration = mOperation.GetDocument()->GetDuration();
        const bool isInsertion = mSettings.mode == MixPasteSettings::kMode_Insert;
        const std::int64_t resume = start + mPlan.replaced;  // where the document goes on
        if (!isInsertion || start > 0) CrossfadeHead(inDone, inCount, isInsertion ? duration - start : mPlan.fade);
        if (!isInsertion || resume < duration) CrossfadeTail(inDone, inCount, isInsertion ? resume : mPlan.fade);
    }

    void CrossfadeHead(std::int64_t inDone, std::int64_t inCount, std::int64_t inExisting) {
        const std::int64_t length = inExisting > 0 ? std::min(inExisting, mPlan.fade) : mPlan.fade;
        if (inDone >= length) return;
        const std::int64_t count = std::min(length - inDone, inCount);
        float** const result = mResultBuffer.GetBuffersAsFloats();
        float** const existing = ReadForFade(inDone, count, inExisting > 0);
        CrossfadeUtils::CrossfadeMultipleChannels(existing, result, result, static_cast<std::int32_t>(mChannelCount),
                                                  count, inDone, length);
    }

    void CrossfadeTail(std::int64_t inDone, std::int64_t inCount, std::int64_t inExisting) {
        const std::int64_t length = inExisting > 0 ? std::min(inExisting, mPlan.fade) : mPlan.fade;
        const std::int64_t skipped = std::max<std::int64_t>(mPlan.total - length - inDone, 0);
        const std::int64_t count = inCount - skipped;
        if (count < 1) return;
        const std::int64_t position = inDone + skipped;
        float** const result = mResultBuffer.GetBuffersAsFloats(skipped);
        float** const existing = ReadForFade(position + mPlan.replaced - mPlan.total, count, inExisting > 0);
        CrossfadeUtils::CrossfadeMultipleChannels(result, existing, result, static_cast<std::int32_t>(mChannelCount),
                                                  count, position - (mPlan.total - length), length);
    }

    /// The copied audio is in the result by now, so its buffer is free.
    float** ReadForFade(std::int64_t inPosition, std::int64_t inCount, bool inExists) {
        float** const buffers = mCopiedBuffer.GetBuffersAsFloats();
        if (inExists)
            Read(*mExisting, mCopiedBuffer, inPosition, inCount);
        else
            for (std::size_t i = 0; i < mChannelCount; ++i) std::fill_n(buffers[i], inCount, 0.0f);
        return buffers;
    }

    const MixPasteRenderOperation& mOperation;
    const Plan& mPlan;
    const MixPasteSettings& mSettings;
    const std::size_t mChannelCount;
    const float mCopiedGain, mExistingGain;
    const bool mIsSpectral;
    const Source mExisting, mSelected, mCopied;
    dsp::AudioBuffer mResultBuffer, mSelectedBuffer, mCopiedBuffer;
};

void MixPasteRenderOperation::TakeSnapshot() {
    AsyncSequenceRenderOperation::TakeSnapshot();
    mCopied = AudioSourceSequence::CreateSnapshot(mCopied);
}

void MixPasteRenderOperation::ReleaseSnapshot() {
    mCopied.reset();
    AsyncSequenceRenderOperation::ReleaseSnapshot();
}

void MixPasteRenderOperation::DoProcess() {
    const std::size_t channelCount = GetChannels().size();
    if (!mCopied) FailOperation();
    Plan plan;
    if (!MakePlan(plan)) return;
    if (mCopied->GetChannelCount() != channelCount) FailOperation();
    RefuseOtherSampleRate(*mCopied, GetResult().GetFormat());
    const std::int64_t block =
        std::clamp<std::int64_t>(perf::GetProcessingBlockSize(), 1, std::max<std::int64_t>(plan.total, 1));
    Pasting pasting(*this, plan, block);
    ForEachBlock(plan.total, block, [&](std::int64_t inDone, std::int64_t inCount) {
        GetResult().Write(inDone, inCount, pasting.RenderBlock(inDone, inCount));
    });
}

}  // namespace vtb
