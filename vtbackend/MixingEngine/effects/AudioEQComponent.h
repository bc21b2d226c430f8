#pragma once

#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

namespace vtb {

/// The equalizer of a track: the built-in parametric EQ, bypassed at first.
class AudioEQComponent : public AudioFilterComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioEQComponent>;

    explicit AudioEQComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override;
    vidavad::UTF16String GetDisplayName() const override;
    virtual void Copy(Ptr inOther);
};

}  // namespace vtb
