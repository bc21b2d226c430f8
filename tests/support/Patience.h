/// How long players wait for a disk before they play silence, and others before they go on without it. Tests compare
/// what is heard and written, on machines that may be busy or slowed down by a sanitizer, so they wait longer than
/// anybody would, unless the disk is what they are about.
#pragma once

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <chrono>

namespace test {

class Patience {
public:
    static constexpr std::chrono::milliseconds kUsual{60000};

    explicit Patience(std::chrono::milliseconds inLimit) { Set(inLimit); }
    ~Patience() { Set(kUsual); }
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

private:
    static void Set(std::chrono::milliseconds inLimit) {
        zedevirav::ReadingThreads::SetPatience(inLimit);
        vtb::afs::Patience::SetLongestSilence(inLimit);
    }
};

}  // namespace test
