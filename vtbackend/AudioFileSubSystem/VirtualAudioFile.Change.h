#pragma once

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <mutex>
#include <optional>

namespace vtb::afs {

/// Whoever changes the file, and may have to ask a drive for it. As long as the user's file is written the end of the
/// engine waits for him, so he then gives up a drive that sleeps. With any other he is left behind.
class VirtualAudioFile::Change {
public:
    explicit Change(const VirtualAudioFile& inFile) : mLock(inFile.mMutex) {
        if (inFile.GetDirectTarget() != kNoSource) mUntilTheEnd.emplace(Patience::Until::kTheEnd);
    }

private:
    const std::lock_guard<std::recursive_mutex> mLock;
    std::optional<Patience> mUntilTheEnd;
};

}  // namespace vtb::afs
