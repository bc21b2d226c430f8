/*
 * Renders a region through the snapshot's effects rack, once TakeComponents has gone through the
 * slots and thrown for a switched-on effect that is a mere proxy or is refused.
 */
#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

namespace vtb {

void AudioEffectsRackRenderOperation::TakeComponents(AudioSourceSequence& ioSnapshot) {
    DocumentRenderOperation::TakeComponents(ioSnapshot);
    AudioFilterComponentRack::SlotMap slots;
    ioSnapshot.GetAudioFilterComponentRack()->GetSlotInfos(slots);
    for (const auto& [slot, info] : slots) {
        // Slots that are empty, switched off or without a filter give null here and are passed
        // over, so a missing effect that is switched off does not fail the operation.
        const auto effect = info.component && info.power ? info.component->GetAudioFilter() : nullptr;
        if (!effect) continue;
        if (effect->IsProxy()) throw AsyncOperationException(CreateEffectMissingError(effect->GetDisplayName()));
        if (info.component->IsFilterRefused())
            throw AsyncOperationException(CreateEffectRefusedError(effect->GetDisplayName()));
    }
}

void AudioEffectsRackRenderOperation::DoProcess() {
    if (GetLength() > 0) RenderRegion({});
}

}  // namespace vtb
