/*
 * Gives the optional hooks of reader and writer empty bodies: without an override they do nothing.
 */
#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"

#include "vtbackend/MixingEngine/tracks/AudioContentWriter.h"

namespace vtb {

void AudioContentReader::SetInitialDelay(std::int64_t) {}
void AudioContentReader::Invalidate() {}

void AudioContentWriter::WriteAudioData(float**, std::int64_t, std::int64_t) {}

}  // namespace vtb
