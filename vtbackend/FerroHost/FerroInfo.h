/// What is known of a format plug-in and of the file types that it serves.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <vector>

namespace vtb {

/// One file type that a plug-in reads or writes.
struct FerroExtensions {
    vidavad::UTF16String formatID;  // names the type among those of its plug-in
    vidavad::UTF16String title;
    std::vector<vidavad::UTF16String> extensions;  // without dots
    vidavad::UTF16String text;                     // as the plug-in gave it, perhaps empty
};

/// Applications keep these records between runs and hand them to FerroHost::Initialize, which then need not load the
/// plug-ins at once.
struct FerroInfo {
    vidavad::utility::Guid id;
    vidavad::UTF16String name;       // for the user
    vidavad::UTF16String fileTitle;  // of the module: ties the record to its file
    std::vector<FerroExtensions> importFileTypes;
    std::vector<FerroExtensions> exportFileTypes;
    vidavad::UTF16String modificationTime;  // of the module
};

/// A file type of a plug-in or native handler, as settings name it.
struct FerroHandlerID {
    vidavad::utility::Guid handler;
    vidavad::UTF16String formatID;
    bool operator==(const FerroHandlerID&) const = default;
};

}  // namespace vtb
