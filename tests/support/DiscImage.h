/// An audio disc in a drive that the test plays: it answers the drive's commands, and fails where the test says.
///
///     test::DiscImage disc(test::DiscImage::Tracks{{300}, {75}});
///     test::DiscDrive drive(disc);
///     const auto device = drive.Open();
#pragma once

#include "support/TempFolder.h"
#include "vtbackend/IO/CD/OS_CDDeviceManager.h"

#include <cstdint>
#include <vector>

namespace test {

class DiscImage {
public:
    struct Track {
        std::uint32_t sectors;
        bool isAudio = true;
        bool beginsSession = false;  // behind a gap of 11,400 sectors
        std::uint32_t hidden = 0;    // sectors before the track that no table names
    };

    using Tracks = std::vector<Track>;

    explicit DiscImage(Tracks inTracks, std::uint8_t inFirstNumber = 1);

    vtb::OS_CDDevice::OpenDrive GetOpener();
    /// The bytes of a track as they lie on the disc.
    std::vector<std::uint8_t> GetTrack(std::size_t inIndex) const;

    std::uint32_t firstUnreadable = ~std::uint32_t(0);  // from this sector on; lead-outs and gaps never can be read
    std::uint32_t unreadable = ~std::uint32_t(0);       // this sector alone
    bool isLocked = false;

private:
    class Drive;

    std::uint32_t GetStart(std::size_t inIndex) const;
    bool Answer(const std::vector<std::uint8_t>& inCommand, std::uint8_t* outData, std::uint32_t inLength);
    void WriteTOC(std::uint8_t* outData) const;
    void WriteFullTOC(std::uint8_t* outData) const;
    bool ReadSectors(std::uint32_t inSector, std::uint32_t inCount, std::uint8_t* outData) const;

    const Tracks mTracks;
    const std::uint8_t mFirstNumber;
};

/// A system with one drive, "ACME Disc Reader 4", and the disc in it.
class DiscDrive {
public:
    explicit DiscDrive(DiscImage& ioDisc) : DiscDrive(ioDisc.GetOpener()) {}
    explicit DiscDrive(const vtb::OS_CDDevice::OpenDrive& inOpenDrive);
    vtb::OS_CDDeviceManager& GetManager() { return *mManager; }
    boost::intrusive_ptr<vtb::CDDevice> Open() { return mManager->OpenDevice(0); }

private:
    const TempFolder mSystem;
    boost::intrusive_ptr<vtb::OS_CDDeviceManager> mManager;
};

}  // namespace test
