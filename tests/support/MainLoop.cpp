#include "support/MainLoop.h"

#include <poll.h>

namespace test {

void MainLoop::WaitForWork() {
    // The limit is for conditions that another thread makes true without a post.
    pollfd wake{mLoop->GetWakeDescriptor(), POLLIN, 0};
    ::poll(&wake, 1, 1);
}

}  // namespace test
