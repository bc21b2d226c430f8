#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

namespace vtb {

void AudioEffectsRackRenderOperation::TakeComponents(AudioSourceSequence& ioSnapshot) {
    DocumentRenderOperation::TakeComponents(ioSnapshot);
    AudioFilterComponentRack::ComponentList effects;
    ioSnapshot.GetAudioFilterComponentRack()->GetComponents(effects);
    for (const AudioComponent::Ptr& component : effects) {
        const auto effect = boost::dynamic_pointer_cast<AudioFilterComponent>(component);
        if (effect && effect->IsFilterRefused() && !effect->GetBypass())
            throw AsyncOperationException(CreateEffectRefusedError(effect->GetDisplayName()));
    }
}

void AudioEffectsRackRenderOperation::DoProcess() {
    if (GetLength() > 0) RenderRegion({});
}

}  // namespace vtb
