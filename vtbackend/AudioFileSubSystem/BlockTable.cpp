#include "vtbackend/AudioFileSubSystem/BlockTable.h"

#include "vtbackend/core/PerformanceSettings.h"

#include <new>

namespace vtb::afs {

BlockTable::~BlockTable() {
    for (auto& chunk : mChunks) delete[] chunk.load(std::memory_order_relaxed);
}

VirtualAudioBlock* BlockTable::Find(BlockIndex inBlock) const {
    return inBlock != kNoBlock && inBlock < GetCount() ? &At(inBlock) : nullptr;
}

VirtualAudioBlock& BlockTable::At(BlockIndex inBlock) const {
    const std::uint32_t chunkSize = GetVABlockAllocationSize();
    return mChunks[inBlock / chunkSize].load(std::memory_order_acquire)[inBlock % chunkSize];
}

bool BlockTable::Grow() {
    const std::uint32_t chunkSize = GetVABlockAllocationSize();
    const std::uint32_t count = mCount.load(std::memory_order_relaxed);
    const std::size_t chunk = count / chunkSize;
    if (chunk >= kMaxChunks || count > kNoSourceBlock - chunkSize) return false;
    VirtualAudioBlock* const blocks = new (std::nothrow) VirtualAudioBlock[chunkSize];
    if (!blocks) return false;
    mChunks[chunk].store(blocks, std::memory_order_release);
    mCount.store(count + chunkSize, std::memory_order_release);
    return true;
}

std::uint32_t BlockTable::GetVABlockAllocationSize() {
    constexpr double kAddressedByChunk = 17179869184.0;  // 16 GiB
    static const std::uint32_t size = static_cast<std::uint32_t>(kAddressedByChunk / perf::GetAFSBlockSize()) + 1;
    return size;
}

}  // namespace vtb::afs
