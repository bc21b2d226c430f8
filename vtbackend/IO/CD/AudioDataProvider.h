#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/function.hpp>

#include <cstdint>
#include <utility>

namespace vtb {

/// Where the burning library gets the audio of one track from.
class AudioDataProvider : public vidavad::utility::RefCountedObject {
public:
    /// Fills the buffer with interleaved 16-bit stereo from a byte position in the track on. True ends the burn.
    using Function = boost::function<bool(void* inTrack, std::int64_t inPosition, std::uint8_t* outBytes, int inSize,
                                          int* outDelivered)>;

    AudioDataProvider(Function inFunction, void* inTrack) : mFunction(std::move(inFunction)), mTrack(inTrack) {}

    bool Provide(std::int64_t inPosition, std::uint8_t* outBytes, int inSize, int* outDelivered) const {
        return mFunction && mFunction(mTrack, inPosition, outBytes, inSize, outDelivered);
    }

private:
    const Function mFunction;
    void* const mTrack;
};

}  // namespace vtb
