/*
 * Maps component slots to components and back. GetSlotForComponent tries the listed slots in turn,
 * while the two rack helpers do the lookup and the listing for the slots that belong to an effect
 * rack; both accept a null rack.
 */
#include "vtbackend/multitrack/ComponentSlotHost.h"

#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

namespace vtb {

ComponentSlot ComponentSlotHost::GetSlotForComponent(const boost::intrusive_ptr<AudioComponent>& inComponent) const {
    // Null is turned away first, or it would match the first slot that is empty.
    if (inComponent)
        for (const ComponentSlot slot : GetComponentSlots())
            if (GetComponentForSlot(slot) == inComponent) return slot;
    return kComponentSlot_None;
}

boost::intrusive_ptr<AudioComponent> ComponentSlotHost::GetRackComponent(const AudioFilterComponentRack* inRack,
                                                                         ComponentSlot inSlot) {
    if (!inRack) return nullptr;
    switch (inSlot) {
        case kComponentSlot_EffectsInput:
            return inRack->GetAudioComponentGroup()->GetInputComponent();
        case kComponentSlot_EffectsOutput:
            return inRack->GetAudioComponentGroup()->GetOutputComponent();
        // Both names give the same group, so a search returns whichever comes first in the list.
        case kComponentSlot_Effects:
        case kComponentSlot_EffectsAlias:
            return inRack->GetAudioComponentGroup();
        default:
            break;
    }
    // Effect slots serve as rack indices without an offset; lower values are stopped before the
    // cast to unsigned.
    return inSlot >= kComponentSlot_FirstEffect ? inRack->GetSlotVtComp(static_cast<std::uint32_t>(inSlot)) : nullptr;
}

void ComponentSlotHost::AppendRackSlots(const AudioFilterComponentRack* inRack, std::vector<ComponentSlot>& ioSlots) {
    if (!inRack) return;
    ioSlots.insert(ioSlots.end(), {kComponentSlot_EffectsInput, kComponentSlot_EffectsOutput, kComponentSlot_Effects,
                                   kComponentSlot_EffectsAlias});
    // Empty rack slots are left out, so the list changes with the effects in the rack.
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot)
        if (inRack->GetSlotVtComp(slot)) ioSlots.push_back(static_cast<ComponentSlot>(slot));
}

}  // namespace vtb
