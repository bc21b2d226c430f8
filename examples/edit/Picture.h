#pragma once

#include "Edits.h"

#include <filesystem>
#include <string>
#include <vector>

/// Which audio an edit was about, and where the result is.
struct Mark {
    std::string name, colour;
    Range before, after;
};

/// Both waveforms on one time scale, with a ribbon from the one to the other for each edit. Throws std::runtime_error.
void DrawBeforeAndAfter(const Document& inBefore, const Document& inAfter, const std::vector<Mark>& inMarks,
                        const std::filesystem::path& inPath);

std::string FormatTime(std::int64_t inSample, int inSampleRate, int inDecimals = 1);  // 1:02.5
