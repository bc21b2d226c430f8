#include "vtbackend/multitrack/DocumentSnapshots.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

DocumentSnapshots::DocumentSnapshots() = default;
DocumentSnapshots::~DocumentSnapshots() = default;

DocumentSnapshots::DocumentPtr DocumentSnapshots::Get(const DocumentPtr& inDocument) {
    DocumentPtr& snapshot = mSnapshots[inDocument];
    if (!snapshot) snapshot = AudioSourceSequence::CreateSnapshot(inDocument);
    return snapshot;
}

}  // namespace vtb
