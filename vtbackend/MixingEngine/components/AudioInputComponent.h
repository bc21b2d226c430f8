#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

#include <atomic>

namespace vtb {

/// A gain stage with a polarity switch. Component groups own one at either end.
class AudioInputComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioInputComponent>;
    static constexpr std::uint32_t kGain = 0;
    static constexpr std::uint32_t kPolarity = 1;  ///< exactly 1 inverts

    explicit AudioInputComponent(const zodedezezuriz::AudioFormat& inFormat);
    void Copy(Ptr inOther);

    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;

protected:
    void OnStarted(std::int64_t inPosition) override;

private:
    std::atomic<float> mLastGain{1.0f};
};

}  // namespace vtb
