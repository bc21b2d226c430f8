/*
 * Matches the samples of a WAVE file to the sample types of the host through one table, searched
 * by type or by file. Results point into that table or are null, so they stay valid and need no
 * release.
 */
#include "SampleLayout.h"

#include <algorithm>
#include <iterator>

namespace wave_format {

namespace {

constexpr SampleLayout kLayouts[] = {
    {ferro::kAudioSampleType_UInt8, 1, 8, wave::kWaveEncoding_Integer, u"8-bit"},
    {ferro::kAudioSampleType_Int16, 2, 16, wave::kWaveEncoding_Integer, u"16-bit"},
    {ferro::kAudioSampleType_Int24, 3, 24, wave::kWaveEncoding_Integer, u"24-bit"},
    {ferro::kAudioSampleType_Float32, 4, 32, wave::kWaveEncoding_Float, u"32-bit floating point"}};

// All three must agree: 20 bits kept in 3 bytes are no match for the 24-bit entry.
bool IsLayoutOf(const wave::WaveReader& inFile, const SampleLayout& inLayout) {
    return inLayout.bytes == inFile.GetBytesPerSample() && inLayout.bits == inFile.GetFormat().bitsPerSample &&
           inLayout.encoding == inFile.GetSampleEncoding();
}

template <class Predicate>
const SampleLayout* Find(Predicate inMatches) {
    const auto layout = std::find_if(std::begin(kLayouts), std::end(kLayouts), inMatches);
    return layout == std::end(kLayouts) ? nullptr : layout;
}

}  // namespace

const SampleLayout* FindSampleLayout(ferro::AudioSampleType inType) {
    return Find([=](const SampleLayout& inLayout) { return inLayout.type == inType; });
}

const SampleLayout* FindSampleLayout(const wave::WaveReader& inFile) {
    return Find([&](const SampleLayout& inLayout) { return IsLayoutOf(inFile, inLayout); });
}

// Kept out of the table, so that files with such integers get a null layout and are converted.
// WriteSession tells it from the Float32 entry, which has the same type, by its address.
const SampleLayout kWideIntegers{ferro::kAudioSampleType_Float32, 4, 32, wave::kWaveEncoding_Integer, u"32-bit"};

bool HasWideIntegers(const wave::WaveReader& inFile) {
    return IsLayoutOf(inFile, kWideIntegers);
}

}  // namespace wave_format
