/// What becomes of an exception that goes no further.
#pragma once

namespace vidavad::debug {

/// For a catch clause: traces these words and what the exception says, as "VtLog.Error" at level 5. Never throws: when
/// there is no memory for the report either, nobody hears of the failure, but everything else goes on.
void TraceFailure(const char* inWhat) noexcept;

}  // namespace vidavad::debug
