/*
 * Empty bodies for the library's start and stop calls.
 */
#include "vtbackend/layers/vtc/AudioComponents.h"

namespace vtc {

void Initialize() {}
void Terminate() {}

}  // namespace vtc
