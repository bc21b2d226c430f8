#pragma once

#include "vtbackend/AudioSourceSequence/RunningTake.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

#include <cstdint>

namespace vtb {

/// The fade of a waveform document. It belongs to its sound: edits move it as they move the samples, and it goes with
/// the last of them. What comes behind the sound that it was made for is heard.
class DocumentFade {
public:
    DocumentFade() = default;
    /// Of a document that is so long.
    DocumentFade(const FadeParameters& inParameters, std::int64_t inDuration);

    const FadeParameters& GetParameters() const { return mParameters; }

    void Remove(std::int64_t inStart, std::int64_t inEnd);
    void Insert(std::int64_t inStart, std::int64_t inCount);
    /// No fade is meant for what is recorded over it. One that lies behind what has just come was set for the take.
    void Record(const TakeGrowth& inGrowth);
    /// The whole document has been replaced by one of another length. Where that comes out of an undo step, the fade is
    /// as it was then, but for what has been recorded since, unless somebody has set another.
    void ReplaceAll(std::int64_t inDuration, std::int64_t inNewDuration, const DocumentFade& inBefore,
                    const TakeGrowth& inSince);

private:
    bool IsSet() const { return mParameters.start != mParameters.end; }

    FadeParameters mParameters;
    std::uint64_t mSetting = 0;  ///< tells it from all others that were ever set
};

}  // namespace vtb
