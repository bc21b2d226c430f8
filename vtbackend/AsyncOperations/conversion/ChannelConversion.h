/// From one channel layout to another, block by block. Inputs and outputs may be the same buffers.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <vector>

namespace vtb {

using ChannelBuffers = std::vector<float*>;
/// Belongs to the caller, who keeps it from block to block.
using ChannelScratch = std::vector<std::vector<float>>;

/// To more channels: mono and stereo at the two levels, the rest as they are, each to its speaker. Does nothing when
/// there are not more.
void UpmixChannels(const ChannelBuffers& inInputs, const zodedezezuriz::AudioChannelLayout& inSource,
                   const ChannelBuffers& inOutputs, const zodedezezuriz::AudioChannelLayout& inTarget,
                   std::int64_t inCount, float inFirstLevel, float inSecondLevel, ChannelScratch& ioScratch);
/// To fewer channels. Does nothing when there are not fewer.
void DownmixChannels(const ChannelBuffers& inInputs, const zodedezezuriz::AudioChannelLayout& inSource,
                     const ChannelBuffers& inOutputs, const zodedezezuriz::AudioChannelLayout& inTarget,
                     std::int64_t inCount, float inFirstLevel, float inSecondLevel, ChannelScratch& ioScratch);
/// To as many channels: each goes to its speaker. Does nothing when there are more or fewer.
void ReorderChannels(const ChannelBuffers& ioChannels, const zodedezezuriz::AudioChannelLayout& inSource,
                     const zodedezezuriz::AudioChannelLayout& inTarget, std::int64_t inCount,
                     ChannelScratch& ioScratch);
/// Any layout to any other, by the channels' labels.
void ConvertChannelsByMatrix(const ChannelBuffers& inInputs, const zodedezezuriz::AudioChannelLayout& inSource,
                             const ChannelBuffers& inOutputs, const zodedezezuriz::AudioChannelLayout& inTarget,
                             std::int64_t inCount, ChannelScratch& ioScratch);

}  // namespace vtb
