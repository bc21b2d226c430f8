/// A running audio file system over fresh folders: the temp folder is a volume whose free space the test sets, and the
/// calling thread is the main thread.
///
///     test::AudioStore store;
///     const auto file = AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateStereoChannelLayout());
#pragma once

#include "support/ManualClock.h"
#include "support/TempFolder.h"
#include "support/TestVolume.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"

namespace test {

/// Lets the clock run until the recovery files tell of every change made so far.
void FlushRecoveryFiles(ManualClock& ioClock);

class AudioStore {
public:
    enum class Setup { kTempDirs, kNone };  // kNone: the test calls SetupTempDirs itself

    explicit AudioStore(Setup inSetup = Setup::kTempDirs);
    ~AudioStore();
    AudioStore(const AudioStore&) = delete;
    AudioStore& operator=(const AudioStore&) = delete;

    /// Ends the file system and puts its folders back as a crash would have left them. The next one is not set up yet.
    void Crash(ManualClock& ioClock);
    bool Recover();

    /// Runs what was posted to the main thread: signals, for example.
    void Pump();

    const TempFolder& Folder() const { return mFolder; }
    std::u16string TempDir() const { return mFolder / "temp"; }
    std::u16string RecoveryDir() const { return mFolder / "recovery"; }

    static constexpr std::uint64_t kPlenty = std::uint64_t{1} << 40;
    /// Of the temp folder's volume; the file system notices at once.
    void SetFree(std::uint64_t inBytes);

private:
    TempFolder mFolder;
    TestVolume mVolume;
};

}  // namespace test
