#include "vtbackend/AsyncOperations/processing/ChannelMappingRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/MixingEngine/rendering/AudioSourceSequenceRenderer.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace vtb {

namespace {

constexpr std::uint32_t kLargestBlock = 4096;

}  // namespace

ChannelMappingRenderOperation::ChannelMappingRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                             const vidavad::UTF16String& inGeneralDescription,
                                                             const AudioSourceChannelGroup& inTargetChannels)
    : RenderOperation(inProgressDescription, inGeneralDescription),
      mTargetChannels(OmitAbsentChannels(inTargetChannels)) {}

ChannelMappingRenderOperation::~ChannelMappingRenderOperation() = default;

void ChannelMappingRenderOperation::SetAudioSourceSequence(AudioSourceSequence::Ptr inDocument) {
    mDocument = std::move(inDocument);
}

void ChannelMappingRenderOperation::Initialize() {
    mResult = std::make_unique<RenderedAudio>(GetChannelLayoutFromChannelGroup(mTargetChannels),
                                              mDocument->GetSampleRate(), 0);
    // A renderer looks at the document's components, which belong to the main thread.
    CallOnMainThread([&] {
        mRenderer = AudioSourceSequenceRenderer::Create(mDocument, mResult->GetFormat(), kRenderingContext_Offline);
    });
}

void ChannelMappingRenderOperation::Process() {
    if (!mDocument) throw AsyncOperationException({AsyncOperationError::kGenericFailure, {}});
    if (mTargetChannels.empty()) return;
    Initialize();
    RendererRun run;
    run.length = mDocument->GetDuration();
    run.largestBlock = std::min(kLargestBlock, perf::GetSequenceRendererBlockSize());
    run.channels.resize(mResult->GetChannelCount());
    std::iota(run.channels.begin(), run.channels.end(), std::size_t{0});
    RunRenderer(*mRenderer, run, *mResult);
    mResult->Flush();
}

void ChannelMappingRenderOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult ? mResult->GetSelection() : AudioSelection();
}

}  // namespace vtb
