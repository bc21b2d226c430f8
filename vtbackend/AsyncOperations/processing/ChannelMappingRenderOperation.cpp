#include "vtbackend/AsyncOperations/processing/ChannelMappingRenderOperation.h"

#include "vtbackend/core/PerformanceSettings.h"

#include <algorithm>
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

void ChannelMappingRenderOperation::SetAudioSourceSequence(AudioSourceSequence::Ptr inDocument) {
    mDocument = std::move(inDocument);
}

void ChannelMappingRenderOperation::TakeSnapshot() {
    if (!mDocument || mTargetChannels.empty()) return;
    const AudioSourceSequence::Ptr document = std::exchange(mDocument, AudioSourceSequence::CreateSnapshot(mDocument));
    mDocument->TakeComponentsOf(*document);
    Initialize();
}

void ChannelMappingRenderOperation::ReleaseSnapshot() {
    mRenderer.reset();
    mDocument.reset();
}

void ChannelMappingRenderOperation::Initialize() {
    mResult = std::make_unique<RenderedAudio>(zodedezezuriz::AudioFormat::CreateAudioFormat(
        GetChannelLayoutFromChannelGroup(mTargetChannels), mDocument->GetSampleRate()));
    mRenderer = AudioSourceSequenceRenderer::CreateForSnapshot(mDocument, mResult->GetFormat(), nullptr);
}

void ChannelMappingRenderOperation::Process() {
    if (!mDocument) FailOperation();
    if (mTargetChannels.empty()) return;
    RendererRun run;
    run.length = mDocument->GetDuration();
    run.largestBlock = std::min(kLargestBlock, perf::GetSequenceRendererBlockSize());
    run.channels = GetFirstChannels(mResult->GetChannelCount());
    RunRenderer(*mRenderer, run, *mResult);
    mResult->Flush();
}

void ChannelMappingRenderOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult ? mResult->GetSelection() : AudioSelection();
}

}  // namespace vtb
