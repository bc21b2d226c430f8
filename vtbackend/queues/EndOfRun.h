#pragma once

#include <functional>

namespace vtb {

/// Calls a function on every way out of a block. What it throws is only written down: the block may be left because of
/// an exception already.
class EndOfRun {
public:
    explicit EndOfRun(std::function<void()> inFunction);
    ~EndOfRun();
    EndOfRun(const EndOfRun&) = delete;
    EndOfRun& operator=(const EndOfRun&) = delete;

private:
    const std::function<void()> mFunction;
};

}  // namespace vtb
