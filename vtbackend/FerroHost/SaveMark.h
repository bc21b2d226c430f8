#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <memory>

namespace vtb {

class AsyncOperation;

/// Tells this program for as long as it lives that somebody has asked for a file to be saved. Nobody opens it until
/// that has ended: he would have the old one before him, and his next save would replace the new one. A save that was
/// given up and replaces nothing any more keeps nobody waiting.
class SaveMark {
public:
    using File = vidavad::filesupport::File;

    /// Asks no disk. The operation is the one that saves, which has the mark.
    SaveMark(const AsyncOperation& inSave, const File& inFile);
    ~SaveMark();
    SaveMark(const SaveMark&) = delete;
    SaveMark& operator=(const SaveMark&) = delete;

    static bool IsOn(const File& inFile);  // under whichever of its names; asks its drive

private:
    struct Entry;
    struct All;
    const std::shared_ptr<Entry> mEntry;
};

}  // namespace vtb
