/// Marks a scope as the render side: until it ends, the calling thread may not allocate, free, wait or lock.
///
///     test::RenderSide guard;
///     graph.Render(buffers);
///
/// Each breach fails the test with the name of the call and a stack trace. Trying a lock is allowed. Builds with a
/// sanitizer, which has these calls to itself, check nothing.
#pragma once

namespace test {

class RenderSide {
public:
    RenderSide();
    ~RenderSide();
    RenderSide(const RenderSide&) = delete;
    RenderSide& operator=(const RenderSide&) = delete;

    /// Breaches on this thread since the scope began, and forgets them: for the tests of the guard.
    int TakeBreaches();
};

}  // namespace test
