#pragma once

#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb {

/// Writes the bytes of a file as they shall lie on the disk. Makes a missing file; keeps the contents of one that is
/// there. The constructor throws when it cannot.
class AudioTempFileWriter : public FileWriter {
public:
    explicit AudioTempFileWriter(const vidavad::filesupport::File& inFile);

    /// A gap before the position reads as zeros.
    bool WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) override;

private:
    vidavad::filesupport::OPlatformByteStream mStream;
};

}  // namespace vtb
