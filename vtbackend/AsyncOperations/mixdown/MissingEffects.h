#pragma once

namespace vtb {

class MultitrackSequence;

/// Ends the operation with an error that names an effect of the session which its copy lacks: nobody has told how to
/// make another one, and the mixdown would lack it too.
void RefuseMissingEffects(const MultitrackSequence& inCopy);

}  // namespace vtb
