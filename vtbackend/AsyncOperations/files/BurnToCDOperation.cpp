/*
 * Burns a CD layout through a device that pulls its audio from this operation by callbacks.
 * Process refuses a layout with an unconformed track, installs the callbacks, runs Burn and turns
 * the outcome into a message. During Burn the device asks OnCDAudioData for the bytes of a track
 * and reports to OnBurnProgress, whose stage decides what DescribeTrack shows. Both callbacks
 * return true to stop the burn. The sample buffers are shared by successive requests and only
 * grow.
 */
#include "vtbackend/AsyncOperations/files/BurnToCDOperation.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/queues/EndOfRun.h"

#include <csignal>
#include <cstring>
#include <utility>

namespace vtb {

namespace {

using vidavad::ZString;

constexpr std::int32_t kUsualRequest = 32 * cd::kFramesPerSector;  // frames
// Shown from the start and again when the burner reports the preparing stage, so both use one
// text.
constexpr const char* kPreparing = "$$$/VtBackEnd/BurnToCDOperation/PreparingCD=Preparing CD...";

}  // namespace

BurnToCDOperation::BurnToCDOperation(boost::intrusive_ptr<WritableCDDevice> inBurner,
                                     boost::intrusive_ptr<CDSequence> inLayout)
    : AsyncOperation(ZString(kPreparing), ZString("$$$/vui/files/BurnAudioDialog/Title=Burn Audio")),
      mBurner(std::move(inBurner)),
      mLayout(std::move(inLayout)) {}

/// Only when the burn begins: until then the burner may write for another operation.
void BurnToCDOperation::InstallCallbacks() {
    // Both functions hold a bare pointer to this operation, so they must be taken out of the
    // burner before the operation is gone. Process does that.
    mBurner->SetCDAudioDataFxn(
        [this](void* inTrack, std::int64_t inPosition, std::uint8_t* outBytes, int inSize, int* outDelivered) {
            return OnCDAudioData(inTrack, inPosition, outBytes, inSize, outDelivered);
        });
    mBurner->SetCDProgressFxn([this](BurnStage inStage, std::uint32_t inPercent, std::uint32_t inA, std::uint32_t inB,
                                     std::uint32_t inC) { return OnBurnProgress(inStage, inPercent, inA, inB, inC); });
}

// The burn works on the snapshot from here on, and track numbers are looked up in it too.
void BurnToCDOperation::TakeSnapshot() {
    mLayout = mLayout->CreateSnapshot();
}

void BurnToCDOperation::ReleaseSnapshot() {
    mLayout.reset();
}

// Relies on FailOperation not returning: after either call the code goes on as if the check had
// passed or the burn had succeeded.
void BurnToCDOperation::Process() {
    // A disc that lacks a track is worth nothing, and can't be written again.
    if (const auto track = mLayout->GetTrackWithoutConformedAudio())
        FailOperation(
            ZString("$$$/VtBackEnd/BurnToCDOperation/TrackNotConformed=Track @0 is too short for a CD, or has "
                    "not been converted to its format. Nothing was written.",
                    vidavad::utility::AsciiToUTF16(std::to_string(mLayout->GetTrackNumberFromCDTrack(track)))));
    InstallCallbacks();
    // Clears the callbacks on every way out of Process, including a failure, so that the burner
    // doesn't call into an operation that has ended.
    const EndOfRun remove([this] {
        mBurner->SetCDAudioDataFxn({});
        mBurner->SetCDProgressFxn({});
    });
    // Makes room before the burn starts, so that requests up to this size allocate nothing while
    // the disc is written. A larger one still grows the buffers.
    ValidateBufferSizes(kUsualRequest);
    // The messages below follow these values, read before Burn and Reset, and not what the burner
    // says afterwards. If both are set, verification decides the text.
    const bool isVerified = mBurner->IsVerify(), isTest = mBurner->IsTestMode();
    if (!Burn()) {
        // Comes before Reset so that the error is read as the burn left it.
        DumpError();
        mBurner->Reset();  // a disc that was begun would keep everybody else from it
        FailOperation(isVerified
                          ? ZString("$$$/VtBackEnd/BurnToCDOperation/VerifyFailed=Verification of the CD failed.")
                      : isTest ? ZString("$$$/VtBackEnd/BurnToCDOperation/TestFailed=The test burn failed.")
                               : ZString("$$$/VtBackEnd/BurnToCDOperation/BurnFailed=The CD failed to burn properly."));
    }
    // A plain burn, neither verified nor a test, leaves mSuccessMessage as it was.
    if (isVerified) {
        mSuccessMessage =
            ZString("$$$/VtBackEnd/BurnToCDOperation/VerifySuccess=The CD was burned and verified successfully.");
    } else if (isTest) {
        mSuccessMessage = ZString("$$$/VtBackEnd/BurnToCDOperation/TestSuccess=The test burn was successful.");
    }
    IgnoreCancel();  // the disc is written
    SetProgress(100.0f);
}

// The volume has to be open before anything is committed to it, and it is finalized only if the
// audio tracks went through.
bool BurnToCDOperation::Burn() {
    if (!mBurner->InitializeVolume(mLayout->GetDiscProperty(kCDText_Title))) return false;
    mLayout->CommitDiscProperties(mBurner);  // a disc without its texts is still the disc
    return mLayout->CommitAudioTracks(mBurner) && mBurner->FinalizeVolume();
}

// The three further numbers aren't used. Only the preparing and closing stages get their text
// here; writing and verifying name a track, so DescribeTrack does it when audio is requested.
bool BurnToCDOperation::OnBurnProgress(BurnStage inStage, std::uint32_t inPercent, std::uint32_t, std::uint32_t,
                                       std::uint32_t) {
    SetProgress(static_cast<float>(inPercent));
    mStage = inStage;
    if (inStage == kBurnStage_Preparing) SetProgressDescription(ZString(kPreparing));
    if (inStage == kBurnStage_Closing)
        SetProgressDescription(ZString("$$$/VtBackEnd/BurnToCDOperation/ClosingCD=Closing CD..."));
    return mCancelRequested;
}

// Position and size come in bytes and are turned into frames. At 4 bytes for a frame of two 16-bit
// samples, 9408 bytes at position 4704 are 2352 frames from 1176 after the start of the track.
// Bytes beyond the last whole frame aren't delivered. When it returns true, outDelivered is left
// untouched.
bool BurnToCDOperation::OnCDAudioData(void* inTrack, std::int64_t inPosition, std::uint8_t* outBytes, int inSize,
                                      int* outDelivered) {
    if (mCancelRequested) return true;
    // inTrack must be the CDTrack itself, since the cast from void* checks nothing. The smart
    // pointer holds the track for the length of the call.
    const boost::intrusive_ptr<CDTrack> track = static_cast<CDTrack*>(inTrack);
    const auto frames = static_cast<std::int32_t>(inSize / cd::kBytesPerFrame);
    // Must come before the pointers below are taken, because growing the vectors may move them.
    ValidateBufferSizes(frames);
    void* const channels[] = {mLeft.data(), mRight.data()};
    // Audio that can't be read must not end as silence on the disc.
    if (!track->conformedAudio->GetAudioData_Native(track->start + inPosition / cd::kBytesPerFrame, frames,
                                                    cd::kChannels, channels, zodedezezuriz::kAudioSampleType_Int16,
                                                    false))
        return true;
    // The audio is read into one buffer for each channel, while the burner takes left and right
    // samples in turn.
    afs::InterleaveNative16Bit(mInterleaved.data(), {channels[0], channels[1]}, static_cast<std::uint64_t>(frames), 0,
                               cd::kChannels, 0, false);
    std::memcpy(outBytes, mInterleaved.data(), static_cast<std::size_t>(frames * cd::kBytesPerFrame));
    *outDelivered = static_cast<int>(frames * cd::kBytesPerFrame);
    DescribeTrack(*track);
    return false;
}

void BurnToCDOperation::DescribeTrack(const CDTrack& inTrack) {
    // Read once, so that the check and the choice of the text see the same stage.
    const BurnStage stage = mStage;
    if (stage != kBurnStage_Writing && stage != kBurnStage_Verifying) return;
    // Verifying is looked at first, so a verified pass isn't described as a test burn. Together
    // with the number, this gives a text like "Burning CD Track 3...".
    const char* const kind =
        stage == kBurnStage_Verifying ? "$$$/VtBackEnd/BurnToCDOperation/ProgressTypeVerifying=Verifying"
        : mBurner->IsTestMode()       ? "$$$/VtBackEnd/BurnToCDOperation/ProgressTypeTestBurning=Test Burning"
                                      : "$$$/VtBackEnd/BurnToCDOperation/ProgressTypeBurning=Burning";
    const std::uint32_t number = mLayout->GetTrackNumberFromCDTrack(const_cast<CDTrack*>(&inTrack));
    SetProgressDescription(ZString("$$$/VtBackEnd/BurnToCDOperation/BurningTrack=@0 CD Track @1...", ZString(kind),
                                   vidavad::utility::AsciiToUTF16(std::to_string(number))));
}

// The three buffers grow together, so the size of mLeft answers for all of them. A smaller request
// changes nothing. mInterleaved holds a sample of each channel for every frame.
void BurnToCDOperation::ValidateBufferSizes(std::int32_t inFrames) {
    const auto frames = static_cast<std::size_t>(inFrames);
    if (frames <= mLeft.size()) return;
    mLeft.resize(frames);
    mRight.resize(frames);
    mInterleaved.resize(frames * cd::kChannels);
}

void BurnToCDOperation::DumpError() const {
    // Shared by all burn operations and passed to the dialog, which can set it; after that, errors
    // are no longer shown for the rest of the process.
    static bool sIsQuiet = false;
    if (sIsQuiet) return;
    int storageError = 0;
    const BurnError burnError = mBurner->GetBurnError(storageError);
    const vidavad::UTF8String text =
        "Volume Error: " + std::to_string(burnError) + ", Storage Error: " + std::to_string(storageError) + "\n";
    // The signal is raised only with a debugger attached, because without one SIGTRAP would by
    // default end the process.
    if (vidavad::debug::BreakAfterAssertDialog(sIsQuiet, "false", text, __FILE__, __LINE__,
                                               "vtb::BurnToCDOperation::DumpError") &&
        vidavad::debug::IsDebuggerAttached())
        std::raise(SIGTRAP);
}

}  // namespace vtb
