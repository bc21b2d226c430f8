#include "Engine.h"

#include "vtbackend/AsyncOperations/AsyncQueueManager.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/start/Initializer.h"

#include <poll.h>

#include <filesystem>
#include <iomanip>
#include <iostream>
#include <stdexcept>

namespace host {

using namespace vtb;
using vidavad::utility::UTF16to8;

int RunWithEngine(const std::function<void()>& inProgram) {
    Initializer engine;
    engine.Initialize();
    XmpMetadata::XmpSystemInitialize();
    FerroHost::Instance().Initialize(nullptr, {}, {});  // finds the format plug-ins
    // Where the audio of open documents lies
    afs::AudioFileSystem::SetupTempDirs(std::filesystem::temp_directory_path().u16string(), {}, {}, {}, false);
    AsyncQueueManager::Initialize(AsyncQueueManager::GetRecommendedMaxThreadCount());

    int result = 0;
    try {
        inProgram();
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        result = 1;
    }

    engine.Terminate();
    FerroHost::Instance().Terminate();  // until now, work in the background could read through the plug-ins
    XmpMetadata::XmpSystemTerminate();
    return result;
}

void RunMainLoopUntil(const std::function<bool()>& inIsDone) {
    constexpr int kMoment = 20;  // milliseconds
    auto& loop = *ThreadUtils::GetUIThreadExecutor();
    while (!inIsDone()) {
        pollfd wake{loop.GetWakeDescriptor(), POLLIN, 0};
        ::poll(&wake, 1, kMoment);
        loop.RunPending();
    }
}

void Run(const AsyncOperation::Ptr& inOperation) {
    constexpr int kNameWidth = 26;
    std::cout << std::left << std::setw(kNameWidth) << UTF16to8(inOperation->GetProgressDescription()) << std::flush;
    bool hasEnded = false;
    inOperation->ConnectToProcessingFinishedSignal([&](const AsyncOperation::Ptr&) { hasEnded = true; }, 0);
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    int dots = 0;
    RunMainLoopUntil([&] {
        for (; static_cast<float>(10 * dots + 10) <= inOperation->GetProgress(); ++dots) std::cout << '.' << std::flush;
        return hasEnded;
    });
    std::cout << "\n";
    const AsyncOperationError error = inOperation->GetOperationError();
    if (error.HasError()) throw std::runtime_error(UTF16to8(error.GetErrorText()));
}

}  // namespace host
