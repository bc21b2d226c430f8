#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Scales the region so that its peak comes to a target, and takes off its DC offset. It is read twice: measured first,
/// then written.
class NormalizeRenderOperation : public AsyncSequenceRenderOperation {
public:
    /// The DC offset is the one that the result shall have; it counts only when the present one is removed. Without
    /// inEqualizesChannels every channel has a gain of its own. Spectral: only what the spectral selection holds.
    NormalizeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                             const vidavad::UTF16String& inGeneralDescription,
                             boost::intrusive_ptr<AudioSourceSequence> inDocument,
                             const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                             bool inNormalizes, double inTargetPercent, bool inRemovesDC, double inDCOffsetPercent,
                             bool inHasEqualGains, bool inIsSpectral);

protected:
    void DoProcess() override;

private:
    struct Channel {
        double minimum = 100000.0;
        double maximum = -100000.0;
        double sum = 0.0;
        double dc = 0.0;
        double gain = 1.0;
        double state = 0.0;  // of the filter
    };

    bool Measure(float* const* ioBlock);
    void Measure(Channel& ioChannel, const float* inSamples, std::int64_t inCount) const;
    void ChooseGains();
    double TakeOffDC(Channel& ioChannel, float inSample) const;
    void Scale(Channel& ioChannel, float* ioSamples, std::int64_t inCount) const;

    const bool mNormalizes;
    const double mTarget;  // the peak, and the offset, as fractions of full scale
    const bool mRemovesDC;
    const double mDCOffset;
    const bool mHasEqualGains;
    std::vector<Channel> mStates;
};

}  // namespace vtb
