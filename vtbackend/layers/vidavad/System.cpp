#include "vtbackend/layers/vidavad/System.h"

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <map>
#include <mutex>
#include <new>
#include <thread>

namespace vidavad::utility {

// Time stamps are nanoseconds already, so a stamp, a difference and a number of nanoseconds convert alike.
std::uint64_t HighPrecisionTime::GetCurrentTime() {
    return threads::Clock::Now();
}
std::uint64_t HighPrecisionTime::GetCurrentTimeInNanos() {
    return threads::Clock::Now();
}
double HighPrecisionTime::ConvertTimeStampToSeconds(std::uint64_t inStamp) {
    return ConvertNanosToSeconds(inStamp);
}
std::uint64_t HighPrecisionTime::AbsoluteHostDeltaToNanos(std::uint64_t inDifference) {
    return inDifference;
}
double HighPrecisionTime::ConvertNanosToSeconds(std::uint64_t inNanos) {
    return static_cast<double>(inNanos) / 1e9;
}

boost::shared_ptr<RecycledMemory> RecycledMemory::Create(std::size_t inSize) {
    boost::shared_ptr<RecycledMemory> memory(new RecycledMemory);
    memory->mData = MemoryRecycler::Allocate(inSize, memory->mActualSize);
    memory->mSize = inSize;
    return memory;
}

boost::shared_ptr<RecycledMemory> RecycledMemory::CreateView(const boost::shared_ptr<RecycledMemory>& inOwner,
                                                             std::size_t inSize) {
    boost::shared_ptr<RecycledMemory> view(new RecycledMemory);
    view->mOwner = inOwner;
    view->mData = inOwner->mData;
    view->mSize = std::min(inSize, inOwner->mSize);
    return view;
}

RecycledMemory::~RecycledMemory() {
    if (!mOwner && mData) MemoryRecycler::Recycle(mData, mActualSize);
}

namespace {

constexpr std::size_t kAlignment = 64;
constexpr std::size_t kMostIdleBytes = std::size_t(256) << 20;

/// Sizes in use: four steps between one power of two and the next, so at most a quarter is wasted and blocks of nearly
/// the same size can stand in for each other.
std::size_t RoundUpToStep(std::size_t inSize) {
    const std::size_t size = std::max(inSize, 4 * kAlignment);
    const std::size_t step = std::bit_floor(size) / 4;
    if (size > ~std::size_t(0) - step) throw std::bad_alloc();
    return (size + step - 1) / step * step;
}

struct IdleBlocks {
    std::mutex lock;
    std::multimap<std::size_t, void*> blocks;
    std::size_t bytes = 0;
};

constinit std::atomic<MemoryRecycler::AllocateFunction> sAllocateForTest{nullptr};

}  // namespace

void* MemoryRecycler::Allocate(std::size_t inSize, std::size_t& outActual) {
    if (const AllocateFunction allocate = sAllocateForTest) return allocate(inSize, outActual);

    const std::size_t size = RoundUpToStep(inSize);
    IdleBlocks& idle = TheOne<IdleBlocks>();
    std::unique_lock lock(idle.lock);
    if (const auto node = idle.blocks.extract(size)) {
        idle.bytes -= size;
        outActual = size;
        return node.mapped();
    }
    lock.unlock();
    void* const block = std::aligned_alloc(kAlignment, size);
    if (!block) throw std::bad_alloc();
    outActual = size;
    return block;
}

void MemoryRecycler::Recycle(void* inBlock, std::size_t inActual) {
    if (!inBlock) return;
    IdleBlocks& idle = TheOne<IdleBlocks>();
    std::unique_lock lock(idle.lock);
    if (RoundUpToStep(inActual) == inActual && idle.bytes + inActual <= kMostIdleBytes) {
        try {
            idle.blocks.emplace(inActual, inBlock);
            idle.bytes += inActual;
            return;
        } catch (const std::bad_alloc&) {  // then the block is needed elsewhere
        }
    }
    lock.unlock();
    std::free(inBlock);
}

void MemoryRecycler::PurgeBytes(std::size_t inBytes) {
    IdleBlocks& idle = TheOne<IdleBlocks>();
    std::lock_guard lock(idle.lock);
    std::size_t released = 0;
    while (released < inBytes && !idle.blocks.empty()) {
        const auto largest = std::prev(idle.blocks.end());
        released += largest->first;
        std::free(largest->second);
        idle.blocks.erase(largest);
    }
    idle.bytes -= released;
}

void MemoryRecycler::SetAllocateForTest(AllocateFunction inFunction) {
    sAllocateForTest = inFunction;
}

unsigned CPUCount() {
    return std::max(1u, std::thread::hardware_concurrency());
}

namespace {

thread_local constinit std::uint32_t sRandomState = 1;

}  // namespace

int Rand() {
    sRandomState = sRandomState * 214013 + 2531011;
    return static_cast<int>(sRandomState >> 16 & 0x7FFF);  // the low bits repeat too soon
}

void SeedRand(unsigned inSeed) {
    sRandomState = inSeed;
}

InitializerRegistrar::InitializerRegistrar(const char* inName, std::uint32_t inContextFlags,
                                           boost::function<void()> inStart, boost::function<void()> inStop,
                                           boost::function<bool()> inCheck, std::vector<UTF8String> inDependencies)
    : name(inName),
      contextFlags(inContextFlags),
      start(std::move(inStart)),
      stop(std::move(inStop)),
      check(std::move(inCheck)),
      dependencies(std::move(inDependencies)) {}

}  // namespace vidavad::utility
