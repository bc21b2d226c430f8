/*
 * Lists the optical drives that the system knows and opens one by its place in the list. Refresh
 * looks for sr0 to sr25 in the system folder and keeps a record of each one found; names and
 * openings then rely on these records alone. An index counts found drives only and holds until the
 * next Refresh: with just sr0 and sr2 present, index 1 is sr2, with the letter "C".
 */
#include "vtbackend/IO/CD/OS_CDDeviceManager.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

namespace vtb {

namespace {

namespace fs = std::filesystem;

constexpr int kMostDrives = 26;  // letters

/// The system fills such texts up with blanks.
std::string ReadLine(const fs::path& inFile) {
    std::ifstream file(inFile);
    std::string line;
    std::getline(file, line);
    // For an empty or blank line, or a file that can't be read, the search gives npos; npos + 1 is
    // 0, and the whole line goes.
    line.erase(line.find_last_not_of(' ') + 1);
    return line;
}

/// The device link ends with the address: host, bus, target and unit as "1:0:0:0". Other drives keep zeros.
void ReadAddress(const fs::path& inDevice, CDDEVICECAPS& outDevice) {
    std::error_code error;
    const std::string address = fs::read_symlink(inDevice, error).filename();
    unsigned host = 0, bus = 0, target = 0, unit = 0;
    // Nothing is stored unless all four numbers were read.
    if (error || std::sscanf(address.c_str(), "%u:%u:%u:%u", &host, &bus, &target, &unit) != 4) return;
    outDevice.scsiPort = static_cast<std::uint8_t>(host);
    outDevice.scsiBus = static_cast<std::uint8_t>(bus);
    outDevice.scsiTarget = static_cast<std::uint8_t>(target);
    outDevice.scsiUnit = static_cast<std::uint8_t>(unit);
}

}  // namespace

OS_CDDeviceManager::OS_CDDeviceManager(const vidavad::UTF16String& inSystemFolder, OS_CDDevice::OpenDrive inOpenDrive)
    : mSystemFolder(inSystemFolder), mOpenDrive(std::move(inOpenDrive)) {
    Refresh();
}

void OS_CDDeviceManager::Refresh() {
    mDevices.clear();
    const fs::path folder = vidavad::filesupport::ToNativePath(mSystemFolder);
    for (int number = 0; number < kMostDrives; ++number) {
        const fs::path device = folder / ("sr" + std::to_string(number)) / "device";
        std::error_code error;
        // With the error argument a folder that can't be looked into counts as absent and doesn't
        // throw.
        if (!fs::exists(device, error)) continue;
        CDDEVICECAPS found;
        found.driveLetter = static_cast<char>('A' + number);
        std::snprintf(found.name, sizeof found.name, "%s %s", ReadLine(device / "vendor").c_str(),
                      ReadLine(device / "model").c_str());
        ReadAddress(device, found);
        mDevices.push_back(found);
    }
}

vidavad::UTF16String OS_CDDeviceManager::GetDeviceName(std::uint32_t inIndex, bool inWithLetter) const {
    if (inIndex >= mDevices.size()) return {};
    const CDDEVICECAPS& device = mDevices[inIndex];
    const std::string letter = inWithLetter ? std::string(1, device.driveLetter) + ": " : "";
    return vidavad::utility::UTF8to16(letter + device.name);
}

boost::intrusive_ptr<CDDevice> OS_CDDeviceManager::OpenDevice(std::uint32_t inIndex) {
    if (inIndex >= mDevices.size()) return nullptr;
    // The pointer owns the device from the start, so one that fails to open is deleted on return.
    const boost::intrusive_ptr<OS_CDDevice> device = new OS_CDDevice(mDevices[inIndex], mOpenDrive);
    return device->Open() ? device : nullptr;
}

}  // namespace vtb
