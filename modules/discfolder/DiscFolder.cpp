// A burning library that writes discs into a folder: for people without a burner, and to look at a disc before it is
// burned. A program that has it beside itself under the name OB_Storage_w64.dll finds one burner, the folder that the
// environment variable DISC_FOLDER names; without that, none.
//
// A burn leaves "Track 01.raw" and so on, 16-bit stereo at 44100 Hz in whole sectors of 2352 bytes, with the pause
// before the track at the start, and "Disc.txt" with the texts. It replaces the disc that is there, and leaves none
// when it fails. A test burn asks for all audio and writes nothing.
//
// DISC_FOLDER_REFUSES makes it fail, to try out what a program does then: "access", "volume", "track", "test" (the test
// mode), "prepare", or "write", which breaks off in the middle of the last track.

#include "vtbackend/plugin/OBStorage.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

using namespace vtb::ob;

namespace {

namespace fs = std::filesystem;

constexpr Status kFailure = 1;
constexpr std::uint32_t kHandle = 1;  // of the one burner, and of the one disc in the making
constexpr std::size_t kSectorBytes = 2352;
constexpr std::size_t kSectorsPerRequest = 27;

struct Track {
    std::uint64_t bytes;
    StreamCallback audio;
    void* context;
    std::uint32_t pause = 0;  // sectors
    std::map<std::uint32_t, std::string> texts;

    std::uint64_t GetSectors() const { return (bytes + kSectorBytes - 1) / kSectorBytes; }
};

struct Disc {
    bool isOpen = false;
    std::string volume;
    std::vector<Track> tracks;
};

Disc sDisc;
std::map<std::uint32_t, std::string> sDiscTexts;
bool sIsTestMode = false;

fs::path GetFolder() {
    const char* folder = std::getenv("DISC_FOLDER");
    return folder ? folder : "";
}

bool Refuses(const char* inWhat) {
    const char* refused = std::getenv("DISC_FOLDER_REFUSES");
    return refused && std::strcmp(refused, inWhat) == 0;
}

fs::path GetTrackPath(std::size_t inIndex) {
    char name[32];
    std::snprintf(name, sizeof name, "Track %02zu.raw", inIndex + 1);
    return GetFolder() / name;
}

/// UTF-16 to UTF-8; bytes that are no text, such as a catalogue number, come as they are.
std::string ToText(const void* inValue, std::uint32_t inSize, bool inIsWide) {
    if (!inIsWide) return std::string(static_cast<const char*>(inValue), inSize);
    const std::u16string text(static_cast<const char16_t*>(inValue), inSize / sizeof(char16_t));
    return fs::path(text.substr(0, text.find(u'\0'))).string();
}

int ToNumber(const std::string& inBytes) {
    return static_cast<std::uint8_t>(inBytes[0]) | static_cast<std::uint8_t>(inBytes[1]) << 8;
}

template <class T>
Status Answer(const T& inAnswer, std::uint32_t inSize, void* outValue, std::uint32_t* outSize) {
    std::memset(outValue, 0, inSize);
    *outSize = std::min<std::uint32_t>(inSize, sizeof inAnswer);
    std::memcpy(outValue, &inAnswer, *outSize);
    return 0;
}

/// One way through all audio of the disc: writing it, checking it, or for a test just asking for it.
class Pass {
public:
    Pass(ProgressStage inStage, ProgressCallback inProgress, void* inContext)
        : mStage(inStage), mProgress(inProgress), mContext(inContext) {
        for (const Track& track : sDisc.tracks) mTotal += track.GetSectors();
    }

    Status Run() {
        for (std::size_t i = 0; i < sDisc.tracks.size(); ++i) {
            const Status status = RunTrack(i);
            if (status != 0) return status;
        }
        return Report(100);
    }

private:
    Status RunTrack(std::size_t inIndex) {
        const Track& track = sDisc.tracks[inIndex];
        const fs::path path = GetTrackPath(inIndex);
        std::ofstream written;
        std::ifstream checked;
        if (mStage == kStage_Verifying) {
            checked.open(path, std::ios::binary);
            checked.seekg(static_cast<std::streamoff>(track.pause * kSectorBytes));
        } else if (!sIsTestMode) {
            written.open(path, std::ios::binary | std::ios::trunc);
            const std::vector<char> silence(kSectorBytes);
            for (std::uint32_t i = 0; i < track.pause; ++i) written.write(silence.data(), kSectorBytes);
        }
        for (std::uint64_t position = 0; position < track.bytes;) {
            const auto wanted = std::min<std::uint64_t>(track.bytes - position, kSectorsPerRequest * kSectorBytes);
            const std::size_t sectors = (wanted + kSectorBytes - 1) / kSectorBytes;
            std::vector<std::uint8_t> audio(sectors * kSectorBytes);
            std::int32_t delivered = 0;
            const Status status = track.audio(static_cast<std::int64_t>(position), audio.data(),
                                              static_cast<std::int32_t>(wanted), &delivered, track.context);
            if (status != 0) return status;
            const bool isLast = inIndex + 1 == sDisc.tracks.size();
            if (delivered != static_cast<std::int32_t>(wanted) || (isLast && Refuses("write"))) return kFailure;
            if (mStage == kStage_Verifying) {
                std::vector<std::uint8_t> found(audio.size());
                checked.read(reinterpret_cast<char*>(found.data()), static_cast<std::streamsize>(found.size()));
                if (!checked || found != audio) return kFailure;
            } else if (!sIsTestMode) {
                written.write(reinterpret_cast<const char*>(audio.data()), static_cast<std::streamsize>(audio.size()));
            }
            position += wanted;
            mDone += sectors;
            const Status stop = Report(static_cast<std::uint32_t>(mDone * 100 / std::max<std::uint64_t>(mTotal, 1)));
            if (stop != 0) return stop;
        }
        if (!written.is_open()) return 0;
        written.close();
        return written ? 0 : kFailure;
    }

    Status Report(std::uint32_t inPercent) const {
        constexpr std::uint32_t kIsProgress = 1;
        const ProgressInfo info{sizeof(ProgressInfo), 0, 0, mStage, 0, 0};
        return mProgress ? mProgress(&kIsProgress, inPercent, &info, mContext) : 0;
    }

    const ProgressStage mStage;
    const ProgressCallback mProgress;
    void* const mContext;
    std::uint64_t mTotal = 0, mDone = 0;  // sectors
};

bool WriteTexts() {
    std::ofstream file(GetFolder() / "Disc.txt", std::ios::trunc);
    file << "Volume: " << sDisc.volume << "\n";
    for (const auto& [id, text] : sDiscTexts) {
        if (id == kMedia_CatalogNumber) {
            file << "Catalogue number: " << text << "\n";
        } else if (id == kMedia_Genre) {
            file << "Genre: " << ToNumber(text) << "\n";
        } else {
            file << "Text " << (id == kMedia_EighthText ? 8 : id - kMedia_FirstText + 1) << ": " << text << "\n";
        }
    }
    for (std::size_t i = 0; i < sDisc.tracks.size(); ++i) {
        const Track& track = sDisc.tracks[i];
        file << "\nTrack " << i + 1 << "\n  Pause: " << track.pause << "\n  Sectors: " << track.GetSectors() << "\n";
        for (const auto& [id, text] : track.texts) {
            if (id == kTrack_ISRC) {
                file << "  ISRC: " << text << "\n";
            } else if (id == kTrack_Genre) {
                file << "  Genre: " << ToNumber(text) << "\n";
            } else {
                file << "  Text " << (id == kTrack_EighthText ? 8 : id - kTrack_FirstText + 1) << ": " << text << "\n";
            }
        }
    }
    file.close();
    return !file.fail();
}

void RemoveDisc() {
    std::error_code ignored;
    fs::remove(GetFolder() / "Disc.txt", ignored);
    for (std::size_t i = 0; i < 99; ++i) fs::remove(GetTrackPath(i), ignored);
}

Status WriteDisc(ProgressCallback inProgress, void* inContext, bool inVerify) {
    if (sIsTestMode) return Pass(kStage_Writing, inProgress, inContext).Run();
    RemoveDisc();
    Status status = Pass(kStage_Writing, inProgress, inContext).Run();
    if (status == 0 && !WriteTexts()) status = kFailure;
    if (status == 0 && inVerify) status = Pass(kStage_Verifying, inProgress, inContext).Run();
    if (status != 0) RemoveDisc();
    return status;
}

}  // namespace

#define OB_FUNCTION extern "C" __attribute__((visibility("default"))) Status

OB_FUNCTION OB_GetStorageDeviceCount(std::uint32_t, std::uint32_t* outCount) {
    *outCount = GetFolder().empty() ? 0 : 1;
    return 0;
}

OB_FUNCTION OB_SetStorageDeviceCallback(std::uint32_t, void*, DeviceCallback, void*, std::uint32_t) {
    return 0;  // the folder neither comes nor goes
}

OB_FUNCTION OB_StorageDevice_GetDeviceProperty(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize, void* outValue,
                                               std::uint32_t* outSize, std::uint32_t, std::uint32_t, std::uint32_t,
                                               std::uint32_t) {
    constexpr std::uint32_t kUsable = 3, kYes = 3, kNo = 0;
    constexpr char16_t kName[] = u"Disc folder";
    switch (inID) {
        case kDevice_Name:
            return Answer(kName, inSize, outValue, outSize);
        case kDevice_State:
            return Answer(kUsable, inSize, outValue, outSize);
        case kDevice_Media:
        case kDevice_Kind:
            return Answer(kYes, inSize, outValue, outSize);
        case kDevice_Hidden:
            return Answer(kNo, inSize, outValue, outSize);
        default:
            return kFailure;
    }
}

OB_FUNCTION OB_OpenStorageDevice(std::uint32_t inIndex, DeviceRecord* outDevice, void*) {
    if (inIndex > 0 || GetFolder().empty()) return kFailure;
    *outDevice = {};
    outDevice->handle = kHandle;
    return 0;
}

OB_FUNCTION OB_StorageDevice_Close(DeviceRecord*) {
    return 0;
}

OB_FUNCTION OB_Storage_SetProperty(const std::uint32_t*, std::uint32_t, const TextRecord*, std::uint32_t, std::uint32_t,
                                   std::uint32_t) {
    return 0;
}

OB_FUNCTION OB_StorageDevice_ExclusiveAccess(DeviceRecord*, std::uint32_t inMode, const TextRecord*, TextRecord*) {
    return inMode == kAccess_Acquire && Refuses("access") ? kFailure : 0;
}

OB_FUNCTION OB_StorageDevice_GetState(DeviceRecord*, std::uint32_t* outState) {
    *outState = 0;
    return 0;
}

OB_FUNCTION OB_StorageDevice_GetMediaProperty(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize, void* outValue,
                                              std::uint32_t* outSize, std::uint32_t, std::uint32_t, std::uint32_t,
                                              std::uint32_t) {
    constexpr std::uint32_t kWritesAudio = 2, kSpeeds[] = {1, 2, 4, 0};
    constexpr std::uint64_t kWritable = 1;
    switch (inID) {
        case kMedia_Abilities:
            return Answer(kWritesAudio, inSize, outValue, outSize);
        case kMedia_Speeds:
            return Answer(kSpeeds, inSize, outValue, outSize);
        case kMedia_Kind:
            return fs::is_directory(GetFolder()) ? Answer(kWritable, inSize, outValue, outSize) : kFailure;
        default:
            return kFailure;
    }
}

OB_FUNCTION OB_StorageDevice_SetMediaProperty(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize,
                                              const void* inValue, std::uint32_t, std::uint32_t, std::uint32_t) {
    if (inID == kMedia_TestMode) {
        if (Refuses("test")) return kFailure;
        sIsTestMode = *static_cast<const std::uint32_t*>(inValue) != 0;
    } else if (inID >= kMedia_CatalogNumber && inID <= kMedia_Genre) {
        sDiscTexts[inID] = ToText(inValue, inSize, inID != kMedia_CatalogNumber && inID != kMedia_Genre);
    }
    return 0;
}

OB_FUNCTION OB_StorageDevice_OpenFormat(DeviceRecord*, std::uint32_t* outFlag, std::uint32_t, std::uint32_t,
                                        std::uint32_t* outFormat) {
    *outFlag = sDisc.isOpen;
    if (sDisc.isOpen) return 0;
    sDisc = {};
    sDisc.isOpen = true;
    sDiscTexts.clear();
    *outFormat = kHandle;
    return 0;
}

OB_FUNCTION OB_Format_Create(std::uint32_t, const std::uint32_t*, const std::uint32_t*, const TextRecord* inVolumeName,
                             const std::uint32_t*, std::uint32_t, std::uint32_t) {
    if (Refuses("volume")) return kFailure;
    sDisc.volume =
        ToText(inVolumeName->text, static_cast<std::uint32_t>(inVolumeName->length * sizeof(char16_t)), true);
    return 0;
}

OB_FUNCTION OB_Format_AddAudioTrackFromStream2(std::uint32_t, const std::uint64_t* inBytes, StreamCallback inAudio,
                                               void* inContext, const std::uint32_t*, std::uint32_t* outNumber) {
    if (!sDisc.tracks.empty() && Refuses("track")) return kFailure;
    sDisc.tracks.push_back({.bytes = *inBytes, .audio = inAudio, .context = inContext, .texts = {}});
    *outNumber = static_cast<std::uint32_t>(sDisc.tracks.size());
    return 0;
}

OB_FUNCTION OB_Format_SetAudioTrackProperty(std::uint32_t, const std::uint32_t* inID, std::uint32_t inTrack,
                                            std::uint32_t inSize, const void* inValue, std::uint32_t, std::uint32_t,
                                            std::uint32_t) {
    if (inTrack < 1 || inTrack > sDisc.tracks.size()) return kFailure;
    Track& track = sDisc.tracks[inTrack - 1];
    if (*inID == kTrack_Pause) {
        track.pause = *static_cast<const std::uint32_t*>(inValue);
    } else if (*inID != kTrack_Reserved) {
        track.texts[*inID] = ToText(inValue, inSize, *inID != kTrack_ISRC && *inID != kTrack_Genre);
    }
    return 0;
}

OB_FUNCTION OB_Format_Close(std::uint32_t) {
    sDisc = {};
    return 0;
}

OB_FUNCTION OB_StorageDevice_TrayControl(DeviceRecord*, std::uint32_t) {
    return 0;
}

OB_FUNCTION OB_Volume_Prepare(std::uint32_t, ProgressCallback, void*, const std::uint32_t*, const std::uint32_t*) {
    return Refuses("prepare") || sDisc.tracks.empty() ? kFailure : 0;
}

OB_FUNCTION OB_Volume_Flush(std::uint32_t, ProgressCallback inProgress, void* inContext, const std::uint32_t*,
                            const std::uint32_t* inVerify) {
    return WriteDisc(inProgress, inContext, *inVerify != 0);
}
