#include "vtbackend/multitrack/MasterTrack.h"

#include "vtbackend/layers/vidavad/Config.h"

namespace vtb {

MasterTrack::MasterTrack(const zodedezezuriz::AudioFormat& inFormat)
    : BusTrack(inFormat,
               vidavad::ZString("$$$/VtBackend/MultitrackSequence/MasterTrack/MasterTrackDisplayName=Master")) {
    AudioTrack::SetOutputPortID(kFirstPort);
}

AudioTrack::Ptr MasterTrack::Clone() {
    const Ptr clone(new MasterTrack(GetAudioFormat()));
    clone->Copy(this);
    return clone;
}

}  // namespace vtb
