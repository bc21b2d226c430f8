#pragma once

#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/IO/CD/ScsiDrive.h"

#include <boost/function.hpp>

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace vtb {

/// A drive that was found.
struct CDDEVICECAPS {
    char driveLetter = 'A';  // for the user's eyes: "A" is the first drive
    std::uint8_t scsiPort = 0, scsiBus = 0, scsiTarget = 0, scsiUnit = 0;
    char name[260] = "";
};

/// One of the system's drives. The disc is locked in it from Open to Eject or Close; its contents are read once, by
/// Open. Any thread may close it while another one reads: the command under way ends first, and the next one fails.
class OS_CDDevice : public CDDevice {
public:
    using OpenDrive = boost::function<std::unique_ptr<ScsiDrive>(const vidavad::UTF16String& inDeviceFile)>;

    explicit OS_CDDevice(const CDDEVICECAPS& inDevice, OpenDrive inOpenDrive = &ScsiDrive::Open);
    ~OS_CDDevice() override { OS_CDDevice::Close(); }

    void Close() override;
    bool Lock(bool inLock) override;
    bool Inject() override;
    bool Eject() override;
    bool IsReady() override;
    std::uint32_t MaxReadSpeed() override { return GetCapability(8); }
    std::uint32_t MaxBufferSize() override { return GetCapability(12); }
    bool SetDriveSpeed(std::uint32_t inSpeed) override;
    bool Read(std::uint32_t inSector, std::uint32_t inCount, std::uint8_t* outBytes) override;

    Connection CreateConnection() override;
    bool IsConnectionValid(const Connection& inConnection) const override {
        return inConnection.first && inConnection.second;
    }
    void DisposeConnection(Connection& ioConnection) override { ioConnection = {}; }
    bool SendHttpRequest(const Connection& inConnection, const vidavad::UTF16String& inCommand, std::uint8_t* outAnswer,
                         std::uint32_t inSize) override;

private:
    friend class OS_CDDeviceManager;

    bool Open();
    bool LoadCapsData();
    bool LoadTOC();
    void LeaveOutSessionGaps();
    static std::uint32_t AddressToSectors(const std::uint8_t* inAddress);
    bool SendScsiCommand(const std::vector<std::uint8_t>& inCommand, void* outData = nullptr,
                         std::uint32_t inLength = 0) const;
    std::shared_ptr<ScsiDrive> GetDrive() const;
    void SetDrive(std::shared_ptr<ScsiDrive> inDrive);
    std::uint32_t GetCapability(std::size_t inOffset) const;

    const CDDEVICECAPS mDevice;
    const OpenDrive mOpenDrive;
    mutable std::mutex mDriveLock;      // guards the next one; never held during a command
    std::shared_ptr<ScsiDrive> mDrive;  // null while closed
    bool mHasCaps = false;
    std::array<std::uint8_t, 256> mCaps{};  // the drive's own account of its abilities
};

}  // namespace vtb
