#pragma once

#include "vtbackend/IO/CD/WritableCDDevice.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

enum CDDeviceEvent : std::int32_t {
    kCDDeviceEvent_First = 0,
    kCDDeviceEvent_Second = 1,
    kCDDeviceEvent_Third = 2,
    kCDDeviceEvent_Other = 3
};

/// The burners that the burning library finds; none without one.
class WritableCDDeviceManager : public vidavad::utility::RefCountedObject {
public:
    /// Called on a thread of the library's, when a burner or a disc comes or goes.
    using EventFunction = boost::function<void(CDDeviceEvent)>;

    WritableCDDeviceManager() { Refresh(); }
    /// Without the event function.
    WritableCDDeviceManager(const WritableCDDeviceManager& inOther)
        : vidavad::utility::RefCountedInterface(), RefCountedObject(), mDevices(inOther.mDevices) {}
    ~WritableCDDeviceManager() override { UnregisterDeviceEventFxn(); }

    std::uint32_t GetDeviceCount() const { return static_cast<std::uint32_t>(mDevices.size()); }
    vidavad::UTF16String GetDeviceName(std::uint32_t inIndex) const;
    boost::intrusive_ptr<WritableCDDevice> OpenDevice(std::uint32_t inIndex) const;
    void Refresh();

    /// One function for the process; an empty one ends it.
    void RegisterDeviceEventFxn(const EventFunction& inFunction);
    void UnregisterDeviceEventFxn();

private:
    struct Device {
        std::uint32_t index;  // the library's
        vidavad::UTF16String name;
    };

    std::vector<Device> mDevices;
    EventFunction mEventFunction;
};

}  // namespace vtb
