#include "vtbackend/multitrack/BusTrack.h"

namespace vtb {

BusTrack::BusTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName)
    : AudioTrack(inFormat) {
    SetName(inName);
    SetSoloSafe(true);
}

AudioTrack::Ptr BusTrack::Clone() {
    const Ptr clone(new BusTrack(GetAudioFormat(), GetName()));
    clone->Copy(this);
    return clone;
}

}  // namespace vtb
