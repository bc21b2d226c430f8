/*
 * Renders a region through one effect, set in as the main component. CreateMainComponent wraps a
 * copy of the effect, or the effect itself if need be, and remembers the live document's main
 * component; DoProcess renders and then checks that the effect was not refused on the way.
 * ReleaseSnapshot drops the wrapper and takes the remembered component out of the document.
 */
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <utility>

namespace vtb {

using lumaudiofilterhost::AudioFilter;

AudioFilterRenderOperation::AudioFilterRenderOperation(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect,
                                                       const vidavad::UTF16String& inProgressDescription,
                                                       const vidavad::UTF16String& inGeneralDescription,
                                                       AudioSourceSequence::Ptr inDocument,
                                                       const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                       std::int64_t inLength)
    : DocumentRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels, inStart,
                              inLength),
      mEffect(std::move(inEffect)) {
    // The parameters have been moved from by now, so the body goes by mEffect and GetDocument.
    VIDAVAD_INPUT_CONTRACT(mEffect);
    if (GetDocument()) mEffect->FitAtRest(GetDocument()->GetAudioFormat(), perf::GetSequenceRendererBlockSize());
}

void AudioFilterRenderOperation::ReleaseSnapshot() {
    DocumentRenderOperation::ReleaseSnapshot();
    mComponent.reset();
    // On the main thread, before the end is told.
    ThreadUtils::CallFunctionOnUIThread([document = GetAudioSourceSequence(), replaced = std::exchange(mReplaced, {})] {
        // A main component that was set while the operation ran is a different one and stays. The
        // exchange has emptied mReplaced, so a second release finds nothing to take out.
        if (replaced && document->GetAudioComponent() == replaced) document->SetAudioComponent(nullptr);
    });
}

void AudioFilterRenderOperation::DoProcess() {
    static ProfiledStages sStages{{"AudioFilterRenderOperation-GetAudioData"},
                                  {"AudioFilterRenderOperation-DoPeakProcessing"},
                                  {"AudioFilterRenderOperation-WriteTempFiles"}};
    RendererRun run;
    run.loopBack = GetStart();
    run.largestBlock = std::max<std::int64_t>(mEffect->GetMaxProcessingBlockSize(), 1);
    run.profile = &sStages;
    RenderRegion(std::move(run));
    // It passes audio on as it is while somebody else runs the effect.
    if (mComponent->IsFilterRefused()) RefuseEffect();
}

void AudioFilterRenderOperation::RefuseEffect() const {
    throw AsyncOperationException(CreateEffectRefusedError(mEffect->GetDisplayName()));
}

// The effect itself may be played, changed, or given to other operations meanwhile. One that can't be copied has to do.
AudioComponent::Ptr AudioFilterRenderOperation::CreateMainComponent() {
    boost::intrusive_ptr<AudioFilter> effect = AudioFilter::Clone(mEffect);
    // The original serves only while it is in no run; otherwise there is no effect to render with,
    // and the operation is refused.
    if (!effect && !mEffect->IsInRun()) effect = mEffect;
    if (!effect) RefuseEffect();
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(GetDocument()->GetAudioFormat()));
    component->SetVtComponent(effect);
    if (component->IsFilterRefused()) RefuseEffect();
    mComponent = component;
    // Asked of the live document, not the snapshot, because ReleaseSnapshot compares with the live
    // one. It comes after the refusals, so an effect refused here leaves the document its main
    // component.
    mReplaced = GetAudioSourceSequence()->GetAudioComponent();
    return component;
}

}  // namespace vtb
