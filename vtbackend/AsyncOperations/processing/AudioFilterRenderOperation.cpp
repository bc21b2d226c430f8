#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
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

void AudioFilterRenderOperation::ReleaseSnapshot() {
    DocumentRenderOperation::ReleaseSnapshot();
    // On the main thread, before the end is told.
    ThreadUtils::CallFunctionOnUIThread([document = GetAudioSourceSequence(), replaced = std::exchange(mReplaced, {})] {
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
}

// A preview that still plays goes on with the effect itself.
AudioComponent::Ptr AudioFilterRenderOperation::CreateMainComponent() {
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(GetDocument()->GetAudioFormat()));
    component->SetVtComponent(mEffect->IsInRun() ? AudioFilter::Clone(mEffect) : mEffect);
    if (!component->GetAudioFilter() || component->IsFilterRefused())
        throw AsyncOperationException(CreateEffectRefusedError(mEffect->GetDisplayName()));
    mReplaced = GetAudioSourceSequence()->GetAudioComponent();
    return component;
}

}  // namespace vtb
