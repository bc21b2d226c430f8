#include "vtbackend/AudioFileSubSystem/BlockTableRepair.h"

#include "vtbackend/AudioFileSubSystem/BlockTable.h"

#include <algorithm>
#include <set>
#include <utility>

namespace vtb::afs {

namespace {

void MakeEmpty(VirtualAudioBlock& outBlock) {
    outBlock.byteCount = outBlock.sourceBlock = outBlock.sourceIndex = 0;
    outBlock.flags = kBlock_Free;
}

bool IsRetired(const VirtualAudioBlock& inBlock) {
    return inBlock.flags == kBlock_Retired;
}

bool IsEmptyFree(const VirtualAudioBlock& inBlock) {
    return inBlock.Is(kBlock_Free) && !IsRetired(inBlock);
}

/// Neither in use nor empty: it offers a position.
bool IsValidFree(const VirtualAudioBlock& inBlock) {
    return !inBlock.Is(kBlock_InUse) && !inBlock.Is(kBlock_Free);
}

/// Whether the list holds nothing but records of its kind, and so many of them, and then ends.
template <class Predicate>
bool IsWhole(const BlockTable& inTable, BlockIndex inHead, std::uint32_t inCount, Predicate inBelongs) {
    for (BlockIndex i = inHead; i != kNoBlock; i = inTable.At(i).next)
        if (i >= inTable.GetCount() || !inBelongs(inTable.At(i)) || inCount-- == 0) return false;
    return inCount == 0;
}

}  // namespace

FreeListHeads RepairBlockTable(const BlockTable& inTable, const FreeListHeads& inHeads, std::uint32_t inBlockSize,
                               const std::function<std::int64_t(SourceIndex)>& inGetTempFileSize) {
    const auto isBeyondTempFile = [&](const VirtualAudioBlock& inBlock, std::int64_t inSize) {
        return inSize != kNoTempFile && std::int64_t{inBlock.sourceBlock} * inBlockSize >= inSize;
    };
    VirtualAudioBlock& noBlock = inTable.At(kNoBlock);
    MakeEmpty(noBlock);
    noBlock.next = kNoBlock;

    std::set<AudioPlace> taken;
    for (BlockIndex i = 1; i < inTable.GetCount(); ++i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (block.Is(kBlock_Free) && !IsRetired(block)) MakeEmpty(block);
        block.byteCount = std::min(block.byteCount, inBlockSize);
        if (!block.Is(kBlock_InUse) || block.Is(kBlock_Null)) continue;
        const bool isGap = block.byteCount == 0 && block.next != kNoBlock;  // its audio never reached the disk
        if (isGap || isBeyondTempFile(block, inGetTempFileSize(block.sourceIndex))) {
            block.flags = kBlock_InUse | kBlock_Null;
            block.sourceBlock = kSource_MayUseFirstDrive | kSource_MayUseSecondDrive;
            block.byteCount = 0;
        } else {
            taken.insert(block.GetPlace());
        }
    }
    std::uint32_t valid = 0, empty = 0;
    for (BlockIndex i = 1; i < inTable.GetCount(); ++i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (IsValidFree(block)) {
            const std::int64_t size = inGetTempFileSize(block.sourceIndex);
            const bool isOffered =
                size != kNoTempFile && !isBeyondTempFile(block, size) && taken.insert(block.GetPlace()).second;
            if (!isOffered) MakeEmpty(block);
        }
        valid += IsValidFree(block);
        empty += IsEmptyFree(block);
    }
    if (IsWhole(inTable, inHeads.valid, valid, IsValidFree) && IsWhole(inTable, inHeads.empty, empty, IsEmptyFree))
        return inHeads;

    FreeListHeads heads;
    for (BlockIndex i = inTable.GetCount() - 1; i > 0; --i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (IsValidFree(block)) block.next = std::exchange(heads.valid, i);
        if (IsEmptyFree(block)) block.next = std::exchange(heads.empty, i);
    }
    return heads;
}

}  // namespace vtb::afs
