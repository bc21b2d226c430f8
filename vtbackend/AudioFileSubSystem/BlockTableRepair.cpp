#include "vtbackend/AudioFileSubSystem/BlockTableRepair.h"

#include "vtbackend/AudioFileSubSystem/BlockTable.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

namespace vtb::afs {

namespace {

std::uint64_t GetPlace(const VirtualAudioBlock& inBlock) {
    return std::uint64_t{inBlock.sourceIndex} << 32 | inBlock.sourceBlock;
}

void MakeEmpty(VirtualAudioBlock& outBlock) {
    outBlock.byteCount = outBlock.sourceBlock = outBlock.sourceIndex = 0;
    outBlock.flags = kBlock_Free;
}

/// A place that no temporary file reaches; writing there would fill the file up to it.
bool IsBeyondAnyTempFile(const VirtualAudioBlock& inBlock, std::uint32_t inBlockSize) {
    constexpr std::uint64_t kLargestTempFile = 4000000ull * 1024;
    return std::uint64_t{inBlock.sourceBlock} * inBlockSize > 2 * kLargestTempFile;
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
                               const std::function<bool(SourceIndex)>& inIsTempFile) {
    VirtualAudioBlock& noBlock = inTable.At(kNoBlock);
    MakeEmpty(noBlock);
    noBlock.next = kNoBlock;

    std::unordered_set<std::uint64_t> taken;
    for (BlockIndex i = 1; i < inTable.GetCount(); ++i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (block.Is(kBlock_Free)) MakeEmpty(block);
        block.byteCount = std::min(block.byteCount, inBlockSize);
        if (!block.Is(kBlock_InUse) || block.Is(kBlock_Null)) continue;
        if (inIsTempFile(block.sourceIndex) && IsBeyondAnyTempFile(block, inBlockSize)) {
            block.flags = kBlock_InUse | kBlock_Null;
            block.sourceBlock = kSource_MayUseFirstDrive | kSource_MayUseSecondDrive;
        } else {
            taken.insert(GetPlace(block));
        }
    }
    std::uint32_t valid = 0, empty = 0;
    for (BlockIndex i = 1; i < inTable.GetCount(); ++i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (IsValidFree(block) && (!inIsTempFile(block.sourceIndex) || IsBeyondAnyTempFile(block, inBlockSize) ||
                                   !taken.insert(GetPlace(block)).second))
            MakeEmpty(block);
        valid += IsValidFree(block);
        empty += block.Is(kBlock_Free);
    }
    const bool areWhole = IsWhole(inTable, inHeads.valid, valid, IsValidFree) &&
                          IsWhole(inTable, inHeads.empty, empty, [](const auto& b) { return b.Is(kBlock_Free); });
    if (areWhole) return inHeads;

    FreeListHeads heads;
    for (BlockIndex i = inTable.GetCount() - 1; i > 0; --i) {
        VirtualAudioBlock& block = inTable.At(i);
        if (!block.Is(kBlock_Free) && !IsValidFree(block)) continue;
        block.next = std::exchange(block.Is(kBlock_Free) ? heads.empty : heads.valid, i);
    }
    return heads;
}

}  // namespace vtb::afs
