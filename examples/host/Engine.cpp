#include "Engine.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncQueueManager.h"
#include "vtbackend/start/Initializer.h"

#include <poll.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iomanip>
#include <iostream>

namespace host {

using namespace vtb;
using vidavad::filesupport::FromNativePath;
using vidavad::filesupport::ToNativePath;

namespace {

std::atomic<bool> sIsInterrupted{false};

/// The main loop ends the program in order. Whoever asks again before it has heard of it wants out at once.
void Interrupt(int) {
    if (sIsInterrupted.exchange(true)) std::_Exit(EXIT_FAILURE);
}

}  // namespace

int RunWithEngine(const std::function<void()>& inProgram) {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) std::signal(signal, &Interrupt);
    Initializer engine;
    engine.Initialize();
    XmpMetadata::XmpSystemInitialize();
    FerroHost::Instance().Initialize(nullptr, {}, {});  // finds the format plug-ins
    // Where the audio of open documents lies
    afs::AudioFileSystem::SetupTempDirs(FromNativePath(std::filesystem::temp_directory_path().string()), {}, {}, {},
                                        false);
    AsyncQueueManager::Initialize(AsyncQueueManager::GetRecommendedMaxThreadCount());

    int result = EXIT_SUCCESS;
    try {
        inProgram();
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        result = EXIT_FAILURE;
    }

    engine.Terminate();                 // cancels what still runs
    FerroHost::Instance().Terminate();  // until now, work in the background could read through the plug-ins
    XmpMetadata::XmpSystemTerminate();
    return result;
}

void RunMainLoopUntil(const std::function<bool()>& inIsDone) {
    constexpr int kMoment = 20;  // milliseconds
    auto& loop = *ThreadUtils::GetUIThreadExecutor();
    while (!inIsDone()) {
        if (sIsInterrupted.exchange(false)) throw Cancelled("Interrupted.");
        pollfd wake{loop.GetWakeDescriptor(), POLLIN, 0};
        ::poll(&wake, 1, kMoment);
        loop.RunPending();
    }
}

void Run(const AsyncOperation::Ptr& inOperation) {
    constexpr int kNameWidth = 26;
    std::cout << std::left << std::setw(kNameWidth) << ToNativePath(inOperation->GetProgressDescription())
              << std::flush;
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    int dots = 0;
    const auto hasEnded = [&] {
        for (; static_cast<float>(10 * dots + 10) <= inOperation->GetProgress(); ++dots) std::cout << '.' << std::flush;
        return inOperation->GetOperationStatus() > AsyncOperation::Processing;
    };
    while (!hasEnded()) {
        try {
            RunMainLoopUntil(hasEnded);
        } catch (const Cancelled&) {
            AsyncQueueManager::Cancel(inOperation);
        }
    }
    std::cout << "\n";
    CheckEnd(inOperation);
}

void CheckEnd(const AsyncOperation::Ptr& inOperation) {
    const AsyncOperationError error = inOperation->GetOperationError();
    if (error.HasError()) throw std::runtime_error(ToNativePath(error.GetErrorText()));
    if (inOperation->GetOperationStatus() != AsyncOperation::Completed)
        throw Cancelled(ToNativePath(inOperation->GetProgressDescription()) + " was cancelled.");
}

}  // namespace host
