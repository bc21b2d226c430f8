// The file of the user that a virtual audio file reads from or writes into, from its opening to its end:
//
//   to come   its source awaits it: the drive has not made it yet, and may sleep. Blocks stay in memory.
//   written   its source has a writer. New blocks go to its end, and writes change them there.
//   final     its source has none: it was only to be read, has ended, or went quiet. All blocks in it are committed, so
//             a write first moves a block to temporary storage.
//   gone      mUserFile is kNoSource: its last block was moved away, and the source was closed for the next file.
//
// The life of a take, and where its audio goes when a disk refuses it:
//
//   device ──► AudioRecording ──► blocks in memory ──► the user's file ──► EndRecording: final, and there for good
//              20 seconds                                  │
//                                   it can't be made, is full, or refuses a block: the user is told
//                                                          ▼
//                                                 temporary storage ──► another folder, when one refuses
//
// When its drive sleeps at the end, EndRecording goes on without the caller, and a copy survives a crash until then.
// When no disk takes the end, the file owes it, and tries again each second. When the engine ends meanwhile, what is
// left goes to temporary storage, and that to the next run.
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.Change.h"

#include <algorithm>

namespace vtb::afs {

/// Where new blocks go: to this file while it is written, else to temporary storage.
SourceIndex VirtualAudioFile::GetDirectTarget() const {
    const SourceIndex userFile = mUserFile;
    const auto source = userFile == kNoSource ? nullptr : mSystem->GetAudioFileSourceImpl(userFile);
    return source && source->HasWriter() ? userFile : kNoSource;
}

/// Before the block is marked as dirty: whoever writes it from then on needs to know how much of it is audio.
void VirtualAudioFile::ExtendUserFile(const VirtualAudioBlock& inBlock, std::uint32_t inEnd) const {
    if (inBlock.sourceIndex != mUserFile) return;
    mSystem->GetAudioFileSourceImpl(mUserFile)->ExtendAudioTo(std::int64_t{inBlock.sourceBlock} * mBlockSize + inEnd);
}

VirtualAudioFile::Moved VirtualAudioFile::MoveBlocks(const std::function<bool(BlockIndex)>& inIsMeant) {
    Moved moved;
    for (const BlockIndex index : mBlocks) {
        if (!inIsMeant(index)) continue;
        moved.areAll = MoveBlock(index);
        if (!moved.areAll) break;
        moved.isAny = true;
    }
    return moved;
}

bool VirtualAudioFile::IsUnwrittenInPlace(BlockIndex inBlock) const {
    return mSystem->FindSourceInPlace(inBlock) && mCache->IsDirty(GetRecord(inBlock)->GetPlace());
}

/// What the disk refused moves to temporary storage: when the file came back without a writer after it went quiet, and
/// that of a recording, which goes on there. False when there is nothing of the kind, or no room.
bool VirtualAudioFile::MoveFailedBlocks() {
    if (mUserFile == kNoSource) return false;
    const bool isStillWritten = GetDirectTarget() != kNoSource;
    if (isStillWritten && !mIsHighPriorityWrite && !mOwesEndOfTake) return false;
    const Moved moved = MoveBlocks([this](BlockIndex i) { return IsUnwrittenInPlace(i); });
    if (isStillWritten && moved.isAny) LeaveUserFile();
    return moved.isAny && moved.areAll;
}

/// It has a part of the recording, and nobody may take it for all of it.
void VirtualAudioFile::LeaveUserFile() {
    EndUserFile(true);
    if (GetVirtualFilename().empty()) return;
    ClearFileName();
    mSystem->Fire(&AudioFileSystem::mDirectWriteOutOfSpace, true);
}

/// What a temporary folder refused moves to another one. False when there is nothing of the kind, or no room.
bool VirtualAudioFile::LeaveRefusingFolder() {
    mSystem->MeasureTempDrives();
    const Moved moved = MoveBlocks([this](BlockIndex inBlock) {
        const VirtualAudioBlock& block = *GetRecord(inBlock);
        return !block.Is(kBlock_Null) && mCache->HasFailedWrite(block.GetPlace()) &&
               mSystem->LeaveTempDrive(block.sourceIndex);
    });
    return moved.isAny && moved.areAll;
}

bool VirtualAudioFile::LeaveUnwrittenAudio() {
    const std::lock_guard lock(mMutex);
    return MoveBlocks([this](BlockIndex i) { return IsUnwrittenInPlace(i); }).isAny;
}

bool VirtualAudioFile::MoveToTempStorage() {
    const Change change(*this);
    if (!MoveBlocks([this](BlockIndex i) { return mSystem->FindSourceInPlace(i) != nullptr; }).areAll) return false;
    mSystem->CloseSourceIfUnused(mUserFile.exchange(kNoSource));
    ClearFileName();
    return true;
}

/// The source closes with it, and its index then goes to the next file that is opened.
void VirtualAudioFile::ForgetUserFileWithLastBlock(SourceIndex inSource) {
    const auto source = mSystem->GetAudioFileSourceImpl(inSource);
    if (inSource == mUserFile && source->GetReferencedBlocks() <= 1) mUserFile = kNoSource;
}

void VirtualAudioFile::EndUserFile(bool inCommit) {
    const auto source = mSystem->GetAudioFileSourceImpl(mUserFile);
    // What the disk refused stays in memory and is tried again: the source must keep its writer for it, and take more.
    if (!source || !mCache->FlushDirtyBlocks()) return;
    mCache->ReleaseSomeBlocks(false);
    const std::int64_t length = GetLengthInUserFile();
    const auto end = [system = mSystem, source, userFile = mUserFile.load(), length, inCommit] {
        const bool wasWritten = source->HasWriter();
        source->SetFinalLength(length);
        source->EndWrite(inCommit, length);
        if (wasWritten) system->RenewMark(userFile);
        return true;
    };
    if (!source->GetDrive()->Ask(Drive::kWriting, false, end)) return;
    mSystem->BringFileToDisk(source->GetFileName(), {}, {});
    if (inCommit) CommitBlocks();
    CommitBlocksWithoutWriter();
}

/// Up to the end of the last block there. Blocks before it may have been moved away.
std::int64_t VirtualAudioFile::GetLengthInUserFile() const {
    std::int64_t length = 0;
    for (const BlockIndex index : mBlocks) {
        const VirtualAudioBlock& block = *GetRecord(index);
        if (!block.Is(kBlock_Null) && block.sourceIndex == mUserFile)
            length = std::max(length, std::int64_t{block.sourceBlock} * mBlockSize + block.byteCount);
    }
    return length;
}

/// Temporary storage is ours to write over.
void VirtualAudioFile::CommitBlocks() {
    for (const BlockIndex index : mBlocks) {
        VirtualAudioBlock& block = *GetRecord(index);
        if (block.Is(kBlock_Committed) || !mSystem->FindSourceInPlace(index)) continue;
        block.flags |= kBlock_Committed;
        RecordBlock(index);
    }
}

void VirtualAudioFile::CommitBlocksWithoutWriter() {
    if (mUserFile == kNoSource) return;
    const auto source = mSystem->GetAudioFileSourceImpl(mUserFile);
    if (source && !source->HasWriter()) CommitBlocks();
}

}  // namespace vtb::afs
