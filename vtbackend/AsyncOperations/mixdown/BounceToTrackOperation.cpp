#include "vtbackend/AsyncOperations/mixdown/BounceToTrackOperation.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/layers/wave/WaveFormat.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

AudioFormat WithSpeakersInFileOrder(AudioFormat inFormat) {
    inFormat.SetChannelLayout(wave::GetFileLayout(inFormat.GetChannelLayout()));
    return inFormat;
}

}  // namespace

BounceToTrackOperation::BounceToTrackOperation(const vidavad::UTF16String& inProgressDescription,
                                               const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument,
                                               std::int64_t inClipStart, std::int64_t inClipEnd,
                                               zodedezezuriz::AudioSampleType inSampleType,
                                               const vidavad::filesupport::File& inFile, bool inUseDocumentFormat,
                                               const AudioFormat& inFormat)
    : SessionRenderOperation(inProgressDescription, inGeneralDescription, inDocument->GetDocumentToRender()),
      mFormat(WithSpeakersInFileOrder(inFormat)),
      mClipStart(inClipStart),
      mClipEnd(inClipEnd) {
    mRenderer = inUseDocumentFormat && mFormat == inFormat
                    ? MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline)
                    : MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline, mFormat);
    mFormat.SetSampleType(inSampleType);
    const bool isRateKept = mFormat.GetSampleRate() == mDocument->GetSampleRate();
    if (isRateKept && !inFile.FullPath().empty() && !inFile.Exists())
        mRenderedFile = afs::AudioFileSystem::AudioFileOpenWave(inFile.FullPath(), mFormat, false);
    else
        mRenderedFile = afs::AudioFileSystem::AudioFileCreate(mFormat);
}

BounceToTrackOperation::FilePtr BounceToTrackOperation::GetRenderedFile() const {
    return mRenderedFile;
}

void BounceToTrackOperation::ReleaseFile() {
    if (mRenderedFile) mRenderedFile->Quiet();
    mRenderedFile.reset();
}

void BounceToTrackOperation::Process() {
    DoProcess();
}

void BounceToTrackOperation::DoProcess() {
    const std::int64_t length = mClipEnd - mClipStart;
    if (length < 1) return;
    const RendererRun run = PrepareRun(mClipStart, length, false, mFormat);
    const FilePtr file = mRenderedFile;
    if (!file) throw AsyncOperationException(CreateTempFileWriteError());
    if (!mCancelRequested) RunRenderer(*mRenderer, run, *file, false);
}

}  // namespace vtb
