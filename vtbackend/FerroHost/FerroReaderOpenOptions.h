/// How a media file is to be opened, and what became of the dialogs on the way.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <functional>

namespace vtb {

struct FerroReaderOpenOptions {
    bool allowDialogs = true;                      // the importer may ask the user for its settings
    bool evenWhileSaved = false;                   // also a file that is just being saved: the old one then
    bool cancelled = false;                        // out: the user cancelled that dialog
    bool mustAsk = false;                          // out: it was not opened, because that dialog must come first
    vidavad::UTF16String privateSettings = {};     // the importer's settings: in those to open with, out those chosen
    std::function<void(float)> tellProgress = {};  // of an open that takes long: 0 to 1, on the thread that opens
};

}  // namespace vtb
