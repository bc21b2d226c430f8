#include "vtbackend/MixingEngine/rendering/AudioContentReader.h"

#include "vtbackend/MixingEngine/rendering/AudioContentWriter.h"

namespace vtb {

void AudioContentReader::SetInitialDelay(std::int64_t) {}
void AudioContentReader::Invalidate() {}

void AudioContentWriter::WriteAudioData(float**, std::int64_t, std::int64_t) {}

}  // namespace vtb
