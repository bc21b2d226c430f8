#include "vtbackend/AsyncOperations/mixdown/TrackMixdownOperation.h"

#include "vtbackend/AsyncOperations/mixdown/LongestTail.h"
#include "vtbackend/AsyncOperations/mixdown/MissingSound.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/multitrack/DocumentSnapshots.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <algorithm>

namespace vtb {

namespace {

AudioClipTrack::Ptr CopyForRendering(AudioClipTrack& ioTrack) {
    DocumentSnapshots snapshots;
    return ioTrack.CloneForRendering(snapshots);
}

}  // namespace

TrackMixdownOperation::TrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                                             const vidavad::UTF16String& inGeneralDescription,
                                             const AudioClipTrackPtr& inTrack, const vidavad::filesupport::File& inFile,
                                             bool inTail)
    : RenderOperation(inProgressDescription, inGeneralDescription),
      mTrack(inTrack),
      mDocument(MultitrackSequence::Create(inTrack->GetName(), inTrack->GetAudioFormat().GetChannelLayout(),
                                           static_cast<std::uint32_t>(inTrack->GetAudioFormat().GetSampleRate()))),
      mClone(CopyForRendering(*inTrack)),
      mTail(inTail) {
    mDocument->InsertAudioClipTrack(mClone, 0, true);
    CommonInit(inFile);
}

TrackMixdownOperation::~TrackMixdownOperation() = default;

void TrackMixdownOperation::CommonInit(const vidavad::filesupport::File& inFile) {
    mDocument->AssignAudioOutputPort(mClone, AudioTrack::kFirstPort, true);
    mRenderer = MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline, mTrack->GetAudioFormat());
    if (mClone->GetPreFader()) {
        mClone->GetFaderComp()->SetFreeze(true);
        mClone->GetMuteComp()->SetFreeze(true);
    }
    mClone->GetOutputComp()->SetFreeze(true);
    if (inFile.Exists() || mTrack->Empty()) return;
    mRenderedFile = afs::AudioFileSystem::AudioFileOpenWave(inFile.FullPath(), mClone->GetAudioFormat(), false);
    mCouldNotOpenFile = !mRenderedFile;
}

std::int64_t TrackMixdownOperation::GetBoundsInfo(const AudioClipTrackPtr& inTrack, int inSampleRate,
                                                  std::int64_t& outStart, std::int64_t& outEnd, std::int64_t& outTail,
                                                  bool inTail) {
    outStart = outEnd = outTail = 0;
    ClipContainer::ClipVector clips;
    inTrack->GetClips(clips);
    if (clips.empty()) return 0;
    outStart = clips.front()->GetStartTime();
    outEnd = outStart;
    for (const Clip::Ptr& clip : clips) outEnd = std::max(outEnd, clip->GetEndTime());
    if (inTail) outTail = kLongestTailInSeconds * inSampleRate;
    return outEnd - outStart;
}

std::uint64_t TrackMixdownOperation::GetExpectedResultSize() const {
    std::int64_t start = 0, end = 0, tail = 0;
    const zodedezezuriz::AudioFormat format = mTrack->GetAudioFormat();
    const std::int64_t length = GetBoundsInfo(mTrack, format.GetSampleRate(), start, end, tail, mTail);
    return static_cast<std::uint64_t>(length) * format.GetSampleAlignment();
}

TrackMixdownOperation::AudioClipTrackPtr TrackMixdownOperation::GetAudioClipTrack() const {
    return mTrack;
}
TrackMixdownOperation::FilePtr TrackMixdownOperation::GetRenderedFile() const {
    return mRenderedFile;
}

void TrackMixdownOperation::DeleteFileW() {
    if (!mRenderedFile) return;
    const vidavad::filesupport::File file(mRenderedFile->GetVirtualFilename());
    mRenderedFile->Quiet();
    if (file.Exists()) fileutils::DeleteAFile(file);
}

void TrackMixdownOperation::ReleaseSnapshot() {
    mRenderer.reset();
    mClone.reset();
    mDocument.reset();
}

void TrackMixdownOperation::Process() {
    DoProcess();
}

void TrackMixdownOperation::DoProcess() {
    if (mCouldNotOpenFile) throw AsyncOperationException(CreateTempFileWriteError());
    std::int64_t start = 0, end = 0, tail = 0;
    const std::int64_t length = GetBoundsInfo(mClone, mDocument->GetSampleRate(), start, end, tail, mTail);
    const FilePtr file = mRenderedFile;
    if (length < 1 || !file || mCancelRequested) return;
    RefuseMissingSound(*mDocument);
    const RendererRun run = {.start = start,
                             .length = length,
                             .tail = tail,
                             .pause = kLongestPauseInSeconds * mDocument->GetSampleRate(),
                             .largestBlock = perf::GetSequenceRendererBlockSize(),
                             .channels = GetFirstChannels(mDocument->GetChannelCount())};
    RunRenderer(*mRenderer, run, *file, afs::kChannelIO_WriteThrough, true);
}

}  // namespace vtb
