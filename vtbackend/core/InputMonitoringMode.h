/// In which states of the transport a track monitors its input, and how.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <cstdint>

namespace vtb {

class InputMonitoringMode {
public:
    enum Type : std::uint32_t { kType_None = 0, kType_Meters = 1, kType_Audio = 2 };
    enum State : std::uint32_t { kState_MonitorInputOnly = 1, kState_Playing = 2, kState_Recording = 4 };

    constexpr InputMonitoringMode(Type inType, vidavad::utility::Flags<> inStates) : mType(inType), mStates(inStates) {}
    constexpr Type GetType() const { return mType; }
    constexpr bool AppliesToState(State inState) const { return mStates.HasAny(inState); }
    bool operator==(const InputMonitoringMode&) const = default;

private:
    Type mType;
    vidavad::utility::Flags<> mStates;
};

/// The input is neither heard nor metered.
inline constexpr InputMonitoringMode kInputMonitoringMode_None{InputMonitoringMode::kType_None, 0u};
/// Never heard; the meters show it while it is recorded.
inline constexpr InputMonitoringMode kInputMonitoringMode_Default{InputMonitoringMode::kType_Meters,
                                                                  InputMonitoringMode::kState_Recording};
/// Never heard; the meters show it while it is recorded, and while nothing plays.
inline constexpr InputMonitoringMode kInputMonitoringMode_Meters{
    InputMonitoringMode::kType_Meters,
    InputMonitoringMode::kState_MonitorInputOnly | InputMonitoringMode::kState_Recording};
/// Always heard, in playback together with the track's clips.
inline constexpr InputMonitoringMode kInputMonitoringMode_Audio{
    InputMonitoringMode::kType_Audio, InputMonitoringMode::kState_MonitorInputOnly |
                                          InputMonitoringMode::kState_Playing | InputMonitoringMode::kState_Recording};
/// Heard while it is recorded, and while nothing plays; in playback only the track's clips are.
inline constexpr InputMonitoringMode kInputMonitoringMode_Smart{
    InputMonitoringMode::kType_Audio,
    InputMonitoringMode::kState_MonitorInputOnly | InputMonitoringMode::kState_Recording};

}  // namespace vtb
