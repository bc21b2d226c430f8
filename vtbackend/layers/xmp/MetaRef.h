/// What stands behind the toolkit's plain reference to a packet.
#pragma once

#include "vtbackend/layers/xmp/Packet.h"

#include <atomic>

struct __XMPMeta__ {
    std::atomic<int> count{0};
    xmp::Packet packet;
};
