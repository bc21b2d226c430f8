/// Reference counting for every model object: the count starts at 0, the first intrusive_ptr makes it 1,
/// and the last release destroys the object on the releasing thread.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace vidavad::utility {

class RefCountedInterface {
public:
    virtual ~RefCountedInterface() = default;
    virtual void AddRef() const = 0;
    virtual void Release() const = 0;
};
inline void intrusive_ptr_add_ref(const RefCountedInterface* p) {
    p->AddRef();
}
inline void intrusive_ptr_release(const RefCountedInterface* p) {
    p->Release();
}

class RefCountedObject : public virtual RefCountedInterface {
public:
    RefCountedObject() = default;
    RefCountedObject(const RefCountedObject&) : RefCountedInterface() {}    // a copy starts at 0
    RefCountedObject& operator=(const RefCountedObject&) { return *this; }  // keeps its own count
    void AddRef() const override { mCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() const override {
        if (mCount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    bool TryAddRef() const;  // false once the count is 0; for lists of plain pointers
    bool IsShared() const { return mCount > 1; }

private:
    mutable std::atomic<std::int32_t> mCount{0};
};

struct SmallBlockAllocator {
    static void* Allocate(std::size_t inSize);
    static void Dispose(void* inBlock, std::size_t inSize);  // the size given to Allocate
    template <class T>
    using STLAllocator = std::allocator<T>;
    struct Allocated {};  // mixin, empty
};

template <class T = std::uint32_t>
class Flags {
public:
    constexpr Flags() = default;
    constexpr Flags(T inBits) : mBits(inBits) {}
    constexpr T Get() const { return mBits; }
    constexpr bool HasAny(T inBits) const { return (mBits & inBits) != 0; }
    constexpr void Set(T inBits, bool inOn = true) { mBits = inOn ? (mBits | inBits) : (mBits & ~inBits); }
    bool operator==(const Flags&) const = default;

private:
    T mBits{};
};

}  // namespace vidavad::utility
