#pragma once

#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cstdint>

namespace vtb {

/// An adaptor that changes the samples on their way works on a copy when the caller's must stay as they are.
template <class Interface>
class ChangingDestination : public Interface {
public:
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) final {
        if (inChannelCount != this->GetChannelCount()) return false;
        const auto length = static_cast<std::uint32_t>(std::max<std::int64_t>(inLength, 0));
        mCopy.Init(static_cast<std::uint32_t>(inChannelCount), length);
        float** const copy = mCopy.GetBuffersAsFloats();
        for (std::uint64_t i = 0; i < inChannelCount; ++i) vuridevideraz::utility::Copy(length, inBuffers[i], copy[i]);
        return this->PutAudio_Optimized(copy, inChannelCount, inPosition, inLength);
    }
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                            std::int64_t inLength) override = 0;

private:
    dsp::AudioBuffer mCopy;
};

}  // namespace vtb
