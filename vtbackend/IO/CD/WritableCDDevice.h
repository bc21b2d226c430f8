#pragma once

#include "vtbackend/IO/CD/AudioDataProvider.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace vtb {

enum DeviceState : std::int32_t {
    kDeviceState_None = 0,
    kDeviceState_Closed = 1,
    kDeviceState_Unreadable = 2,
    kDeviceState_NotUsable = 3,
    kDeviceState_MediaUnreadable = 4,
    kDeviceState_Busy = 5,
    kDeviceState_NoAudioMedia = 6,
    kDeviceState_MediaKindUnreadable = 7,
    kDeviceState_NotWritable = 8,
    kDeviceState_Ready = 9
};

enum BurnError : std::int32_t {
    kBurnError_None = 0,
    kBurnError_Access = 1,  // somebody else uses the burner
    kBurnError_NotReady = 2,
    kBurnError_OpenFormat = 3,
    kBurnError_FormatInUse = 4,
    kBurnError_CreateFormat = 5,
    kBurnError_NoVolume = 6,
    kBurnError_AddTrack = 7,
    kBurnError_TrackProperty = 8,
    kBurnError_Prepare = 9,  // also when the burner refuses to test only
    kBurnError_Write = 10,
    kBurnError_Stopped = 11
};

enum BurnStage : std::int32_t {
    kBurnStage_Preparing = 0,
    kBurnStage_Writing = 1,
    kBurnStage_Closing = 2,
    kBurnStage_Verifying = 3,
    kBurnStage_Other = 4
};

/// A burner. A burn goes InitializeVolume, AppendTrackSourceInfo for each track, FinalizeVolume, which writes: only
/// then does the burner ask for audio, on threads of its own.
///
/// Settings belong to the main thread, a burn to the thread that begins it. Steps answer false and keep the reason.
class WritableCDDevice : public vidavad::utility::RefCountedObject {
public:
    /// inPercent, and three numbers of the library's. True ends the burn.
    using ProgressFunction =
        boost::function<bool(BurnStage, std::uint32_t inPercent, std::uint32_t, std::uint32_t, std::uint32_t)>;

    WritableCDDevice();
    ~WritableCDDevice() override;
    WritableCDDevice(const WritableCDDevice&) = delete;

    /// Starts over with the same burner, also after it was away. A burn that has begun is given up.
    void Reset();
    DeviceState GetDeviceState();
    bool GetDriveSpeeds(std::vector<std::uint32_t>& outSpeeds);  // in the library's unit
    bool SetDriveSpeed(std::uint32_t inSpeed);
    bool Lock(bool inLock);
    bool Eject();

    std::uint32_t GetNumberOfCopies() const { return mCopies; }  // for the application: each burn makes one
    void SetNumberOfCopies(std::uint32_t inCopies) { mCopies = inCopies; }
    bool IsTestMode() const { return mIsTestMode; }  // everything but the laser
    void SetTestMode(bool inIsTest) { mIsTestMode = inIsTest; }
    bool IsVerify() const { return mIsVerify; }
    void SetVerify(bool inVerify) { mIsVerify = inVerify; }
    bool IsEjectAfterComplete() const { return mIsEjectAfterComplete; }
    void SetEjectAfterComplete(bool inEject) { mIsEjectAfterComplete = inEject; }

    bool SetDiscMediaCatalogNumber(const vidavad::UTF16String& inText);  // 13 characters
    bool SetDiscProperty(CDTextID inID, const vidavad::UTF16String& inText);
    bool SetDiscGenreCode(std::uint16_t inCode);
    bool SetTrackProperty(std::uint32_t inTrack, CDTextID inID, const vidavad::UTF16String& inText);
    bool SetTrackGenreCode(std::uint32_t inTrack, std::uint16_t inCode);

    void SetCDAudioDataFxn(AudioDataProvider::Function inFunction) { mAudioData = std::move(inFunction); }
    void SetCDProgressFxn(ProgressFunction inFunction) { mProgress = std::move(inFunction); }

    bool InitializeVolume(const vidavad::UTF16String& inName);
    /// inTrack comes back to the audio function. The pause counts in sectors; the first track's is two seconds.
    bool AppendTrackSourceInfo(void* inTrack, std::uint64_t inBytes, std::uint32_t inPause, std::uint32_t& outNumber);
    bool FinalizeVolume();
    BurnError GetBurnError(int& outStorageError) const;  // with the library's own number

private:
    friend class WritableCDDeviceManager;
    struct Impl;

    bool Open(std::uint32_t inIndex);
    BurnError WriteVolume();

    const std::unique_ptr<Impl> mImpl;
    AudioDataProvider::Function mAudioData;
    ProgressFunction mProgress;
    std::uint32_t mCopies = 1;
    bool mIsVerify = false, mIsEjectAfterComplete = false, mIsTestMode = false;
};

}  // namespace vtb
