#include "vtbackend/FerroHost/FerroReader.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/FerroHost/ChannelSplitter.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReaderImpl.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/plugin/ferro.h"

#include <algorithm>
#include <limits>
#include <memory>

using namespace vidavad;
using namespace zodedezezuriz;

namespace vtb {

namespace {

constexpr std::int64_t kMaxRawFrames = 0x7FFFFFFF;
constexpr std::int64_t kRawPieceBytes = 256 << 10;  // stays in the processor's cache on its way into the channels

std::vector<void*> SkipBytes(std::vector<void*> inChannels, std::int64_t inBytes) {
    for (void*& channel : inChannels)
        if (channel) channel = static_cast<std::uint8_t*>(channel) + inBytes;
    return inChannels;
}

std::uint32_t FrameFlags(RenderQuality inQuality, const VideoFormat& inFormat) {
    std::uint32_t flags = 0;
    if (inQuality == 1 || inQuality == 2) flags = ferro::kVideoFrameFlag_Draft;
    if (inQuality == 4 || inQuality == 5) flags = ferro::kVideoFrameFlag_HighQuality;
    if (inFormat.GetFerroPixelType() == ferro::kVideoPixelType_XRGB_4444_8u) flags |= ferro::kVideoFrameFlag_XRGB;
    return flags;
}

}  // namespace

bool FerroReader::Impl::ReadRaw(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    UTF16String reason;
    const bool isRead = CallWithSession([&](const Session& inSession) {
        return inSession->IsValid() && mPlugIn->ReadSamplesRaw(inSession, inOffset, inCount, outBytes, &reason);
    });
    if (!isRead) SetReadError(reason);
    return isRead;
}

std::int64_t FerroReader::Impl::LimitToFile(std::int64_t inStart, std::int64_t inCount) const {
    if (HasFlag(ferro::kFormatFlag_ConformUntilEndOfFile)) return inCount;
    return std::clamp<std::int64_t>(mSampleCount - inStart, 0, std::max<std::int64_t>(inCount, 0));
}

/// A plug-in may deliver less than it was asked for. The file ends where it delivers nothing.
MediaReader::ExtendedError FerroReader::Impl::ReadSamples(std::int64_t inStart, std::int64_t inCount,
                                                          const std::vector<void*>& outChannels,
                                                          std::int64_t& outRead) {
    outRead = 0;
    if (inStart < 0 || !GetSession()) return kExtendedError_Failed;
    constexpr std::int64_t kNotTold = std::numeric_limits<std::int64_t>::max();
    const AudioSampleType type = mFormat.GetSampleType();
    const auto sampleSize = static_cast<std::int32_t>(GetBytesPerSample(type));
    std::int64_t wanted = LimitToFile(inStart, inCount), newSampleCount = kNotTold, read = 0;
    bool hasEnded = false;
    while (read < wanted && !hasEnded) {
        std::int64_t delivered = 0;
        UTF16String reason;
        const bool succeeded = CallWithSession([&](const Session& inSession) {
            return mPlugIn->ReadSamples(inSession, inStart + read, wanted - read,
                                        SkipBytes(outChannels, read * sampleSize), sampleSize, delivered,
                                        newSampleCount, &reason);
        });
        if (!succeeded) {
            SetReadError(reason);
            return kExtendedError_Failed;
        }
        read += std::clamp<std::int64_t>(delivered, 0, wanted - read);
        hasEnded = delivered <= 0;
        wanted = std::clamp(newSampleCount - inStart, read, wanted);
    }
    outRead = read;
    SilenceTail(outChannels, read, inCount, type);
    if (newSampleCount != kNotTold) {
        mSampleCount = std::max<std::int64_t>(newSampleCount, 0);
        mSettings->SetSampleCount(mSampleCount);
    }
    return hasEnded || newSampleCount != kNotTold ? kExtendedError_LengthChanged : kExtendedError_Success;
}

MediaReader::ExtendedError FerroReader::Impl::ReadRawChannels(std::int64_t inStart, std::int64_t inCount,
                                                              const std::vector<void*>& outChannels,
                                                              std::int64_t& outRead) const {
    if (inCount > kMaxRawFrames) return kExtendedError_Failed;
    outRead = 0;
    const AudioSampleType type = mFormat.GetSampleType();
    const std::size_t sampleSize = GetBytesPerSample(type);
    const auto channelCount = static_cast<std::int64_t>(mFormat.GetChannelCount());
    const auto frameSize = static_cast<std::int64_t>(mFormat.GetSampleAlignment());
    if (inCount < 1 || frameSize == 0) return kExtendedError_Failed;
    const std::int64_t lastStart = std::numeric_limits<std::int64_t>::max() / frameSize - inCount;  // in bytes it fits
    if (inStart < 0 || inStart > lastStart) return kExtendedError_Failed;

    const std::int64_t wanted = LimitToFile(inStart, inCount);
    const std::int64_t framesPerPiece = std::clamp<std::int64_t>(kRawPieceBytes / frameSize, 1, inCount);
    const auto frames =
        std::make_unique_for_overwrite<std::uint8_t[]>(static_cast<std::size_t>(framesPerPiece * frameSize));
    for (std::int64_t done = 0; done < wanted; done += framesPerPiece) {
        const std::int64_t count = std::min(framesPerPiece, wanted - done);
        // Should a plug-in leave some out without a word, then what was in memory before is no audio.
        FillWithSilence(frames.get(), count * channelCount, type);
        if (!ReadRaw((inStart + done) * frameSize, count * frameSize, frames.get())) return kExtendedError_Failed;
        std::vector<void*> channels = SkipBytes(outChannels, done * static_cast<std::int64_t>(sampleSize));
        SplitChannels(frames.get(), static_cast<std::size_t>(count), sampleSize, mFormat.GetChannelCount(), channels);
    }
    outRead = wanted;
    SilenceTail(outChannels, wanted, inCount, type);
    return kExtendedError_Success;
}

FerroReader::FerroReader(boost::intrusive_ptr<FerroPlugin> inPlugIn)
    : mImpl(std::make_unique<Impl>(std::move(inPlugIn))) {}

FerroReader::~FerroReader() {
    mImpl->CloseAll();
}

int FerroReader::Initialize(const UTF16String& inPath, ExtendedErrorInfo& outError,
                            boost::intrusive_ptr<FerroAudioFileSettings>& ioSettings, void* inParentWindow,
                            FerroReaderOpenOptions& ioOptions) {
    return mImpl->Open(inPath, outError, ioSettings, inParentWindow, ioOptions);
}

bool FerroReader::RunImportSettingsDialog(const UTF16String& inPath,
                                          boost::intrusive_ptr<FerroAudioFileSettings> inSettings,
                                          boost::intrusive_ptr<FerroAudioFileSettings>& outSettings,
                                          void* inParentWindow, bool& outCancelled) const {
    return mImpl->mPlugIn &&
           mImpl->mPlugIn->RunImportSettingsDialog(inPath, inSettings, outSettings, inParentWindow, outCancelled);
}

bool FerroReader::ReadRawSampleBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) {
    return mImpl->ReadRaw(inOffset, inCount, outBytes);
}

UTF16String FerroReader::GetOpener() const {
    return mImpl->mOpener;
}

bool FerroReader::FollowName() {
    return mImpl->FollowName();
}

void FerroReader::KeepMetadata() {
    if (const auto session = mImpl->GetSession()) session->KeepResources();
}

void FerroReader::Quiet() {
    mImpl->LetGoOfFile();
}

void FerroReader::ReOpenWaveFileForRead() {
    mImpl->TakeFileBack();
}

boost::signals2::connection FerroReader::ConnectMediaChanged(const boost::signals2::signal<void()>::slot_type& inSlot) {
    return mImpl->mMediaChanged.connect(inSlot);
}

UTF16String FerroReader::GetTitle() {
    return mImpl->mTitle;
}

const AudioFormat& FerroReader::GetFormat() const {
    return mImpl->mFormat;
}

std::int64_t FerroReader::GetSampleCount() const {
    return mImpl->mSampleCount;
}

int FerroReader::GetBitRate() const {
    return mImpl->GetOpenResult().bitRate;
}

UTF16String FerroReader::GetFormatName() {
    const FerroInfo& info = mImpl->mPlugIn->GetInfo();
    const auto type = std::find_if(
        info.importFileTypes.begin(), info.importFileTypes.end(),
        [this](const auto& inType) { return mImpl->mFormatID.empty() || inType.formatID == mImpl->mFormatID; });
    return type == info.importFileTypes.end() ? info.name : type->title;
}

UTF16String FerroReader::GetFormatDescription() {
    return mImpl->GetOpenResult().formatDescription;
}

bool FerroReader::IsMediaPending(float*) const {
    return false;
}

MediaReader::ExtendedError FerroReader::ReadChannels(std::int64_t inStart, std::int64_t inCount,
                                                     const std::vector<void*>& outChannels, std::int64_t& outRead) {
    return mImpl->HasFlag(ferro::kFormatFlag_RawSamples)
               ? mImpl->ReadRawChannels(inStart, inCount, outChannels, outRead)
               : mImpl->ReadSamples(inStart, inCount, outChannels, outRead);
}

bool FerroReader::CanReadRawSampleBytes(bool& outRealTime) const {
    const FerroOpenResult opened = mImpl->GetOpenResult();
    const bool isOpen = opened.session && opened.session->IsValid();
    outRealTime = isOpen && (opened.formatFlags & ferro::kFormatFlag_RawSamplesInRealTime);
    return isOpen && (opened.formatFlags & ferro::kFormatFlag_RawSamples);
}

bool FerroReader::ConformUntilEndOfFile() const {
    return mImpl->HasFlag(ferro::kFormatFlag_ConformUntilEndOfFile);
}

bool FerroReader::DoNotUseXmpHandler() const {
    return mImpl->HasFlag(ferro::kFormatFlag_DoNotUseXmpHandler);
}

void FerroReader::CloseAudio() {
    mImpl->CallWithSession([this](const Impl::Session& inSession) {
        mImpl->mPlugIn->CloseAudio(inSession);
        return true;
    });
}

int FerroReader::GetVideoFrameCount() const {
    return static_cast<int>(mImpl->mVideoFrameCount);
}

const VideoFormat& FerroReader::GetVideoFormat() const {
    return mImpl->mVideoFormat;
}

boost::rational<std::int64_t> FerroReader::GetEmbeddedTimecodeStartTime() {
    return 0;
}

void FerroReader::SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) {
    {
        const std::lock_guard lock(mImpl->mMutex);
        mImpl->mRequestedVideoFormat = inFormat;
    }
    mImpl->mRequestedDecimation = inDecimation;
}

const VideoFormat& FerroReader::GetRequestedVideoFormat(int* outDecimation) const {
    if (outDecimation) *outDecimation = mImpl->mRequestedDecimation;
    return mImpl->mRequestedVideoFormat;
}

UTF16String FerroReader::GetVideoFormatDescription() {
    return mImpl->mVideoFormatDescription;
}

void FerroReader::SetVideoQuality(RenderQuality inQuality) {
    mImpl->mVideoQuality = inQuality;
}

RenderQuality FerroReader::GetVideoQuality() {
    return mImpl->mVideoQuality;
}

bool FerroReader::ReadVideoFrame(int inFrame, VideoFrameContent* outContent) {
    UTF16String reason;
    const bool isRead = mImpl->CallWithPictures([&](const Impl::Session& inSession) {
        constexpr std::uint32_t kFirstStream = 0;
        const VideoFormat& format = outContent->GetVideoFormat();
        return mImpl->mPlugIn->ReadVideoFrame(inSession, kFirstStream, static_cast<std::uint32_t>(inFrame), &format,
                                              FrameFlags(mImpl->mVideoQuality, format),
                                              outContent->GetVideoFrameBaseAddress(), &reason);
    });
    if (!isRead) mImpl->SetReadError(reason);
    return isRead;
}

void FerroReader::CloseVideo() {}

bool FerroReader::Close() {
    return mImpl->CloseAll();
}

UTF16String FerroReader::GetReadError() const {
    return mImpl->GetReadError();
}

}  // namespace vtb
