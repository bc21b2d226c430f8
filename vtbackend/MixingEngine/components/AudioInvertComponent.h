/*
 * Declares an in-place component that keeps no fields of its own: the result depends only on the
 * block and on whether the component is bypassed or frozen, not on the positions passed in.
 */
#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

namespace vtb {

/// Flips the polarity of every sample.
class AudioInvertComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioInvertComponent>;

    explicit AudioInvertComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override { return u"Velto.Invert"; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
};

}  // namespace vtb
