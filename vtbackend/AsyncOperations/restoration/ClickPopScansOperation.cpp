/*
 * A region is handed to the effect through an OfflineReader, and the effect scans it within
 * DoProcess. Progress goes straight from the effect into this operation's own value, while a
 * cancel request goes the other way through the report callback. The clicks stay in the effect,
 * where the caller picks them up after the run.
 */
#include "vtbackend/AsyncOperations/restoration/ClickPopScansOperation.h"

#include "vtbackend/AsyncOperations/processing/OfflineReader.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/queues/EndOfRun.h"

#include <utility>

namespace vtb {

ClickPopScansOperation::ClickPopScansOperation(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
                                               const vidavad::UTF16String& inProgressDescription,
                                               const vidavad::UTF16String& inGeneralDescription,
                                               boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                               const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                               std::int64_t inLength, bool inScanAllLevels)
    : AudioOfflineProcessRenderOperation(inEffect, inProgressDescription, inGeneralDescription, std::move(inDocument),
                                         inChannels, inStart, inLength, false, {}),
      mScanAllLevels(inScanAllLevels) {}

// Calls AsyncSequenceRenderOperation by name, which passes over the direct base class.
void ClickPopScansOperation::GetCompletionText(vidavad::UTF16String& outText) const {
    AsyncSequenceRenderOperation::GetCompletionText(outText);
}

void ClickPopScansOperation::DoProcess() {
    // Stands before PrepareEffect, so that EndEffect also runs when a later step throws.
    const EndOfRun end([&] { EndEffect(); });
    PrepareEffect();
    CheckEffectChannels();
    const auto report = [this](float inPercent) {
        // A true result here is what makes the effect stop its offline processing.
        if (SetProgressInternal(inPercent)) GetEffect().CancelOfflineProcessing();
    };
    const boost::intrusive_ptr<OfflineReader> reader(
        new OfflineReader(GetChannels(), GetStart(), GetProcessLength(), false, report));
    GetEffect().SetOfflineInput(reader);
    GetEffect().SetProgressTarget(GetProgressRef());
    // Any other effect scans nothing, and the run still completes.
    if (auto* const eliminator = dynamic_cast<vtc::components::ClickPopEliminator*>(&GetEffect())) {
        eliminator->SetScanRange(GetStart(), GetProcessLength());
        if (mScanAllLevels)
            eliminator->ScanAllLevels();
        else
            eliminator->ScanThresholdLevels();
        // The scan calls return no result that is looked at, so a failed read shows only in the
        // reader, once the scan is over.
        if (reader->HasFailed()) throw AsyncOperationException(CreateAudioReadError());
        SetProgress(GetProgress());
    }
    if (!mCancelRequested) SetProgress(100.0f);
}

}  // namespace vtb
