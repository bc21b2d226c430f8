#pragma once

#include "vtbackend/layers/dsp/Samples.h"

#include <cstdint>

namespace vtb {

/// The copy on which an adaptor that changes samples works when the caller's must stay as they are.
class SafeCopyBuffer {
public:
    /// Valid until the next call.
    float** Copy(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inLength);

private:
    dsp::AudioBuffer mBuffer;
};

}  // namespace vtb
