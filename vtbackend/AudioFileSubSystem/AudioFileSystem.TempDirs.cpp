// The temp drives, the temporary files spread over them, and the room that is left in these.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <string>

namespace vtb::afs {

namespace {

using vidavad::UTF16String;
using vidavad::filesupport::Dir;

constexpr std::int64_t kBytesPerK = 1024;
constexpr std::uint32_t kKeepFreeInK = 102400;                       // 100 MiB of each drive stay untouched,
constexpr std::int64_t kPartToKeepFree = 20;                         // or the twentieth part of a small one
constexpr std::int64_t kLowSpaceInKeepFree = 5;                      // five times as much is little
constexpr std::int64_t kLargestTempFileInK = 4000000;                // also: one file for as much of the drive's size
constexpr std::int64_t kLongestTempFileInK = std::int64_t{1} << 33;  // 8 TiB; disks take no longer ones than twice that
constexpr std::int32_t kRequestsBetweenMeasurements = 32;
constexpr std::size_t kUsedDrives = 3, kMaxTempFileSlots = 128;

using Volume = vidavad::utility::FileUtils::Volume;
/// Empty when it can't be measured.
Volume GetVolume(const UTF16String& inFolder) {
    try {
        return vidavad::utility::FileUtils::GetVolume(inFolder);
    } catch (const vidavad::filesupport::file_exception&) {
        return {};
    }
}

/// The drive as it is now.
TempDrive Measure(TempDrive inDrive) {
    inDrive.measuredAt = vidavad::threads::Clock::Now();  // first: what changes meanwhile is younger
    inDrive.isAsked = inDrive.hasRefused = false;
    const Volume volume = GetVolume(inDrive.rootPath);
    const std::int64_t untouched = 2 * std::int64_t{perf::GetAFSBlockSize()};
    inDrive.freeSpace = std::max<std::int64_t>(static_cast<std::int64_t>(volume.free) - untouched, 0);
    // Else it isn't mounted, and its folder, if there is one, lies on another.
    inDrive.isThere = volume.root == inDrive.rootPath && Dir(inDrive.directory).Exists();
    inDrive.hasLongFiles = volume.hasLongFiles;
    return inDrive;
}

/// Whoever starts waits for the first to answer, and not for one that sleeps.
std::array<Volume, kUsedDrives> MeasureVolumes(const std::array<UTF16String, kUsedDrives>& inFolders) {
    std::array<Volume, kUsedDrives> volumes{};
    const auto measure = [&] {
        for (std::uint32_t i = 0; i < kUsedDrives; ++i) {
            const auto getVolume = [folder = inFolders[i]] { return GetVolume(folder); };
            if (!inFolders[i].empty())
                volumes[i] = Drive::OfTempFolder(i + 1)->Ask(Drive::kReading, Volume(), getVolume);
        }
    };
    {
        const Patience patience;
        measure();
    }
    const auto isThere = [](const Volume& inVolume) { return inVolume.size > 0; };
    if (std::ranges::none_of(volumes, isThere)) measure();
    return volumes;
}

std::int64_t GetSizeInK(const Volume& inVolume) {
    return static_cast<std::int64_t>(inVolume.size) / kBytesPerK;
}

TempDrive MakeTempDrive(const UTF16String& inFolder, const Volume& inVolume) {
    TempDrive drive;
    drive.rootPath = inVolume.root;
    drive.directory = inFolder;
    drive.freeSpace = static_cast<std::int64_t>(inVolume.free);
    drive.keepFreeInK = kKeepFreeInK;
    if (const std::int64_t part = GetSizeInK(inVolume) / kPartToKeepFree; part > 0 && part < drive.keepFreeInK)
        drive.keepFreeInK = static_cast<std::uint32_t>(part);
    return drive;
}

/// Since a crash. It may hold audio, so it takes no more until it is back.
bool IsMissing(const AudioFileSource& inSource) {
    return (inSource.GetFlags() & kSource_ReopenTempFile) != 0 && inSource.GetOpenLater();
}

/// What a slot's file can still take: up to its maximum size, and inside the file where no block lies.
struct Room {
    std::int64_t toGrow;
    std::int64_t inside;  // negative while blocks are handed out that were not written yet
};
Room MeasureRoom(const TempFileSlot& inSlot, const AudioFileSource& inSource) {
    const std::int64_t size = inSource.GetTotalSize();
    return {std::max<std::int64_t>(inSlot.maxSizeInK * kBytesPerK - size, 0),
            size - std::int64_t{inSource.GetReferencedBlocks()} * perf::GetAFSBlockSize()};
}

}  // namespace

bool AudioFileSystem::SetupTempDirs(const UTF16String& inFirst, const UTF16String& inSecond, const UTF16String& inThird,
                                    const UTF16String& inRecoveryDir, bool inRecover) {
    return Forward(false, [&](AudioFileSystem& s) {
        if (s.IsReady() && inRecover)
            throw vidavad::config::lum_exception("Nothing can be recovered once the temp files are set up");
        try {
            return s.SetupTempDirsImpl({inFirst, inSecond, inThird}, inRecoveryDir, inRecover);
        } catch (...) {
            if (inRecover) {  // it could not be read now, maybe for want of memory: another time it may be
                s.mSerializer->LetGo();
                s.mPhase = Phase::kStarted;
            }
            throw;
        }
    });
}

bool AudioFileSystem::SetupTempDirsImpl(const std::array<UTF16String, 3>& inFolders, const UTF16String& inRecoveryDir,
                                        bool inRecover) {
    if (IsReady()) return true;  // audio may lie in the files; other folders are used from the next start on
    const vidavad::threads::RecursiveMutex::ScLocker lock(mBlockListMutex);  // nobody else needs it yet
    if (mBlockTable.GetCount() == 0) CacheManager::GetInstance().FollowBlockSize();
    const bool hasRecoveryDir = Dir(inRecoveryDir).Exists() && pathutils::IsDirectoryWritable(inRecoveryDir);
    if (inRecover) {
        const bool isOurs = hasRecoveryDir && mSerializer->InitializeForRecovery(inRecoveryDir);
        if (!isOurs || !SetupTempDirsFromRecovery())
            throw vidavad::config::lum_exception("Failed to recover temp files from crash");
        // While the folders of that run are away, new audio goes to the one of this run, into a file that grows.
        const auto isThere = [](const TempDrive& inDrive) { return !inDrive.rootPath.empty() && inDrive.isThere; };
        const auto isFree = [](const TempDrive& inDrive) { return inDrive.rootPath.empty(); };
        const auto place = std::ranges::find_if(mTempDrives, isFree) - mTempDrives.begin();
        const Volume volume = inFolders[0].empty() ? Volume() : GetVolume(inFolders[0]);
        if (std::ranges::none_of(mTempDrives, isThere) && place < std::ptrdiff_t{kUsedDrives} && volume.size > 0) {
            mTempDrives[static_cast<std::size_t>(place)] = MakeTempDrive(inFolders[0], volume);
            AddTempFileSlot(static_cast<std::int32_t>(place));
            MeasureTempDrives();
        }
    } else {
        if (!inRecoveryDir.empty() && !mSerializer->Initialize(inRecoveryDir)) return false;
        ChooseTempDrives(inFolders);
    }
    if (!mTempFileSlots.empty()) mSerializer->WriteFileListRecovery();

    mPhase = Phase::kReady;
    mTempDirWarningWasRaised = false;
    if (!inRecover) {
        mValidLists = {};
        mGivenUpBlocks.clear();
        mEmptyListHead = kNoBlock;
        RecordListHeads();
        AllocateMoreVABlocks(true);
        MeasureTempDrives();
        mTempRoutingCounter = {};
    }
    if (auto* settings = mSerializer->GetSettingsRecoveryData()) {
        SerializeOutGeneralSettings(*settings);
        mSerializer->WriteSettingsRecovery();
    }
    const Patience patience;
    for (std::uint32_t i = 0; i < mTempDrives.size(); ++i) {
        const UTF16String& folder = mTempDrives[i].directory;
        const auto tidyUp = [=, prefix = mTempFileNamePrefix] {
            if (!Dir(folder).Exists()) return false;
            if (hasRecoveryDir) NoteRecoveryFolder(folder, prefix, inRecoveryDir);
            DeleteLeftoverTempFiles(folder, prefix);
            return true;
        };
        // Whatever another run has noted there may lie on a drive that sleeps: nobody's writes wait for that.
        if (!folder.empty()) Drive::OfTempFolder(i + 1)->Ask(Drive::kReading, false, tidyUp);
    }
    return true;
}

/// Folders on one volume count as one drive, that of the first of them.
void AudioFileSystem::ChooseTempDrives(const std::array<UTF16String, 3>& inFolders) {
    std::array<std::int64_t, kUsedDrives> sizesInK{};
    const auto volumes = MeasureVolumes(inFolders);
    for (std::size_t i = 0; i < kUsedDrives; ++i) {
        const bool isTaken = std::any_of(volumes.begin(), volumes.begin() + i,
                                         [&](const Volume& inOther) { return inOther.root == volumes[i].root; });
        if (!isTaken) sizesInK[i] = GetSizeInK(volumes[i]);
        mTempDrives[i] = i == 0 || sizesInK[i] > 0 ? MakeTempDrive(inFolders[i], volumes[i]) : TempDrive();
    }
    MakeTempFileSlots(sizesInK);
}

/// Drive by drive in turn, so that the files of a small drive do not all come behind those of a large one.
void AudioFileSystem::MakeTempFileSlots(std::array<std::int64_t, 3> inDriveSizesInK) {
    mTempFileSlots.clear();
    mFirstSecondDriveSlot = -1;
    mLastChosenSlot = {};
    const auto isLeft = [](std::int64_t inSizeInK) { return inSizeInK > 0; };
    while (std::any_of(inDriveSizesInK.begin(), inDriveSizesInK.end(), isLeft)) {
        for (std::size_t i = 0; i < kUsedDrives; ++i) {
            if (inDriveSizesInK[i] == 0) continue;
            if (mTempFileSlots.size() == kMaxTempFileSlots) return;
            AddTempFileSlot(static_cast<std::int32_t>(i));
            inDriveSizesInK[i] -= std::min(inDriveSizesInK[i], kLargestTempFileInK);
        }
    }
}

void AudioFileSystem::AddTempFileSlot(std::int32_t inDrive) {
    const bool isFirst = mTempFileSlots.empty();
    const std::uint32_t flags = kSource_TempFile | (kSource_OnFirstDrive << inDrive);
    TempFileSlot slot;
    slot.directory = mTempDrives[inDrive].directory;
    slot.filePath = pathutils::AddTrailingSlashIfNeeded(slot.directory) + mTempFileNamePrefix +
                    vidavad::utility::Guid::CreateUnique().AsString();
    slot.kind = static_cast<std::uint32_t>(inDrive) + 1;
    slot.driveIndex = inDrive;
    // Only the first file is made at once. When that fails it may succeed later; a slot is never without a source.
    slot.sourceIndex = isFirst ? AudioSourceOpen(slot.filePath, flags, 0, nullptr) : kNoSource;
    if (slot.sourceIndex == kNoSource)
        slot.sourceIndex = AudioSourceOpen(slot.filePath, flags | kSource_OpenLater, 0, nullptr);
    if (inDrive == 1 && mFirstSecondDriveSlot < 0)
        mFirstSecondDriveSlot = static_cast<std::int32_t>(mTempFileSlots.size());
    mTempFileSlots.push_back(slot);
}

void AudioFileSystem::AskTempDrives() {
    mRequestsUntilMeasurement = kRequestsBetweenMeasurements;
    const BlockListLock lock(mBlockListMutex);
    for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) {
        if (mTempDrives[i].rootPath.empty() || std::exchange(mTempDrives[i].isAsked, true)) continue;
        Drive::OfTempFolder(i + 1)->Post(Drive::kReading,
                                         [self = boost::intrusive_ptr(this), i, drive = mTempDrives[i]] {
                                             TempDrives measured(kMaxTempDrives);
                                             measured[i] = Measure(drive);
                                             self->TakeOverMeasurements(measured);
                                         });
    }
}

void AudioFileSystem::MeasureTempDrives() {
    TempDrives drives;
    {
        const BlockListLock lock(mBlockListMutex);
        drives = mTempDrives;
    }
    const Patience patience;
    for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) {
        const auto measure = [drive = drives[i]] { return Measure(drive); };
        if (!drives[i].rootPath.empty())
            drives[i] = Drive::OfTempFolder(i + 1)->Ask(Drive::kReading, TempDrive(), measure);
    }
    OpenFilesThatAreBack();
    TakeOverMeasurements(drives);
}

void AudioFileSystem::OpenFilesThatAreBack() {
    std::vector<boost::intrusive_ptr<AudioFileSource>> missing;
    {
        const BlockListLock lock(mBlockListMutex);
        for (const TempFileSlot& slot : mTempFileSlots)
            if (auto source = GetAudioFileSourceImpl(slot.sourceIndex); source && IsMissing(*source))
                missing.push_back(std::move(source));
    }
    const Patience patience;
    for (const auto& source : missing)
        source->GetDrive()->Ask(Drive::kWriting, false, [source] { return source->MakeAvailable(); });
}

/// Of those that have answered.
void AudioFileSystem::TakeOverMeasurements(const TempDrives& inMeasured) {
    const BlockListLock lock(mBlockListMutex);
    for (std::size_t i = 0; i < inMeasured.size(); ++i) {
        if (inMeasured[i].rootPath.empty()) continue;
        mTempDrives[i].isAsked = false;
        if (inMeasured[i].measuredAt < mTempDrives[i].measuredAt) continue;
        mTempDrives[i] = inMeasured[i];
        for (TempFileSlot& slot : mTempFileSlots) slot.isRefused &= slot.driveIndex != static_cast<std::int32_t>(i);
    }
    ReCalculateMaxTempFileSizes();
}

void AudioFileSystem::ReCalculateMaxTempFileSizes() {
    std::array<bool, kMaxTempDrives> isLow{};
    std::array<std::int64_t, kMaxTempDrives> availableInK{};
    for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) {
        const auto& drive = mTempDrives[i];
        isLow[i] = drive.freeSpace / kBytesPerK < kLowSpaceInKeepFree * drive.keepFreeInK &&
                   (i == 0 || !drive.rootPath.empty());
        availableInK[i] = std::max<std::int64_t>(drive.freeSpace / kBytesPerK - drive.keepFreeInK, 0);
    }
    NoteSpaceWarning(isLow[0], isLow[1]);

    std::vector<std::int64_t> sizesInK;  // on the disk
    for (TempFileSlot& slot : mTempFileSlots) {
        const auto source = GetAudioFileSourceImpl(slot.sourceIndex);
        slot.maxSizeInK = source ? source->GetTotalSize() / kBytesPerK : 0;
        sizesInK.push_back(source ? source->GetSizeOnDisk() / kBytesPerK : 0);
    }
    // What is left of a drive when all its files are full makes them longer.
    for (std::int64_t fullInK = kLargestTempFileInK; fullInK <= kLongestTempFileInK; fullInK *= 2) {
        for (std::size_t i = 0; i < mTempFileSlots.size(); ++i) {
            TempFileSlot& slot = mTempFileSlots[i];
            std::int64_t& leftInK = availableInK[slot.driveIndex];
            if (fullInK > kLargestTempFileInK && !mTempDrives[slot.driveIndex].hasLongFiles) continue;
            const std::int64_t toGrowInK = std::clamp<std::int64_t>(fullInK - sizesInK[i], 0, leftInK);
            slot.maxSizeInK += toGrowInK;
            sizesInK[i] += toGrowInK;
            leftInK -= toGrowInK;
        }
    }
}

/// Once until there is space again.
void AudioFileSystem::NoteSpaceWarning(bool inFirstLow, bool inSecondLow) {
    const bool isLow = inFirstLow || inSecondLow;
    if (isLow && IsReady() && !mTempDirWarningWasRaised) {
        const auto warn = [inFirstLow, inSecondLow](AudioFileSystem* inSystem) {
            inSystem->mTempDirSpaceWarning(inSystem, inFirstLow, inSecondLow);
        };
        Fire(warn, true);
        mTempDirWarningWasRaised = true;
    }
    if (!isLow) mTempDirWarningWasRaised = false;
}

bool AudioFileSystem::EnoughSpaceForEx(std::uint32_t inKind, std::int64_t inBytes, SourceIndex* outSource) {
    std::size_t& chosen = mLastChosenSlot[inKind];
    for (std::size_t i = 0; i < mTempFileSlots.size(); ++i) {
        const std::size_t index = (chosen + i) % mTempFileSlots.size();
        const auto& slot = mTempFileSlots[index];
        if ((slot.kind & 0xF) != inKind || slot.isRefused || !HasRoom(slot, inBytes)) continue;
        chosen = index;
        *outSource = slot.sourceIndex;
        return true;
    }
    return false;
}

bool AudioFileSystem::HasRoom(const TempFileSlot& inSlot, std::int64_t inBytes) const {
    const auto source = GetAudioFileSourceImpl(inSlot.sourceIndex);
    if (!source || IsMissing(*source)) return false;
    const Room room = MeasureRoom(inSlot, *source);
    return room.toGrow + room.inside > inBytes;
}

std::int64_t AudioFileSystem::GetAudioFileSystemFreeSpaceInK() {
    return Forward(std::int64_t{0}, [](AudioFileSystem& s) { return s.GetAudioFileSystemFreeSpaceInKImpl(); });
}

std::int64_t AudioFileSystem::GetAudioFileSystemFreeSpaceInKImpl() {
    MeasureTempDrives();
    const BlockListLock lock(mBlockListMutex);
    const std::int64_t blocks = static_cast<std::int64_t>(CountSpareBlocks()) + CountLeftStorage();
    std::int64_t free = blocks * perf::GetAFSBlockSize();
    for (const TempFileSlot& slot : mTempFileSlots) {
        const auto source = GetAudioFileSourceImpl(slot.sourceIndex);
        if (!source) continue;
        const Room room = MeasureRoom(slot, *source);
        free += room.toGrow + std::max<std::int64_t>(room.inside, 0);
    }
    return free / kBytesPerK;
}

std::int64_t AudioFileSystem::GetAudioFileSystemUsedSpaceInK() {
    return Forward(std::int64_t{0}, [](AudioFileSystem& s) { return s.GetAudioFileSystemUsedSpaceInKImpl(); });
}

std::int64_t AudioFileSystem::GetAudioFileSystemUsedSpaceInKImpl() {
    std::int64_t blocks = 0;
    {
        const BlockListLock lock(mBlockListMutex);
        blocks -= CountLeftStorage();
    }
    const BlockIndex end = mBlockTable.GetCount();
    for (BlockIndex i = 1; i < end; ++i) blocks += mBlockTable.At(i).IsInTempStorage();
    return blocks * perf::GetAFSBlockSize() / kBytesPerK;
}

std::vector<TempDrive> AudioFileSystem::GetTempDrives() {
    const auto system = Current();
    if (!system) return {};
    system->MeasureTempDrives();
    const BlockListLock lock(system->mBlockListMutex);
    TempDrives drives = system->mTempDrives;
    std::erase_if(drives, [](const TempDrive& inDrive) { return inDrive.directory.empty(); });
    return drives;
}

std::int64_t AudioFileSystem::GetFreeTempSpace(const UTF16String& inPath) {
    return static_cast<std::int64_t>(pathutils::GetFreeSpaceFromPath(inPath));
}

std::int64_t AudioFileSystem::MaxSizeAllTempFiles() {
    const auto system = Current();
    if (!system) return 0;
    const BlockListLock lock(system->mBlockListMutex);
    std::int64_t sizeInK = 0;
    for (const TempFileSlot& slot : system->mTempFileSlots) sizeInK += slot.maxSizeInK;
    return sizeInK;
}

/// The keys are read back after a crash.
void AudioFileSystem::SerializeOutGeneralSettings(vidavad::proplist::PropList& outList) {
    outList.Clear();
    outList.SetValue("BlockSize", perf::GetAFSBlockSize());
    const auto getNow = [counter = mTempRoutingCounter](std::uint32_t inOwn, std::uint32_t inOther) {
        return counter[inOwn] > 0 ? inOther : inOwn;
    };
    outList.SetValue("ReRouteDrive", std::vector<std::uint32_t>{0, getNow(1, 2), getNow(2, 1), 3});
    outList.SetValue("TempRoutingCounter", std::vector(mTempRoutingCounter.begin(), mTempRoutingCounter.end()));
    outList.SetValue("FirstTemp2file", mFirstSecondDriveSlot);
    for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) {
        const auto& drive = mTempDrives[i];
        auto& list = *outList.NewSubList("TempDrive_" + std::to_string(i));
        list.SetValue("DriveName", drive.rootPath);
        list.SetValue("Directory", drive.directory);
        list.SetValue("KeepFree", drive.keepFreeInK);
        list.SetValue("EstFreeSpace", drive.freeSpace);
    }
    for (std::size_t i = 0; i < mTempFileSlots.size(); ++i) {
        const auto& slot = mTempFileSlots[i];
        auto& list = *outList.NewSubList("TempFile_" + std::to_string(i));
        list.SetValue("MaxTempSize", slot.maxSizeInK);
        list.SetValue("AudioSourceIdx", slot.sourceIndex);
        list.SetValue("Directory", slot.directory);
        list.SetValue("Filename", slot.filePath);
        list.SetValue("TempDirFlags", slot.kind);
        list.SetValue("DriveSpace", slot.driveIndex);
    }
}

}  // namespace vtb::afs
