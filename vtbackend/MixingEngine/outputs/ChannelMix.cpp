#include "vtbackend/MixingEngine/outputs/ChannelMix.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioChannelLayout;

ChannelMix::ChannelMix(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget)
    : ChannelMix(ComputeChannelConversionMatrix(inSource, inTarget)) {}

ChannelMix::ChannelMix(const Matrix& inMatrix) : mTargets(inMatrix.size()) {
    mIsStraight = !inMatrix.empty() && inMatrix.size() == inMatrix.front().size();
    for (std::size_t target = 0; target < inMatrix.size(); ++target)
        for (std::size_t source = 0; source < inMatrix[target].size(); ++source) {
            const double gain = inMatrix[target][source];
            if (gain != 0.0) mTargets[target].push_back({source, static_cast<float>(gain)});
            mIsStraight &= gain == (source == target ? 1.0 : 0.0);
        }
}

void ChannelMix::Run(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount) const {
    const auto count = static_cast<std::size_t>(inCount);
    float* const* const sources = inBuffer.GetBufferPtr();
    float* const* const targets = outBuffer.GetBufferPtr();
    for (std::size_t target = 0; target < std::min<std::size_t>(mTargets.size(), outBuffer.GetChannelCount());
         ++target) {
        bool isFirst = true;
        for (const auto& [source, gain] : mTargets[target]) {
            if (source >= inBuffer.GetChannelCount()) continue;
            if (!isFirst)
                vectors::AddConstantProduct(count, sources[source], gain, targets[target]);
            else if (gain == 1.0f)
                vectors::Copy(count, sources[source], targets[target]);
            else
                vectors::MulConstant(count, sources[source], gain, targets[target]);
            isFirst = false;
        }
        if (isFirst) vectors::Zero(count, targets[target]);
    }
}

}  // namespace vtb
