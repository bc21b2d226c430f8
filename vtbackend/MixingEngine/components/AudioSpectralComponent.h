#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Lets a frequency band of every channel pass.
class AudioSpectralComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSpectralComponent>;

    explicit AudioSpectralComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioSpectralComponent() override;

    /// The band in Hz, and the length of the edited range. Not while rendering; the next run begins with Start.
    void SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);

    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

protected:
    void OnStarted(std::int64_t inPosition) override;

private:
    struct Editors;

    boost::intrusive_ptr<Editors> CreateEditors() const;
    void ReplaceEditors();

    RenderSlot<Editors> mEditors;  // never null
    std::int64_t mLength = 0;      // of the edited range; 0: not set
    double mLowFrequency = 0.0, mHighFrequency = 0.0;
};

}  // namespace vtb
