#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/Spectral/SpecEdit.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Lets a frequency band of every channel pass.
///
/// The first samples of every run only give the editors a past and bring no output; these and the editors' latency are
/// the component's initial delay.
class AudioSpectralComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSpectralComponent>;

    explicit AudioSpectralComponent(const zodedezezuriz::AudioFormat& inFormat);

    /// The band in Hz, and the length of the edited range. Not while rendering; the next run begins with Start.
    void SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);

    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

private:
    void PrepareRun();

    std::vector<spectral::SpecEdit> mEditors;  // one a channel
    std::int64_t mPrimingLeft = 0;             // samples that the editors still take without giving any
};

}  // namespace vtb
