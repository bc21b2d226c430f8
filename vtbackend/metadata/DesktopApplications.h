/// Which program the desktop starts for a file.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <optional>
#include <vector>

namespace vtb {

struct DesktopCommand {
    vidavad::UTF8String folder;                  // where it runs
    std::vector<vidavad::UTF8String> arguments;  // the program's path first
};

/// How to start the first installed program that is registered for the extension, which comes with its dot.
/// inFileArguments stand where the program's own command line wants the file; the last of them is the file's path.
std::optional<DesktopCommand> FindCommandForExtension(const vidavad::UTF8String& inExtension,
                                                      const std::vector<vidavad::UTF8String>& inFileArguments);

}  // namespace vtb
