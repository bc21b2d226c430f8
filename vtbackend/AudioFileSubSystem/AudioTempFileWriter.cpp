#include "vtbackend/AudioFileSubSystem/AudioTempFileWriter.h"

#include "vtbackend/layers/vidavad/Debug.h"

namespace vtb {

using vidavad::filesupport::File;

namespace {

const File& MadeWhenMissing(const File& inFile) {
    File(inFile).Create();
    return inFile;
}

}  // namespace

AudioTempFileWriter::AudioTempFileWriter(const File& inFile) : mStream(MadeWhenMissing(inFile)) {}

bool AudioTempFileWriter::WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) {
    VIDAVAD_PROFILE_SCOPE("AudioTempFileWriter::WriteAudioDataBytes");
    if (inPosition < 0) return false;
    try {
        mStream.CurPos(inPosition);
        mStream.WriteBlock(inBytes, inCount);
        return true;
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
}

}  // namespace vtb
