/// A WAVE file that is open for reading.
#pragma once

#include "SampleLayout.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/plugin/ferro.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace wave_format {

/// The host gets the bytes of the samples: as they stand when they are of one of its sample types, and all others as
/// floats. The functions answer commands and return their codes; the host sends one at a time.
class ReadSession {
public:
    static std::int32_t Open(ferro::FerroOpenInterface& ioFile);

    std::int32_t DescribeFormat(ferro::FerroFormatInterface& outFormat);
    std::int32_t ReadSamplesRaw(ferro::FerroReadSamplesRawInterface& ioRead);
    std::int32_t ReadMetadata(ferro::FerroReadMetadataInterface& ioRead);

private:
    explicit ReadSession(std::unique_ptr<wave::WaveReader> inFile);
    const char16_t* DescribeSamples() const;
    void AnnounceMetadata(ferro::FerroFormatInterface& outFormat);
    bool ReadConverted(std::int64_t inOffset, std::int64_t inCount, void* outBytes);

    const std::unique_ptr<wave::WaveReader> mFile;
    const SampleLayout* const mLayout;  // null when samples are converted
    std::vector<std::uint8_t> mStored;  // samples on their way into floats
    std::vector<float> mConverted;
};

}  // namespace wave_format
