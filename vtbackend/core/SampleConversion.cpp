#include "vtbackend/core/SampleConversion.h"

#include <algorithm>
#include <cstring>

// Compiles what stands before HWY_ONCE once for every kind of processor; the best one is chosen when the program runs.
// All give the same results: the factors are powers of two, so nothing is ever rounded.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/core/SampleConversion.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace vtb::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// A kernel converts kLanes samples: as many as fit one vector, but one by one on a processor without vectors.
#if HWY_TARGET == HWY_SCALAR
constexpr std::int64_t kLanes = 1;
#elif HWY_MAX_BYTES == 32 || HWY_MAX_BYTES == 64
constexpr std::int64_t kLanes = 8;
#else
constexpr std::int64_t kLanes = 4;
#endif
using Floats = hn::FixedTag<float, kLanes>;
using Ints = hn::Rebind<std::int32_t, Floats>;

#if HWY_TARGET == HWY_SCALAR

HWY_INLINE hn::Vec<Ints> LoadInt24(Ints, const std::uint8_t* inBytes) {
    const std::uint32_t upperBytes =
        std::uint32_t(inBytes[0]) << 8 | std::uint32_t(inBytes[1]) << 16 | std::uint32_t(inBytes[2]) << 24;
    return hn::Set(Ints(), static_cast<std::int32_t>(upperBytes) >> 8);
}

HWY_INLINE void StoreInt24(Ints, hn::Vec<Ints> inSteps, std::uint8_t* outBytes) {
    for (int i = 0; i < 3; ++i) outBytes[i] = static_cast<std::uint8_t>(hn::GetLane(inSteps) >> (8 * i));
}

#else

// Four samples are twelve bytes, but these touch the four that follow too.
using FourInts = hn::FixedTag<std::int32_t, 4>;
using Bytes = hn::FixedTag<std::uint8_t, 16>;

HWY_INLINE hn::Vec<FourInts> LoadInt24(FourInts inTag, const std::uint8_t* inBytes) {
    // Into the upper three bytes, from where a shift brings them down with their sign.
    alignas(16) static constexpr std::uint8_t kUpperBytes[16] = {0x80, 0, 1, 2, 0x80, 3, 4,  5,
                                                                 0x80, 6, 7, 8, 0x80, 9, 10, 11};
    const auto bytes = hn::TableLookupBytesOr0(hn::LoadU(Bytes(), inBytes), hn::Load(Bytes(), kUpperBytes));
    return hn::ShiftRight<8>(hn::BitCast(inTag, bytes));
}

HWY_INLINE void StoreInt24(FourInts, hn::Vec<FourInts> inSteps, std::uint8_t* outBytes) {
    alignas(16) static constexpr std::uint8_t kLowerBytes[16] = {0,  1,  2,  4,  5,    6,    8,    9,
                                                                 10, 12, 13, 14, 0x80, 0x80, 0x80, 0x80};
    const auto bytes = hn::TableLookupBytesOr0(hn::BitCast(Bytes(), inSteps), hn::Load(Bytes(), kLowerBytes));
    hn::StoreU(bytes, Bytes(), outBytes);
}

template <class EightInts>
HWY_INLINE hn::Vec<EightInts> LoadInt24(EightInts inTag, const std::uint8_t* inBytes) {
    return hn::Combine(inTag, LoadInt24(FourInts(), inBytes + 12), LoadInt24(FourInts(), inBytes));
}

template <class EightInts>
HWY_INLINE void StoreInt24(EightInts, hn::Vec<EightInts> inSteps, std::uint8_t* outBytes) {
    StoreInt24(FourInts(), hn::LowerHalf(inSteps), outBytes);
    StoreInt24(FourInts(), hn::UpperHalf(FourInts(), inSteps), outBytes + 12);
}

#endif
constexpr std::int64_t kSpareSamples = 2;  // cover the four bytes behind the last

/// From -1 to 1 to whole numbers with inScale steps a unit: clipped, cut toward zero, 0 for NaN.
HWY_INLINE hn::Vec<Ints> ToSteps(const std::uint8_t* inFloats, float inScale) {
    const Floats floats;
    const auto samples = hn::LoadU(floats, reinterpret_cast<const float*>(inFloats));
    const auto numbers = hn::IfThenElseZero(hn::Eq(samples, samples), samples);
    const auto scaled = hn::Mul(numbers, hn::Set(floats, inScale));
    const auto clipped = hn::Min(hn::Max(scaled, hn::Set(floats, -inScale)), hn::Set(floats, inScale - 1));
    return hn::ConvertTo(Ints(), clipped);
}

HWY_INLINE void StoreScaled(hn::Vec<Ints> inSteps, float inFactor, std::uint8_t* outFloats) {
    const Floats floats;
    hn::StoreU(hn::Mul(hn::ConvertTo(floats, inSteps), hn::Set(floats, inFactor)), floats,
               reinterpret_cast<float*>(outFloats));
}

struct FromUInt8 {
    static constexpr int kSourceSize = 1, kDestinationSize = 4;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const auto bytes = hn::LoadU(hn::Rebind<std::uint8_t, Ints>(), inSource);
        StoreScaled(hn::Sub(hn::PromoteTo(Ints(), bytes), hn::Set(Ints(), 128)), 1.0f / 128, outDestination);
    }
};

struct FromInt16 {
    static constexpr int kSourceSize = 2, kDestinationSize = 4;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const auto words = hn::LoadU(hn::Rebind<std::int16_t, Ints>(), reinterpret_cast<const std::int16_t*>(inSource));
        StoreScaled(hn::PromoteTo(Ints(), words), 1.0f / 32768, outDestination);
    }
};

struct FromInt24 {
    static constexpr int kSourceSize = 3, kDestinationSize = 4;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        StoreScaled(LoadInt24(Ints(), inSource), 1.0f / 8388608, outDestination);
    }
};

struct ToUInt8 {
    static constexpr int kSourceSize = 4, kDestinationSize = 1;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const hn::Rebind<std::uint8_t, Ints> bytes;
        const auto steps = hn::Add(ToSteps(inSource, 128), hn::Set(Ints(), 128));
        hn::StoreU(hn::DemoteTo(bytes, steps), bytes, outDestination);
    }
};

struct ToInt16 {
    static constexpr int kSourceSize = 4, kDestinationSize = 2;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const hn::Rebind<std::int16_t, Ints> words;
        hn::StoreU(hn::DemoteTo(words, ToSteps(inSource, 32768)), words,
                   reinterpret_cast<std::int16_t*>(outDestination));
    }
};

struct ToInt24 {
    static constexpr int kSourceSize = 4, kDestinationSize = 3;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        StoreInt24(Ints(), ToSteps(inSource, 8388608), outDestination);
    }
};

template <class Kernel>
HWY_INLINE void ConvertAll(const void* inSource, void* outDestination, std::int64_t inCount) {
    auto source = static_cast<const std::uint8_t*>(inSource);
    auto destination = static_cast<std::uint8_t*>(outDestination);
    for (; inCount >= kLanes + kSpareSamples; inCount -= kLanes) {
        Kernel::Convert(source, destination);
        source += kLanes * Kernel::kSourceSize;
        destination += kLanes * Kernel::kDestinationSize;
    }
    while (inCount > 0) {
        const std::int64_t count = std::min(inCount, kLanes);
        std::uint8_t lastSource[4 * (kLanes + kSpareSamples)] = {}, lastDestination[sizeof lastSource];
        std::memcpy(lastSource, source, static_cast<std::size_t>(count * Kernel::kSourceSize));
        Kernel::Convert(lastSource, lastDestination);
        std::memcpy(destination, lastDestination, static_cast<std::size_t>(count * Kernel::kDestinationSize));
        source += count * Kernel::kSourceSize;
        destination += count * Kernel::kDestinationSize;
        inCount -= count;
    }
}

void AllFromUInt8(const void* s, void* d, std::int64_t n) {
    ConvertAll<FromUInt8>(s, d, n);
}
void AllFromInt16(const void* s, void* d, std::int64_t n) {
    ConvertAll<FromInt16>(s, d, n);
}
void AllFromInt24(const void* s, void* d, std::int64_t n) {
    ConvertAll<FromInt24>(s, d, n);
}
void AllToUInt8(const void* s, void* d, std::int64_t n) {
    ConvertAll<ToUInt8>(s, d, n);
}
void AllToInt16(const void* s, void* d, std::int64_t n) {
    ConvertAll<ToInt16>(s, d, n);
}
void AllToInt24(const void* s, void* d, std::int64_t n) {
    ConvertAll<ToInt24>(s, d, n);
}

}  // namespace vtb::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace vtb {

using namespace zodedezezuriz;

HWY_EXPORT(AllFromUInt8);
HWY_EXPORT(AllFromInt16);
HWY_EXPORT(AllFromInt24);
HWY_EXPORT(AllToUInt8);
HWY_EXPORT(AllToInt16);
HWY_EXPORT(AllToInt24);

void ConvertUInt8ToFloats(const void* inSource, float* outFloats, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllFromUInt8)(inSource, outFloats, inCount);
}
void ConvertInt16ToFloats(const void* inSource, float* outFloats, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllFromInt16)(inSource, outFloats, inCount);
}
void ConvertInt24ToFloats(const void* inSource, float* outFloats, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllFromInt24)(inSource, outFloats, inCount);
}
void ConvertFloat32ToFloats(const void* inSource, float* outFloats, std::int64_t inCount) {
    if (inCount > 0) std::memcpy(outFloats, inSource, static_cast<std::size_t>(inCount) * sizeof(float));
}
void ConvertFloatsToUInt8(const float* inFloats, void* outDestination, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllToUInt8)(inFloats, outDestination, inCount);
}
void ConvertFloatsToInt16(const float* inFloats, void* outDestination, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllToInt16)(inFloats, outDestination, inCount);
}
void ConvertFloatsToInt24(const float* inFloats, void* outDestination, std::int64_t inCount) {
    HWY_DYNAMIC_DISPATCH(AllToInt24)(inFloats, outDestination, inCount);
}
void ConvertFloatsToFloat32(const float* inFloats, void* outDestination, std::int64_t inCount) {
    if (inCount > 0) std::memcpy(outDestination, inFloats, static_cast<std::size_t>(inCount) * sizeof(float));
}

void ConvertBufferToFloats(const void* inSource, float* outFloats, std::int64_t inCount, AudioSampleType inType) {
    switch (inType) {
        case kAudioSampleType_UInt8:
            return ConvertUInt8ToFloats(inSource, outFloats, inCount);
        case kAudioSampleType_Int16:
            return ConvertInt16ToFloats(inSource, outFloats, inCount);
        case kAudioSampleType_Int24:
            return ConvertInt24ToFloats(inSource, outFloats, inCount);
        case kAudioSampleType_Float32:
            return ConvertFloat32ToFloats(inSource, outFloats, inCount);
    }
}

void ConvertBufferFromFloats(const float* inFloats, void* outDestination, std::int64_t inCount,
                             AudioSampleType inType) {
    switch (inType) {
        case kAudioSampleType_UInt8:
            return ConvertFloatsToUInt8(inFloats, outDestination, inCount);
        case kAudioSampleType_Int16:
            return ConvertFloatsToInt16(inFloats, outDestination, inCount);
        case kAudioSampleType_Int24:
            return ConvertFloatsToInt24(inFloats, outDestination, inCount);
        case kAudioSampleType_Float32:
            return ConvertFloatsToFloat32(inFloats, outDestination, inCount);
    }
}

void FillWithSilence(void* outSamples, std::int64_t inCount, AudioSampleType inType) {
    const int silence = inType == kAudioSampleType_UInt8 ? 0x80 : 0;
    if (inCount > 0) std::memset(outSamples, silence, static_cast<std::size_t>(inCount) * GetBytesPerSample(inType));
}

}  // namespace vtb
#endif  // HWY_ONCE
