#include "vtbackend/AsyncOperations/analysis/AudioAnalyzer.h"

namespace vtb {

void AudioAnalyzer::Init(const zodedezezuriz::AudioFormat& inFormat, const std::vector<std::uint64_t>& inChannels) {
    mProvidedFormat = inFormat;
    mProvidedChannels = inChannels;
}

}  // namespace vtb
