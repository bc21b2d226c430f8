#include "vtbackend/AudioFileSubSystem/FileReader.h"

namespace vtb {

bool FileReader::ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) {
    return true;
}

bool FileWriter::WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) {
    return true;
}

void FileWriter::SetFinalLength(std::int64_t inLength) {}

}  // namespace vtb
