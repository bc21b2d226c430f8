#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <vector>

namespace vtb::afs {

/// By what a file of the user is known after a crash, when another one may have taken its name.
struct FileMark {
    std::int64_t origin = 0;  // when it was made, in nanoseconds; its number, where the file system doesn't tell that
    std::int64_t date = 0;    // when it was last written, in nanoseconds
    std::int64_t size = 0;    // bytes

    static FileMark Of(const vidavad::UTF16String& inPath);  // empty when there is no file
    static FileMark FromNumbers(const std::vector<std::int64_t>& inNumbers) {
        return inNumbers.size() < 3 ? FileMark() : FileMark{inNumbers[0], inNumbers[1], inNumbers[2]};
    }
    std::vector<std::int64_t> ToNumbers() const { return {origin, date, size}; }

    bool operator==(const FileMark&) const = default;
    bool IsEmpty() const { return origin == 0 && date == 0 && size == 0; }
    /// Also when the file was written into meanwhile, or has come back from a copy. An empty one fits any file.
    bool Fits(const FileMark& inFile) const {
        return IsEmpty() || origin == inFile.origin || (date == inFile.date && size == inFile.size);
    }
};

}  // namespace vtb::afs
