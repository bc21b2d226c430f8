#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// Applies one fade in or out while audio passes.
class AudioFadeComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioFadeComponent>;

    explicit AudioFadeComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioFadeComponent() override;

    void SetFadeParams(const FadeParameters& inParameters);
    FadeParameters GetFadeParams() const;
    void ClearFadeParams();
    const FadeParameters& Render_GetFadeParams() const;  ///< valid for the current block
    /// False outside the fade, where outGain is 0 or 1. Render side.
    bool ComputeFadeGainAt(std::int64_t inPosition, float& outGain) const;

    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;

private:
    struct Fade;

    void InstallFade();

    FadeParameters mParameters;
    RenderSlot<Fade> mFade;  ///< never null
};

/// The last of the fades, which are ordered by their start, that begins no later than the sample; null when none does.
AudioFadeComponent::Ptr GetActiveFadeComponentAtSampleIndex(const std::vector<AudioFadeComponent::Ptr>& inFades,
                                                            std::int64_t inSample);

}  // namespace vtb
