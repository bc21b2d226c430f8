#pragma once

#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

namespace host {

/// Connects a player to the machine's sound device. False, with a word to the user, when there is none.
bool Connect(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);
void Disconnect();

/// Returns when it has come to its end.
void Play(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);

}  // namespace host
