/// What the chunks of WAVE files that no marker stands for say of the audio: "smpl" where an instrument loops, "cart"
/// when a broadcast goes on, "bext" how loud it all is, and "iXML" when it began.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/metadata/ChunkBytes.h"

#include <cstdint>
#include <functional>
#include <optional>

namespace vtb {

using Stretch = vidavad::value_range<std::int64_t>;  // the end is the first sample behind it

/// To be called when the audio has been edited, with the sample rate that it has now. inFollow tells where a stretch of
/// the old audio lies in the new one, or none when it is gone. Its loudness is no longer told, and its time in "bext"
/// alone.
void FollowEditInRiffData(MetadataResourceList& ioResources, int inSampleRate,
                          const std::function<std::optional<Stretch>(const Stretch&)>& inFollow);

}  // namespace vtb
