/*
 * Edits the take in place, step by step, and returns the stretches concerned for the picture.
 */
#include "Edits.h"

#include "Band.h"

#include <iostream>

using namespace vtb;
using band::kBar;

std::vector<Edit> EditTake(const host::Media& inTake) {
    std::cout << "Cut the false start\n";
    host::Cut(inTake, 0, kBar);

    std::cout << "Paste the first bar over the cough in the third\n";
    const host::Media bar(AudioSourceSequence::CreateByCopy(inTake.document, 0, kBar));  // shares its samples
    // Positions count from the cut take. The first and third bars have the same chord, so one can
    // stand in for the other.
    host::Paste(inTake, 2 * kBar, 3 * kBar, bar, band::kRate / 100);

    std::cout << "Cut too much, and undo it\n";
    const host::State before = host::Keep(inTake);
    host::Cut(inTake, kBar, 3 * kBar);
    host::Restore(inTake, before);

    // One bar later than in the calls above, since these count from before the cut. The undone cut
    // is not listed.
    return {{"cut", "#f87171", 0, kBar},
            {"copied", "#34d399", kBar, 2 * kBar},
            {"pasted over", "#fbbf24", 3 * kBar, 4 * kBar}};
}
