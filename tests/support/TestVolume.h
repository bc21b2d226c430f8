/// A volume whose size and free space the test sets. Any thread may ask while the test changes them.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <atomic>
#include <memory>

namespace test {

/// While it lives, the folder and all below it count as one volume of their own, whose root is that folder; every other
/// path keeps its real volume. Several may live at once; each covers its own folder.
class TestVolume {
public:
    explicit TestVolume(const vidavad::UTF16String& inFolder, std::uint64_t inSize = std::uint64_t{1} << 40);
    ~TestVolume();
    TestVolume(const TestVolume&) = delete;
    TestVolume& operator=(const TestVolume&) = delete;

    void SetFree(std::uint64_t inBytes);  // at first the whole size
    void SetRemote(bool inRemote);
    /// From now on questions about the volume fail, as those about a drive that was pulled out.
    void SetMissing(bool inMissing);

    struct State;

private:
    std::shared_ptr<State> mState;
};

}  // namespace test
