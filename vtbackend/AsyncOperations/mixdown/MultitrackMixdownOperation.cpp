#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"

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
    : SessionRenderOperation(inProgressDescription, inGeneralDescription, inDocument->GetDocumentToRender()),
      mStart(inStart),
      mLength(inLength),
      mTail(inTail),
      mResult(WithFloats(mDocument->GetAudioFormat()), inStart) {
    mRenderer = MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline);
}

MultitrackMixdownOperation::MultitrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                                                       const vidavad::UTF16String& inGeneralDescription,
                                                       DocumentPtr inDocument, std::int64_t inStart,
                                                       std::int64_t inLength, bool inTail,
                                                       const AudioFormat& inOutputFormat)
    : SessionRenderOperation(inProgressDescription, inGeneralDescription, inDocument->GetDocumentToRender()),
      mStart(inStart),
      mLength(inLength),
      mTail(inTail),
      mResult(WithFloats(inOutputFormat), inStart) {
    mRenderer = MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline, inOutputFormat);
}

void MultitrackMixdownOperation::Process() {
    if (mLength < 1) return;
    mResult.CheckFile();
    const RendererRun run = PrepareRun(mStart, mLength, mTail, mResult.GetFormat());
    if (!mCancelRequested) RunRenderer(*mRenderer, run, mResult);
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
