/// How long players wait for a disk before they play silence. Tests compare what is heard, on machines that may be busy
/// or slowed down by a sanitizer, so they wait longer than anybody would, unless the disk is what they are about.
#pragma once

#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <chrono>

namespace test {

class Patience {
public:
    static constexpr std::chrono::milliseconds kUsual{60000};

    explicit Patience(std::chrono::milliseconds inLimit) { zedevirav::ReadingThreads::SetPatience(inLimit); }
    ~Patience() { zedevirav::ReadingThreads::SetPatience(kUsual); }
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;
};

}  // namespace test
