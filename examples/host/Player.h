#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

namespace host {

/// Gives the machine's sound device to a player, as long as somebody holds what is returned. Its Play and Record return
/// at once; IsStopped tells of their end, also when the device was unplugged. Throws std::runtime_error when there is
/// no device.
vtb::NewPlayerFactory::PlayerPtr Connect(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);

// Both return when it has come to its end.
void Play(const vtb::AudioSourceSequence::Ptr& inDocument);
void Play(const vtb::MultitrackSequence::Ptr& inSession);

}  // namespace host
