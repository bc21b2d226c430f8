#pragma once

#include "vtbackend/IO/CD/CDDeviceManager.h"
#include "vtbackend/IO/CD/OS_CDDevice.h"

#include <vector>

namespace vtb {

/// Finds the drives that the system knows.
class OS_CDDeviceManager : public CDDeviceManager {
public:
    /// Tests bring a folder and drives of their own.
    explicit OS_CDDeviceManager(const vidavad::UTF16String& inSystemFolder = u"/sys/block",
                                OS_CDDevice::OpenDrive inOpenDrive = &ScsiDrive::Open);

    std::uint32_t GetDeviceCount() const override { return static_cast<std::uint32_t>(mDevices.size()); }
    vidavad::UTF16String GetDeviceName(std::uint32_t inIndex, bool inWithLetter) const override;
    boost::intrusive_ptr<CDDevice> OpenDevice(std::uint32_t inIndex) override;
    void Refresh() override;

private:
    vidavad::UTF16String mSystemFolder;
    OS_CDDevice::OpenDrive mOpenDrive;
    std::vector<CDDEVICECAPS> mDevices;  // in the order of their letters
};

}  // namespace vtb
