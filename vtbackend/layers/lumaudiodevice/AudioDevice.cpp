#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <map>
#include <mutex>

namespace lumaudiodevice {

namespace {

/// Devices that are driven by hand exist on every machine.
constexpr std::uint32_t kManualDeviceClass = 1;

struct DeviceClasses {
    std::mutex lock;
    std::map<std::uint32_t, boost::intrusive_ptr<DeviceClass>> byID;

    static DeviceClasses& Get() {
        static DeviceClasses classes;
        return classes;
    }
};

}  // namespace

void Initialize(int, int) {
    auto& classes = DeviceClasses::Get();
    const std::lock_guard lock(classes.lock);
    if (classes.byID.empty()) classes.byID.emplace(kManualDeviceClass, new DeviceClass);
}

void Shutdown() {
    auto& classes = DeviceClasses::Get();
    const std::lock_guard lock(classes.lock);
    classes.byID.clear();
}

std::vector<std::uint32_t> GetDeviceClassList() {
    auto& classes = DeviceClasses::Get();
    const std::lock_guard lock(classes.lock);
    std::vector<std::uint32_t> ids;
    for (const auto& [id, deviceClass] : classes.byID) ids.push_back(id);
    return ids;
}

boost::intrusive_ptr<DeviceClass> GetDeviceClass(std::uint32_t inID) {
    auto& classes = DeviceClasses::Get();
    const std::lock_guard lock(classes.lock);
    const auto found = classes.byID.find(inID);
    return found == classes.byID.end() ? nullptr : found->second;
}

}  // namespace lumaudiodevice
