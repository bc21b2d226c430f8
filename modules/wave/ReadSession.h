/// A WAVE file that is open for reading.
#pragma once

#include "plugin/ferro.h"
#include "SampleLayout.h"
#include "wave/WaveReader.h"

#include <memory>
#include <vector>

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
    ReadSession(std::unique_ptr<wave::WaveReader> inFile, wave::WaveSampleConverter inConverter);
    void AnnounceMetadata(ferro::FerroFormatInterface& outFormat);
    std::uint32_t GetFrameSize() const { return mFile->GetChannelCount() * mFile->GetBytesPerSample(); }

    const std::unique_ptr<wave::WaveReader> mFile;
    const wave::WaveSampleConverter mConverter;
    const SampleLayout* const mLayout;  // null when samples are converted
    std::vector<std::uint8_t> mFrames;
};

}  // namespace wave_format
