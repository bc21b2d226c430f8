#pragma once

#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <memory>

namespace vidavad::filesupport {
class IPlatformByteStream;
}

namespace vtb {

/// Reads the bytes of a file as they lie on the disk. Over a missing file every read fails.
class AudioTempFileReader : public FileReader {
public:
    explicit AudioTempFileReader(const vidavad::UTF16String& inPath);
    ~AudioTempFileReader() override;

    bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) override;
    bool ReadFromMemory(std::int64_t inPosition, std::uint32_t inCount, void* outBytes) const override;
    void ReOpenWaveFileForRead() override;  // keeps the file that it has when there is none by that name

private:
    const vidavad::UTF16String mPath;
    std::unique_ptr<vidavad::filesupport::IPlatformByteStream> mStream;
};

}  // namespace vtb
