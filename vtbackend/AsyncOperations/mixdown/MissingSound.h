#pragma once

namespace vtb {

class MultitrackSequence;

/// Ends the operation with an error that names what its copy of a session lacks, and the mixdown would lack too: an
/// effect that nobody has told how to make again, or a clip whose document has another sample rate by now.
void RefuseMissingSound(const MultitrackSequence& inCopy);

}  // namespace vtb
