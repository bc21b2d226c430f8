#pragma once

#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

namespace vtb {

/// The equalizer of a track: the built-in parametric EQ, bypassed at first.
class AudioEQComponent : public AudioFilterComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioEQComponent>;
    static constexpr const char16_t* kID = u"Velto.EQ";

    explicit AudioEQComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"EQ"; }
    virtual void Copy(Ptr inOther) { AudioFilterComponent::Copy(inOther); }
};

}  // namespace vtb
