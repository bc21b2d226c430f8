/// The built-in media engine: plain WAVE and RF64 files.
#pragma once

#include "vtbackend/layers/vtm/ImporterHost.h"

namespace vtm {

// Keeps no state of its own. Its readers own their files and do not refer back to it, so they may
// outlive it.
class WaveImporter : public ImporterHostWrapper {
public:
    std::vector<ImportFormat> GetImportFormats() override;
    // Leaves ioPrivateSettings unchanged and always sets outCancelled to false.
    boost::shared_ptr<ImporterHostReader> OpenFile(const vidavad::UTF16String& inPath, bool inAllowDialogs,
                                                   vidavad::UTF8String& ioPrivateSettings, bool& outCancelled,
                                                   int& outError, vidavad::UTF16String& outErrorText,
                                                   std::vector<vidavad::UTF16String>& outWarnings) override;
};

}  // namespace vtm
