#include "vtbackend/FerroHost/FerroReader.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/FerroHost/ChannelSplitter.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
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

FerroOpenResult FerroReader::GetOpenResult() const {
    const std::lock_guard lock(mMutex);
    return mOpenResult;
}

FerroReader::Session FerroReader::GetSession() const {
    const std::lock_guard lock(mMutex);
    return mOpenResult.session;
}

bool FerroReader::HasFlag(std::uint32_t inFlag) const {
    const std::lock_guard lock(mMutex);
    return (mOpenResult.formatFlags & inFlag) != 0;
}

template <class Function>
bool FerroReader::CallWithSession(const Session& inSession, Function inFunction) {
    if (!inSession) return false;
    const std::lock_guard lock(inSession->GetMutex());
    return !inSession->IsClosed() && inFunction(inSession);
}

bool FerroReader::ReadRawSampleBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) {
    UTF16String reason;
    const bool isRead = CallWithSession(GetSession(), [&](const Session& inSession) {
        return inSession->IsValid() && mPlugIn->ReadSamplesRaw(inSession, inOffset, inCount, outBytes, &reason);
    });
    if (!isRead) SetReadError(reason);
    return isRead;
}

std::int64_t FerroReader::LimitToFile(std::int64_t inStart, std::int64_t inCount) const {
    if (HasFlag(ferro::kFormatFlag_ConformUntilEndOfFile)) return inCount;
    return std::clamp<std::int64_t>(mSampleCount - inStart, 0, std::max<std::int64_t>(inCount, 0));
}

/// A plug-in may deliver less than it was asked for. The file ends where it delivers nothing.
MediaReader::ExtendedError FerroReader::ReadSamples(std::int64_t inStart, std::int64_t inCount,
                                                    const std::vector<void*>& outChannels, std::int64_t& outRead) {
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
        const bool succeeded = CallWithSession(GetSession(), [&](const Session& inSession) {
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

MediaReader::ExtendedError FerroReader::ReadRawChannels(std::int64_t inStart, std::int64_t inCount,
                                                        const std::vector<void*>& outChannels, std::int64_t& outRead) {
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
        if (!ReadRawSampleBytes((inStart + done) * frameSize, count * frameSize, frames.get()))
            return kExtendedError_Failed;
        std::vector<void*> channels = SkipBytes(outChannels, done * static_cast<std::int64_t>(sampleSize));
        SplitChannels(frames.get(), static_cast<std::size_t>(count), sampleSize, mFormat.GetChannelCount(), channels);
    }
    outRead = wanted;
    SilenceTail(outChannels, wanted, inCount, type);
    return kExtendedError_Success;
}

FerroReader::FerroReader(boost::intrusive_ptr<FerroPlugin> inPlugIn) : mPlugIn(std::move(inPlugIn)) {}

FerroReader::~FerroReader() {
    FerroReader::Close();
}

bool FerroReader::RunImportSettingsDialog(const UTF16String& inPath,
                                          boost::intrusive_ptr<FerroAudioFileSettings> inSettings,
                                          boost::intrusive_ptr<FerroAudioFileSettings>& outSettings,
                                          void* inParentWindow, bool& outCancelled) const {
    return mPlugIn && mPlugIn->RunImportSettingsDialog(inPath, inSettings, outSettings, inParentWindow, outCancelled);
}

void FerroReader::KeepMetadata() {
    if (const auto session = GetSession()) session->KeepResources();
}

int FerroReader::GetBitRate() const {
    return GetOpenResult().bitRate;
}

UTF16String FerroReader::GetFormatName() {
    const FerroInfo& info = mPlugIn->GetInfo();
    const auto type =
        std::find_if(info.importFileTypes.begin(), info.importFileTypes.end(),
                     [this](const auto& inType) { return mFormatID.empty() || inType.formatID == mFormatID; });
    return type == info.importFileTypes.end() ? info.name : type->title;
}

UTF16String FerroReader::GetFormatDescription() {
    return GetOpenResult().formatDescription;
}

MediaReader::ExtendedError FerroReader::ReadChannels(std::int64_t inStart, std::int64_t inCount,
                                                     const std::vector<void*>& outChannels, std::int64_t& outRead) {
    return HasFlag(ferro::kFormatFlag_RawSamples) ? ReadRawChannels(inStart, inCount, outChannels, outRead)
                                                  : ReadSamples(inStart, inCount, outChannels, outRead);
}

bool FerroReader::CanReadRawSampleBytes(bool& outRealTime) const {
    const FerroOpenResult opened = GetOpenResult();
    const bool isOpen = opened.session && opened.session->IsValid();
    outRealTime = isOpen && (opened.formatFlags & ferro::kFormatFlag_RawSamplesInRealTime);
    return isOpen && (opened.formatFlags & ferro::kFormatFlag_RawSamples);
}

bool FerroReader::ConformUntilEndOfFile() const {
    return HasFlag(ferro::kFormatFlag_ConformUntilEndOfFile);
}

bool FerroReader::DoNotUseXmpHandler() const {
    return HasFlag(ferro::kFormatFlag_DoNotUseXmpHandler);
}

void FerroReader::CloseAudio() {
    CallWithSession(GetSession(), [this](const Session& inSession) {
        mPlugIn->CloseAudio(inSession);
        return true;
    });
}

void FerroReader::SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) {
    {
        const std::lock_guard lock(mMutex);
        mRequestedVideoFormat = inFormat;
    }
    mRequestedDecimation = inDecimation;
}

const VideoFormat& FerroReader::GetRequestedVideoFormat(int* outDecimation) const {
    if (outDecimation) *outDecimation = mRequestedDecimation;
    return mRequestedVideoFormat;
}

bool FerroReader::ReadVideoFrame(int inFrame, VideoFrameContent* outContent) {
    constexpr std::uint32_t kFirstStream = 0;
    UTF16String reason;
    const bool isRead = CallWithSession(GetPictures(), [&](const Session& inSession) {
        const VideoFormat& format = outContent->GetVideoFormat();
        return mPlugIn->ReadVideoFrame(inSession, kFirstStream, static_cast<std::uint32_t>(inFrame), &format,
                                       FrameFlags(mVideoQuality, format), outContent->GetVideoFrameBaseAddress(),
                                       &reason);
    });
    if (!isRead) SetReadError(reason);
    return isRead;
}

UTF16String FerroReader::GetReadError() const {
    const std::lock_guard lock(mMutex);
    return mReadError;
}

void FerroReader::SetReadError(const UTF16String& inText) {
    const std::lock_guard lock(mMutex);
    mReadError = inText;
}

}  // namespace vtb
