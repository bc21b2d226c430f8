/// The least that an application does with the engine: start it on the main thread, turn the main loop, stop it.
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/start/Initializer.h"

#include <poll.h>

#include <iostream>

namespace {

/// The application's main loop: sleeps until the engine has work for this thread, and runs it.
void RunUntil(const bool& inDone) {
    auto& loop = *vtb::ThreadUtils::GetUIThreadExecutor();
    while (!inDone) {
        pollfd wake{loop.GetWakeDescriptor(), POLLIN, 0};
        ::poll(&wake, 1, -1);
        loop.RunPending();
    }
}

}  // namespace

int main() {
    vtb::Initializer engine;
    engine.Initialize();

    using vidavad::utility::UTF16to8;
    std::cout << UTF16to8(vtb::AppConstants::GetAppName()) << " "
              << UTF16to8(vtb::AppConstants::GetVersionBuild(vtb::AppConstants::kVersionType_Number)) << "\n"
              << vtb::ThreadUtils::GetCPUBoundExecutorThreadCount() << " threads for computing, "
              << vtb::ThreadUtils::GetIOBoundExecutorThreadCount() << " for files\n"
              << lumaudiodevice::GetDeviceClassList().size() << " kinds of audio device\n";

    bool done = false;
    vtb::ThreadUtils::CallAsynchronously([&] {
        int sum = 6 * 7;  // any long work
        vtb::ThreadUtils::CallFunctionOnUIThread([&done, sum] {
            std::cout << "A worker has sent " << sum << " to the main thread\n";
            done = true;
        });
    });
    RunUntil(done);

    engine.Terminate();
    std::cout << "Stopped\n";
}
