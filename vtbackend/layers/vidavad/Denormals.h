/// Numbers so small that processors compute with them many times slower than with others.
#pragma once

#include <cstdint>

#if defined(__SSE__)
#include <xmmintrin.h>
#endif

namespace vidavad {

/// While it lives, they count as zero on the calling thread. For every thread that renders: a tail that fades away
/// costs no more than the sound before it, and playback and mixdown get the same samples.
class DenormalsAreZero {
public:
    DenormalsAreZero() : mBefore(Get()) { Set(mBefore | kFlags); }
    ~DenormalsAreZero() { Set(mBefore); }
    DenormalsAreZero(const DenormalsAreZero&) = delete;
    DenormalsAreZero& operator=(const DenormalsAreZero&) = delete;

private:
#if defined(__SSE__)
    static constexpr std::uint64_t kFlags = 0x8040;  // flush to zero, denormals are zero
    static std::uint64_t Get() {
        return _mm_getcsr();
    }
    static void Set(std::uint64_t inControl) {
        _mm_setcsr(static_cast<unsigned>(inControl));
    }
#elif defined(__aarch64__)
    static constexpr std::uint64_t kFlags = std::uint64_t{1} << 24;  // flush to zero, both ways
    static std::uint64_t Get() {
        std::uint64_t control;
        asm volatile("mrs %0, fpcr" : "=r"(control));
        return control;
    }
    static void Set(std::uint64_t inControl) {
        asm volatile("msr fpcr, %0" : : "r"(inControl));
    }
#else
    static constexpr std::uint64_t kFlags = 0;
    static std::uint64_t Get() {
        return 0;
    }
    static void Set(std::uint64_t) {}
#endif

    const std::uint64_t mBefore;
};

}  // namespace vidavad
