/*
 * Burns audio discs through the function table of the burning library. Impl keeps the device
 * record, the handle of the burn that has begun, the audio providers and the last errors; the
 * public methods check their input and work on it. A burn has a fixed order: InitializeVolume
 * takes exclusive access and creates the format, AppendTrackSourceInfo adds tracks, and
 * FinalizeVolume writes them and cleans up. During the writing the library calls back for audio
 * and with its progress. GetBurnError tells afterwards what went wrong.
 */
#include "vtbackend/IO/CD/WritableCDDevice.h"

#include "vtbackend/IO/CD/LoadOBStorage.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/plugin/OBStorage.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <algorithm>
#include <optional>
#include <utility>

namespace vtb {

namespace {

using vidavad::UTF16String;

constexpr std::uint32_t kFirstPause = 150;  // sectors, before the track that the burner numbers 1
constexpr std::size_t kCatalogNumberLength = 13, kISRCLength = 12;

// Both 0 and the number with all bits set stand for no handle.
bool IsHandle(std::uint32_t inHandle) {
    return inHandle != 0 && inHandle != ~std::uint32_t(0);
}

/// The library takes texts by address and leaves them as they are.
ob::TextRecord MakeText(const UTF16String& inText) {
    // The length counts the closing zero: "Title" gives 6. The record only points at the text, so
    // the string has to outlive the call that gets the record.
    return {.length = inText.size() + 1, .text = const_cast<char16_t*>(inText.c_str())};
}

/// The library's stages are in the same order.
BurnStage GetStage(std::uint32_t inStage) {
    const bool isKnown = inStage >= ob::kStage_Preparing && inStage <= ob::kStage_Verifying;
    return isKnown ? static_cast<BurnStage>(inStage - ob::kStage_Preparing) : kBurnStage_Other;
}

/// The answer of a function that gives true to end the burn. No exception may pass through the library: it ends the
/// burn too.
template <class Function>
ob::Status Ask(const Function& inFunction) {
    try {
        return inFunction() ? ob::kStopped : 0;
    } catch (...) {
        vidavad::debug::TraceFailure("A burn ends");
        return ob::kStopped;
    }
}

ob::Status ProvideAudio(std::int64_t inPosition, std::uint8_t* outBytes, std::int32_t inSize,
                        std::int32_t* outDelivered, void* inProvider) {
    // This is the bare address that AppendTrackSourceInfo handed over. Impl's list of providers
    // keeps the object alive until the format is closed.
    const auto& provider = *static_cast<AudioDataProvider*>(inProvider);
    return Ask([&] { return provider.Provide(inPosition, outBytes, inSize, outDelivered); });
}

ob::Status ReportProgress(const std::uint32_t* inKind, std::uint32_t inValue, const ob::ProgressInfo* inInfo,
                          void* inFunction) {
    // 0 lets the burn go on. That is the answer to other kinds of report, to a report without info
    // or with a record too small for the fields read below, and when nobody wants to hear of
    // progress.
    if (*inKind != 1 || !inInfo || inInfo->size < sizeof *inInfo || !inFunction) return 0;
    const auto& function = *static_cast<WritableCDDevice::ProgressFunction*>(inFunction);
    return Ask([&] { return function(GetStage(inInfo->stage), inValue, inInfo->c, inInfo->a, inInfo->b); });
}

}  // namespace

/// The burner as the library sees it.
struct WritableCDDevice::Impl {
    bool IsOpen() const { return IsHandle(device.handle); }

    /// Keeps the library's answer for GetBurnError.
    bool Check(ob::Status inStatus) {
        storageError = inStatus;
        return inStatus == 0;
    }
    // Gives false so that a caller can note the error and return in one statement.
    bool Fail(BurnError inError) {
        burnError = inError;
        return false;
    }

    template <class T>
    ob::Status GetMediaProperty(std::uint32_t inID, T& outValue) {
        // T may be an array: for the 128 speeds, sizeof outValue is 512 bytes. The status goes
        // back without Check, so the questions of GetDeviceState don't overwrite the error kept
        // for GetBurnError.
        std::uint32_t size = 0;
        return GetOBStorage().StorageDevice_GetMediaProperty(&device, inID, sizeof outValue, &outValue, &size, 0, 0, 0,
                                                             0);
    }
    bool SetMediaProperty(std::uint32_t inID, const void* inValue, std::size_t inSize, ob::ValueType inType) {
        // On a closed device this gives false before the library is asked, and storageError stays
        // as it was.
        return IsOpen() && Check(GetOBStorage().StorageDevice_SetMediaProperty(
                               &device, inID, static_cast<std::uint32_t>(inSize), inValue, inType, 0, 0));
    }
    bool SetTrackProperty(std::uint32_t inTrack, std::uint32_t inID, const void* inValue, std::size_t inSize,
                          ob::ValueType inType) {
        return IsHandle(format) &&
               Check(GetOBStorage().Format_SetAudioTrackProperty(
                   format, &inID, inTrack, static_cast<std::uint32_t>(inSize), inValue, inType, 0, 0));
    }

    // The caller decides whether to Check the status. InitializeVolume does; the release after a
    // burn doesn't, so the error of the burn survives it.
    ob::Status SetExclusiveAccess(ob::AccessMode inMode) {
        UTF16String application = u"Corvane Velto", holder(128, u'\0');
        ob::TextRecord holderRecord = MakeText(holder);
        const ob::TextRecord applicationRecord = MakeText(application);
        return GetOBStorage().StorageDevice_ExclusiveAccess(&device, inMode, &applicationRecord, &holderRecord);
    }

    bool ControlTray(ob::TrayAction inAction) {
        // Tray failures don't reach storageError either, so FinalizeVolume can eject without
        // hiding why a burn failed.
        return IsOpen() && GetOBStorage().StorageDevice_TrayControl(&device, inAction) == 0;
    }

    /// Ends a burn that has begun, written or not.
    void CloseFormat() {
        // The format has to be closed before the list is cleared, because until then the library
        // may hold the addresses of the providers.
        if (IsHandle(format)) GetOBStorage().Format_Close(format);
        format = 0;
        providers.clear();
    }

    void Close() {
        // Leaving here also keeps the destructor away from GetOBStorage, which throws where
        // burning is not available.
        if (!IsOpen()) return;
        constexpr std::uint32_t kNotHeld = 1;
        // From here the steps undo the opening from the inside out: tray, format, access, device.
        // Each needs the device handle, so the record is cleared last.
        ControlTray(ob::kTray_Unlock);
        CloseFormat();
        if (device.accessState != kNotHeld) SetExclusiveAccess(ob::kAccess_Release);
        GetOBStorage().StorageDevice_Close(&device);
        device = {};
    }

    bool Open(std::uint32_t inIndex) {
        Close();
        // Noted before the attempt, so that Reset can try the same burner again after a failure.
        index = inIndex;
        std::uint8_t unused[24];
        if (GetOBStorage().OpenStorageDevice(inIndex, &device, unused) != 0) {
            // A failed call may have left something in the record, and IsOpen judges by its
            // handle.
            device = {};
            return false;
        }
        constexpr std::uint32_t kKind = 2, kResourcesFolder = 24;
        // The record below points into this string, so it must live until the property is set.
        const UTF16String resources = vidavad::filesupport::commondirs::ResourcesDir().FullPath();
        const ob::TextRecord folder = MakeText(resources);
        GetOBStorage().Storage_SetProperty(&kKind, kResourcesFolder, &folder, 0, 0, 0);
        return true;
    }

    std::optional<std::uint32_t> index;  // of the burner, also while it is away
    ob::DeviceRecord device;
    std::uint32_t format = 0;                                        // the burn that has begun
    std::vector<boost::intrusive_ptr<AudioDataProvider>> providers;  // the library knows them by address
    BurnError burnError = kBurnError_None;
    ob::Status storageError = 0;
};

WritableCDDevice::WritableCDDevice() : mImpl(std::make_unique<Impl>()) {}

WritableCDDevice::~WritableCDDevice() {
    mImpl->Close();
}

bool WritableCDDevice::Open(std::uint32_t inIndex) {
    return mImpl->Open(inIndex);
}

void WritableCDDevice::Reset() {
    // Does nothing before the first Open. Otherwise the device is closed first, which also ends a
    // burn that has begun.
    if (mImpl->index) mImpl->Open(*mImpl->index);
}

// Goes from the device to its disc and stops at the first obstacle, so a later state implies that
// the earlier checks were passed. It asks the library anew on each call.
DeviceState WritableCDDevice::GetDeviceState() {
    constexpr std::uint32_t kUsable = 3, kWritesAudio = 0x1002;
    constexpr std::uint64_t kFirstWritable = 1, kLastWritable = 4;
    if (!mImpl->IsOpen()) return kDeviceState_Closed;
    std::uint32_t value = 0, state = 0;
    if (!GetDeviceProperty(mImpl->device, ob::kDevice_State, value)) return kDeviceState_Unreadable;
    if (value != kUsable) return kDeviceState_NotUsable;
    GetOBStorage().StorageDevice_GetState(&mImpl->device, &state);
    if (state == ob::kBusyState) return kDeviceState_Busy;
    if (mImpl->GetMediaProperty(ob::kMedia_Abilities, value) != 0) return kDeviceState_MediaUnreadable;
    // Two bits are tested, 0x1000 and 0x0002, and either of them is enough.
    if (!(value & kWritesAudio)) return kDeviceState_NoAudioMedia;
    // The size of the variable is passed on as the size of the answer, so this one has to stay 64
    // bits wide.
    std::uint64_t kind = 0;
    if (mImpl->GetMediaProperty(ob::kMedia_Kind, kind) != 0) return kDeviceState_MediaKindUnreadable;
    return kind >= kFirstWritable && kind <= kLastWritable ? kDeviceState_Ready : kDeviceState_NotWritable;
}

bool WritableCDDevice::GetDriveSpeeds(std::vector<std::uint32_t>& outSpeeds) {
    outSpeeds.clear();
    mImpl->storageError = 0;
    if (GetDeviceState() != kDeviceState_Ready) return false;
    std::uint32_t speeds[128] = {};
    if (!mImpl->Check(mImpl->GetMediaProperty(ob::kMedia_Speeds, speeds))) return false;
    // The speeds end at the first 0. The array starts out zeroed, so a short answer ends by
    // itself, and a full one gives all 128.
    outSpeeds.assign(std::begin(speeds), std::find(std::begin(speeds), std::end(speeds), 0u));
    return !outSpeeds.empty();
}

bool WritableCDDevice::SetDriveSpeed(std::uint32_t inSpeed) {
    return mImpl->SetMediaProperty(ob::kMedia_Speed, &inSpeed, sizeof inSpeed, ob::kValue_Number);
}

bool WritableCDDevice::Lock(bool inLock) {
    return mImpl->ControlTray(inLock ? ob::kTray_Lock : ob::kTray_Unlock);
}

bool WritableCDDevice::Eject() {
    // Unlocks first, whether or not that succeeds; only the ejecting decides the result.
    mImpl->ControlTray(ob::kTray_Unlock);
    return mImpl->ControlTray(ob::kTray_Eject);
}

// Texts

bool WritableCDDevice::SetDiscMediaCatalogNumber(const UTF16String& inText) {
    // Any other length is refused, but a wrong character is not: it becomes "0", so
    // "40-1234567890" is sent as "4001234567890".
    if (inText.size() != kCatalogNumberLength) return false;
    char digits[kCatalogNumberLength];
    std::transform(inText.begin(), inText.end(), digits, [](char16_t inDigit) {
        return inDigit >= u'0' && inDigit <= u'9' ? static_cast<char>(inDigit) : '0';
    });
    // The digits go without a closing zero, 13 bytes in all, unlike the texts below.
    return mImpl->SetMediaProperty(ob::kMedia_CatalogNumber, digits, sizeof digits, ob::kValue_Text);
}

bool WritableCDDevice::SetDiscProperty(CDTextID inID, const UTF16String& inText) {
    // Cleared first, so that a refusal by the checks here leaves 0 and isn't taken for an error of
    // the library.
    mImpl->storageError = 0;
    const bool isNumbered = inID >= kCDText_Title && inID <= kCDText_Sixth;
    if (inText.empty() || !(isNumbered || inID == kCDText_Eighth)) return false;
    // The texts from kCDText_Title to kCDText_Sixth have library numbers in one row: the third one
    // gets kMedia_FirstText + 2. The eighth has a number of its own, and anything else was refused
    // above.
    const std::uint32_t id =
        isNumbered ? ob::kMedia_FirstText + (static_cast<std::uint32_t>(inID) - kCDText_Title) : ob::kMedia_EighthText;
    // The size is in bytes and includes the closing zero: "Mix" takes 4 * 2 = 8.
    return mImpl->SetMediaProperty(id, inText.c_str(), (inText.size() + 1) * sizeof(char16_t), ob::kValue_Text);
}

bool WritableCDDevice::SetDiscGenreCode(std::uint16_t inCode) {
    return mImpl->SetMediaProperty(ob::kMedia_Genre, &inCode, sizeof inCode, ob::kValue_Text);
}

bool WritableCDDevice::SetTrackProperty(std::uint32_t inTrack, CDTextID inID, const UTF16String& inText) {
    mImpl->storageError = 0;
    // Tracks count from 1, so 0 names none.
    if (!inTrack || inText.empty() || inID < kCDText_Title || inID > kCDText_Eighth) return false;
    if (inID == kCDText_ISRC) {
        vidavad::UTF8String code = vidavad::utility::UTF16to8(inText);
        // The code is sent with exactly 12 characters. A short one is filled up, "DEA12" to
        // "DEA120000000", and a long one is cut.
        code.resize(kISRCLength, '0');
        return mImpl->SetTrackProperty(inTrack, ob::kTrack_ISRC, code.data(), kISRCLength, ob::kValue_Text);
    }
    const std::uint32_t id = inID == kCDText_Eighth
                                 ? ob::kTrack_EighthText
                                 : ob::kTrack_FirstText + (static_cast<std::uint32_t>(inID) - kCDText_Title);
    return mImpl->SetTrackProperty(inTrack, id, inText.c_str(), (inText.size() + 1) * sizeof(char16_t),
                                   ob::kValue_Text);
}

bool WritableCDDevice::SetTrackGenreCode(std::uint32_t inTrack, std::uint16_t inCode) {
    mImpl->storageError = 0;
    return inTrack && mImpl->SetTrackProperty(inTrack, ob::kTrack_Genre, &inCode, sizeof inCode, ob::kValue_Text);
}

// The burn

bool WritableCDDevice::InitializeVolume(const UTF16String& inName) {
    mImpl->burnError = kBurnError_None;
    mImpl->storageError = 0;
    // A burn that was begun and never finished is dropped here, together with its providers.
    mImpl->CloseFormat();
    if (!mImpl->IsOpen() || !mImpl->Check(mImpl->SetExclusiveAccess(ob::kAccess_Acquire)))
        return mImpl->Fail(kBurnError_Access);
    if (GetDeviceState() != kDeviceState_Ready) return mImpl->Fail(kBurnError_NotReady);

    const ob::OBStorageFunctions& storage = GetOBStorage();
    std::uint32_t isInUse = 0;
    if (!mImpl->Check(storage.StorageDevice_OpenFormat(&mImpl->device, &isInUse, 0, 0, &mImpl->format)))
        return mImpl->Fail(kBurnError_OpenFormat);
    constexpr std::uint32_t kKind = 0x200000, kTwo = 2;
    const ob::TextRecord name = MakeText(inName);
    if (isInUse) {
        // The library itself reported no error in this case, so storageError stays 0 and burnError
        // alone tells the reason.
        mImpl->burnError = kBurnError_FormatInUse;
    } else if (!mImpl->Check(storage.Format_Create(mImpl->format, &kKind, &kTwo, &name, &kTwo, 0, 0))) {
        mImpl->burnError = kBurnError_CreateFormat;
    } else {
        return true;
    }
    // Both failures above leave an open format behind. Closing it makes a later
    // AppendTrackSourceInfo fail with kBurnError_NoVolume.
    mImpl->CloseFormat();
    return false;
}

bool WritableCDDevice::AppendTrackSourceInfo(void* inTrack, std::uint64_t inBytes, std::uint32_t inPause,
                                             std::uint32_t& outNumber) {
    mImpl->storageError = 0;
    outNumber = 0;
    if (!IsHandle(mImpl->format)) return mImpl->Fail(kBurnError_NoVolume);
    const boost::intrusive_ptr<AudioDataProvider> provider = new AudioDataProvider(mAudioData, inTrack);
    // Stored before the library learns the address, so the provider outlives this method even if
    // the call below fails.
    mImpl->providers.push_back(provider);
    constexpr std::uint32_t kOne = 1, kZero = 0;
    std::uint32_t number = 0;
    if (!mImpl->Check(GetOBStorage().Format_AddAudioTrackFromStream2(mImpl->format, &inBytes, &ProvideAudio,
                                                                     provider.get(), &kOne, &number)))
        return mImpl->Fail(kBurnError_AddTrack);
    // The first track gets 150 sectors whatever the caller asks, which is two seconds at 75
    // sectors per second.
    const std::uint32_t pause = number == 1 ? kFirstPause : inPause;
    if (!mImpl->SetTrackProperty(number, ob::kTrack_Pause, &pause, sizeof pause, ob::kValue_Number) ||
        !mImpl->SetTrackProperty(number, ob::kTrack_Reserved, &kZero, sizeof kZero, ob::kValue_Number))
        return mImpl->Fail(kBurnError_TrackProperty);
    // Until both properties are set the caller sees 0, which no track property method accepts.
    outNumber = number;
    return true;
}

bool WritableCDDevice::FinalizeVolume() {
    mImpl->storageError = 0;
    // The steps after this one run however the writing ended. None of them touches burnError or
    // storageError, so the result below and GetBurnError still speak of the writing.
    mImpl->burnError = WriteVolume();
    mImpl->CloseFormat();
    if (mImpl->IsOpen()) mImpl->SetExclusiveAccess(ob::kAccess_Release);
    // The disc also comes out after a failed burn, but stays in after a test.
    if (!mIsTestMode && mIsEjectAfterComplete) Eject();
    return mImpl->burnError == kBurnError_None;
}

BurnError WritableCDDevice::WriteVolume() {
    if (!IsHandle(mImpl->format)) return kBurnError_NoVolume;
    // The library reads these by address as 32-bit numbers, so the flags are widened first.
    const std::uint32_t isTest = mIsTestMode, isVerify = mIsVerify;
    if (!mImpl->SetMediaProperty(ob::kMedia_TestMode, &isTest, sizeof isTest, ob::kValue_Number) && mIsTestMode)
        return kBurnError_Prepare;  // it would write in earnest

    const ob::OBStorageFunctions& storage = GetOBStorage();
    constexpr std::uint32_t kThree = 3;
    // The address of the member itself is passed, so it stays valid during both calls below.
    // ReportProgress gets it back as inFunction.
    void* const progress = mProgress ? &mProgress : nullptr;
    if (!mImpl->Check(storage.Volume_Prepare(mImpl->format, &ReportProgress, progress, &kThree, &isVerify)))
        return kBurnError_Prepare;
    // The last moment in which ending the burn costs no disc.
    if (mProgress && Ask([&] { return mProgress(kBurnStage_Preparing, 0, 0, 0, 0); }) != 0) return kBurnError_Stopped;
    if (!mImpl->Check(storage.Volume_Flush(mImpl->format, &ReportProgress, progress, &kThree, &isVerify)))
        return mImpl->storageError == ob::kStopped ? kBurnError_Stopped : kBurnError_Write;
    return kBurnError_None;
}

BurnError WritableCDDevice::GetBurnError(int& outStorageError) const {
    // The two errors may stem from different calls: setting a text changes storageError but leaves
    // burnError alone. Ask right after the step that failed.
    outStorageError = mImpl->storageError;
    return mImpl->burnError;
}

}  // namespace vtb
