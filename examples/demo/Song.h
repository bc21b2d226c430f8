/// The session: tracks with clips, effects and envelopes, a bus, and markers.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/Markers/Marker.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <vector>

struct Song {
    vtb::MultitrackSequence::Ptr session;
    std::vector<vtb::Marker::Ptr> markers;
};

Song Arrange(const vtb::AudioSourceSequence::Ptr& inGuitar);
