#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <list>

namespace vtb {

/// Tells this program for as long as it lives that somebody has asked for a file to be saved. Nobody opens it until that
/// has ended: he would have the old one before him, and his next save would replace the new one.
class SaveMark {
public:
    using File = vidavad::filesupport::File;

    explicit SaveMark(const File& inFile);  // asks no disk
    ~SaveMark();
    SaveMark(const SaveMark&) = delete;
    SaveMark& operator=(const SaveMark&) = delete;

    static bool IsOn(const File& inFile);  // under whichever of its names; asks its drive

private:
    const std::list<File>::iterator mEntry;
};

}  // namespace vtb
