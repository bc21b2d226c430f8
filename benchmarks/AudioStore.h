/// A running audio file system in a folder that goes with it.
#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"

#include <filesystem>
#include <string>

#include <unistd.h>

namespace benchmarks {

// The folder has to exist before the file system is pointed at it, and the file system ends before
// the folder is removed. Copies are ruled out, since each would end the file system again.
struct AudioStore {
    AudioStore() {
        std::filesystem::create_directory(folder);
        vtb::afs::AudioFileSystem::Initialize();
        vtb::afs::AudioFileSystem::SetupTempDirs(folder.u16string(), {}, {}, folder.u16string(), false);
    }
    ~AudioStore() {
        vtb::afs::AudioFileSystem::Terminate();
        std::filesystem::remove_all(folder);
    }
    AudioStore(const AudioStore&) = delete;
    AudioStore& operator=(const AudioStore&) = delete;

    // The process id keeps programs that run side by side apart. Two stores within one process
    // would share the folder.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("vt-benchmark-" + std::to_string(getpid()));
};

}  // namespace benchmarks
