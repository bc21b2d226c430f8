/// A WAVE file that is open for reading.
#pragma once

#include "plugin/ferro.h"
#include "SampleLayout.h"
#include "wave/WaveReader.h"

#include <memory>

namespace wave_format {

/// The host reads the bytes as they stand when they are of one of its sample types; all others are converted to floats
/// here. The functions answer commands and return their codes; the host sends one at a time.
class ReadSession {
public:
    static std::int32_t Open(ferro::FerroOpenInterface& ioFile);

    std::int32_t DescribeFormat(ferro::FerroFormatInterface& outFormat);
    std::int32_t ReadSamples(ferro::FerroReadSamplesInterface& ioRead);
    std::int32_t ReadSamplesRaw(ferro::FerroReadSamplesRawInterface& ioRead);
    std::int32_t ReadMetadata(ferro::FerroReadMetadataInterface& ioRead);

private:
    explicit ReadSession(std::unique_ptr<wave::WaveReader> inFile);
    void AnnounceMetadata(ferro::FerroFormatInterface& outFormat);

    const std::unique_ptr<wave::WaveReader> mFile;
    const SampleLayout* const mLayout;  // null when samples are converted
};

}  // namespace wave_format
