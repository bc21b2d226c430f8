#include "vtbackend/AsyncOperations/files/ExtractFromCDOperation.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

constexpr std::uint32_t kSectorsPerRead = 27;

zodedezezuriz::AudioFormat GetFormatOfDisc() {
    auto format =
        zodedezezuriz::AudioFormat::CreateAudioFormat(zodedezezuriz::CreateStereoChannelLayout(), cd::kSampleRate);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    return format;
}

}  // namespace

ExtractFromCDOperation::ExtractFromCDOperation(const vidavad::UTF16String& inProgressDescription,
                                               const vidavad::UTF16String& inGeneralDescription,
                                               boost::intrusive_ptr<CDDevice> inDevice, std::uint32_t inTrack)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mDevice(std::move(inDevice)),
      mFirstSector(mDevice->GetTrackSectorStart(inTrack)),
      mSectorCount(mDevice->GetTrackSectorLength(inTrack)),
      mResult(GetFormatOfDisc()),
      mChannels(cd::kChannels, std::vector<float>(kSectorsPerRead * cd::kFramesPerSector)) {}

/// One that reads a track ends as completed, with what it has. One that still waits would never tell its end.
void ExtractFromCDOperation::Cancel() {
    mIsCanceled = true;
    if (GetOperationStatus() == NotStarted) AsyncOperation::Cancel();
}

std::int64_t ExtractFromCDOperation::GetTrackSamples() const {
    return mSectorCount * cd::kFramesPerSector;
}

void ExtractFromCDOperation::ReleaseSnapshot() {
    mDevice.reset();
}

void ExtractFromCDOperation::Process() {
    mResult.CheckFile();
    if (!ReadTrack())
        Warn(
            vidavad::ZString("$$$/VtBackEnd/ExtractFromCDOperation/TrackIncomplete=The drive could not "
                             "read the track to its end."));
    mResult.Flush();
}

bool ExtractFromCDOperation::ReadTrack() {
    std::vector<std::uint8_t> bytes(kSectorsPerRead * cd::kBytesPerSector);
    for (std::uint32_t done = 0; done < mSectorCount && !mIsCanceled && !mCancelRequested;) {
        const std::uint32_t count = std::min(kSectorsPerRead, mSectorCount - done);
        if (!mDevice->Read(mFirstSector + done, count, bytes.data())) return false;
        WriteSectors(bytes.data(), done * cd::kFramesPerSector, count * cd::kFramesPerSector);
        done += count;
        SetProgress(static_cast<float>(std::uint64_t(done) * 100 / mSectorCount));
    }
    return true;
}

void ExtractFromCDOperation::WriteSectors(const std::uint8_t* inBytes, std::int64_t inPosition, std::int64_t inFrames) {
    const std::vector<float*> channels = {mChannels[0].data(), mChannels[1].data()};
    afs::DeInterleave16Bit(const_cast<std::uint8_t*>(inBytes), channels, static_cast<std::uint64_t>(inFrames), 0,
                           channels.size(), 0, false);
    mResult.Write(inPosition, inFrames, channels.data());
}

void ExtractFromCDOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult.GetSelection();
}

}  // namespace vtb
