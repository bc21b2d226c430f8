#include "vtbackend/AudioFileSubSystem/AudioTempFileWriter.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileNames.h"

namespace vtb {

AudioTempFileWriter::AudioTempFileWriter(const vidavad::filesupport::File& inFile)
    : mStream(vidavad::filesupport::MadeWhenMissing(inFile)) {}

bool AudioTempFileWriter::WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) {
    VIDAVAD_PROFILE_SCOPE("AudioTempFileWriter::WriteAudioDataBytes");
    mStream.CurPos(inPosition);
    mStream.WriteBlock(inBytes, inCount);
    return true;
}

}  // namespace vtb
