#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"

#include "vtbackend/AsyncOperations/mixdown/LongestTail.h"
#include "vtbackend/AsyncOperations/mixdown/MissingSound.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

AudioFormat WithFloats(AudioFormat inFormat) {
    inFormat.SetSampleType(zodedezezuriz::kAudioSampleType_Float32);
    return inFormat;
}

}  // namespace

MultitrackMixdownOperation::MultitrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                                                       const vidavad::UTF16String& inGeneralDescription,
                                                       DocumentPtr inDocument, std::int64_t inStart,
                                                       std::int64_t inLength, bool inTail)
    : RenderOperation(inProgressDescription, inGeneralDescription),
      mDocument(inDocument->GetDocumentToRender()),
      mRenderer(MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline)),
      mStart(inStart),
      mLength(inLength),
      mTail(inTail),
      mResult(WithFloats(mDocument->GetAudioFormat()), inStart) {}

MultitrackMixdownOperation::MultitrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                                                       const vidavad::UTF16String& inGeneralDescription,
                                                       DocumentPtr inDocument, std::int64_t inStart,
                                                       std::int64_t inLength, bool inTail,
                                                       const AudioFormat& inOutputFormat)
    : RenderOperation(inProgressDescription, inGeneralDescription),
      mDocument(inDocument->GetDocumentToRender()),
      mRenderer(MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline, inOutputFormat)),
      mStart(inStart),
      mLength(inLength),
      mTail(inTail),
      mResult(WithFloats(inOutputFormat), inStart) {}

MultitrackMixdownOperation::~MultitrackMixdownOperation() = default;

void MultitrackMixdownOperation::ReleaseSnapshot() {
    mRenderer.reset();
    mDocument.reset();
}

void MultitrackMixdownOperation::Process() {
    if (mLength < 1) return;
    if (!mResult.GetFile()) throw AsyncOperationException(CreateTempFileWriteError());
    RefuseOtherSampleRate(*mDocument, mResult.GetFormat());
    RefuseMissingSound(*mDocument);
    const std::int64_t tail = mTail ? kLongestTailInSeconds * mDocument->GetSampleRate() : 0;
    const RendererRun run = {.start = mStart,
                             .length = mLength,
                             .tail = tail,
                             .pause = kLongestPauseInSeconds * mDocument->GetSampleRate(),
                             .largestBlock = perf::GetSequenceRendererBlockSize(),
                             .outputPort = mDocument->GetAudioTrackGroup()->GetMasterTrack()->GetOutputPortID(),
                             .channels = GetFirstChannels(mResult.GetChannelCount())};
    const auto write = [this](std::int64_t inDone, std::int64_t inCount, const std::vector<float*>& inChannels) {
        mResult.Write(inDone, inCount, inChannels.data(), afs::kChannelIO_WriteThrough);
    };
    if (!mCancelRequested) RunRenderer(*mRenderer, run, write);
    mResult.Flush();
}

void MultitrackMixdownOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult.GetSelection();
}

void MultitrackMixdownOperation::GetAudioData(std::int64_t inPosition, std::int64_t inLength,
                                              AudioSelection& outSelection) const {
    outSelection = mResult.GetSelection(inPosition, inLength);
}

}  // namespace vtb
