/// Which program the desktop starts for a file.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

namespace vtb {

/// The program's path; empty when no program is registered for the extension, which comes with its dot.
vidavad::UTF8String FindApplicationForExtension(const vidavad::UTF8String& inExtension);

/// The program in a command line: up to the next quote when it begins with one, else up to the first blank.
vidavad::UTF8String GetProgramOfCommand(const vidavad::UTF8String& inCommand);

}  // namespace vtb
