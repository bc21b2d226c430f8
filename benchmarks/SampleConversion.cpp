/*
 * Times the conversion of sample buffers to and from floats against a memcpy of the floats. Two
 * functions, one for each direction, turn a name and a sample type into a comparison, and a table
 * at the end lists the types. Buffers are created by the inner function, so describing a
 * comparison allocates none of them.
 */
#include "vtbackend/core/SampleConversion.h"

#include "Harness.h"

#include <cstring>
#include <memory>
#include <vector>

using namespace zodedezezuriz;

namespace {

// 64 MiB, which holds 16,777,216 floats.
constexpr std::size_t kBytes = std::size_t(64) << 20;
constexpr std::size_t kSamples = kBytes / sizeof(float);

/// Stored samples and their floats, beside a copy of the floats: the larger of the two.
struct Buffers {
    std::vector<float> floats = std::vector<float>(kSamples, 0.3f);
    std::vector<float> copy = std::vector<float>(kSamples);
    // Four bytes for each sample, enough for the widest type in the table. Narrower types use only
    // the front: 16-bit samples fill half.
    std::vector<unsigned char> stored = std::vector<unsigned char>(kBytes, 1);
};

// The name is kept as a pointer, so it must outlive the comparison, as a string literal does.
benchmarks::Comparison ToFloats(const char* inName, AudioSampleType inType) {
    return {inName, 1.5, [=] {
                // Both closures share these buffers, and the last one to go frees their 192 MiB.
                auto buffers = std::make_shared<Buffers>();
                return benchmarks::Pair{
                    [=] { vtb::ConvertBufferToFloats(buffers->stored.data(), buffers->copy.data(), kSamples, inType); },
                    [=] { std::memcpy(buffers->copy.data(), buffers->floats.data(), kBytes); }};
            }};
}

// Here the stored bytes are the target. The baseline is the same copy of floats as in the other
// direction, so the two sets of figures can be compared.
benchmarks::Comparison FromFloats(const char* inName, AudioSampleType inType) {
    return {
        inName, 1.5, [=] {
            auto buffers = std::make_shared<Buffers>();
            return benchmarks::Pair{
                [=] { vtb::ConvertBufferFromFloats(buffers->floats.data(), buffers->stored.data(), kSamples, inType); },
                [=] { std::memcpy(buffers->copy.data(), buffers->floats.data(), kBytes); }};
        }};
}

// The rows named Int8 run with the unsigned 8-bit type. Each type appears once in each direction.
const benchmarks::Comparison kComparisons[] = {
    ToFloats("SampleConversion.FromInt8ToCopy", kAudioSampleType_UInt8),
    ToFloats("SampleConversion.FromInt16ToCopy", kAudioSampleType_Int16),
    ToFloats("SampleConversion.FromInt24ToCopy", kAudioSampleType_Int24),
    ToFloats("SampleConversion.FromFloatToCopy", kAudioSampleType_Float32),
    FromFloats("SampleConversion.ToInt8ToCopy", kAudioSampleType_UInt8),
    FromFloats("SampleConversion.ToInt16ToCopy", kAudioSampleType_Int16),
    FromFloats("SampleConversion.ToInt24ToCopy", kAudioSampleType_Int24),
    FromFloats("SampleConversion.ToFloatToCopy", kAudioSampleType_Float32),
};

}  // namespace
