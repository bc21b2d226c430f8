#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"

namespace vtb {

void AudioEffectsRackRenderOperation::DoProcess() {
    if (GetLength() > 0) RenderRegion({});
}

}  // namespace vtb
