#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/Spectral/BitMask.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Fills a short region from the audio around it; with a spectral selection, only what that holds. The result is up to
/// half a transform wider than the region on each side.
class RepairRenderOperation : public AsyncSequenceRenderOperation {
public:
    /// A transform size of 0 takes one that fits the region. Frequencies, in hertz, and mask are those of the spectral
    /// selection.
    RepairRenderOperation(const vidavad::UTF16String& inProgressDescription,
                          const vidavad::UTF16String& inGeneralDescription,
                          boost::intrusive_ptr<AudioSourceSequence> inDocument,
                          const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                          std::uint32_t inFFTSize, double inLowFrequency, double inHighFrequency,
                          boost::intrusive_ptr<spectral::BitMask> inMask);

    static std::int64_t GetMaximumLength();  // frames

protected:
    void DoProcess() override;

private:
    void CheckLength() const;
    std::int64_t GetMargin() const;
    void FillIn(float* const* ioChannels, std::int64_t inGapStart);
    void KeepSelectedPart(float* const* ioRepaired, float* const* inOutside, std::int64_t inGapStart,
                          std::int64_t inCount) const;

    const std::uint32_t mFFTSize;
    const double mLowFrequency, mHighFrequency;
    const boost::intrusive_ptr<spectral::BitMask> mMask;
};

}  // namespace vtb
