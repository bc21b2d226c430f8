/// Conversion between interleaved frames, as files hold them, and one buffer for each channel.
///
/// The interleaved side holds inFrames frames of inChannels samples of the file's type. The buffers hold 32-bit floats,
/// for the Native functions samples of the file's type; inOffset is the index of the first sample in every buffer.
///
/// With as many buffers as channels each goes to its own.
/// Reading: one file channel feeds every buffer; with more buffers than channels the last ones are silent. With more
/// channels than buffers only buffer 0 is filled: with inSelect from channel inChannelIndex, else with the mean of all.
/// Writing: with fewer buffers than channels buffer 0 feeds every channel. With more buffers than channels, channel 0
/// gets buffer inChannelIndex with inSelect, and the others stay as they are; else every channel gets the mean of all.
///
/// Floats in a file are not clipped; other types are, and cut toward zero.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <vector>

namespace vtb::afs {

template <class Buffer>
using ChannelsFunction = void(void* ioFile, const std::vector<Buffer>& ioBuffers, std::uint64_t inFrames,
                              std::int64_t inOffset, std::uint64_t inChannels, std::uint64_t inChannelIndex,
                              bool inSelect);
using DeInterleaveFunction = ChannelsFunction<float*>;
using DeInterleaveNativeFunction = ChannelsFunction<void*>;
using InterleaveFunction = ChannelsFunction<float*>;
using InterleaveNativeFunction = ChannelsFunction<void*>;

DeInterleaveFunction DeInterleave8Bit, DeInterleave16Bit, DeInterleave24Bit, DeInterleave32BitFloat;
DeInterleaveNativeFunction DeInterleaveNative8Bit, DeInterleaveNative16Bit, DeInterleaveNative24Bit,
    DeInterleaveNative32BitFloat;
InterleaveFunction Interleave8Bit, Interleave16Bit, Interleave24Bit, Interleave32BitFloat;
InterleaveNativeFunction InterleaveNative8Bit, InterleaveNative16Bit, InterleaveNative24Bit, InterleaveNative32BitFloat;

struct InterleaveKernels {
    DeInterleaveFunction* read;
    DeInterleaveNativeFunction* readNative;
    InterleaveFunction* write;
    InterleaveNativeFunction* writeNative;
};
/// Null for a type that no file has.
const InterleaveKernels* FindInterleaveKernels(zodedezezuriz::AudioSampleType inType);

}  // namespace vtb::afs
