/// Start and stop of the components library.
#pragma once

namespace vtc {

inline void Initialize() {}  // nothing to do
inline void Terminate() {}

}  // namespace vtc
