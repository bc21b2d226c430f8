/*
 * Gives outputs a default for the form that may change the caller's samples: it passes the call on
 * to PutAudio_Safe, so an implementation overrides it only where working in place gains something.
 */
#include "vtbackend/core/BasicAudioInterface.h"

namespace vtb {

bool BasicOAudioInterface::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                              std::int64_t inLength) {
    return PutAudio_Safe(ioBuffers, inChannelCount, inPosition, inLength);
}

bool BasicOAudioStreamInterface::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                    std::int64_t inLength) {
    return PutAudio_Safe(ioBuffers, inChannelCount, inLength);
}

}  // namespace vtb
