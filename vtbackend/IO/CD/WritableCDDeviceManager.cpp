/*
 * Lists the burners that the burning library reports and opens them by their place in that list.
 * Refresh asks the library for one device after another, filters them with IsBurner and stores the
 * library's index beside a name; OpenDevice turns a place in the list back into that index. Events
 * take a path of their own: the library calls HearEvent with a pointer to the manager's
 * mEventFunction, so that field is filled before the registration and cleared only after the
 * removal.
 */
#include "vtbackend/IO/CD/WritableCDDeviceManager.h"

#include "vtbackend/IO/CD/LoadOBStorage.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/plugin/OBStorage.h"

namespace vtb {

namespace {

using vidavad::UTF16String;

// A property that can't be read rules the device out, so an unreadable hidden flag counts like a
// set one. Media and kind are bit masks: a media value of 3 passes, 1 does not.
bool IsBurner(ob::DeviceRecord& ioDevice) {
    constexpr std::uint32_t kWritesDiscs = 2, kIsBurner = 1;
    std::uint32_t media = 0, kind = 0, isHidden = 0;
    return GetDeviceProperty(ioDevice, ob::kDevice_Media, media) && (media & kWritesDiscs) &&
           GetDeviceProperty(ioDevice, ob::kDevice_Kind, kind) && (kind & kIsBurner) &&
           GetDeviceProperty(ioDevice, ob::kDevice_Hidden, isHidden) && !isHidden;
}

UTF16String GetName(ob::DeviceRecord& ioDevice, std::uint32_t inIndex) {
    char16_t prefix[257] = {}, name[1025] = {};  // the library's sizes, and a zero that it can't reach
    char16_t(&prefixText)[256] = reinterpret_cast<char16_t(&)[256]>(prefix);
    char16_t(&nameText)[1024] = reinterpret_cast<char16_t(&)[1024]>(name);
    const UTF16String start =
        GetDeviceProperty(ioDevice, ob::kDevice_NamePrefix, prefixText) ? UTF16String(prefix) + u": " : UTF16String();
    if (GetDeviceProperty(ioDevice, ob::kDevice_Name, nameText)) return start + name;
    // Without a readable name, index 2 gives "CDW 3", still behind the prefix if there was one.
    return start + u"CDW " + vidavad::utility::AsciiToUTF16(std::to_string(inIndex + 1));
}

CDDeviceEvent ToEvent(std::uint32_t inEvent) {
    return inEvent == 1   ? kCDDeviceEvent_First
           : inEvent == 2 ? kCDDeviceEvent_Second
           : inEvent == 6 ? kCDDeviceEvent_Third
                          : kCDDeviceEvent_Other;
}

/// No exception may pass through the library.
void HearEvent(std::uint32_t inEvent, std::uint32_t, void* inFunction) {
    try {
        const auto function = *static_cast<WritableCDDeviceManager::EventFunction*>(inFunction);  // may end itself
        if (function) function(ToEvent(inEvent));
    } catch (...) {
        vidavad::debug::TraceFailure("A listener has thrown an exception");
    }
}

}  // namespace

void WritableCDDeviceManager::Refresh() {
    mDevices.clear();
    if (!IsCDBurningAvailable()) return;
    const ob::OBStorageFunctions& storage = GetOBStorage();
    constexpr std::uint32_t kBurners = 1;
    std::uint32_t count = 0;
    if (storage.GetStorageDeviceCount(kBurners, &count) != 0 || !count) return;
    // The count only decides whether to begin. The loop ends at the first index that the library
    // can't open.
    for (std::uint32_t index = 0;; ++index) {
        ob::DeviceRecord device;
        std::uint8_t unused[24];
        if (storage.OpenStorageDevice(index, &device, unused) != 0) return;
        // Skipped devices make the two numberings differ: if 0 and 2 are burners, place 1 of the
        // list holds index 2.
        if (IsBurner(device)) mDevices.push_back({index, GetName(device, index)});
        if (storage.StorageDevice_Close(&device) != 0) return;
    }
}

UTF16String WritableCDDeviceManager::GetDeviceName(std::uint32_t inIndex) const {
    return inIndex < mDevices.size() ? mDevices[inIndex].name : UTF16String();
}

boost::intrusive_ptr<WritableCDDevice> WritableCDDeviceManager::OpenDevice(std::uint32_t inIndex) const {
    if (inIndex >= mDevices.size()) return nullptr;
    // The pointer holds the device before Open runs, so a failed Open lets go of it on return.
    const boost::intrusive_ptr<WritableCDDevice> device = new WritableCDDevice;
    return device->Open(mDevices[inIndex].index) ? device : nullptr;
}

void WritableCDDeviceManager::RegisterDeviceEventFxn(const EventFunction& inFunction) {
    // Comes before the test, so that an empty function still ends the previous one.
    UnregisterDeviceEventFxn();
    if (!inFunction || !IsCDBurningAvailable()) return;
    mEventFunction = inFunction;
    GetOBStorage().SetStorageDeviceCallback(ob::kCallback_Register, nullptr, &HearEvent, &mEventFunction, 0);
}

void WritableCDDeviceManager::UnregisterDeviceEventFxn() {
    if (!mEventFunction) return;
    GetOBStorage().SetStorageDeviceCallback(ob::kCallback_Remove, nullptr, nullptr, nullptr, 0);
    mEventFunction.clear();
}

}  // namespace vtb
