#include "Host.h"

#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/start/Initializer.h"

#include <errno.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <mutex>
#include <string>
#include <utility>

namespace host {

using namespace vtb;
using vidavad::filesupport::File;
using vidavad::filesupport::FromNativePath;
using vidavad::filesupport::ToNativePath;
using vidavad::proplist::PropList;

namespace {

using Clock = std::chrono::steady_clock;
std::atomic<bool> sIsInterrupted{false}, sIsToldToEnd{false};
std::atomic<Clock::duration> sLastPress{};
bool sIsRunning = true;  // the program: whoever waits for work belongs to it
std::vector<AsyncOperation::Ptr> sSaves;  // whose end it has not heard yet
std::filesystem::path sRecoveryFolder;
constexpr const char *kDescription = "Media", *kTriesLeft = "TriesLeft";  // in a note
constexpr std::int32_t kMostTries = 30;                                   // to get back what is away, one at each start

/// What the next run finds noted.
struct Note {
    std::mutex mutex;
    int number = 0;
    std::vector<Document> documents;  // keep their audio
    PropList missing;                 // what an earlier run had noted, and whose audio is away
} sNote;

/// The main loop ends the program in order. Whoever presses Ctrl+C again before it has heard of it wants out at once.
/// One press can come twice, by the terminal and by whoever started the program, and so can the end of a terminal.
void Interrupt(int inSignal) {
    constexpr std::chrono::milliseconds kOnePress(50);
    const Clock::duration now = Clock::now().time_since_epoch();
    const bool isPress = inSignal == SIGINT;
    if (isPress ? now - sLastPress.exchange(now) < kOnePress : sIsToldToEnd.exchange(true)) return;
    if (sIsInterrupted.exchange(true) && isPress) std::_Exit(EXIT_FAILURE);
}

/// What it throws is printed: nobody waits for it, and the main loop would drop that. False then.
bool Call(const std::function<void()>& inFunction) {
    try {
        inFunction();
        return true;
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return false;
    }
}

/// Whoever saves and ends the program at once has his file, unless he presses Ctrl+C once more, or the disk answers
/// nothing any more. All other work is cancelled. False when something was not saved.
bool EndWork() {
    constexpr std::chrono::minutes kLongestStep(1);  // a slow stick gets much of a file at its end
    float progress = 0;
    Clock::time_point lastStep = Clock::now();
    const auto isOver = [&] {
        float now = 0;
        for (const auto& save : sSaves) now += save->GetProgress();
        if (std::exchange(progress, now) != now) lastStep = Clock::now();
        const auto hasEnded = [](const auto& i) { return i->GetOperationStatus() > AsyncOperation::Processing; };
        return std::ranges::all_of(sSaves, hasEnded) || Clock::now() - lastStep > kLongestStep;
    };
    sIsInterrupted = false;
    if (!sSaves.empty()) Call([&] { RunMainLoopUntil(isOver); });
    AsyncQueueManager::Terminate();
    ThreadUtils::FlushUIThreadExecutor();
    bool areSaved = true;
    for (const auto& save : std::exchange(sSaves, {})) areSaved &= Call([&] { CheckEnd(save); });
    return areSaved;
}

File GetNote() {
    return File(FromNativePath((sRecoveryFolder / "open-documents.xml").string()));
}

void WriteNote(const PropList& inNote) {
    vidavad::filesupport::ReplaceFile(
        GetNote(), [&](const File& inFile) { vidavad::proplist::utils::SavePropList(inFile, inNote); });
}

void DeleteNote() {
    fileutils::DeleteAFile(GetNote());
    vidavad::filesupport::DeleteLeftoversOfSaves(GetNote());  // of a run that was killed
}

/// Each program has a recovery folder, and a further one for each time that it runs beside itself. What a killed one
/// has left there comes back first.
void SetUpStorage() {
    const char *const temp = std::getenv("TMPDIR"), *const home = std::getenv("HOME");
    const std::u16string audio = FromNativePath(std::filesystem::canonical(temp ? temp : "/var/tmp").string());
    constexpr int kMostPrograms = 100;
    for (const bool wasKilled : {true, false}) {
        for (int number = 1; number <= kMostPrograms; ++number) {
            sRecoveryFolder = std::filesystem::path(home ? home : "/") / ".local/state/vtbackend" /
                              (program_invocation_short_name + ("-" + std::to_string(number)));
            const std::u16string recovery = FromNativePath(sRecoveryFolder.string());
            if (afs::AudioFileSystem::DoesFolderHaveValidRecoveryData(recovery) != wasKilled) continue;
            std::error_code error;  // without the folder nothing comes back
            std::filesystem::create_directories(sRecoveryFolder, error);
            try {
                if (!afs::AudioFileSystem::SetupTempDirs(audio, {}, {}, recovery, wasKilled)) continue;
                if (!wasKilled) DeleteNote();  // nobody has its audio
                return;
            } catch (const vidavad::config::lum_exception&) {
                // Its program still runs.
            }
        }
    }
    throw std::runtime_error("The program runs too often already.");
}

/// What is closed in order is given up, but for what was away all the time. False when the disk refuses to change it.
bool EndNote() {
    try {
        if (sNote.missing.IsEmpty())
            DeleteNote();
        else
            WriteNote(sNote.missing);
        sNote.documents.clear();
        return true;
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
}

}  // namespace

int RunWithEngine(const std::function<void()>& inProgram) {
    std::signal(SIGPIPE, SIG_IGN);  // whoever reads what we print may end first
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (std::signal(signal, &Interrupt) == SIG_IGN) std::signal(signal, SIG_IGN);  // as nohup wants it
    sIsRunning = true;
    Initializer engine;
    int result = EXIT_FAILURE;
    try {
        engine.Initialize();
        XmpMetadata::XmpSystemInitialize();
        FerroHost::Instance().Initialize(nullptr, {}, {});  // finds the format plug-ins
        SetUpStorage();
        afs::AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect(
            [](auto) { std::cerr << "There is no room left for new audio.\n"; });
        afs::AudioFileSystem::GetFileIOErrorSignal().connect(
            [](auto) { std::cerr << "Some audio can't be read or written.\n"; });
        AsyncQueueManager::Initialize(AsyncQueueManager::GetRecommendedMaxThreadCount());
        inProgram();
        result = EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
    }
    sIsRunning = false;
    if (!EndWork()) result = EXIT_FAILURE;  // from here on nobody writes a note
    const bool isInOrder = result == EXIT_SUCCESS && EndNote();
    if (!isInOrder && GetNote().Exists()) afs::AudioFileSystem::LeaveAudioToNextRun();  // nobody could save it
    engine.Terminate();
    sNote.documents.clear();  // not before: what is closed in order is given up
    sNote.missing.Clear();
    FerroHost::Instance().Terminate();  // until now, work in the background could read through the plug-ins
    XmpMetadata::XmpSystemTerminate();
    return result;
}

int RunWithEngine(const char* inUsage, bool inIsCalledSo, const std::function<void()>& inProgram) {
    if (inIsCalledSo) return RunWithEngine(inProgram);
    std::cerr << inUsage << "\n";
    return 2;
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
    std::cout << ToNativePath(inOperation->GetProgressDescription()) << std::endl;
    bool hasEnded = false;
    Start(inOperation, inQueue, [&] { hasEnded = true; });
    bool isInterrupted = false;
    while (!hasEnded) {
        try {
            RunMainLoopUntil([&] { return hasEnded; });
        } catch (const Cancelled&) {
            isInterrupted = true;
            AsyncQueueManager::Cancel(inOperation);
        }
    }
    // Too late for this work: whoever waits next hears of it.
    if (isInterrupted && inOperation->GetOperationStatus() != AsyncOperation::Canceled) sIsInterrupted = true;
    CheckEnd(inOperation);
}

void Start(const AsyncOperation::Ptr& inOperation, Queue inQueue, const std::function<void()>& inThen) {
    if (dynamic_cast<const ExportAudioOperation*>(inOperation.get())) sSaves.push_back(inOperation);
    const auto callThen = [=](const AsyncOperation::Ptr&) {
        if (!sIsRunning) return;
        std::erase(sSaves, inOperation);
        Call(inThen);
    };
    inOperation->ConnectToProcessingFinishedSignal(callThen, 0);
    AsyncQueueManager::Queue(inOperation, inQueue);
}

void CheckEnd(const AsyncOperation::Ptr& inOperation) {
    const std::string name = ToNativePath(inOperation->GetProgressDescription());
    const AsyncOperationError error = inOperation->GetOperationError();
    for (unsigned i = 0; i < error.GetWarningCount(); ++i)
        std::cerr << name << ": " << ToNativePath(error.GetWarningText(i)) << "\n";
    const std::string reason = ToNativePath(error.GetErrorText());
    if (error.HasError()) throw std::runtime_error(name + ": " + (reason.empty() ? "It can't be done." : reason));
    if (inOperation->GetOperationStatus() != AsyncOperation::Completed) throw Cancelled(name + " was cancelled.");
}

void Job::Process() {
    if (SetProgress(0)) return;  // cancelled before it could begin
    try {
        body(*this);
    } catch (const std::runtime_error& error) {
        outcome = {AsyncOperationError::kGenericFailure, FromNativePath(error.what())};
    }
    throw AsyncOperationException(outcome);  // which is no failure, when there are only warnings
}

Work<> NoteWhatIsOpen(const std::vector<Media>& inOpen) {
    std::vector<Document> documents;
    std::vector<PropList> descriptions;
    for (const Media& media : inOpen) {
        documents.push_back(AudioSourceSequence::CreateSnapshot(media.document));
        descriptions.push_back(Describe(media));
    }
    static int sCount = 0;
    const auto write = [=, number = ++sCount](Job&) {
        PropList note = sNote.missing;
        for (std::size_t i = 0; i < documents.size(); ++i) {
            PropList& media = *note.NewSubList("Media_" + std::to_string(i));
            documents[i]->SerializeOut(media);
            *media.NewSubList(kDescription) = descriptions[i];
        }
        const std::lock_guard lock(sNote.mutex);
        if (number < sNote.number) return;  // a newer one has been faster
        WriteNote(note);
        sNote.number = number;
        sNote.documents = documents;
    };
    return {new Job(u"Note what is open", write), [] {}};
}

std::vector<Media> GetWhatWasOpen() {
    std::vector<Media> open;
    PropList note;
    if (GetNote().Exists()) vidavad::proplist::utils::LoadPropList(GetNote(), note);
    for (const auto& key : note.GetKeys()) {
        PropList& media = *note.GetSubList(key);
        std::u16string name, reason;
        if (const Document document = AudioSourceSequence::CreateFromSerialized(media, &reason)) {
            const PropList* const description = media.GetSubList(kDescription);
            open.push_back(Recall(document, description ? *description : PropList()));
            document->RescanPeakForCrashRecovery();
            sNote.documents.push_back(AudioSourceSequence::CreateSnapshot(document));
            continue;
        }
        media.GetValue("Name", name);
        std::cerr << ToNativePath(name) << ": " << ToNativePath(reason) << "\n";
        std::int32_t triesLeft = kMostTries;
        media.GetValue(kTriesLeft, triesLeft);
        media.SetValue(kTriesLeft, --triesLeft);
        if (triesLeft > 0)
            *sNote.missing.NewSubList("Missing_" + std::to_string(sNote.missing.GetKeys().size())) = media;
    }
    return open;
}

}  // namespace host
