/*
 * Opens media files through the importer host and serves them as a MediaReader. Create asks the
 * host for an engine and wraps it; the reader then copies the audio and video format once and
 * passes reads, requests for frame sizes and closing on to the engine. Audio is read at once and
 * filled up with silence, while video frames come through a callback that translates the engine's
 * result into a frame number and a frame or null. A separate function makes a virtual audio file
 * over a reader that can deliver raw bytes.
 */
#include "vtbackend/FerroHost/MedioraMediaReader.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"

#include <algorithm>

using namespace vidavad;
using namespace zodedezezuriz;

namespace vtb {

namespace {

VideoFormat DescribeVideo(const vtm::ImporterHostReader& inEngine) {
    VideoFormat format;
    format.SetFrameRate(inEngine.GetVideoFrameRate());
    format.SetSize(inEngine.GetVideoWidth(), inEngine.GetVideoHeight());
    format.SetPixelAspectRatio(inEngine.GetPixelAspectRatio());
    format.SetPixelType(inEngine.GetPixelFormat());
    const FieldType fields = inEngine.GetFieldType();
    // Only the two known field orders count as interlaced. Whatever else the engine reports,
    // unknown included, becomes progressive.
    const bool isInterlaced = fields == FieldType::kUpperFirst || fields == FieldType::kLowerFirst;
    format.SetFieldType(isInterlaced ? fields : FieldType::kProgressive);
    return format;
}

struct Decimation {
    std::int32_t factor;
    RenderQuality quality;
};

// Only the low four bits are looked at: 0x18 gives 8, an eighth of the size at reduced quality.
// Values that are no valid reduction, such as 0 or 3, give the whole frame at normal quality, so
// the factor is never 0 and DescribeFrame can divide by it.
Decimation DecodeDecimation(int inWord) {
    constexpr int kFactorMask = 0xF;
    constexpr RenderQuality kNormal{3}, kReduced{2};
    const int factor = inWord & kFactorMask;
    const bool isReduced = factor == 2 || factor == 4 || factor == 8;
    return isReduced ? Decimation{factor, kReduced} : Decimation{1, kNormal};
}

VideoFrameHeader DescribeFrame(const VideoFormat& inFormat, std::int32_t inFactor) {
    constexpr std::int32_t kUnknownRowBytes = -128;
    // Whole-number division drops a remainder: 1920 by 1080 with factor 8 gives 240 by 135, but a
    // height of 1081 gives 135 too.
    const std::int32_t width = inFormat.GetWidth() / inFactor, height = inFormat.GetHeight() / inFactor;
    const PixelFormat& pixels = inFormat.GetPixelType();
    VideoFrameHeader header{};
    header.pixelFormat = pixels;
    // The first two entries stay 0 from the initialisation above, so the rectangles start at the
    // origin and these entries are both the far edges and the size.
    header.frameRect[2] = header.dataRect[2] = width;
    header.frameRect[3] = header.dataRect[3] = height;
    // Row bytes follow from the reduced width, not from that of the file. A compressed format has
    // no fixed row length and gets the marker value.
    header.rowBytes =
        IsUncompressedPixelFormat(pixels) ? UncompressedPixelFormatRowBytes(pixels, width) : kUnknownRowBytes;
    header.aspectNumerator = inFormat.GetPixelAspectRatio().GetNumerator();
    header.aspectDenominator = inFormat.GetPixelAspectRatio().GetDenominator();
    header.colorSpace = GetDefaultColorSpace();
    return header;
}

}  // namespace

boost::intrusive_ptr<MedioraMediaReader> MedioraMediaReader::Create(const UTF16String& inPath,
                                                                    ExtendedErrorInfo& outError,
                                                                    FerroReaderOpenOptions& ioOptions) {
    // The engine takes the settings as UTF-8 and may change them. They are written back before the
    // result is looked at, so the caller gets the changed settings also when the file was not
    // opened.
    UTF8String privateSettings = utility::UTF16to8(ioOptions.privateSettings);
    int errorCode = 0;
    UTF16String errorText;
    std::vector<UTF16String> warnings;
    auto engine = vtm::ImporterHostWrapper::Instance().OpenFile(inPath, ioOptions.allowDialogs, privateSettings,
                                                                ioOptions.cancelled, errorCode, errorText, warnings);
    ioOptions.privateSettings = utility::UTF8to16(privateSettings);
    // Warnings are handed on in both cases; a file that opened may have some too.
    for (const UTF16String& warning : warnings) outError.AddWarning(warning, false);
    if (engine) return new MedioraMediaReader(std::move(engine));

    outError.SetHandlerID(FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost));
    outError.SetErrorCode(errorCode);
    outError.SetErrorText(errorText);
    if (ioOptions.cancelled) outError.SetWasCancelled();
    return {};
}

// The engine may be raising its signal while this reader goes away, so the slot shares the reader's signal and knows
// nothing of the reader.
MedioraMediaReader::MedioraMediaReader(boost::shared_ptr<vtm::ImporterHostReader> inEngine)
    : mEngine(std::move(inEngine)),
      mAudioFormat(mEngine->GetAudioFormat()),
      mVideoFormat(DescribeVideo(*mEngine)),
      mEngineConnection(mEngine->GetMediaChangedSignal().connect([signal = mMediaChanged] { (*signal)(); })) {
    // The class is named because a virtual call made during construction goes no further than this
    // class anyway. From here on the engine and GetRequestedVideoFormat agree on the file's own
    // format at full size.
    MedioraMediaReader::SetRequestedVideoFormat(mVideoFormat, 0);
}

MediaReader::ExtendedError MedioraMediaReader::ReadChannels(std::int64_t inStart, std::int64_t inCount,
                                                            const std::vector<void*>& outChannels,
                                                            std::int64_t& outRead) {
    // The failures here and below leave outRead as it was, because the engine counts into a local
    // variable.
    if (outChannels.empty()) return kExtendedError_Failed;
    std::vector<float*> channels;
    for (void* channel : outChannels) channels.push_back(static_cast<float*>(channel));
    std::int64_t read = 0;
    if (!mEngine->ReadAudio(inStart, inCount, channels, read)) return kExtendedError_Failed;
    outRead = read;
    // A negative count is taken as 0, so the whole buffer is silenced. When 1000 frames are asked
    // for and 600 are read, the last 400 become silence and the result is LengthChanged.
    SilenceTail(outChannels, std::max<std::int64_t>(read, 0), inCount, kAudioSampleType_Float32);
    return read < inCount ? kExtendedError_LengthChanged : kExtendedError_Success;
}

bool MedioraMediaReader::CanReadRawSampleBytes(bool& outRealTime) const {
    // The two answers are independent: audio can be read fast enough to play, but only as floats
    // through ReadChannels. CreateVirtualAudioFileFromMediaReader therefore gives null for this
    // reader.
    outRealTime = true;
    return false;
}

void MedioraMediaReader::SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) {
    // The undecoded word is kept so that GetRequestedVideoFormat returns just what was asked for,
    // while the engine gets the decoded factor and quality.
    mRequestedVideoFormat = inFormat;
    mRequestedDecimation = inDecimation;
    const Decimation decimation = DecodeDecimation(inDecimation);
    mEngine->SetDesiredFrameFormat(DescribeFrame(inFormat, decimation.factor), decimation.quality);
}

const VideoFormat& MedioraMediaReader::GetRequestedVideoFormat(int* outDecimation) const {
    if (outDecimation) *outDecimation = mRequestedDecimation;
    return mRequestedVideoFormat;
}

bool MedioraMediaReader::ReadVideoFrameAsync(int inFrame, zedevirav::VideoFrame* outFrame,
                                             VideoFrameReadCallback inCallback) {
    const VideoFormat::Rate& rate = mVideoFormat.GetFrameRate();
    // A file without a frame rate has no time for a frame, and dividing by a rate of zero would
    // throw. The callback is not called in this case.
    if (rate.numerator() == 0) return false;
    // Computed as a fraction: frame 50 at 25 frames a second is at exactly 2 seconds.
    const TickTime time = RatioTimeToTime(VideoFormat::Rate(inFrame) / rate);
    // The engine reports a result, 0 for success; readers tell which frame it was, without the frame when it failed.
    return mEngine->ReadVideoFrame(
        time, outFrame, [inFrame, callback = std::move(inCallback)](int inResult, zedevirav::VideoFrame* inDelivered) {
            callback(inFrame, inResult == 0 ? inDelivered : nullptr);
        });
}

boost::intrusive_ptr<afs::VirtualAudioFile> CreateVirtualAudioFileFromMediaReader(
    const UTF16String& inPath, boost::intrusive_ptr<MediaReader> inReader) {
    constexpr std::uint32_t kReadInPlace = 0;
    const AudioFormat format = inReader ? inReader->GetFormat() : AudioFormat();
    std::int64_t byteCount = 0;
    if (inReader) {
        bool realTime = false;
        const bool knowsType = GetBytesPerSample(format.GetSampleType()) > 0;
        // An unknown sample type has no size from which the file's length could be computed. The
        // real-time answer is required by the call but makes no difference here.
        if (!inReader->CanReadRawSampleBytes(realTime) || !knowsType) return nullptr;
        const auto frameSize = static_cast<std::int64_t>(format.GetSampleAlignment());
        // The product is frames times bytes per frame, 4000 for 1000 frames of 4 bytes. The
        // builtin returns true when it does not fit into 64 bits, and then there is no file rather
        // than one with a wrong length.
        if (__builtin_mul_overflow(inReader->GetSampleCount(), frameSize, &byteCount)) return nullptr;
    }
    // No reader and a reader with no samples both end up with 0 bytes here, and get the temporary
    // file.
    const auto file = byteCount == 0 ? afs::AudioFileSystem::AudioFileCreate(0, false)
                                     : afs::AudioFileSystem::AudioFileOpen(inPath, byteCount, kReadInPlace, inReader);
    // Without a reader this is a default AudioFormat.
    if (file) file->SetFormat(format);
    return file;
}

}  // namespace vtb
