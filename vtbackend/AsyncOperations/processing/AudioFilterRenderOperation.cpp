#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

std::uint32_t GetLargestBlock(const lumaudiofilterhost::AudioFilter& inEffect) {
    return std::max(std::min(perf::GetSequenceRendererBlockSize(), inEffect.GetMaxProcessingBlockSize()), 1u);
}

}  // namespace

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
    if (GetDocument()) mEffect->SetSampleRate(static_cast<float>(GetDocument()->GetSampleRate()));
    mEffect->SetBlockSize(static_cast<std::int32_t>(GetLargestBlock(*mEffect)));
}

AudioFilterRenderOperation::~AudioFilterRenderOperation() = default;

void AudioFilterRenderOperation::DoProcess() {
    static ProfiledStages sStages{{"AudioFilterRenderOperation-GetAudioData"},
                                  {"AudioFilterRenderOperation-DoPeakProcessing"},
                                  {"AudioFilterRenderOperation-WriteTempFiles"}};
    AudioFilterComponent::Ptr component;
    RendererRun run;
    run.loopBack = GetStart();
    run.largestBlock = GetLargestBlock(*mEffect);
    run.profile = &sStages;
    run.prepare = [&] {
        component = new AudioFilterComponent(GetDocument()->GetAudioFormat());
        component->SetVtComponent(mEffect);
        GetDocument()->SetAudioComponent(component);
    };
    run.cleanUp = [&] {
        if (component && GetDocument()->GetAudioComponent() == component) GetDocument()->SetAudioComponent(nullptr);
        component.reset();
    };
    RenderRegion(std::move(run));
}

}  // namespace vtb
