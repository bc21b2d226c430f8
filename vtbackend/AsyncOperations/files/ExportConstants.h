/// What hosts say of an export.
#pragma once

#include <cstdint>

namespace vtb::ExportConstants {

enum ExportType : std::int32_t {
    kExportType_Copy = 0,
    // Afterwards the document belongs to the new file. It lets go of the one that it was opened from first.
    kExportType_Save = 1,
    kExportType_SaveAs = 2
};

/// Either of these options: the audio is written anew, even where a copy of the source file would do.
constexpr std::uint32_t kOptions_NoSavingOptimization = 1u << 3 | 1u << 6;

}  // namespace vtb::ExportConstants
