/*
 * Runs a CD drive by SCSI commands and carries the requests to a disc look-up server. All drive
 * operations pass through SendScsiCommand, which holds its own reference to the drive while a
 * command runs, so that Close can come from another thread. Open locks the disc, then loads the
 * abilities and the table of contents, which becomes the track list and is trimmed by the session
 * table. Numbers of several bytes travel with the high byte first, in commands and answers alike.
 */
#include "vtbackend/IO/CD/OS_CDDevice.h"

#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/IO/CD/HttpConnection.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vtb {

namespace {

constexpr std::uint32_t kTimeLimit = 20000;  // a drive may have to spin up first

// Operation codes
constexpr std::uint8_t kTestUnitReady = 0x00, kModeSense6 = 0x1A, kStartStopUnit = 0x1B, kPreventRemoval = 0x1E,
                       kReadTOC = 0x43, kModeSense10 = 0x5A, kSetSpeed = 0xBB, kReadCD = 0xBE;

// An audio sector has 2352 bytes, so 27 of them make 63504 bytes; 28 would make 65856 and pass
// 65536.
constexpr std::uint32_t kMostSectorsPerRead = 27;  // just below 64 KB, which every drive delivers at once

// The table of contents: length (2), first track, last track, then for each track and the lead-out: reserved,
// control and address type, number, reserved, address (0, minutes, seconds, sectors).
constexpr std::size_t kTOCHeader = 4, kTOCEntry = 8, kTOCEntries = 100;
constexpr std::uint8_t kDataTrack = 4;  // in the control bits

// Gives bits 8 to 15 alone: High(0x12345) is 0x23. For the bytes above, callers shift by 16 first.
std::uint8_t High(std::uint32_t inNumber) {
    return static_cast<std::uint8_t>(inNumber >> 8);
}

std::uint8_t Low(std::uint32_t inNumber) {
    return static_cast<std::uint8_t>(inNumber);
}

}  // namespace

OS_CDDevice::OS_CDDevice(const CDDEVICECAPS& inDevice, OpenDrive inOpenDrive)
    : mDevice(inDevice), mOpenDrive(std::move(inOpenDrive)) {}

bool OS_CDDevice::Open() {
    mHasCaps = false;
    Close();
    // Letter "C" leads to /dev/sr2.
    const std::string file = "/dev/sr" + std::to_string(mDevice.driveLetter - 'A');
    SetDrive(mOpenDrive(vidavad::utility::UTF8to16(file)));
    if (!GetDrive()) return false;
    Lock(true);
    // A drive that doesn't tell its abilities still opens, and GetCapability then gives 0. Without
    // a table of contents, however, the opening fails and the drive is unlocked and released
    // again.
    mHasCaps = LoadCapsData();
    if (LoadTOC()) return true;
    Close();
    return false;
}

/// The lock is the drive's, and would stay behind.
void OS_CDDevice::Close() {
    // Must come before the drive is let go, since the command needs it. Without a drive it just
    // gives false.
    OS_CDDevice::Lock(false);
    SetDrive(nullptr);
}

std::shared_ptr<ScsiDrive> OS_CDDevice::GetDrive() const {
    const std::lock_guard lock(mDriveLock);
    return mDrive;
}

void OS_CDDevice::SetDrive(std::shared_ptr<ScsiDrive> inDrive) {
    const std::lock_guard lock(mDriveLock);
    // The old drive leaves in the parameter, which outlives the guard, so it isn't closed under
    // the mutex. If a command still holds a reference, the drive is closed when that command ends.
    mDrive.swap(inDrive);
}

bool OS_CDDevice::SendScsiCommand(const std::vector<std::uint8_t>& inCommand, void* outData,
                                  std::uint32_t inLength) const {
    // This copy keeps the drive alive until the command has ended, whatever SetDrive does
    // meanwhile.
    const std::shared_ptr<ScsiDrive> drive = GetDrive();
    return drive && drive->Execute(inCommand, outData, inLength, kTimeLimit);
}

bool OS_CDDevice::Lock(bool inLock) {
    return SendScsiCommand({kPreventRemoval, 0, 0, 0, inLock, 0});
}

bool OS_CDDevice::Inject() {
    // 3 joins the load bit (2) and the start bit (1), which draws the tray in. Eject sends the
    // load bit alone.
    return SendScsiCommand({kStartStopUnit, 0, 0, 0, 3, 0});
}

bool OS_CDDevice::Eject() {
    // A locked drive refuses to eject.
    Lock(false);
    return SendScsiCommand({kStartStopUnit, 0, 0, 0, 2, 0});
}

bool OS_CDDevice::IsReady() {
    return SendScsiCommand({kTestUnitReady, 0, 0, 0, 0, 0});
}

bool OS_CDDevice::SetDriveSpeed(std::uint32_t inSpeed) {
    // The command has two bytes for the speed, so only values up to 65535 arrive whole.
    return SendScsiCommand({kSetSpeed, 0, High(inSpeed), Low(inSpeed), 0, 0, 0, 0, 0, 0, 0, 0});
}

// Splits the request into commands of 27 sectors at most: 60 sectors go as 27, 27 and 6. outBytes
// must have room for all inCount sectors. The first command that fails ends the reading, and what
// earlier ones delivered stays in the buffer.
bool OS_CDDevice::Read(std::uint32_t inSector, std::uint32_t inCount, std::uint8_t* outBytes) {
    constexpr std::uint8_t kAudioOnly = 1 << 2, kUserData = 0x10;
    for (std::uint32_t done = 0; done < inCount;) {
        const std::uint32_t sector = inSector + done, count = std::min(inCount - done, kMostSectorsPerRead);
        const std::vector<std::uint8_t> command = {kReadCD,
                                                   kAudioOnly,
                                                   High(sector >> 16),
                                                   Low(sector >> 16),
                                                   High(sector),
                                                   Low(sector),
                                                   Low(count >> 16),
                                                   High(count),
                                                   Low(count),
                                                   kUserData,
                                                   0,
                                                   0};
        const auto size = static_cast<std::uint32_t>(cd::kBytesPerSector);
        if (!SendScsiCommand(command, outBytes + std::size_t(done) * size, count * size)) return false;
        done += count;
    }
    // With inCount 0 no command is sent, and only this tells a closed drive from an open one.
    return GetDrive() != nullptr;
}

// Abilities: page 2A, behind the header of the answer.

bool OS_CDDevice::LoadCapsData() {
    // 0xAA is page 2A with the top bits that ask for default values in place of the current ones.
    constexpr std::uint8_t kNoBlockDescriptors = 8, kDefaultsOfPage = 0xAA, kLength = 255;
    constexpr std::ptrdiff_t kHeader6 = 4, kHeader10 = 8;
    const auto load = [&](const std::vector<std::uint8_t>& inCommand, std::ptrdiff_t inHeader) {
        std::array<std::uint8_t, kLength> answer{};
        if (!SendScsiCommand(inCommand, answer.data(), kLength)) return false;
        // Cleared only once an answer is there. The copy is shorter than mCaps, 251 or 247 bytes
        // of 256, and the rest stays 0.
        mCaps.fill(0);
        std::copy(answer.begin() + inHeader, answer.end(), mCaps.begin());
        return true;
    };
    // The longer command is tried when the drive refuses the short one, or when its answer has 0
    // where the page's code belongs.
    return (load({kModeSense6, kNoBlockDescriptors, kDefaultsOfPage, 0, kLength, 0}, kHeader6) && mCaps[0]) ||
           load({kModeSense10, kNoBlockDescriptors, kDefaultsOfPage, 0, 0, 0, 0, 0, kLength, 0}, kHeader10);
}

std::uint32_t OS_CDDevice::GetCapability(std::size_t inOffset) const {
    // Two bytes, high one first: 0x1B and 0x90 give 7056. inOffset may be 254 at most.
    return mHasCaps ? std::uint32_t(mCaps[inOffset]) << 8 | mCaps[inOffset + 1] : 0;
}

// Contents

std::uint32_t OS_CDDevice::AddressToSectors(const std::uint8_t* inAddress) {
    const auto sectorsPerSecond = static_cast<std::uint32_t>(cd::kSectorsPerSecond);
    // Byte 0 is passed over, as both tables have a 0 before the minutes. The numbers are unsigned,
    // so an address inside the lead-in would wrap to a huge one.
    return (inAddress[1] * 60u + inAddress[2]) * sectorsPerSecond + inAddress[3] - cd::kLeadInSectors;
}

bool OS_CDDevice::LoadTOC() {
    constexpr std::uint8_t kInMinutesAndSeconds = 2;
    // Room for 99 tracks and the lead-out: 4 + 100 * 8 = 804 bytes.
    std::array<std::uint8_t, kTOCHeader + kTOCEntries * kTOCEntry> table{};
    const auto size = static_cast<std::uint32_t>(table.size());
    mTracks.clear();
    if (!SendScsiCommand({kReadTOC, kInMinutesAndSeconds, 0, 0, 0, 0, 0, High(size), Low(size), 0}, table.data(), size))
        return false;
    const std::size_t length = std::size_t(table[0]) << 8 | table[1];  // of what follows it
    const std::size_t first = table[2], last = table[3], tracks = last - first + 1;
    // The subtraction above wraps when last is below first, so the order is checked before tracks
    // is used. The length doesn't count its own two bytes: 10 tracks need 4 + 11 * 8 = 92 bytes, a
    // length of 90 or more.
    if (first < 1 || first > last || last > 99 || length + 2 < kTOCHeader + (tracks + 1) * kTOCEntry) return false;

    for (std::size_t i = 0; i < tracks; ++i) {
        const std::uint8_t* const entry = table.data() + kTOCHeader + i * kTOCEntry;
        // A track ends where the next entry starts. For the last track that is the lead-out, which
        // the length check has made sure of.
        const std::uint32_t start = AddressToSectors(entry + 4), end = AddressToSectors(entry + kTOCEntry + 4);
        if (end < start) return false;
        mTracks.push_back({start, end - start, !(entry[1] & kDataTrack), {}});
    }
    LeaveOutSessionGaps();
    return true;
}

/// The table counts the gap before a later session to the track before it, though there is nothing to read. The full
/// table names the end of each session. Behind its header it has entries of eleven bytes: session, control and address
/// type, 0, what it tells of, an address without meaning here, 0, and the address (minutes, seconds, sectors).
void OS_CDDevice::LeaveOutSessionGaps() {
    constexpr std::uint8_t kFullTable = 2, kFirstSession = 1, kLeadOut = 0xA2;
    constexpr std::size_t kEntry = 11, kKind = 3, kAddress = 7, kMostEntries = 400;
    std::array<std::uint8_t, kTOCHeader + kMostEntries * kEntry> table{};
    const auto size = static_cast<std::uint32_t>(table.size());
    // Without the full table the lengths stay as they were, and the disc can still be used.
    if (!SendScsiCommand({kReadTOC, 0, kFullTable, 0, 0, 0, kFirstSession, High(size), Low(size), 0}, table.data(),
                         size))
        return;
    // The answer may claim more than the buffer holds, so the smaller size counts. The loop then
    // takes whole entries only.
    const std::size_t end = std::min<std::size_t>(table.size(), (std::size_t(table[0]) << 8 | table[1]) + 2);
    for (std::size_t entry = kTOCHeader; entry + kEntry <= end; entry += kEntry) {
        if (table[entry + kKind] != kLeadOut) continue;
        const std::uint32_t sessionEnd = AddressToSectors(table.data() + entry + kAddress);
        for (Track& track : mTracks) {
            // Tracks of later sessions start behind this end and are passed over; tracks well
            // before it are short enough already. A track at 1000 with 13400 sectors, in a session
            // that ends at 3000, is cut to 2000.
            if (track.start < sessionEnd) track.length = std::min(track.length, sessionEnd - track.start);
        }
    }
}

// The look-up server

CDDevice::Connection OS_CDDevice::CreateConnection() {
    using vidavad::utility::UTF16to8;
    const auto session = std::make_shared<HttpSession>();
    auto connection = HttpConnection::Open(session, UTF16to8(GetServer()), UTF16to8(vidavad::config::GetClientName()));
    if (!connection) return {};
    return {session, std::move(connection)};
}

bool OS_CDDevice::SendHttpRequest(const Connection& inConnection, const vidavad::UTF16String& inCommand,
                                  std::uint8_t* outAnswer, std::uint32_t inSize) {
    if (!IsConnectionValid(inConnection) || inCommand.empty() || !outAnswer || !inSize) return false;
    std::string answer;
    if (!inConnection.second->Post("/~cddb/cddb.cgi", vidavad::utility::UTF16to8(inCommand), answer)) return false;
    // A longer answer is cut: with inSize 100, 99 bytes are copied at most, and what lies behind
    // them stays as the caller left it.
    std::memcpy(outAnswer, answer.data(), std::min<std::size_t>(answer.size(), inSize - 1));
    return true;
}

}  // namespace vtb
