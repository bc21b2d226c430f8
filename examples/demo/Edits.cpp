#include "Edits.h"

#include "Band.h"
#include "vtbackend/AudioSourceSequence/EditFades.h"

#include <iostream>

using namespace vtb;
using band::kBar;

namespace {

constexpr std::int64_t kLongestFade = band::kRate / 100;  // over each joint, so that it doesn't click

void Cut(const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart, std::int64_t inEnd) {
    const AudioSourceChannelGroup channels{inDocument->ChannelBegin(), inDocument->ChannelEnd()};
    const AudioSelection joint =
        CrossfadeUtils::CreateFadesForRippleDelete(inDocument, channels, inStart, inEnd - inStart, kLongestFade);
    inDocument->RemoveAudio(inStart, inEnd, true);
    inDocument->ReplaceAudio(joint);
}

/// Puts the audio in place of as much as it is long.
void PasteOver(const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart, AudioSelection inAudio) {
    const std::int64_t length = GetSelectionLength(inAudio);
    SetStartOffsetOfSelection(inAudio, inStart);
    const auto [startFade, endFade] =
        CrossfadeUtils::CreateFadesForReplaceAudio(inDocument, inAudio, inStart, length, length, kLongestFade);
    inDocument->ReplaceAudio(inStart, inStart + length, inAudio);
    inDocument->ReplaceAudio(startFade);
    inDocument->ReplaceAudio(endFade);
}

}  // namespace

std::vector<Edit> EditTake(const AudioSourceSequence::Ptr& inTake) {
    std::cout << "Cut the false start\n";
    Cut(inTake, 0, kBar);

    std::cout << "Paste the first bar over the cough in the third\n";
    AudioSelection bar;  // shares its samples with the document, however long it is
    inTake->CopyAllBlocksInTimeRange(bar, 0, kBar);
    PasteOver(inTake, 2 * kBar, bar);

    std::cout << "Cut too much, and undo it\n";
    AudioSelection before;  // that is all there is to undo: a copy of everything costs next to nothing
    inTake->CopyAllBlocksInTimeRange(before, 0, inTake->GetDuration());
    Cut(inTake, kBar, 3 * kBar);
    inTake->ReplaceAudio(0, inTake->GetDuration(), before);

    return {{"cut", "#f87171", 0, kBar},
            {"copied", "#34d399", kBar, 2 * kBar},
            {"pasted over", "#fbbf24", 3 * kBar, 4 * kBar}};
}
