#include "vtbackend/AudioFileSubSystem/AudioTempFileReader.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb {

using vidavad::filesupport::File;
using vidavad::filesupport::IPlatformByteStream;

AudioTempFileReader::AudioTempFileReader(const vidavad::UTF16String& inPath) : mPath(inPath) {
    ReOpenWaveFileForRead();
}

void AudioTempFileReader::ReOpenWaveFileForRead() {
    const File file(mPath);
    if (file.Exists()) mStream = std::make_unique<IPlatformByteStream>(file);
}

AudioTempFileReader::~AudioTempFileReader() = default;

bool AudioTempFileReader::ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) {
    if (!mStream || inCount < 0) return false;
    mStream->CurPos(inPosition);
    mStream->ReadBlock(outBytes, static_cast<std::uint64_t>(inCount));
    return true;
}

bool AudioTempFileReader::ReadFromMemory(std::int64_t inPosition, std::uint32_t inCount, void* outBytes) const {
    return mStream && mStream->ReadFromMemory(inPosition, outBytes, inCount);
}

}  // namespace vtb
