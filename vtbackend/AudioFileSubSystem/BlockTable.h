#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"

#include <array>
#include <atomic>
#include <cstdint>

namespace vtb::afs {

/// The records of all blocks, in chunks that never move: a record stays where it is as long as the table lives, and
/// finding one takes no lock. Growing is for one thread at a time.
class BlockTable {
public:
    BlockTable() = default;
    ~BlockTable();
    BlockTable(const BlockTable&) = delete;
    BlockTable& operator=(const BlockTable&) = delete;

    std::uint32_t GetCount() const { return mCount.load(std::memory_order_acquire); }
    /// Null for no block and beyond the table.
    VirtualAudioBlock* Find(BlockIndex inBlock) const;
    /// Also gives record 0, which is no block.
    VirtualAudioBlock& At(BlockIndex inBlock) const;
    /// One chunk of zeroed records; false when the indices are used up.
    bool Grow();

    /// Records in a chunk: as many as it takes to address just over 16 GiB of audio.
    static std::uint32_t GetVABlockAllocationSize();

private:
    static constexpr std::size_t kMaxChunks = 16384;

    std::array<std::atomic<VirtualAudioBlock*>, kMaxChunks> mChunks{};
    std::atomic<std::uint32_t> mCount{0};
};

}  // namespace vtb::afs
