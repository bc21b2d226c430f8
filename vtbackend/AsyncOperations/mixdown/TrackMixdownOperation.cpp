#include "vtbackend/AsyncOperations/mixdown/TrackMixdownOperation.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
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
    : SessionRenderOperation(
          inProgressDescription, inGeneralDescription,
          MultitrackSequence::Create(inTrack->GetName(), inTrack->GetAudioFormat().GetChannelLayout(),
                                     static_cast<std::uint32_t>(inTrack->GetAudioFormat().GetSampleRate()))),
      mTrack(inTrack),
      mTail(inTail) {
    const AudioClipTrackPtr clone = CopyForRendering(*inTrack);
    mDocument->InsertAudioClipTrack(clone, 0, true);
    mDocument->AssignAudioOutputPort(clone, AudioTrack::kFirstPort, true);
    mRenderer = MultitrackSequenceRenderer::Create(mDocument, kRenderingContext_Offline, mTrack->GetAudioFormat());
    if (clone->GetPreFader()) {
        clone->GetFaderComp()->SetFreeze(true);
        clone->GetMuteComp()->SetFreeze(true);
    }
    clone->GetOutputComp()->SetFreeze(true);
    std::int64_t end = 0, tail = 0;
    mLength = GetBoundsInfo(clone, mDocument->GetSampleRate(), mStart, end, tail, mTail);
    if (inFile.Exists() || mTrack->Empty()) return;
    mRenderedFile = afs::AudioFileSystem::AudioFileOpenWave(inFile.FullPath(), clone->GetAudioFormat(), false);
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

void TrackMixdownOperation::Process() {
    DoProcess();
}

void TrackMixdownOperation::DoProcess() {
    if (mCouldNotOpenFile) throw AsyncOperationException(CreateTempFileWriteError());
    const FilePtr file = mRenderedFile;
    if (mLength < 1 || !file || mCancelRequested) return;
    RendererRun run = PrepareRun(mStart, mLength, mTail, mDocument->GetAudioFormat());
    run.outputPort = kAnyPort;  // the track has one of its own
    RunRenderer(*mRenderer, run, *file, true);
}

}  // namespace vtb
