/*
 * Converts sample buffers between the stored types and floats with vector instructions. The public
 * functions pick the compiled version for the running processor, ConvertType picks the sample
 * type, and ConvertAll walks the buffer, handing one vector at a time to a kernel. A kernel joins
 * a direction, ToFloats or FromFloats, with a type such as Int24 that loads or stores integer
 * steps. Floats to floats are a plain copy.
 */
#include "vtbackend/core/SampleConversion.h"

#include <algorithm>
#include <cstring>

// Compiles what stands before HWY_ONCE once for every kind of processor; the best one is chosen when the program runs.
// All give the same results: the factors are powers of two, so nothing is ever rounded.
#undef HWY_TARGET_INCLUDE
// Highway includes this file again for each target, so this must name the file's own path; if the
// file is moved or renamed, the path here has to follow.
#define HWY_TARGET_INCLUDE "vtbackend/core/SampleConversion.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace vtb::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using zodedezezuriz::AudioSampleType;

// A kernel converts kLanes samples: as many as fit one vector, but one by one on a processor without vectors.
#if HWY_TARGET == HWY_SCALAR
constexpr std::int64_t kLanes = 1;
#elif HWY_MAX_BYTES == 32 || HWY_MAX_BYTES == 64
// Eight floats fill 32 bytes, so a 64-byte vector is only half used.
constexpr std::int64_t kLanes = 8;
#else
constexpr std::int64_t kLanes = 4;
#endif
using Floats = hn::FixedTag<float, kLanes>;
using Ints = hn::Rebind<std::int32_t, Floats>;

#if HWY_TARGET == HWY_SCALAR

// Puts the three bytes at the top of a word so that the shift down copies the sign: FF FF FF
// becomes FFFFFF00 and then -1.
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

// Besides the twelve bytes of samples it writes zeros over the four behind them, so blocks have to
// be stored from the front to the back.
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
    // The lower half goes first: its four extra zeros fall on bytes that the upper half then
    // fills. In the other order they would wipe out the fifth sample and a part of the sixth.
    StoreInt24(FourInts(), hn::LowerHalf(inSteps), outBytes);
    StoreInt24(FourInts(), hn::UpperHalf(FourInts(), inSteps), outBytes + 12);
}

#endif
// One spare sample of 24 bits would be only three bytes.
constexpr std::int64_t kSpareSamples = 2;  // cover the four bytes behind the last

// The integer types: how many steps lie between 0 and full scale, and how they lie in memory.
struct UInt8 {
    static constexpr int kSize = 1;
    static constexpr float kScale = 128;
    HWY_INLINE static hn::Vec<Ints> Load(const std::uint8_t* inBytes) {
        const hn::Rebind<std::uint8_t, Ints> bytes;
        // Moves the stored zero from 128 to 0, so 0 becomes -128 and 255 becomes 127.
        return hn::Sub(hn::PromoteTo(Ints(), hn::LoadU(bytes, inBytes)), hn::Set(Ints(), 128));
    }
    HWY_INLINE static void Store(hn::Vec<Ints> inSteps, std::uint8_t* outBytes) {
        const hn::Rebind<std::uint8_t, Ints> bytes;
        hn::StoreU(hn::DemoteTo(bytes, hn::Add(inSteps, hn::Set(Ints(), 128))), bytes, outBytes);
    }
};

struct Int16 {
    static constexpr int kSize = 2;
    static constexpr float kScale = 32768;
    HWY_INLINE static hn::Vec<Ints> Load(const std::uint8_t* inBytes) {
        const hn::Rebind<std::int16_t, Ints> words;
        return hn::PromoteTo(Ints(), hn::LoadU(words, reinterpret_cast<const std::int16_t*>(inBytes)));
    }
    HWY_INLINE static void Store(hn::Vec<Ints> inSteps, std::uint8_t* outBytes) {
        const hn::Rebind<std::int16_t, Ints> words;
        hn::StoreU(hn::DemoteTo(words, inSteps), words, reinterpret_cast<std::int16_t*>(outBytes));
    }
};

struct Int24 {
    static constexpr int kSize = 3;
    static constexpr float kScale = 8388608;
    HWY_INLINE static hn::Vec<Ints> Load(const std::uint8_t* inBytes) { return LoadInt24(Ints(), inBytes); }
    HWY_INLINE static void Store(hn::Vec<Ints> inSteps, std::uint8_t* outBytes) {
        StoreInt24(Ints(), inSteps, outBytes);
    }
};

template <class Type>
struct ToFloats {
    static constexpr int kSourceSize = Type::kSize, kDestinationSize = sizeof(float);
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const Floats floats;
        const auto steps = hn::ConvertTo(floats, Type::Load(inSource));
        // A 24-bit step fits a float exactly, and 1 / kScale is a power of two: as Int16, -32768
        // gives -1 and 16384 gives 0.5.
        hn::StoreU(hn::Mul(steps, hn::Set(floats, 1 / Type::kScale)), floats, reinterpret_cast<float*>(outDestination));
    }
};

/// Clipped, cut toward zero, 0 for NaN.
template <class Type>
struct FromFloats {
    static constexpr int kSourceSize = sizeof(float), kDestinationSize = Type::kSize;
    HWY_INLINE static void Convert(const std::uint8_t* inSource, std::uint8_t* outDestination) {
        const Floats floats;
        const auto samples = hn::LoadU(floats, reinterpret_cast<const float*>(inSource));
        // NaN is the one value unequal to itself. It has to go before Min and Max, whose result
        // for NaN differs between processors.
        const auto numbers = hn::IfThenElseZero(hn::Eq(samples, samples), samples);
        const auto scaled = hn::Mul(numbers, hn::Set(floats, Type::kScale));
        // The top is one step below full scale: for Int16, 1.0 scales to 32768 and is held at
        // 32767. Clipping before the conversion keeps the integers in range for the narrow stores.
        const auto clipped =
            hn::Min(hn::Max(scaled, hn::Set(floats, -Type::kScale)), hn::Set(floats, Type::kScale - 1));
        Type::Store(hn::ConvertTo(Ints(), clipped), outDestination);
    }
};

// Full vectors are converted directly between the buffers as long as two more samples follow them,
// since the 24-bit kernels touch bytes behind their own. The rest passes through local blocks.
// With eight lanes, 20 samples take two direct rounds and one block of 4; 9 samples take blocks of
// 8 and 1. A count of 0 or less does nothing.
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
        // Sized for the widest sample, four bytes, plus the spare ones. The zeros give the kernel
        // defined input in lanes without a sample.
        std::uint8_t lastSource[4 * (kLanes + kSpareSamples)] = {}, lastDestination[sizeof lastSource];
        std::memcpy(lastSource, source, static_cast<std::size_t>(count * Kernel::kSourceSize));
        Kernel::Convert(lastSource, lastDestination);
        // Only the real samples leave the block, so nothing behind the destination's end is
        // written.
        std::memcpy(destination, lastDestination, static_cast<std::size_t>(count * Kernel::kDestinationSize));
        source += count * Kernel::kSourceSize;
        destination += count * Kernel::kDestinationSize;
        inCount -= count;
    }
}

template <template <class> class Direction>
HWY_INLINE void ConvertType(const void* inSource, void* outDestination, std::int64_t inCount, AudioSampleType inType) {
    switch (inType) {
        case zodedezezuriz::kAudioSampleType_UInt8:
            return ConvertAll<Direction<UInt8>>(inSource, outDestination, inCount);
        case zodedezezuriz::kAudioSampleType_Int16:
            return ConvertAll<Direction<Int16>>(inSource, outDestination, inCount);
        case zodedezezuriz::kAudioSampleType_Int24:
            return ConvertAll<Direction<Int24>>(inSource, outDestination, inCount);
        case zodedezezuriz::kAudioSampleType_Float32:
            // The check keeps a negative count from turning into a huge size.
            if (inCount > 0) std::memcpy(outDestination, inSource, static_cast<std::size_t>(inCount) * sizeof(float));
    }
}

void ConvertToFloats(const void* inSource, float* outFloats, std::int64_t inCount, AudioSampleType inType) {
    ConvertType<ToFloats>(inSource, outFloats, inCount, inType);
}
void ConvertFromFloats(const float* inFloats, void* outDestination, std::int64_t inCount, AudioSampleType inType) {
    ConvertType<FromFloats>(inFloats, outDestination, inCount, inType);
}

}  // namespace vtb::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace vtb {

using zodedezezuriz::AudioSampleType;

HWY_EXPORT(ConvertToFloats);
HWY_EXPORT(ConvertFromFloats);

void ConvertBufferToFloats(const void* inSource, float* outFloats, std::int64_t inCount, AudioSampleType inType) {
    HWY_DYNAMIC_DISPATCH(ConvertToFloats)(inSource, outFloats, inCount, inType);
}

void ConvertBufferFromFloats(const float* inFloats, void* outDestination, std::int64_t inCount,
                             AudioSampleType inType) {
    HWY_DYNAMIC_DISPATCH(ConvertFromFloats)(inFloats, outDestination, inCount, inType);
}

void FillWithSilence(void* outSamples, std::int64_t inCount, AudioSampleType inType) {
    // One byte value can fill the buffer because all bytes of a silent sample are alike.
    if (inCount > 0)
        std::memset(outSamples, GetSilentByte(inType), static_cast<std::size_t>(inCount) * GetBytesPerSample(inType));
}

}  // namespace vtb
#endif  // HWY_ONCE
