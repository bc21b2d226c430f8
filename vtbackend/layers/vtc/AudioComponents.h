/// Start and stop of the components library.
#pragma once

namespace vtc {

void Initialize();  // nothing to do at first
void Terminate();

}  // namespace vtc
