#include "vtbackend/multitrack/MetronomeTrack.h"

#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"

namespace vtb {

namespace {

constexpr std::int32_t kHeight = 77;

}  // namespace

MetronomeTrack::MetronomeTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName)
    : AudioTrack(inFormat), mMetronome(new MetronomeComponent(inFormat)) {
    SetName(inName);
    SetHeight(kHeight);
    SetVisible(mMetronome->GetMetronomeEnabled(), true);
    SetSoloSafe(true);
}

MetronomeTrack::~MetronomeTrack() = default;

AudioTrack::Ptr MetronomeTrack::Clone() {
    const Ptr clone(new MetronomeTrack(GetAudioFormat(), GetName()));
    clone->Copy(this);
    return clone;
}

MetronomeComponent::Ptr MetronomeTrack::GetMetronomeComp() const {
    return mMetronome;
}

void MetronomeTrack::SetMetronomeComp(const MetronomeComponent::Ptr& inComponent) {
    mMetronome = inComponent;
}

}  // namespace vtb
