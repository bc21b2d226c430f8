#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"

#include "vtbackend/AsyncOperations/mixdown/LongestTail.h"
#include "vtbackend/AsyncOperations/mixdown/MissingSound.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

namespace vtb {

using zodedezezuriz::AudioFormat;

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
      mFormat(mDocument->GetAudioFormat()) {
    CommonInit();
}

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
      mFormat(inOutputFormat) {
    CommonInit();
}

MultitrackMixdownOperation::~MultitrackMixdownOperation() = default;

void MultitrackMixdownOperation::CommonInit() {
    AudioFormat format = mFormat;
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Float32);
    mOutputFile = afs::AudioFileSystem::AudioFileCreate(format);
    mPeaks = pk::CreatePeakChannels(format.GetChannelCount(), mStart);
}

void MultitrackMixdownOperation::ReleaseSnapshot() {
    mRenderer.reset();
    mDocument.reset();
}

void MultitrackMixdownOperation::Process() {
    if (mLength < 1) return;
    RefuseOtherSampleRate(*mDocument, mFormat);
    RefuseMissingSound(*mDocument);
    if (!mOutputFile) throw AsyncOperationException(CreateTempFileWriteError());
    const std::int64_t tail = mTail ? kLongestTailInSeconds * mDocument->GetSampleRate() : 0;
    const RendererRun run = {.start = mStart,
                             .length = mLength,
                             .tail = tail,
                             .pause = kLongestPauseInSeconds * mDocument->GetSampleRate(),
                             .largestBlock = perf::GetSequenceRendererBlockSize(),
                             .outputPort = mDocument->GetAudioTrackGroup()->GetMasterTrack()->GetOutputPortID(),
                             .channels = GetFirstChannels(mFormat.GetChannelCount())};
    if (!mCancelRequested) RunRenderer(*mRenderer, run, [this](auto... inBlock) { WriteBlock(inBlock...); });
    if (!mOutputFile->FlushWrittenDataToDisk()) throw AsyncOperationException(CreateTempFileWriteError());
}

void MultitrackMixdownOperation::WriteBlock(std::int64_t inPosition, std::int64_t inCount,
                                            const std::vector<float*>& inChannels) {
    for (std::size_t c = 0; c < mPeaks.size(); ++c)
        mPeaks[c]->AddAudioData(mStart + inPosition, inCount, inChannels[c]);
    WriteToFile(*mOutputFile, inPosition, inCount, inChannels, afs::kChannelIO_WriteThrough);
}

void MultitrackMixdownOperation::GetAudioData(AudioSelection& outSelection) const {
    GetAudioData(mStart, mOutputFile ? mOutputFile->GetSampleCount() : 0, outSelection);
}

void MultitrackMixdownOperation::GetAudioData(std::int64_t inPosition, std::int64_t inLength,
                                              AudioSelection& outSelection) const {
    outSelection.clear();
    if (inLength < 1 || !mOutputFile) return;
    const auto blocks = AudioSourceBlock::CreateBlocksFromMultiChannelSource(inPosition, inPosition + inLength,
                                                                             inPosition - mStart, mOutputFile);
    outSelection =
        AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, mPeaks, mOutputFile->GetFormat());
    ApplyChannelLayoutToSelection(outSelection, mFormat.GetChannelLayout());
}

}  // namespace vtb
