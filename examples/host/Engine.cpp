#include "Engine.h"

#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/start/Initializer.h"

#include <errno.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <string>

namespace host {

using namespace vtb;
using vidavad::filesupport::FromNativePath;
using vidavad::filesupport::ToNativePath;

namespace {

std::atomic<bool> sIsInterrupted{false}, sIsToldToEnd{false};
bool sIsRunning = true;  // the program: whoever waits for work belongs to it
std::filesystem::path sRecoveryFolder;

/// The main loop ends the program in order. Whoever presses Ctrl+C again before it has heard of it wants out at once.
/// The other signals come more than once for one terminal that is closed.
void Interrupt(int inSignal) {
    if (inSignal != SIGINT && sIsToldToEnd.exchange(true)) return;
    if (sIsInterrupted.exchange(true) && inSignal == SIGINT) std::_Exit(EXIT_FAILURE);
}

/// Each program has a recovery folder, and a further one for each time that it runs beside itself. What a killed one
/// has left there comes back.
void SetUpStorage() {
    const char *const temp = std::getenv("TMPDIR"), *const home = std::getenv("HOME");
    const std::u16string audio = FromNativePath(std::filesystem::canonical(temp ? temp : "/var/tmp").string());
    for (int number = 1;; ++number) {
        sRecoveryFolder = std::filesystem::path(home ? home : "/") / ".local/state/vtbackend" /
                          (program_invocation_short_name + ("-" + std::to_string(number)));
        std::error_code error;  // without the folder nothing comes back
        std::filesystem::create_directories(sRecoveryFolder, error);
        const std::u16string recovery = FromNativePath(sRecoveryFolder.string());
        try {
            const bool wasKilled = afs::AudioFileSystem::DoesFolderHaveValidRecoveryData(recovery);
            if (afs::AudioFileSystem::SetupTempDirs(audio, {}, {}, recovery, wasKilled)) return;
        } catch (const vidavad::config::lum_exception&) {
            // Its program still runs.
        }
    }
}

}  // namespace

int RunWithEngine(const std::function<void()>& inProgram) {
    std::signal(SIGPIPE, SIG_IGN);  // whoever reads what we print may end first
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (std::signal(signal, &Interrupt) == SIG_IGN) std::signal(signal, SIG_IGN);  // as nohup wants it
    Initializer engine;
    int result = EXIT_FAILURE;
    try {
        engine.Initialize();
        XmpMetadata::XmpSystemInitialize();
        FerroHost::Instance().Initialize(nullptr, {}, {});  // finds the format plug-ins
        SetUpStorage();
        AsyncQueueManager::Initialize(AsyncQueueManager::GetRecommendedMaxThreadCount());
        inProgram();
        result = EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
    }
    sIsRunning = false;
    engine.Terminate();                 // cancels what still runs
    FerroHost::Instance().Terminate();  // until now, work in the background could read through the plug-ins
    XmpMetadata::XmpSystemTerminate();
    ::rmdir(sRecoveryFolder.c_str());  // unless somebody has put something there
    return result;
}

const std::filesystem::path& GetRecoveryFolder() {
    return sRecoveryFolder;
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

void Run(const AsyncOperation::Ptr& inOperation, Queue inQueue) {
    ThreadUtils::GetUIThreadExecutor()->RunPending();  // refuses other threads before anything begins
    const std::string name = ToNativePath(inOperation->GetProgressDescription());
    std::cout << name << std::endl;
    bool hasEnded = false;
    Start(inOperation, inQueue, [&] { hasEnded = true; });
    while (!hasEnded) {
        try {
            RunMainLoopUntil([&] { return hasEnded; });
        } catch (const Cancelled&) {
            AsyncQueueManager::Cancel(inOperation);
        }
    }
    const AsyncOperationError error = inOperation->GetOperationError();
    for (unsigned i = 0; i < error.GetWarningCount(); ++i)
        std::cerr << name << ": " << ToNativePath(error.GetWarningText(i)) << "\n";
    CheckEnd(inOperation);
}

void Start(const AsyncOperation::Ptr& inOperation, Queue inQueue, const std::function<void()>& inThen) {
    const auto callThen = [=] {
        if (sIsRunning) inThen();
    };
    // Not until the signal has returned: its operation keeps its place in the queue till then.
    inOperation->ConnectToProcessingFinishedSignal(
        [=](const AsyncOperation::Ptr&) { ThreadUtils::CallFunctionOnUIThread(callThen, /*inAlwaysPost*/ true); }, 0);
    AsyncQueueManager::Queue(inOperation, inQueue);
}

void CheckEnd(const AsyncOperation::Ptr& inOperation) {
    const std::string name = ToNativePath(inOperation->GetProgressDescription());
    const AsyncOperationError error = inOperation->GetOperationError();
    const std::string reason = ToNativePath(error.GetErrorText());
    if (error.HasError()) throw std::runtime_error(name + ": " + (reason.empty() ? "It can't be done." : reason));
    const auto* const save = dynamic_cast<const ExportAudioOperation*>(inOperation.get());
    if (save && save->DidSaveComplete()) return;  // cancelled too late
    if (inOperation->GetOperationStatus() != AsyncOperation::Completed) throw Cancelled(name + " was cancelled.");
}

}  // namespace host
