#include "vtbackend/layers/vidavad/NoDisk.h"

namespace vidavad::filesupport {

namespace {

thread_local int tNoDisks[] = {0, 0};  // by what they allow

}  // namespace

std::atomic<void (*)()> NoDisk::sBreach{nullptr};

NoDisk::NoDisk(Wait inAllowed) : mAllowed(inAllowed) {
    ++tNoDisks[mAllowed];
}

NoDisk::~NoDisk() {
    --tNoDisks[mAllowed];
}

bool NoDisk::IsAllowed(bool inIsForAMoment) {
    return tNoDisks[kNone] == 0 && (inIsForAMoment || tNoDisks[kMoment] == 0);
}

}  // namespace vidavad::filesupport
