#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <set>

namespace vidavad::filesupport {

/// Tells this program for as long as it lives that nobody may put metadata into a file: it is copied, recorded into, or
/// written anew beside the old one. They would be half in the copy, lie where samples go, or be lost with the old file.
class WorkMark {
public:
    explicit WorkMark(const File& inFile);
    ~WorkMark();
    WorkMark(const WorkMark&) = delete;
    WorkMark& operator=(const WorkMark&) = delete;

    static bool IsOn(const File& inFile);  // under whichever of its names

private:
    const std::multiset<UTF8String>::iterator mEntry;
};

}  // namespace vidavad::filesupport
