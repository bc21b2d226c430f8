/// The metronome's vocabulary: beats, sounds, and the usual pattern of a time signature.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/MixingEngine/metronome/MetronomeSoundClip.h"

#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

/// Documents store the numbers.
enum MetronomeSoundType : std::int32_t {
    kMetronomeSoundType_African1 = 0,
    kMetronomeSoundType_African2,
    kMetronomeSoundType_Beeps,
    kMetronomeSoundType_Cymbals,
    kMetronomeSoundType_Kit,
    kMetronomeSoundType_Latin1,
    kMetronomeSoundType_Latin2,
    kMetronomeSoundType_Latin3,
    kMetronomeSoundType_Sticks,
    kMetronomeSoundType_Tabla
};

enum MetronomeBeatType : std::int32_t {
    kMetronomeBeatType_Silent = 0,
    kMetronomeBeatType_Bar,    // the first beat of a bar
    kMetronomeBeatType_Group,  // the first beat of each further group in the bar
    kMetronomeBeatType_Beat    // every other beat
};

/// A beat type without a clip is silent.
using MetronomeSoundSet = std::map<MetronomeBeatType, MetronomeSoundClip::Ptr>;

namespace MetronomeUtils {

/// Empty for a time signature that has none.
void GetDefaultPatternForTempo(int inBeatsPerBar, int inBeatUnit, std::vector<MetronomeBeatType>& outPattern);
/// The first sound's name for a number that has none. Valid as long as the process.
const vidavad::UTF16String& GetFriendlyNameForSoundType(MetronomeSoundType inType);

}  // namespace MetronomeUtils
}  // namespace vtb
