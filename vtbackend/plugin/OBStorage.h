/// The interface of the burning library, a module that is loaded at run time. Whoever writes one exports the functions
/// of OBStorageFunctions under their names; modules/discfolder is one: it burns into a folder.
///
/// Everything is plain C: 32-bit status values, 0 for success, texts in UTF-16.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vtb::ob {

using Status = std::int32_t;

/// What callbacks return to end a burn, and what Flush returns when one did.
inline constexpr Status kStopped = -97120;

/// Filled by OpenStorageDevice. All but the handle is the library's.
struct DeviceRecord {
    std::uint32_t handle = 0;  // 0 and all ones: no device
    std::uint8_t rest[52] = {};
    std::uint32_t accessState = 0;  // 1: nobody has exclusive access
    std::uint32_t last = 0;
};
static_assert(sizeof(DeviceRecord) == 64 && offsetof(DeviceRecord, accessState) == 56);

struct TextRecord {
    std::uint32_t kind = 3;    // UTF-16
    std::uint64_t length = 0;  // in units, with the zero at the end
    char16_t* text = nullptr;
};

struct ProgressInfo {
    std::uint32_t size;  // of this record
    std::uint32_t a, b;
    std::uint32_t stage;  // of ProgressStage
    std::uint32_t unused;
    std::uint32_t c;
};
static_assert(sizeof(ProgressInfo) == 24);

enum ProgressStage : std::uint32_t {
    kStage_Preparing = 3,
    kStage_Writing = 4,
    kStage_Closing = 5,
    kStage_Verifying = 6
};

/// Position in bytes within the track. The callback fills the buffer with interleaved 16-bit stereo.
using StreamCallback = Status (*)(std::int64_t inPosition, std::uint8_t* outBytes, std::int32_t inSize,
                                  std::int32_t* outDelivered, void* inContext);
/// Only kind 1 reports progress; the value is a percentage.
using ProgressCallback = Status (*)(const std::uint32_t* inKind, std::uint32_t inValue, const ProgressInfo* inInfo,
                                    void* inContext);
using DeviceCallback = void (*)(std::uint32_t inEvent, std::uint32_t, void* inContext);

enum DeviceProperty : std::uint32_t {
    kDevice_Name = 0,        // 2048 bytes of text
    kDevice_NamePrefix = 6,  // 512 bytes of text
    kDevice_Media = 7,       // bit 2: writes discs
    kDevice_Kind = 10,       // bit 1: a burner
    kDevice_State = 12,      // 3: can be used
    kDevice_Hidden = 99      // 0: can be offered
};
enum MediaProperty : std::uint32_t {
    kMedia_Abilities = 12,  // 0x1002: audio can be written
    kMedia_Speed = 24,
    kMedia_Speeds = 26,  // up to 128 numbers and a zero
    kMedia_Kind = 30,    // 8 bytes; 1 to 4: writable
    kMedia_TestMode = 99,
    kMedia_CatalogNumber = 0x20000,  // 13 digits
    kMedia_FirstText = 0x20001,
    kMedia_EighthText = 0x20007,
    kMedia_Genre = 0x20008
};
enum TrackProperty : std::uint32_t {
    kTrack_Pause = 0,  // sectors
    kTrack_ISRC = 2,   // 12 characters
    kTrack_FirstText = 3,
    kTrack_EighthText = 9,
    kTrack_Genre = 10,
    kTrack_Reserved = 11
};
enum ValueType : std::uint32_t { kValue_Number = 0, kValue_Text = 9 };
enum TrayAction : std::uint32_t { kTray_Lock = 0, kTray_Unlock = 1, kTray_Eject = 2 };
enum AccessMode : std::uint32_t { kAccess_Acquire = 1, kAccess_Release = 3 };
enum CallbackMode : std::uint32_t { kCallback_Register = 1, kCallback_Remove = 2 };
inline constexpr std::uint32_t kBusyState = 70;  // of GetState

struct OBStorageFunctions {
    Status (*GetStorageDeviceCount)(std::uint32_t inKind, std::uint32_t* outCount);
    Status (*SetStorageDeviceCallback)(std::uint32_t inMode, void*, DeviceCallback, void* inContext, std::uint32_t);
    Status (*StorageDevice_GetDeviceProperty)(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize, void* outValue,
                                              std::uint32_t* outSize, std::uint32_t, std::uint32_t, std::uint32_t,
                                              std::uint32_t);
    Status (*OpenStorageDevice)(std::uint32_t inIndex, DeviceRecord* outDevice, void* outUnused24Bytes);
    Status (*StorageDevice_Close)(DeviceRecord*);
    Status (*Storage_SetProperty)(const std::uint32_t* inKind, std::uint32_t inID, const TextRecord*, std::uint32_t,
                                  std::uint32_t, std::uint32_t);
    Status (*StorageDevice_ExclusiveAccess)(DeviceRecord*, std::uint32_t inMode, const TextRecord* inApplication,
                                            TextRecord* outHolder);
    Status (*StorageDevice_GetState)(DeviceRecord*, std::uint32_t* outState);
    Status (*StorageDevice_GetMediaProperty)(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize, void* outValue,
                                             std::uint32_t* outSize, std::uint32_t, std::uint32_t, std::uint32_t,
                                             std::uint32_t);
    Status (*StorageDevice_SetMediaProperty)(DeviceRecord*, std::uint32_t inID, std::uint32_t inSize,
                                             const void* inValue, std::uint32_t inType, std::uint32_t, std::uint32_t);
    Status (*Format_AddAudioTrackFromStream2)(std::uint32_t inFormat, const std::uint64_t* inBytes, StreamCallback,
                                              void* inContext, const std::uint32_t* inOne, std::uint32_t* outNumber);
    Status (*Format_SetAudioTrackProperty)(std::uint32_t inFormat, const std::uint32_t* inID, std::uint32_t inTrack,
                                           std::uint32_t inSize, const void* inValue, std::uint32_t inType,
                                           std::uint32_t, std::uint32_t);
    Status (*Format_Close)(std::uint32_t inFormat);
    Status (*Format_Create)(std::uint32_t inFormat, const std::uint32_t* inKind, const std::uint32_t* inTwo,
                            const TextRecord* inVolumeName, const std::uint32_t* inAnotherTwo, std::uint32_t,
                            std::uint32_t);
    Status (*StorageDevice_OpenFormat)(DeviceRecord*, std::uint32_t* outFlag, std::uint32_t, std::uint32_t,
                                       std::uint32_t* outFormat);
    Status (*StorageDevice_TrayControl)(DeviceRecord*, std::uint32_t inAction);
    Status (*Volume_Flush)(std::uint32_t inFormat, ProgressCallback, void* inContext, const std::uint32_t* inThree,
                           const std::uint32_t* inVerify);
    Status (*Volume_Prepare)(std::uint32_t inFormat, ProgressCallback, void* inContext, const std::uint32_t* inThree,
                             const std::uint32_t* inVerify);
};

}  // namespace vtb::ob
