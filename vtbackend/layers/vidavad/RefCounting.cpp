#include "vtbackend/layers/vidavad/RefCounting.h"

#include <new>

namespace vidavad::utility {

bool RefCountedObject::TryAddRef() const {
    std::int32_t count = mCount.load(std::memory_order_relaxed);
    while (count > 0) {
        if (mCount.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) return true;
    }
    return false;
}

void* SmallBlockAllocator::Allocate(std::size_t inSize) {
    return ::operator new(inSize);
}

void SmallBlockAllocator::Dispose(void* inBlock, std::size_t) {
    ::operator delete(inBlock);
}

}  // namespace vidavad::utility
