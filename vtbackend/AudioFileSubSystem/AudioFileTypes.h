/// The block record and the flag words that the parts of the audio file system share.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <compare>
#include <cstdint>
#include <set>

namespace vtb::afs {

/// Index of a record of the block table. 0 is no block and ends every list.
using BlockIndex = std::uint32_t;
constexpr BlockIndex kNoBlock = 0;

/// Index of a backing file in the source list.
using SourceIndex = std::uint32_t;
constexpr SourceIndex kNoSource = 0xFFFFFFFF;
constexpr SourceIndex kMaxSources = 6144;

/// What a source answers when it has no position to hand out.
constexpr std::uint32_t kNoSourceBlock = 0xFFFFFFFF;

/// Where a block of audio lies: in which backing file, and the how manieth of its blocks it is.
/// Aligned as a whole, so that it is read and written in one step.
struct alignas(std::uint64_t) AudioPlace {
    SourceIndex source = kNoSource;
    std::uint32_t block = kNoSourceBlock;
    auto operator<=>(const AudioPlace&) const = default;
};

enum BlockFlags : std::uint32_t {
    kBlock_Committed = 1,  // the bytes lie where nothing may be overwritten: a write first moves the block
    kBlock_Free = 2,       // without storage; on the list of such records, unless it is retired
    kBlock_InUse = 4,      // handed out
    kBlock_Null = 8,       // silence without storage
    kBlock_Left = 16,      // a file began with it that came back after a crash and has closed; its audio is still there
    /// A file began with it that is closed. A stored document may still name it, so it never begins another one.
    kBlock_Retired = kBlock_Free | kBlock_Committed
};

/// One block of a virtual audio file, or an entry of a free list. It belongs to whoever holds its index; only the
/// flags are also read by others, which count the blocks in use.
struct VirtualAudioBlock {
    std::uint32_t byteCount = 0;    // bytes of valid data
    std::uint32_t sourceBlock = 0;  // position in the source; of a null block the request that its storage is made with
    SourceIndex sourceIndex = 0;
    std::atomic<std::uint32_t> flags{0};
    BlockIndex next = kNoBlock;

    bool Is(BlockFlags inFlag) const { return (flags.load(std::memory_order_relaxed) & inFlag) != 0; }
    AudioPlace GetPlace() const { return {sourceIndex, sourceBlock}; }
    bool IsInTempStorage() const { return (flags & ~kBlock_Left) == kBlock_InUse; }
};

/// Where the two lists of unused records begin.
struct FreeListHeads {
    BlockIndex valid = kNoBlock;  // records that keep a position in a temporary file
    BlockIndex empty = kNoBlock;  // records without storage
};

/// What became of something that disks were asked for; the worst comes last. What is under way goes on by itself.
enum class Answer { kThere, kUnderWay, kRefused };

/// Audio that the next run wouldn't find: a disk refused it, or it is still only in memory. What a file has isn't among
/// it, though the disk may not have it for good yet, which its answer tells.
struct UnwrittenAudio {
    std::set<SourceIndex> sources;  // whole files
    std::set<AudioPlace> blocks;
    Answer answer = Answer::kThere;

    void Add(UnwrittenAudio inOther) {
        sources.merge(inOther.sources);
        blocks.merge(inOther.blocks);
        answer = std::max(answer, inOther.answer);
    }

    bool IsEmpty() const { return sources.empty() && blocks.empty(); }
    bool Contains(const AudioPlace& inPlace) const {
        return sources.contains(inPlace.source) || blocks.contains(inPlace);
    }
};

/// Flags of a source. The low bits and kSource_Direct are also what a virtual audio file asks its storage with.
enum SourceFlags : std::uint32_t {
    kSource_MayUseFirstDrive = 1,
    kSource_MayUseSecondDrive = 2,
    kSource_TempFile = 4,          // temporary block file
    kSource_ReopenTempFile = 8,    // opened with a new temp writer and reader
    kSource_OnFirstDrive = 0x100,  // temporary file of the first, second, third temp drive
    kSource_OnSecondDrive = 0x200,
    kSource_OnThirdDrive = 0x400,
    kSource_OnAnyTempDrive = 0x700,
    kSource_FixedSize = 0x800,
    kSource_Direct = 0x1000,  // written in place
    kSource_OpenLater = 0x2000,
    kSource_ReadOnly = 0x4000,
    kSource_Closed = 0x8000,    // a free place in the source list
    kSource_Reserved = 0x10000  // closed, but a record on disk may still tell of it
};

/// 1, 2 or 3 for a temporary file of the first, second or third drive; 0 for any other source.
constexpr std::uint32_t GetTempDrive(std::uint32_t inSourceFlags) {
    return static_cast<std::uint32_t>(std::bit_width((inSourceFlags & kSource_OnAnyTempDrive) / kSource_OnFirstDrive));
}

}  // namespace vtb::afs
