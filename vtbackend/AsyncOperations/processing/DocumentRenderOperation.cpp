#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/MixingEngine/rendering/AudioSourceSequenceRenderer.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

AudioSourceSequenceRenderer::Ptr CreateRenderer(const AudioSourceSequence::Ptr& inDocument) {
    zodedezezuriz::AudioFormat format = inDocument ? inDocument->GetAudioFormat() : zodedezezuriz::AudioFormat();
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Float32);
    return AudioSourceSequenceRenderer::Create(inDocument, format, kRenderingContext_Offline);
}

/// A document reads its channels into the first buffers, without a gap for those that were taken out of it.
std::vector<std::size_t> FindPlaces(const AudioSourceSequence::Ptr& inDocument,
                                    const AudioSourceChannelGroup& inChannels) {
    std::vector<std::size_t> places;
    std::size_t place = 0;
    for (std::uint64_t i = 0; inDocument && i < inDocument->GetChannelCount(); ++i) {
        if (!inDocument->GetAudioSourceChannel(i)) continue;
        if (inChannels.contains(i)) places.push_back(place);
        ++place;
    }
    return places;
}

}  // namespace

DocumentRenderOperation::DocumentRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription,
                                                 AudioSourceSequence::Ptr inDocument,
                                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                 std::int64_t inLength)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength),
      mRenderer(CreateRenderer(GetDocument())),
      mPlaces(FindPlaces(GetDocument(), GetChannels())) {}

DocumentRenderOperation::~DocumentRenderOperation() = default;

void DocumentRenderOperation::SetMainComponent(const boost::intrusive_ptr<AudioComponent>& inComponent) {
    mRenderer->SetMainComponent(inComponent);
}

void DocumentRenderOperation::RenderRegion(RendererRun inRun) {
    if (mPlaces.size() != GetChannels().size())  // a channel that is not the document's
        throw AsyncOperationException({AsyncOperationError::kGenericFailure, {}});
    inRun.start = GetStart();
    inRun.length = GetLength();
    inRun.channels = mPlaces;
    const std::int64_t block = perf::GetSequenceRendererBlockSize();
    inRun.largestBlock = inRun.largestBlock > 0 ? std::min(inRun.largestBlock, block) : block;
    RunRenderer(*mRenderer, inRun, GetResult());
}

}  // namespace vtb
