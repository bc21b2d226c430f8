#include "vtbackend/PlayerSupport/DriveOfMedia.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <chrono>
#include <fstream>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

namespace vtb {

namespace {

constexpr std::uint64_t kNone = 0, kTemporaryStorage = 1, kFirstDevice = 2;

/// What is mounted where, as the system has it in memory.
class Mounts {
public:
    static Mounts& Instance() {
        static auto* const instance = new Mounts;
        return *instance;
    }

    std::uint64_t FindDevice(const std::string& inPath) {
        const std::lock_guard lock(mLock);
        ReadIfOld();
        const Mount* found = nullptr;
        for (const Mount& mount : mMounts)
            if (mount.Holds(inPath) && (!found || mount.folder.size() >= found->folder.size())) found = &mount;
        return found ? found->device : kNone;
    }

private:
    struct Mount {
        std::string folder;  ///< ends with a slash
        std::uint64_t device;
        bool Holds(const std::string& inPath) const { return inPath.compare(0, folder.size(), folder) == 0; }
    };

    /// Lines such as "36 35 98:0 /root /mnt/songs rw …": the device's numbers, and where it is mounted.
    void ReadIfOld() {
        const auto now = std::chrono::steady_clock::now();
        if (!mMounts.empty() && now - mReadAt < std::chrono::seconds(1)) return;
        mReadAt = now;
        mMounts.clear();
        std::ifstream file("/proc/self/mountinfo");
        for (std::string line; std::getline(file, line);) {
            std::istringstream fields(line);
            std::string id, parent, root, folder;
            std::uint64_t major = 0, minor = 0;
            char colon = 0;
            if (!(fields >> id >> parent >> major >> colon >> minor >> root >> folder)) continue;
            if (folder.back() != '/') folder += '/';
            mMounts.push_back({Unescape(folder), kFirstDevice + (major << 32 | minor)});
        }
    }
    /// Spaces and the like stand there as a backslash and three octal digits.
    static std::string Unescape(const std::string& inText) {
        std::string text;
        for (std::size_t i = 0; i < inText.size(); ++i) {
            const bool isEscaped = inText[i] == '\\' && i + 3 < inText.size();
            text += isEscaped ? static_cast<char>(std::stoi(inText.substr(i + 1, 3), nullptr, 8)) : inText[i];
            if (isEscaped) i += 3;
        }
        return text;
    }

    std::mutex mLock;
    std::vector<Mount> mMounts;
    std::chrono::steady_clock::time_point mReadAt;
};

}  // namespace

std::uint64_t GetDriveOf(const afs::VirtualAudioFile& inFile) {
    const bool isTemporary = inFile.GetAudioSourceIndex() == -1;
    return isTemporary ? kTemporaryStorage
                       : Mounts::Instance().FindDevice(vidavad::filesupport::ToNativePath(inFile.GetVirtualFilename()));
}

std::uint64_t GetDriveOf(const AudioClip& inClip) {
    const auto* const clip = dynamic_cast<const AudioSourceSequenceClip*>(&inClip);
    const auto document = clip ? clip->GetActiveAudioSourceSequence() : nullptr;
    const auto channel = document ? document->GetAudioSourceChannel(std::uint64_t{0}) : nullptr;
    if (!channel) return kNone;
    const std::int64_t start = inClip.GetContentInPoint();
    const boost::shared_ptr<AudioSourceBlockMap> blocks = channel->CopyAllBlocksInTimeRange(start, start + 1);
    for (const auto& [position, block] : *blocks)
        if (const auto& file = block->GetAudioSource()->GetFile()) return GetDriveOf(*file);
    return kNone;
}

}  // namespace vtb
