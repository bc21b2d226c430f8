/*
 * Drives an analysis kernel over a region of a document. The kernel is made at construction, for
 * the document's channel count and sample rate. DoProcess then feeds it overlapping blocks through
 * one buffer, with the kernel deciding how many frames it takes each time. Frames it leaves are
 * moved to the front and topped up by Read.
 */
#include "vtbackend/AsyncOperations/analysis/AnalyzeScanOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <algorithm>
#include <utility>

namespace vtb {

AnalyzeScanOperation::AnalyzeScanOperation(const vidavad::UTF8String& inKernel,
                                           const vidavad::UTF16String& inProgressDescription,
                                           const vidavad::UTF16String& inGeneralDescription,
                                           AudioSourceSequence::Ptr inDocument,
                                           const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                           std::int64_t inLength, bool inIsSpectral)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength, inIsSpectral),
      mChannelCount(GetDocument() ? static_cast<std::uint32_t>(GetDocument()->GetChannelCount()) : 0) {
    if (GetDocument())
        mKernel.reset(vtc::DSPKernelFactory::CreateAnalyzer(
            inKernel, static_cast<float>(GetDocument()->GetSampleRate()), static_cast<int>(mChannelCount)));
}

void AnalyzeScanOperation::DoProcess() {
    // The next line uses the kernel, so this relies on FailOperation not returning.
    if (!mKernel) FailOperation();
    if (!mKernel->Start(GetStart(), GetLength())) {
        SetProgress(100.0f);
        return;
    }
    // The kernel may ask for frames past the region, which are read as well.
    const std::int64_t end = GetStart() + GetLength() + mKernel->GetExtraFrames();
    const std::int64_t blockSize = std::max(1, mKernel->GetBlockSize());
    dsp::AudioBuffer buffer(mChannelCount, static_cast<std::uint32_t>(blockSize));
    mKernel->SetProgressTarget(GetProgressRef());

    std::int64_t held = 0;  // frames in the buffer that the kernel left
    for (std::int64_t position = GetStart(); !mCancelRequested && !mKernel->IsFinished();) {
        const std::int64_t count = std::clamp<std::int64_t>(end - position, 0, blockSize);
        // Just the part behind the held frames is read. With blocks of 1000 of which 600 are
        // consumed, position moves to 600 and 400 frames are held, so the next read takes 600
        // frames from 1000 on into offset 400.
        if (count > held) Read(position + held, count - held, buffer.GetBuffersAsFloats(held));
        float* const* const channels = buffer.GetBuffersAsFloats();
        const std::int64_t consumed = std::clamp<std::int64_t>(
            mKernel->Process(channels, static_cast<int>(mChannelCount), static_cast<int>(count)), 0, count);
        SetProgress(mKernel->GetProgress());
        if (consumed == 0) break;  // no more fits into its block, or there is no more: it would wait for ever
        position += consumed;
        held = count - consumed;
        // Source and target may overlap. Copying forwards works because the target lies before the
        // source, consumed being above 0 here.
        for (std::uint32_t channel = 0; channel < mChannelCount; ++channel)
            std::copy(channels[channel] + consumed, channels[channel] + count, channels[channel]);
    }
    // A cancelled run skips End and does not report full progress.
    if (mCancelRequested) return;
    mKernel->End();
    SetProgress(100.0f);
}

// The spectral read applies the document's selection. A failure of either read throws and so ends
// the scan.
void AnalyzeScanOperation::Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) const {
    const bool isRead =
        IsSpectral() ? GetDocument()->GetSpectralAudioData(inPosition, inCount, mChannelCount, outChannels, nullptr)
                     : GetDocument()->GetAudioData(inPosition, inCount, mChannelCount, outChannels, false);
    if (!isRead) throw AsyncOperationException(CreateAudioReadError());
}

}  // namespace vtb
