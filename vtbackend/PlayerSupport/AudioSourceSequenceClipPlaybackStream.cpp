#include "vtbackend/PlayerSupport/AudioSourceSequenceClipPlaybackStream.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <utility>

namespace vtb {

using vidavad::filesupport::File;

namespace {

/// "Voice 3.wav" is a later take of "Voice.wav", if that is there.
vidavad::UTF16String GetPathOfFirstTake(const File& inTake) {
    const vidavad::UTF16String title = inTake.GetTitle();
    const std::size_t end = title.find_last_not_of(u"0123456789");
    const bool hasNumber = end != vidavad::UTF16String::npos && end + 1 < title.size() && title[end] == u' ';
    const File first(inTake.Parent(), title.substr(0, hasNumber ? end : title.size()) + inTake.GetExtension());
    return first.Exists() ? first.FullPath() : inTake.FullPath();
}

/// An earlier take stays as it is: the clip, its undo steps and other clips may play it. A file without a byte is only
/// a name that was kept free.
vidavad::UTF16String ChooseFreePath(const vidavad::UTF16String& inPath) {
    const File file(inPath);
    const bool isTaken = file.Exists() && file.Size() > 0;
    return isTaken ? vidavad::utility::FileUtils::UniqueFileName(GetPathOfFirstTake(file)) : inPath;
}

}  // namespace

AudioSourceSequenceClipPlaybackStream::AudioSourceSequenceClipPlaybackStream(ClipPtr inClip, StreamPtr inPrefetchStream,
                                                                             std::int64_t inSampleRate,
                                                                             std::int64_t inBlockSize,
                                                                             int inChannelCount)
    : AudioSourceSequencePlaybackStream(inClip->GetTrueAudioSourceSequence(), std::move(inPrefetchStream), inSampleRate,
                                        inBlockSize, inChannelCount),
      mClip(std::move(inClip)) {}

auto AudioSourceSequenceClipPlaybackStream::GetClip() const -> ClipPtr {
    return mClip;
}

void AudioSourceSequenceClipPlaybackStream::SetInputLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
    RemapChannelOrdering(GetAudioFormat().GetChannelLayout(), inLayout, mInputOrder);
    mOrderedInput.resize(mInputOrder.size());
}

void AudioSourceSequenceClipPlaybackStream::FollowSession(const zedevirav::PlayOrder& inOrder) {
    mSessionOrder.Change([&](zedevirav::PlayOrder& outOrder) { outOrder = inOrder; });
}

/// On a silent drive only the file itself gets to know its path.
void AudioSourceSequenceClipPlaybackStream::OpenFile(PlayerAudioFileInterface& ioFile) {
    ioFile.Open(&ChooseFreePath);
    const vidavad::UTF16String path = ioFile.GetFullPath();
    if (!path.empty()) mClip->SetRecordedFilePath(path);
    mClip->SetRecordedVirtualAudioFile(ioFile.GetVirtualAudioFile());
}

void AudioSourceSequenceClipPlaybackStream::WriteAudioData(float** inChannels, std::int64_t inTime,
                                                           std::int64_t inCount) {
    for (std::size_t c = 0; c < mOrderedInput.size(); ++c) mOrderedInput[c] = inChannels[mInputOrder[c]];
    AudioSourceSequencePlaybackStream::WriteAudioData(mOrderedInput.empty() ? inChannels : mOrderedInput.data(), inTime,
                                                      inCount);
}

/// What comes from now on is counted, but no longer recorded.
void AudioSourceSequenceClipPlaybackStream::PunchOut() {
    mIsPunchedOut = true;
    StopRecord();
    Stop(true);
}

void AudioSourceSequenceClipPlaybackStream::MarkDroppedSamplesDuringRecording() {
    mClip->MarkDroppedSamplesDuringRecording();
}

}  // namespace vtb
