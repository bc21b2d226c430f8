#include "Edits.h"

#include "Band.h"
#include "host/Edits.h"

#include <iostream>

using namespace vtb;
using band::kBar;

std::vector<Edit> EditTake(const host::Media& inTake) {
    std::cout << "Cut the false start\n";
    host::Cut(inTake, 0, kBar);

    std::cout << "Paste the first bar over the cough in the third\n";
    AudioSelection bar;  // shares its samples with the document, however long it is
    inTake.document->CopyAllBlocksInTimeRange(bar, 0, kBar);
    host::Paste(inTake, 2 * kBar, 3 * kBar, bar, band::kRate / 100);

    std::cout << "Cut too much, and undo it\n";
    const host::State before = host::Keep(inTake);
    host::Cut(inTake, kBar, 3 * kBar);
    host::Undo(inTake, before);

    return {{"cut", "#f87171", 0, kBar},
            {"copied", "#34d399", kBar, 2 * kBar},
            {"pasted over", "#fbbf24", 3 * kBar, 4 * kBar}};
}
