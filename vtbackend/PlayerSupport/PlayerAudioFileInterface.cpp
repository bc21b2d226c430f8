#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"

#include <utility>

namespace vtb {

using afs::AudioFileSystem;

PlayerAudioFileInterface::PlayerAudioFileInterface(const vidavad::UTF16String& inPath,
                                                   const zodedezezuriz::AudioFormat& inFormat)
    : mFormat(inFormat), mFile(AudioFileSystem::AudioFileOpenWave(inPath, inFormat, false)) {
    if (!mFile) {
        // Posted: a listener may stop the recording that is still being prepared.
        ThreadUtils::CallFunctionOnUIThread([] { AudioFileSystem::SignalDirectWriteOutOfSpace(); }, true);
        MakeTemporaryFile();
        return;
    }
    mFile->PrimeStartingBlock();
    mFile->SetIsHighPriorityWrite(true);
}

PlayerAudioFileInterface::PlayerAudioFileInterface(const zodedezezuriz::AudioFormat& inFormat) : mFormat(inFormat) {
    MakeTemporaryFile();
}

PlayerAudioFileInterface::PlayerAudioFileInterface(FilePtr inFile) : mFile(std::move(inFile)) {
    if (mFile) mFormat = mFile->GetFormat();
}

PlayerAudioFileInterface::PlayerAudioFileInterface(const PlayerAudioFileInterface& inOther)
    : RefCountedObject(inOther), mFormat(inOther.mFormat), mFile(inOther.mFile) {}
PlayerAudioFileInterface::~PlayerAudioFileInterface() = default;

void PlayerAudioFileInterface::MakeTemporaryFile() {
    mFile = AudioFileSystem::AudioFileCreate(0, false);
    if (!mFile) return;
    mFile->SetFormat(mFormat);
    mFile->SetIsHighPriorityWrite(true);
}

vidavad::UTF16String PlayerAudioFileInterface::GetFullPath() {
    return mFile ? mFile->GetVirtualFilename() : vidavad::UTF16String();
}

void PlayerAudioFileInterface::Reset() {
    if (mFile) mFormat = mFile->GetFormat();
    MakeTemporaryFile();
    TakeWrittenAudio();
    mTakenEnd = 0;
}

bool PlayerAudioFileInterface::WriteChannels(std::int64_t inPosition, std::int64_t inCount,
                                             const std::vector<float*>& inChannels) {
    if (!mFile || !mFile->WriteChannels(inPosition, inCount, inChannels, 0, 0)) {
        AudioFileSystem::SignalDirectWriteOutOfSpace();
        return false;
    }
    Measure(inPosition, inCount, inChannels);
    return true;
}

/// What was left out before the position is silent.
void PlayerAudioFileInterface::Measure(std::int64_t inPosition, std::int64_t inCount,
                                       const std::vector<float*>& inChannels) {
    const std::lock_guard lock(mPeaksLock);
    if (mPeaks.empty()) mPeaks = pk::CreatePeakChannels(inChannels.size(), mTakenEnd);
    for (std::size_t c = 0; c < inChannels.size(); ++c) {
        const std::int64_t end = mPeaks[c]->GetDuration();
        mPeaks[c]->AddSilentAudioData(end, inPosition - end);
        mPeaks[c]->AddAudioData(inPosition, inCount, inChannels[c]);
    }
}

auto PlayerAudioFileInterface::TakeWrittenAudio() -> WrittenAudio {
    const std::lock_guard lock(mPeaksLock);
    WrittenAudio written;
    for (const pk::PeakChannel::Ptr& peaks : std::exchange(mPeaks, {})) {
        written.start = mTakenEnd;
        written.count = peaks->GetDuration() - mTakenEnd;
        written.peaks.push_back(peaks->GetRange(written.start, written.count));
    }
    mTakenEnd += written.count;
    return written;
}

void PlayerAudioFileInterface::SetFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mFormat = inFormat;
    if (mFile) mFile->SetFormat(inFormat);
}

std::int64_t PlayerAudioFileInterface::GetSampleCount() {
    return mFile ? mFile->GetSampleCount() : 0;
}

void PlayerAudioFileInterface::EndWrite() {
    if (!mFile) return;
    mFile->EndWrite(true);
    // A document that is stored now tells of all of it.
    if (!mFile->FlushWrittenDataToDisk()) AudioFileSystem::SignalDirectWriteOutOfSpace();
    AudioFileSystem::BringToDisk(mFile);
}

}  // namespace vtb
