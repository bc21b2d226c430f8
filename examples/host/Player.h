#pragma once

#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

namespace host {

/// Connects a player to the machine's sound device. Throws std::runtime_error when there is none.
void Connect(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);
void Disconnect();

/// Connects it, and returns when it has come to its end.
void Play(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);

}  // namespace host
