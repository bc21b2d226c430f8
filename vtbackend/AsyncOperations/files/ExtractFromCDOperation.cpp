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
                             "read all of the track. What is missing is silent."));
    mResult.Flush();
}

/// A scratch costs only the sectors that it covers: they are silent. What can't be read at the end is left out.
bool ExtractFromCDOperation::ReadTrack() {
    bool isWhole = true;
    for (std::uint32_t done = 0; done < mSectorCount && !mIsCanceled && !mCancelRequested;) {
        const std::uint32_t count = std::min(kSectorsPerRead, mSectorCount - done);
        // One bad sector fails the whole read.
        if (!ReadSectors(done, count))
            for (std::uint32_t i = 0; i < count && !mIsCanceled && !mCancelRequested; ++i)
                isWhole &= ReadSectors(done + i, 1);
        done += count;
        SetProgress(static_cast<float>(std::uint64_t(done) * 100 / mSectorCount));
    }
    return isWhole;
}

bool ExtractFromCDOperation::ReadSectors(std::uint32_t inFirst, std::uint32_t inCount) {
    std::vector<std::uint8_t> bytes(inCount * cd::kBytesPerSector);
    if (!mDevice->Read(mFirstSector + inFirst, inCount, bytes.data())) return false;
    const std::vector<std::uint8_t> silence(cd::kBytesPerSector);
    while (mWrittenSectors < inFirst) WriteSectors(silence);
    WriteSectors(bytes);
    return true;
}

void ExtractFromCDOperation::WriteSectors(const std::vector<std::uint8_t>& inBytes) {
    const std::vector<float*> channels = {mChannels[0].data(), mChannels[1].data()};
    const auto sectors = static_cast<std::uint32_t>(inBytes.size() / cd::kBytesPerSector);
    const std::int64_t frames = sectors * cd::kFramesPerSector;
    afs::DeInterleave16Bit(const_cast<std::uint8_t*>(inBytes.data()), channels, static_cast<std::uint64_t>(frames), 0,
                           channels.size(), 0, false);
    mResult.Write(mWrittenSectors * cd::kFramesPerSector, frames, channels.data());
    mWrittenSectors += sectors;
}

void ExtractFromCDOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult.GetSelection();
}

}  // namespace vtb
