/// Time stamps, recycled memory, random numbers and facts about the machine.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vidavad::utility {

struct HighPrecisionTime {
    static std::uint64_t GetCurrentTime();  // time stamp
    static std::uint64_t GetCurrentTimeInNanos();
    static double ConvertTimeStampToSeconds(std::uint64_t inStampOrDifference);
    static std::uint64_t AbsoluteHostDeltaToNanos(std::uint64_t inDifference);
    static double ConvertNanosToSeconds(std::uint64_t inNanos);
};

/// A block of shared memory, aligned to 64 bytes.
class RecycledMemory {
public:
    static boost::shared_ptr<RecycledMemory> Create(std::size_t inSize);        // exactly this size
    static boost::shared_ptr<RecycledMemory> CreateView(                        // first inSize bytes
        const boost::shared_ptr<RecycledMemory>& inOwner, std::size_t inSize);  // keeps inOwner alive
    ~RecycledMemory();
    RecycledMemory(const RecycledMemory&) = delete;
    RecycledMemory& operator=(const RecycledMemory&) = delete;
    void* GetData() const { return mData; }
    std::size_t GetSize() const { return mSize; }

private:
    RecycledMemory() = default;
    boost::shared_ptr<RecycledMemory> mOwner;  // only in a view: the block that holds the bytes
    void* mData = nullptr;
    std::size_t mSize = 0;
    std::size_t mActualSize = 0;
};

/// Keeps blocks that were given back for the next one who asks, up to a limit.
struct MemoryRecycler {
    static void* Allocate(std::size_t inSize, std::size_t& outActual);  // outActual >= inSize
    static void Recycle(void* inBlock, std::size_t inActual);
    static void PurgeBytes(std::size_t inBytes);
    using AllocateFunction = void* (*)(std::size_t, std::size_t&);
    /// Replaces Allocate; null ends it. The function returns blocks of std::malloc, of whatever size it says.
    static void SetAllocateForTest(AllocateFunction);
};

unsigned CPUCount();  // at least 1

int Rand();                      // 0 to 32767, state per thread, no lock
void SeedRand(unsigned inSeed);  // restarts the calling thread's sequence

/// What a library says of itself when it loads. A record only: nobody calls its functions.
struct InitializerRegistrar {
    InitializerRegistrar(const char* inName, std::uint32_t inContextFlags, boost::function<void()> inStart,
                         boost::function<void()> inStop, boost::function<bool()> inCheck,
                         std::vector<UTF8String> inDependencies);

    const UTF8String name;
    const std::uint32_t contextFlags;
    const boost::function<void()> start, stop;
    const boost::function<bool()> check;
    const std::vector<UTF8String> dependencies;
};

}  // namespace vidavad::utility
