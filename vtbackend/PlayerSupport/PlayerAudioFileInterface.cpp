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

PlayerAudioFileInterface::PlayerAudioFileInterface(const PlayerAudioFileInterface&) = default;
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
}

bool PlayerAudioFileInterface::WriteChannels(std::int64_t inPosition, std::int64_t inCount,
                                             const std::vector<float*>& inChannels) {
    if (mFile && mFile->WriteChannels(inPosition, inCount, inChannels, 0, 0)) return true;
    AudioFileSystem::SignalDirectWriteOutOfSpace();
    return false;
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
}

}  // namespace vtb
