/// Channels belong to speakers. Whoever takes them from one layout to another (files, tracks, buses, devices,
/// conversions) asks here where a channel goes; its number says it only where nobody knows the speakers.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstddef>
#include <optional>

namespace zodedezezuriz {

/// The channel for a speaker. Surrounds at the side and at the back are the same pair where a layout has only one.
std::optional<std::size_t> FindSpeaker(const AudioChannelLayout& inLayout, AudioChannelLabel inSpeaker);

/// The channel of the target that takes a channel of the source as it is: the one for its speaker, or where either has
/// no label, the one with its number. Nothing when the speaker is missing; ComputeChannelConversionMatrix folds it in.
std::optional<std::size_t> FindCounterpart(const AudioChannelLayout& inSource, std::size_t inChannel,
                                           const AudioChannelLayout& inTarget);

}  // namespace zodedezezuriz
