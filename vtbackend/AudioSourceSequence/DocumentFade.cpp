/*
 * Keeps the fade of a document in step with edits, recording and undo. Remove and Insert shift its
 * three positions; Record applies both to the same range, so the length stays while the fade gives
 * way. ReplaceAll either goes back to an earlier state and records again, or fits a newer fade to
 * the new length.
 */
#include "vtbackend/AudioSourceSequence/DocumentFade.h"

#include <algorithm>
#include <atomic>

namespace vtb {

DocumentFade::DocumentFade(const FadeParameters& inParameters, std::int64_t inDuration) : mParameters(inParameters) {
    static std::atomic<std::uint64_t> sSettings{0};
    mSetting = ++sSettings;
    if (IsSet() && !mParameters.fadeIn && mParameters.silenceEnd < mParameters.end)  // none, or that of another place
        mParameters.silenceEnd = std::max(mParameters.end, inDuration);
}

void DocumentFade::Remove(std::int64_t inStart, std::int64_t inEnd) {
    if (!IsSet() || inStart >= inEnd) return;
    // Removing [150, 300) from a fade over [100, 200) with silence to 1000 leaves [100, 150) and
    // 850.
    for (std::int64_t* const place : {&mParameters.start, &mParameters.end, &mParameters.silenceEnd})
        *place = *place >= inEnd ? *place - (inEnd - inStart) : std::min(*place, inStart);
    if (IsSet()) return;
    // The fade itself is gone, but one sample of it must stay, or IsSet would drop the silence
    // too.
    const bool isSilenceLeft = mParameters.silenceEnd > mParameters.end;
    if (isSilenceLeft)
        ++mParameters.end;  // which then begins at once
    else
        mParameters.start = mParameters.end = mParameters.silenceEnd = 0;
}

void DocumentFade::Insert(std::int64_t inStart, std::int64_t inCount) {
    if (!IsSet() || inCount < 1) return;
    if (mParameters.end <= inStart) {  // it is heard, and so is what follows it
        mParameters.silenceEnd = std::min(mParameters.silenceEnd, inStart);
        return;
    }
    if (mParameters.start >= inStart) mParameters.start += inCount;
    mParameters.end += inCount;
    if (mParameters.silenceEnd > 0) mParameters.silenceEnd += inCount;
}

void DocumentFade::Record(const TakeGrowth& inGrowth) {
    // With a fade over [100, 200), a take from 0 and new audio from 300, the new part alone
    // counts: the fade stays and its silence ends at 300.
    const auto& over = inGrowth.added.start < mParameters.end ? inGrowth.take : inGrowth.added;
    Remove(over.start, over.end);
    Insert(over.start, over.end - over.start);
}

void DocumentFade::ReplaceAll(std::int64_t inDuration, std::int64_t inNewDuration, const DocumentFade& inBefore,
                              const TakeGrowth& inSince) {
    // The copy brings the old mSetting along, so later undo steps still recognise the fade.
    if (inBefore.mSetting == mSetting || inBefore.mParameters == mParameters) {
        *this = inBefore;
        return Record(inSince);
    }
    if (!IsSet() || mParameters.fadeIn) return;
    // A fade out at the very end stays there: [900, 1000) becomes [700, 800) when 1000 samples
    // become 800.
    if (mParameters.end == inDuration) {
        mParameters.start += inNewDuration - inDuration;
        mParameters.end = inNewDuration;
    }
    if (mParameters.silenceEnd >= inDuration) mParameters.silenceEnd = std::max(mParameters.end, inNewDuration);
}

}  // namespace vtb
