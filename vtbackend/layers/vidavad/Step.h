#pragma once

#include <boost/function.hpp>

#include <vector>

namespace vidavad::threads {

/// Something that is made whole before anybody else has his say, such as the start of playback.
///
/// What its thread tells and asks for meanwhile waits for the end of the outermost step. It then comes in order and
/// each for itself: what one throws is traced. Declare a step before the locks that it takes, so that none is held
/// then.
class Step {
public:
    Step();
    ~Step();
    Step(const Step&) = delete;
    Step& operator=(const Step&) = delete;

    static bool IsUnderWay();  ///< on this thread
    /// Calls the function behind the step that is under way on this thread, or at once when there is none.
    static void Behind(boost::function<void()> inFunction);

private:
    const bool mIsOutermost;
    std::vector<boost::function<void()>> mWaiting;
};

}  // namespace vidavad::threads
