#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/wave/WaveFormat.h"

#include <algorithm>
#include <utility>

namespace vtb {

using afs::AudioFileSystem;

PlayerAudioFileInterface::PlayerAudioFileInterface(std::optional<vidavad::UTF16String> inPath,
                                                   const zodedezezuriz::AudioFormat& inFormat)
    : mPath(std::move(inPath)) {
    TakeFormat(inFormat);
}

void PlayerAudioFileInterface::Open(const ChoosePath& inChoosePath) {
    if (!mPath && !mFile) MakeTemporaryFile();
    if (!mPath) return;
    const vidavad::UTF16String path = *std::exchange(mPath, std::nullopt);
    if (path.empty()) {  // no drive will ever make it
        ThreadUtils::CallFunctionOnUIThread([] { AudioFileSystem::SignalDirectWriteOutOfSpace(); }, true);
        return MakeTemporaryFile();
    }
    mFile = AudioFileSystem::AudioFileBeginWave(path, mFormat);
    if (mFile) AudioFileSystem::AudioFileMakeWave(mFile, [path, inChoosePath] { return inChoosePath(path); });
}

PlayerAudioFileInterface::PlayerAudioFileInterface(const zodedezezuriz::AudioFormat& inFormat) {
    TakeFormat(inFormat);
    MakeTemporaryFile();
}

PlayerAudioFileInterface::PlayerAudioFileInterface(FilePtr inFile) : mFile(std::move(inFile)) {
    if (mFile) mFormat = mFile->GetFormat();
    RemapChannelOrdering(mFormat.GetChannelLayout(), mFormat.GetChannelLayout(), mFileChannels);
}

PlayerAudioFileInterface::PlayerAudioFileInterface(const PlayerAudioFileInterface& inOther)
    : RefCountedObject(inOther),
      mFormat(inOther.mFormat),
      mFileChannels(inOther.mFileChannels),
      mPath(inOther.mPath),
      mFile(inOther.mFile) {}
void PlayerAudioFileInterface::TakeFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mFormat = inFormat;
    mFormat.SetChannelLayout(wave::GetFileLayout(inFormat.GetChannelLayout()));
    RemapChannelOrdering(mFormat.GetChannelLayout(), inFormat.GetChannelLayout(), mFileChannels);
}

std::uint64_t PlayerAudioFileInterface::GetFileChannel(std::uint64_t inChannel) const {
    const auto found = std::find(mFileChannels.begin(), mFileChannels.end(), inChannel);
    return static_cast<std::uint64_t>(found - mFileChannels.begin());
}

void PlayerAudioFileInterface::MakeTemporaryFile() {
    const afs::Patience patience;  // on a full disk others may have to give up some room first
    mFile = AudioFileSystem::AudioFileCreate(mFormat);
    if (mFile) mFile->SetIsHighPriorityWrite(true);
}

vidavad::UTF16String PlayerAudioFileInterface::GetFullPath() {
    return mFile ? mFile->GetVirtualFilename() : mPath.value_or(vidavad::UTF16String());
}

void PlayerAudioFileInterface::Reset() {
    if (mFile) mFormat = mFile->GetFormat();
    MakeTemporaryFile();
    const std::lock_guard lock(mPeaksLock);
    mStretches.clear();
    mTakenEnd = mMeasuredShift = mShift = 0;
}

bool PlayerAudioFileInterface::WriteChannels(std::int64_t inPosition, std::int64_t inCount,
                                             const std::vector<float*>& inChannels) {
    const afs::Patience patience;  // what a drive refused is tried again here, and that may sleep by now
    std::vector<float*> channels = inChannels;
    for (std::size_t c = 0; c < channels.size() && channels.size() == mFileChannels.size(); ++c)
        channels[c] = inChannels[mFileChannels[c]];
    if (!mFile || !mFile->WriteChannels(inPosition, inCount, channels, 0, 0)) {
        TellOfRefusal();
        return false;
    }
    mIsRefusalTold = false;
    Measure(inPosition, inCount, inChannels);
    return true;
}

/// A recording tries again every second, and tells once.
void PlayerAudioFileInterface::TellOfRefusal() {
    if (!std::exchange(mIsRefusalTold, true)) AudioFileSystem::SignalDirectWriteOutOfSpace();
}

/// What was left out before the position is silent, unless a loop has turned there.
void PlayerAudioFileInterface::Measure(std::int64_t inPosition, std::int64_t inCount,
                                       const std::vector<float*>& inChannels) {
    const std::lock_guard lock(mPeaksLock);
    const bool isElsewhere = std::exchange(mMeasuredShift, mShift) != mShift;
    if (isElsewhere || mStretches.empty()) {
        const std::int64_t start = isElsewhere ? inPosition : mTakenEnd;
        mStretches.push_back({start, mShift, pk::CreatePeakChannels(inChannels.size(), start)});
    }
    for (std::size_t c = 0; c < inChannels.size(); ++c) {
        pk::PeakChannel& peaks = *mStretches.back().peaks[c];
        const std::int64_t end = peaks.GetDuration();
        peaks.AddSilentAudioData(end, inPosition - end);
        peaks.AddAudioData(inPosition, inCount, inChannels[c]);
    }
}

auto PlayerAudioFileInterface::TakeWrittenAudio() -> WrittenAudio {
    const std::lock_guard lock(mPeaksLock);
    if (mStretches.empty()) return {};
    const Stretch& next = mStretches.front();
    mTakenEnd = next.peaks[0]->GetDuration();
    WrittenAudio written{next.start, mTakenEnd - next.start, next.shift, {}};
    for (const pk::PeakChannel::Ptr& peaks : next.peaks)
        written.peaks.push_back(peaks->GetRange(written.start, written.count));
    mStretches.pop_front();
    return written;
}

void PlayerAudioFileInterface::SetFormat(const zodedezezuriz::AudioFormat& inFormat) {
    TakeFormat(inFormat);
    if (mFile) mFile->SetFormat(mFormat);
}

std::int64_t PlayerAudioFileInterface::GetSampleCount() {
    return mFile ? mFile->GetSampleCount() : 0;
}

void PlayerAudioFileInterface::PrepareForLastWrites() {
    if (mFile) mFile->PrepareForLastWrites();
}

void PlayerAudioFileInterface::EndWrite() {
    if (mFile && !mFile->EndRecording()) TellOfRefusal();
}

}  // namespace vtb
