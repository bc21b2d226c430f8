#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <utility>

namespace vtb {

void DocumentRenderOperation::TakeSnapshot() {
    AsyncSequenceRenderOperation::TakeSnapshot();
    if (!GetDocument()) return;
    TakeComponents(*GetDocument());
    zodedezezuriz::AudioFormat format = GetDocument()->GetAudioFormat();
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Float32);
    mRenderer = AudioSourceSequenceRenderer::CreateForSnapshot(GetDocument(), format, CreateMainComponent());
}

void DocumentRenderOperation::TakeComponents(AudioSourceSequence& ioSnapshot) {
    ioSnapshot.TakeComponentsOf(*GetAudioSourceSequence());
}

boost::intrusive_ptr<AudioComponent> DocumentRenderOperation::CreateMainComponent() {
    return nullptr;
}

void DocumentRenderOperation::ReleaseSnapshot() {
    mRenderer.reset();
    AsyncSequenceRenderOperation::ReleaseSnapshot();
}

void DocumentRenderOperation::RenderRegion(RendererRun inRun) {
    inRun.start = GetStart();
    inRun.length = GetLength();
    for (const auto& [index, channel] : GetChannels()) {
        if (index >= GetDocument()->GetChannelCount())
            FailOperation(
                vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ChannelError=The document no longer has all the "
                                 "channels that were to be processed."));
        inRun.channels.push_back(index);
    }
    const std::int64_t block = perf::GetSequenceRendererBlockSize();
    inRun.largestBlock = inRun.largestBlock > 0 ? std::min(inRun.largestBlock, block) : block;
    RunRenderer(*mRenderer, inRun, GetResult());
}

}  // namespace vtb
