/*
 * Sets up the audio file system over a fresh folder and takes it down again, also in the middle of
 * a test. The thread utilities start before the file system and end after it. Crash leaves the
 * file system initialized but without folders, so Recover has to follow it; that passes true where
 * the constructor passes false.
 */
#include "support/AudioStore.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <thread>

namespace test {

void FlushRecoveryFiles(ManualClock& ioClock) {
    const auto isPending = [] {
        vidavad::UTF16StringStream page;
        vidavad::debug::WriteDebugMonitorPage("vtb.FileSystemSerializer", page);
        return page.str().starts_with(u"Is Set to Flush:  True");
    };
    while (isPending()) {
        // Moves the test's own time on by a second a round, and lets other threads run in between.
        ioClock.Advance(std::chrono::seconds(1));
        std::this_thread::yield();
    }
}

AudioStore::AudioStore(Setup inSetup) : mVolume(TempDir()) {
    std::filesystem::create_directory(mFolder.Path() / "temp");
    std::filesystem::create_directory(mFolder.Path() / "recovery");
    vtb::ThreadUtils::Initialize();
    vtb::afs::AudioFileSystem::Initialize();
    if (inSetup == Setup::kTempDirs) vtb::afs::AudioFileSystem::SetupTempDirs(TempDir(), {}, {}, RecoveryDir(), false);
}

AudioStore::~AudioStore() {
    vtb::afs::AudioFileSystem::Terminate();
    vtb::ThreadUtils::Terminate();
}

void AudioStore::Crash(ManualClock& ioClock) {
    using std::filesystem::copy_options;
    FlushRecoveryFiles(ioClock);
    const TempFolder kept;
    std::filesystem::copy(mFolder.Path(), kept.Path(), copy_options::recursive);
    vtb::afs::AudioFileSystem::Terminate();
    // Puts back what Terminate deleted or rewrote, from the copy taken while the file system was
    // still running.
    std::filesystem::copy(kept.Path(), mFolder.Path(), copy_options::recursive | copy_options::overwrite_existing);
    vtb::afs::AudioFileSystem::Initialize();
}

bool AudioStore::Recover() {
    return vtb::afs::AudioFileSystem::SetupTempDirs(TempDir(), {}, {}, RecoveryDir(), true);
}

void AudioStore::SetFree(std::uint64_t inBytes) {
    mVolume.SetFree(inBytes);
    vtb::afs::AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // measures the drives
}

void AudioStore::Pump() {
    // Stops at the first event that is not a posted function; without a loop there is nothing to
    // do.
    auto* const loop = vtb::ThreadUtils::GetUIThreadExecutor();
    while (loop && loop->PeekNext() == vidavad::threads::EventLoopAdaptor::Next::kFunction) loop->RunPending();
}

}  // namespace test
