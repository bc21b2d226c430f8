/*
 * Acts as a CD drive at the level of its SCSI commands. The opener hands out drives that pass each
 * command to Answer, which writes a table of contents or sectors into the caller's buffer.
 * Positions come from GetStart, and the bytes of a sector from its number alone, so nothing of the
 * disc is stored. DiscDrive adds the folders in which a device manager finds such a drive.
 */
#include "support/DiscImage.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <utility>

namespace test {

namespace {

constexpr std::uint32_t kSectorBytes = 2352, kSessionGap = 11400, kLeadInSectors = 150;

// The same sector gives the same bytes each time, which is why GetTrack can say what a read
// through the drive has to return.
void FillSector(std::uint32_t inSector, std::uint8_t* outData) {
    std::uint32_t random = inSector * 2654435761u + 1;
    for (std::uint32_t i = 0; i < kSectorBytes; ++i) {
        random = random * 1664525u + 1013904223u;
        outData[i] = static_cast<std::uint8_t>(random >> 24);
    }
}

/// Minutes, seconds and sectors from the start of the disc.
void WriteAddress(std::uint32_t inSector, std::uint8_t* outAddress) {
    // Addresses count the 150 sectors before sector 0: sector 0 is 0:02:00, and sector 300 becomes
    // 450, which is 0:06:00. Byte 0 of the address is left alone.
    const std::uint32_t sector = inSector + kLeadInSectors;
    outAddress[1] = static_cast<std::uint8_t>(sector / 75 / 60);
    outAddress[2] = static_cast<std::uint8_t>(sector / 75 % 60);
    outAddress[3] = static_cast<std::uint8_t>(sector % 75);
}

}  // namespace

// Only refers to the disc, so the disc must outlive the drives and the opener, and changes to its
// public fields take effect in drives that are already open.
class DiscImage::Drive : public vtb::ScsiDrive {
public:
    explicit Drive(DiscImage& ioDisc) : mDisc(ioDisc) {}
    bool Execute(const std::vector<std::uint8_t>& inCommand, void* outData, std::uint32_t inLength,
                 std::uint32_t) override {
        return mDisc.Answer(inCommand, static_cast<std::uint8_t*>(outData), inLength);
    }

private:
    DiscImage& mDisc;
};

DiscImage::DiscImage(Tracks inTracks, std::uint8_t inFirstNumber)
    : mTracks(std::move(inTracks)), mFirstNumber(inFirstNumber) {}

vtb::OS_CDDevice::OpenDrive DiscImage::GetOpener() {
    return [this](const vidavad::UTF16String&) { return std::make_unique<Drive>(*this); };
}

// The track's own gap and hidden sectors count, its own length does not. Tracks of 300 and 75
// sectors start at 0 and 300, and at 11700 if the second begins a session. An index one past the
// last track gives the end of the disc, here 375, which WriteTOC uses for the lead-out.
std::uint32_t DiscImage::GetStart(std::size_t inIndex) const {
    std::uint32_t start = 0;
    for (std::size_t i = 0; i <= inIndex && i < mTracks.size(); ++i) {
        if (mTracks[i].beginsSession) start += kSessionGap;
        start += mTracks[i].hidden;
        if (i < inIndex) start += mTracks[i].sectors;
    }
    return start;
}

std::vector<std::uint8_t> DiscImage::GetTrack(std::size_t inIndex) const {
    std::vector<std::uint8_t> bytes(std::size_t(mTracks[inIndex].sectors) * kSectorBytes);
    for (std::uint32_t i = 0; i < mTracks[inIndex].sectors; ++i)
        FillSector(GetStart(inIndex) + i, bytes.data() + std::size_t(i) * kSectorBytes);
    return bytes;
}

bool DiscImage::Answer(const std::vector<std::uint8_t>& inCommand, std::uint8_t* outData, std::uint32_t inLength) {
    switch (inCommand[0]) {
        case 0x00:  // ready?
        case 0x1B:  // tray
        case 0xBB:  // speed
            return true;
        case 0x1E:
            // The lowest bit of byte 4 asks for the lock; the test reads the answer in isLocked.
            isLocked = inCommand[4] & 1;
            return true;
        case 0x1A:  // the shorter way to the drive's abilities, which this one does not know
            return false;
        case 0x5A:
            outData[8] = 0x2A;
            // High byte first: 27 * 256 + 144 = 7056.
            outData[8 + 8] = 0x1B;  // 7056 kilobytes a second
            outData[8 + 9] = 0x90;
            return true;
        case 0x43:
            (inCommand[2] == 2 ? WriteFullTOC(outData) : WriteTOC(outData));
            return true;
        case 0xBE: {
            // The sector number lies in bytes 2 to 5, highest byte first. The count is taken from
            // the size of the buffer and not from the command.
            const std::uint32_t sector = std::uint32_t(inCommand[2]) << 24 | std::uint32_t(inCommand[3]) << 16 |
                                         std::uint32_t(inCommand[4]) << 8 | inCommand[5];
            return ReadSectors(sector, inLength / kSectorBytes, outData);
        }
        default:
            return false;
    }
}

void DiscImage::WriteTOC(std::uint8_t* outData) const {
    // The length leaves out its own two bytes: two tracks and the lead-out make 2 + 3 * 8 = 26, in
    // a table of 28 bytes.
    const std::size_t length = 2 + (mTracks.size() + 1) * 8;
    outData[0] = static_cast<std::uint8_t>(length >> 8);
    outData[1] = static_cast<std::uint8_t>(length);
    outData[2] = mFirstNumber;
    outData[3] = static_cast<std::uint8_t>(mFirstNumber + mTracks.size() - 1);
    for (std::size_t i = 0; i <= mTracks.size(); ++i) {
        std::uint8_t* const entry = outData + 4 + i * 8;
        // 0x14 marks a data track, 0x10 an audio track. The entry after the last track is the
        // lead-out, with number 0xAA.
        entry[1] = i < mTracks.size() && !mTracks[i].isAudio ? 0x14 : 0x10;
        entry[2] = i < mTracks.size() ? static_cast<std::uint8_t>(mFirstNumber + i) : 0xAA;
        WriteAddress(GetStart(i), entry + 4);
    }
}

/// The ends of the sessions, which is all that anybody asks for.
void DiscImage::WriteFullTOC(std::uint8_t* outData) const {
    std::uint8_t session = 0;
    for (std::size_t i = 1; i <= mTracks.size(); ++i) {
        // Looks at the track after the one in question: a session ends where the next track begins
        // another, or where there is no next track.
        if (i < mTracks.size() && !mTracks[i].beginsSession) continue;
        std::uint8_t* const entry = outData + 4 + session * 11;
        // Raised only after the entry's place was worked out, so sessions count from 1 and entries
        // from 0.
        entry[0] = ++session;
        entry[3] = 0xA2;
        WriteAddress(GetStart(i - 1) + mTracks[i - 1].sectors, entry + 7);
    }
    // Entries take 11 bytes each: two sessions give 2 + 22 = 24, again without the two bytes of
    // the length.
    outData[1] = static_cast<std::uint8_t>(2 + session * 11);
    outData[2] = 1;
    outData[3] = session;
}

bool DiscImage::ReadSectors(std::uint32_t inSector, std::uint32_t inCount, std::uint8_t* outData) const {
    for (std::uint32_t i = 0; i < inCount; ++i) {
        const std::uint32_t sector = inSector + i;
        bool isOnTrack = false;
        // Gaps, hidden sectors, data tracks and the lead-out match no audio track, so a read there
        // fails.
        for (std::size_t track = 0; track < mTracks.size(); ++track)
            isOnTrack |= mTracks[track].isAudio && sector >= GetStart(track) &&
                         sector < GetStart(track) + mTracks[track].sectors;
        // One bad sector fails the whole command, though the sectors before it are already in the
        // buffer.
        if (!isOnTrack || sector >= firstUnreadable || sector == unreadable) return false;
        FillSector(sector, outData + std::size_t(i) * kSectorBytes);
    }
    return true;
}

DiscDrive::DiscDrive(const vtb::OS_CDDevice::OpenDrive& inOpenDrive) {
    const auto device = mSystem.Path() / "3:0:2:1";
    std::filesystem::create_directory(device);
    std::filesystem::create_directory(mSystem.Path() / "sr1");
    std::filesystem::create_symlink(device, mSystem.Path() / "sr1" / "device");
    // Padded with blanks to 8 characters, and the model to 16, the widths these names have in a
    // SCSI inquiry.
    std::ofstream(device / "vendor") << "ACME    \n";
    std::ofstream(device / "model") << "Disc Reader 4   \n";
    // Comes last, when the folders that it is pointed to are complete.
    mManager = new vtb::OS_CDDeviceManager(mSystem.Path().u16string(), inOpenDrive);
}

}  // namespace test
