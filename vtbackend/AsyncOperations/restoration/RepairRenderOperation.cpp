#include "vtbackend/AsyncOperations/restoration/RepairRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace vtb {

namespace {

constexpr int kTooLong = 1;  // error code

/// About a third of the region.
std::uint32_t ChooseFFTSize(std::int64_t inLength) {
    const double third = std::clamp(std::trunc(static_cast<double>(inLength) * 0.33), 32.0, 1024.0);
    return std::max(std::bit_floor(static_cast<std::uint32_t>(third)), 64u);
}

}  // namespace

RepairRenderOperation::RepairRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                             const vidavad::UTF16String& inGeneralDescription,
                                             AudioSourceSequence::Ptr inDocument,
                                             const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                             std::int64_t inLength, std::uint32_t inFFTSize, double inLowFrequency,
                                             double inHighFrequency, boost::intrusive_ptr<spectral::BitMask> inMask)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength),
      mFFTSize(inFFTSize != 0 ? inFFTSize : ChooseFFTSize(inLength)),
      mLowFrequency(inLowFrequency),
      mHighFrequency(inHighFrequency),
      mMask(spectral::BitMask::CreateByCopy(inMask)) {}

std::int64_t RepairRenderOperation::GetMaximumLength() {
    return dsp::CFillIn::GetMaximumLength();
}

void RepairRenderOperation::CheckLength() const {
    const std::int64_t longest = GetMaximumLength();
    if (GetLength() > 0 && GetLength() <= longest) return;
    const double rate = std::max(GetDocument()->GetSampleRate(), 1);
    const double seconds = std::trunc(static_cast<double>(longest) * 100.0 / rate) / 100.0;
    throw AsyncOperationException(
        {kTooLong, vidavad::ZString(
                       "$$$/VtApp/RepairRenderOperation/DoProcess/TooBig=Auto Heal repairs short duration audio "
                       "defects. Reduce the duration of your selection to approximately @0 seconds (@1 samples) or "
                       "less and try again.",
                       vidavad::utility::NumberToString(seconds, 1, 2, vidavad::utility::kNumberToString_KeepDecimals),
                       vidavad::utility::AsciiToUTF16(std::to_string(longest)))});
}

void RepairRenderOperation::DoProcess() {
    CheckLength();
    const bool isSpectral = GetDocument()->HasValidSpectralSelection();
    const std::int64_t margin = GetMargin();
    const std::int64_t workLength = GetLength() + 2 * margin;

    dsp::AudioBuffer workBuffer(static_cast<std::uint32_t>(GetChannels().size()),
                                static_cast<std::uint32_t>(workLength));
    dsp::AudioBuffer outsideBuffer(workBuffer);
    float* const* const work = workBuffer.GetBuffersAsFloats();
    float* const* const outside = outsideBuffer.GetBuffersAsFloats();
    ReadChannels(GetStart() - margin, workLength, isSpectral, work, outside);
    if (isSpectral) AddChannels(outside, work, GetChannels().size(), workLength);
    SetProgress(5.0f);
    FillIn(work, margin);
    SetProgress(95.0f);
    if (isSpectral) KeepSelectedPart(work, outside, margin, workLength);

    const std::int64_t extra = mFFTSize / 2, end = GetStart() + GetLength();
    const std::int64_t before = std::clamp<std::int64_t>(GetStart(), 0, extra);
    const std::int64_t behind = std::clamp<std::int64_t>(GetDocument()->GetDuration() - end, 0, extra);
    SetRegion(GetStart() - before, before + GetLength() + behind);
    GetResult().SetStart(GetStart());
    GetResult().Write(0, GetLength(), workBuffer.GetBuffersAsFloats(margin - before));
    if (!mCancelRequested) SetProgress(100.0f);
}

/// Of audio around the gap. However short that is, a sound is only known by some periods of its lowest notes.
std::int64_t RepairRenderOperation::GetMargin() const {
    constexpr double kSeconds = 1.0 / 12;
    return std::max<std::int64_t>(std::llround(kSeconds * GetDocument()->GetSampleRate()), mFFTSize);
}

void RepairRenderOperation::FillIn(float* const* ioChannels, std::int64_t inGapStart) {
    const std::int64_t end = GetStart() + GetLength();
    const std::int64_t before = std::clamp<std::int64_t>(GetStart(), 0, inGapStart);
    const std::int64_t behind = std::clamp<std::int64_t>(GetDocument()->GetDuration() - end, 0, inGapStart);
    const float share = 90.0f / static_cast<float>(GetChannels().size());
    for (std::size_t i = 0; i < GetChannels().size() && !mCancelRequested; ++i) {
        const float done = 5.0f + share * static_cast<float>(i);
        dsp::CFillIn filler;
        filler.Init(before, behind);
        filler.FillInNow(inGapStart, inGapStart + GetLength(), ioChannels[i], GetProgressRef(), done, share,
                         &mCancelRequested);
        SetProgress(done + share);
    }
}

/// Only what the selection holds of the repaired audio comes into the document; outside it everything stays.
void RepairRenderOperation::KeepSelectedPart(float* const* ioRepaired, float* const* inOutside, std::int64_t inGapStart,
                                             std::int64_t inCount) const {
    std::vector<float> selected(static_cast<std::size_t>(inCount));
    for (const auto& [index, channel] : GetChannels()) {
        const auto repaired = AudioSourceChannel::CreateByCopy(channel);  // its frequencies count as in the document
        repaired->Trim(repaired->GetDuration());
        repaired->AddAudioSourceBlock(
            AudioSourceBlock::Create(0, inCount, 0, CreateRawBufferAudioSource(*ioRepaired, inCount)), true);
        repaired->SetSpecEditBitMask(mMask);
        repaired->SetSpecEditRange(inGapStart, GetLength(), mLowFrequency, mHighFrequency);
        repaired->GetSpectralAudioData(0, inCount, selected.data(), nullptr);
        vuridevideraz::utility::Add(static_cast<std::size_t>(inCount), selected.data(), *inOutside++, *ioRepaired++);
    }
}

}  // namespace vtb
