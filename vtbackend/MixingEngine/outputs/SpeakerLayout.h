#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <array>
#include <cstddef>
#include <optional>
#include <vector>

/// The 5.1 speakers on a circle around the listener, and the volumes that place a source among them.
///
/// Angles are in degrees with the front centre at 90; the left speaker stands at 60, the right one at 120. Volumes come
/// in the order of the speakers. Any thread may ask.
namespace vtb {

enum Speaker : int {
    kLeftSpeaker,
    kRightSpeaker,
    kCenterSpeaker,
    kLFESpeaker,  ///< has no place on the circle
    kLeftSurroundSpeaker,
    kRightSurroundSpeaker
};
inline constexpr int kSpeakerCount = 6;

/// The channel of each speaker.
using SpeakerChannels = std::array<std::size_t, kSpeakerCount>;
/// Nothing unless the format has all six.
std::optional<SpeakerChannels> FindSpeakerChannels(const zodedezezuriz::AudioFormat& inFormat);
/// What the one or two channels of a converted document take of each channel of 5.1: less than those of a mix, so that
/// all of it together stays below full scale. Nothing unless the format is 5.1.
std::optional<std::vector<std::vector<float>>> Fold51(const zodedezezuriz::AudioFormat& inFormat, bool inIntoMono);

int GetSpeakerCount();
float GetSpeakerAngleByIndex(int inIndex);                             ///< 0 without such a speaker
zodedezezuriz::AudioChannelLabel GetSpeakerLabelByIndex(int inIndex);  ///< 0 without such a speaker

/// The width in degrees of a source at a distance from the listener: 0 at the speakers (1), all around at 0.
float GetSoundField(float inRadius);
/// Distributes a mono source with constant power. inCenterLevel, 0 to 1, moves the centre speaker's share to its
/// neighbours. The low-frequency effects get 0.
void GetSpeakerVolumesForMono(float inAngleInRadians, float inRadius, float inCenterLevel, float* outVolumes);

}  // namespace vtb
