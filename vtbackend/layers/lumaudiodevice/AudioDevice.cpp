#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"

#include <map>
#include <mutex>

namespace lumaudiodevice {

namespace {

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
    for (const std::uint32_t id : {kManualDeviceClass, kHardwareDeviceClass}) {
        boost::intrusive_ptr<DeviceClass>& deviceClass = classes.byID[id];
        if (!deviceClass) deviceClass = new DeviceClass;
    }
}

void Shutdown() {
    if (const auto device = DeviceState::Get().GetCurrent()) device->Close();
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
