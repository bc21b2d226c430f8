#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

/// A drive that understands SCSI commands: the system's own, or one that a test plays.
class ScsiDrive {
public:
    virtual ~ScsiDrive() = default;
    /// Sends a command and reads inLength bytes of answer at most. False when the drive refuses it, fails, or takes
    /// longer than the limit.
    virtual bool Execute(const std::vector<std::uint8_t>& inCommand, void* outData, std::uint32_t inLength,
                         std::uint32_t inTimeLimit) = 0;  // milliseconds

    /// The drive behind a device file. Null when it can't be opened.
    static std::unique_ptr<ScsiDrive> Open(const vidavad::UTF16String& inDeviceFile);
};

}  // namespace vtb
