#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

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
    VIDAVAD_INPUT_CONTRACT(mEffect);
    if (GetDocument() && !mEffect->IsInRun())
        mEffect->FitTo(GetDocument()->GetAudioFormat(), perf::GetSequenceRendererBlockSize());
}

AudioFilterRenderOperation::~AudioFilterRenderOperation() = default;

void AudioFilterRenderOperation::DoProcess() {
    static ProfiledStages sStages{{"AudioFilterRenderOperation-GetAudioData"},
                                  {"AudioFilterRenderOperation-DoPeakProcessing"},
                                  {"AudioFilterRenderOperation-WriteTempFiles"}};
    boost::intrusive_ptr<AudioComponent> replaced;
    RendererRun run;
    run.loopBack = GetStart();
    run.largestBlock = std::max<std::int64_t>(mEffect->GetMaxProcessingBlockSize(), 1);
    run.profile = &sStages;
    run.prepare = [&] {
        SetMainComponent(CreateComponent());
        replaced = GetDocument()->GetAudioComponent();
    };
    run.cleanUp = [&] {
        if (replaced && GetDocument()->GetAudioComponent() == replaced) GetDocument()->SetAudioComponent(nullptr);
        replaced.reset();
    };
    RenderRegion(std::move(run));
}

// A preview that still plays goes on with the effect itself.
AudioFilterComponent::Ptr AudioFilterRenderOperation::CreateComponent() const {
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(GetDocument()->GetAudioFormat()));
    component->SetVtComponent(mEffect->IsInRun() ? AudioFilter::Clone(mEffect) : mEffect);
    if (!component->GetAudioFilter() || component->IsFilterRefused())
        throw AsyncOperationException(CreateEffectRefusedError(mEffect->GetDisplayName()));
    return component;
}

}  // namespace vtb
