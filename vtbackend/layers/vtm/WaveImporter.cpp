/*
 * Opens WAVE files and presents them as media readers that have sound and no picture. OpenFile
 * returns either a reader that owns the file or null with an error. The reader copies title,
 * format and sample count when it is built, so these need no lock and remain available after
 * closing. Reading and closing touch the file itself and take turns through one mutex.
 */
#include "vtbackend/layers/vtm/WaveImporter.h"

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include <algorithm>
#include <mutex>

using namespace vidavad;
using namespace zodedezezuriz;

namespace vtm {

namespace {

AudioFormat DescribeAudio(const wave::WaveReader& inFile) {
    // The default layout follows from the channel count alone; it stays when the file does not
    // label its channels.
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(inFile.GetChannelCount(),
                                                               static_cast<std::int32_t>(inFile.GetSampleRate()));
    const auto& labels = inFile.GetFormat().channelLabels;
    if (!labels.empty()) format.SetChannelLayout({labels.begin(), labels.end()});
    return format;
}

/// Any thread may read.
class WaveImporterReader final : public ImporterHostReader {
public:
    // Members are initialised in the order of their declaration, so mFormat and mSampleCount must
    // stay declared before mFile, which takes inFile away.
    WaveImporterReader(const UTF16String& inPath, std::unique_ptr<wave::WaveReader> inFile)
        : mTitle(filesupport::File(inPath).GetName()),
          mFormat(DescribeAudio(*inFile)),
          mSampleCount(inFile->GetSampleCount()),
          mFile(std::move(inFile)) {}

    UTF16String GetTitle() const override { return mTitle; }
    UTF16String GetFormatName() const override { return u"WAVE"; }
    UTF16String GetFormatDescription() const override { return u"Uncompressed audio"; }
    AudioFormat GetAudioFormat() const override { return mFormat; }
    /// In whole frames of the frame rate, so that it converts back to the exact count.
    TickTime GetAudioDuration() const override {
        const std::int64_t ticks = GetAudioFrameRate().GetTicksPerFrame();
        // The count is limited before the multiplication, so a huge one gives the longest duration
        // of whole frames that fits instead of an overflow.
        return TickTime(std::min(mSampleCount, std::numeric_limits<std::int64_t>::max() / ticks) * ticks);
    }
    FrameRate GetAudioFrameRate() const override {
        // One frame is one sample. GetAudioDuration multiplies by the length of this frame, so the
        // two have to change together. A rate of 0 counts as 1 to avoid a division by zero.
        return FrameRate(kTicksPerSecond / std::max(mFormat.GetSampleRate(), 1));
    }
    bool IsMediaPending(float*) override { return false; }
    bool ReadAudio(std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& outChannels,
                   std::int64_t& outRead) override {
        // Held for the whole read: CloseAudio waits for it, and reads from several threads follow
        // one another.
        std::lock_guard lock(mMutex);
        // Once closed it returns false and leaves outRead alone.
        return mFile && mFile->ReadFloats(inStart, inCount, outChannels, outRead);
    }
    void CloseAudio() override {
        std::lock_guard lock(mMutex);
        mFile.reset();
    }

    // The empty duration tells the host that there is no video; the answers that follow only
    // complete the interface.
    TickTime GetVideoDuration() const override { return {}; }
    FrameRate GetVideoFrameRate() const override { return {}; }
    std::int32_t GetVideoWidth() const override { return 0; }
    std::int32_t GetVideoHeight() const override { return 0; }
    PixelAspectRatio GetPixelAspectRatio() const override { return {}; }
    PixelFormat GetPixelFormat() const override { return {}; }
    FieldType GetFieldType() const override { return FieldType::kUnknown; }
    UTF16String GetVideoFormatDescription() const override { return {}; }
    TickTime GetEmbeddedTimecodeStartTime() const override { return {}; }
    void SetDesiredFrameFormat(const VideoFrameHeader&, RenderQuality) override {}
    bool ReadVideoFrame(const TickTime&, zedevirav::VideoFrame*, VideoCallback) override { return false; }
    int GetNumPendingVideoReads() const override { return 0; }
    void CancelPendingVideoReads() override {}
    void CloseVideo() override {}

    bool Close() override {
        // A second call resets a pointer that is already null, which does nothing.
        CloseAudio();
        return true;
    }
    boost::signals2::signal<void()>& GetMediaChangedSignal() override { return mMediaChanged; }

private:
    const UTF16String mTitle;
    const AudioFormat mFormat;
    const std::int64_t mSampleCount;
    boost::signals2::signal<void()> mMediaChanged;  // never raised: the file does not change

    std::mutex mMutex;                        // guards what follows
    std::unique_ptr<wave::WaveReader> mFile;  // null once closed
};

}  // namespace

std::vector<ImportFormat> WaveImporter::GetImportFormats() {
    return {{0x57415645, u"WAVE", {u"wav", u"bwf", u"rf64"}, u"Uncompressed audio"}};  // "WAVE"
}

// Shows no dialog and does not use the private settings, so it never reports a cancel.
boost::shared_ptr<ImporterHostReader> WaveImporter::OpenFile(const UTF16String& inPath, bool, UTF8String&,
                                                             bool& outCancelled, int& outError,
                                                             UTF16String& outErrorText,
                                                             std::vector<UTF16String>& outWarnings) {
    outCancelled = false;
    wave::WaveOpenResult result;
    std::uint16_t tag = 0;
    auto file = wave::WaveReader::Open(inPath, result, tag);
    // A file can open and still hold samples that do not convert to floats; it is refused as well.
    if (file && file->CanReadFloats()) {
        // A file that ends too soon is still opened, with a warning.
        if (file->EndsEarly()) outWarnings.push_back(wave::kWaveWarning_EndsEarly);
        return boost::make_shared<WaveImporterReader>(inPath, std::move(file));
    }
    outError = -1;
    // When the file did open, the result of Open does not name the reason, so the unsupported tag
    // is reported in its place.
    outErrorText = utility::AsciiToUTF16(wave::DescribeWaveOpenResult(file ? wave::kWaveOpen_UnsupportedTag : result));
    return {};
}

}  // namespace vtm
