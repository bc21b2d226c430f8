/*
 * DoProcess only enters the region as silence in the peaks of the result, and GetAudioData later
 * builds the selection from blocks over a silent source together with those same peaks.
 */
#include "vtbackend/AsyncOperations/processing/SilenceRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

void SilenceRenderOperation::DoProcess() {
    for (const pk::PeakChannel::Ptr& peaks : GetResult().GetPeakChannels())
        peaks->AddSilentAudioData(GetStart(), GetLength());
    if (!mCancelRequested) SetProgress(100.0f);
}

void SilenceRenderOperation::GetAudioData(AudioSelection& outSelection) {
    // Cleared before the early return, so a region without length or channels gives an empty
    // selection, not the caller's old content.
    outSelection.clear();
    if (GetLength() < 1 || GetChannels().empty()) return;
    const auto source = CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, GetChannels().size(), 0);
    const auto blocks =
        AudioSourceBlock::CreateBlocksFromMultiChannelSource(GetStart(), GetStart() + GetLength(), 0, source);
    outSelection = AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, GetResult().GetPeakChannels(),
                                                                               GetResult().GetFormat());
    MapSelectionToChannelGroup(GetChannels(), outSelection, false);
}

}  // namespace vtb
