#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/MixPasteSettings.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/Spectral/BitMask.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Pastes copied audio into a region: inserts it, mixes it in, puts it in place of what is there, or multiplies both.
/// A band or a mask leaves everything else of the existing audio as it is.
class MixPasteRenderOperation : public AsyncSequenceRenderOperation {
public:
    /// The copied length is that of one copy. A destination length of 0 means all copies; an insertion then takes the
    /// place of nothing.
    MixPasteRenderOperation(const vidavad::UTF16String& inProgressDescription,
                            const vidavad::UTF16String& inGeneralDescription,
                            boost::intrusive_ptr<AudioSourceSequence> inDocument,
                            const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                            std::int64_t inDestinationLength, std::int64_t inCopiedLength,
                            const MixPasteSettings& inSettings);

    // Before the operation is queued.
    void SetCopiedAudio(boost::intrusive_ptr<AudioSourceSequence> inCopied);
    /// The edges are fractions of half the copied audio's sample rate.
    void SetSpectralParams(float inLow, float inHigh, boost::intrusive_ptr<spectral::BitMask> inMask);

protected:
    bool BringsNewAudio() const override { return true; }
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void DoProcess() override;

private:
    struct Plan;
    class Pasting;

    bool IsSpectral() const;
    bool MakePlan(Plan& outPlan) const;

    MixPasteSettings mSettings;
    boost::intrusive_ptr<AudioSourceSequence> mCopied;
    const std::int64_t mDestinationLength;
    float mLowFrequency = 0.0f;
    float mHighFrequency = 1.0f;
    boost::intrusive_ptr<spectral::BitMask> mMask;
};

}  // namespace vtb
