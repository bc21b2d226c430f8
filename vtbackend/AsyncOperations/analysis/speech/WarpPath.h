#pragma once

#include "vtbackend/AsyncOperations/analysis/Array.h"
#include "vtbackend/AsyncOperations/analysis/speech/ProgressRange.h"

#include <cstdint>

namespace vtb {

/// Finds how a studio recording has to be stretched so that its frames sound like those of the reference at the same
/// time. Features come as a column a frame, energies in decibels; frames at the start and the end that lie more than
/// the margin, a negative number, below the loudest one are silence.
///
/// outWarp gets a ratio for every studio frame, smoothed over as many frames to both sides as the radius says; the
/// offset says by how many frames the reference's speech begins later. False when cancelled.
bool FindWarpPath(const array& inReferenceFeatures, const array& inReferenceEnergies, const array& inStudioFeatures,
                  const array& inStudioEnergies, float inEnergyMargin, bool inLongStretches, int inFilterRadius,
                  array& outWarp, std::int32_t& outFrameOffset, const ProgressRange& inProgress);

}  // namespace vtb
