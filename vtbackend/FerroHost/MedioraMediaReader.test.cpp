/*
 * Tests the reader against a made-up engine, and the importer host once with a real wave file. The
 * fixture installs FakeEngine as the host's instance, so Create ends up with the FakeFilm that the
 * test also holds; the test changes its fields to steer the engine and reads from them what the
 * reader asked for. The last test stands outside the fixture and goes through FerroHost, from
 * opening the file to the samples.
 */
#include "vtbackend/FerroHost/MedioraMediaReader.h"

#include "support/TempFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vtm/ImporterHost.h"

#include <gmock/gmock.h>

using namespace vtb;
using namespace zodedezezuriz;
using test::operator+;
using testing::ElementsAre;

namespace {

/// 1000 frames of audio, and full-HD film at 25 frames a second.
struct FakeFilm : vtm::ImporterHostReader {
    std::u16string GetTitle() const override { return u"film"; }
    std::u16string GetFormatName() const override { return u"FILM"; }
    std::u16string GetFormatDescription() const override { return u"A film"; }
    AudioFormat GetAudioFormat() const override { return AudioFormat::CreateDefaultAudioFormat(2, 48000); }
    // The ticks of one sample at 48000 a second, times 1000. The audio frame rate below is given
    // in the same ticks, so the reader gets exactly 1000 frames.
    TickTime GetAudioDuration() const override { return TickTime(1000 * (kTicksPerSecond / 48000)); }
    FrameRate GetAudioFrameRate() const override { return FrameRate(kTicksPerSecond / 48000); }
    bool IsMediaPending(float*) override { return false; }
    bool ReadAudio(std::int64_t inStart, std::int64_t inCount, const std::vector<float*>&,
                   std::int64_t& outRead) override {
        // Counts only and never touches the buffers, so the test can tell what the reader itself
        // wrote into them. A start of 400 leaves 600 frames; a start of 2000 gives -1000, which
        // makes the read fail.
        outRead = std::min<std::int64_t>(inCount, 1000 - inStart);
        return outRead >= 0;
    }
    void CloseAudio() override {}
    // Four seconds, which are 100 frames at 25 a second.
    TickTime GetVideoDuration() const override { return TickTime(kTicksPerSecond * 4); }
    FrameRate GetVideoFrameRate() const override { return videoRate; }
    std::int32_t GetVideoWidth() const override { return 1920; }
    std::int32_t GetVideoHeight() const override { return 1080; }
    PixelAspectRatio GetPixelAspectRatio() const override { return kPixelAspectRatio_Square; }
    PixelFormat GetPixelFormat() const override { return kPixelFormat_UYVY_422_8u; }
    // Neither of the interlaced orders, so the reader describes the film as progressive.
    FieldType GetFieldType() const override { return FieldType::kUnknown; }
    std::u16string GetVideoFormatDescription() const override { return u"HD"; }
    TickTime GetEmbeddedTimecodeStartTime() const override { return TickTime(kTicksPerSecond / 2); }
    // Keeps the last request, for the test to compare with the size it wanted.
    void SetDesiredFrameFormat(const VideoFrameHeader& inHeader, RenderQuality inQuality) override {
        desired = inHeader;
        quality = inQuality;
    }
    // Calls back before it returns, so tests can look at the delivered frames at once without
    // waiting.
    bool ReadVideoFrame(const TickTime& inTime, zedevirav::VideoFrame* inFrame, VideoCallback inCallback) override {
        readTime = inTime;
        inCallback(result, inFrame);
        return true;
    }
    int GetNumPendingVideoReads() const override { return 3; }
    void CancelPendingVideoReads() override {}
    void CloseVideo() override {}
    bool Close() override {
        ++closed;
        return true;
    }
    boost::signals2::signal<void()>& GetMediaChangedSignal() override { return changed; }

    // The reader copies the rate when it is made. A test that changes it has to create a new
    // reader to see the effect.
    FrameRate videoRate = kFrameRate_VideoPAL;
    VideoFrameHeader desired{};
    RenderQuality quality{};
    TickTime readTime;
    // Passed to the callback of each read; anything but 0 stands for a failed one.
    int result = 0;
    // Counts the calls, which shows that the reader closes its engine when it is destroyed.
    int closed = 0;
    boost::signals2::signal<void()> changed;
};

struct FakeEngine : vtm::ImporterHostWrapper {
    explicit FakeEngine(boost::shared_ptr<FakeFilm> inFilm) : film(std::move(inFilm)) {}
    std::vector<vtm::ImportFormat> GetImportFormats() override { return {}; }
    boost::shared_ptr<vtm::ImporterHostReader> OpenFile(const std::u16string& inPath, bool, std::string& ioSettings,
                                                        bool& outCancelled, int& outError, std::u16string& outText,
                                                        std::vector<std::u16string>& outWarnings) override {
        // Changes the settings and gives warnings before it looks at the path, so tests can check
        // that both arrive whether or not the file opens.
        ioSettings += " and more";
        outWarnings = {u"old", u"slow"};
        if (inPath == u"film") return film;
        // Any path but the film's is both cancelled and failed with an error, so one test covers
        // all that Create hands on.
        outCancelled = true;
        outError = 17;
        outText = u"No film";
        return {};
    }
    const boost::shared_ptr<FakeFilm> film;
};

struct MedioraMediaReaderTest : testing::Test {
    // Members are initialised before the body of the constructor runs, so film exists here
    // although it is declared further down.
    MedioraMediaReaderTest() { vtm::ImporterHostWrapper::SetInstance(std::make_unique<FakeEngine>(film)); }
    // The instance is global to the process; taking it away keeps this engine out of the tests
    // that follow.
    ~MedioraMediaReaderTest() override { vtm::ImporterHostWrapper::SetInstance(nullptr); }

    boost::shared_ptr<FakeFilm> film = boost::make_shared<FakeFilm>();
    ExtendedErrorInfo error;
    FerroReaderOpenOptions options;
};

TEST_F(MedioraMediaReaderTest, TellsOfTheFileAndOfShortReads) {
    options.privateSettings = u"mine";
    const auto reader = MedioraMediaReader::Create(u"film", error, options);
    EXPECT_EQ(options.privateSettings, u"mine and more");
    EXPECT_EQ(error.GetWarningText(1), u"slow");
    EXPECT_EQ(reader->GetSampleCount(), 1000);
    EXPECT_EQ(reader->GetVideoFrameCount(), 100);
    EXPECT_EQ(reader->GetEmbeddedTimecodeStartTime(), boost::rational<std::int64_t>(1, 2));
    // A value other than silence, so that samples left alone and samples silenced can be told
    // apart.
    std::vector<float> samples(1000, 0.5f);
    std::int64_t read = 7;
    EXPECT_EQ(reader->ReadChannels(0, 1000, {samples.data()}, read), MediaReader::kExtendedError_Success);
    // From frame 400 only 600 of the 1000 frames are left. Sample 599 is the last one that counts
    // as delivered and keeps its 0.5; from 600 on the reader has written zeros.
    EXPECT_EQ(reader->ReadChannels(400, 1000, {samples.data()}, read), MediaReader::kExtendedError_LengthChanged);
    EXPECT_EQ(read, 600);
    EXPECT_EQ(samples[599], 0.5f);
    EXPECT_EQ(samples[600], 0.0f);
    EXPECT_EQ(samples[999], 0.0f);
    // This read and the one without channels both fail, and the count checked after them is still
    // the 600 of the last read that worked.
    EXPECT_EQ(reader->ReadChannels(2000, 1, {samples.data()}, read), MediaReader::kExtendedError_Failed);
    EXPECT_EQ(reader->ReadChannels(0, 1, {}, read), MediaReader::kExtendedError_Failed);
    EXPECT_EQ(read, 600);
}

TEST_F(MedioraMediaReaderTest, AFailedOpenSaysWhy) {
    EXPECT_FALSE(MedioraMediaReader::Create(u"other", error, options));
    EXPECT_EQ(error.GetErrorCode(), 17);
    EXPECT_EQ(error.GetErrorText(), u"No film");
    EXPECT_EQ(error.GetWarningCount(), 2u);
    EXPECT_TRUE(error.WasCancelled());
    // The number is written out instead of the constant that Create uses, so a change of the
    // constant's value shows up here.
    EXPECT_EQ(error.GetHandlerID(), FerroHost::GetNativeHandlerID(5));
}

TEST_F(MedioraMediaReaderTest, AsksForFramesOfTheWantedSize) {
    const auto reader = MedioraMediaReader::Create(u"film", error, options);
    // Any value but 0, to see that the reader really writes the word.
    int word = 9;
    EXPECT_EQ(reader->GetRequestedVideoFormat(&word), reader->GetVideoFormat());
    EXPECT_EQ(word, 0);
    struct Case {
        int word, width, height, rowBytes, quality;
    };
    // UYVY takes 2 bytes a pixel, so 1920 pixels make rows of 3840 bytes and 960 make 1920. 0x18
    // has 8 in its low four bits and gives an eighth of the size; 3 is no valid reduction and
    // gives the whole frame.
    for (const Case& c : {Case{1, 1920, 1080, 3840, 3}, Case{2, 960, 540, 1920, 2}, Case{0x18, 240, 135, 480, 2},
                          Case{3, 1920, 1080, 3840, 3}}) {
        SCOPED_TRACE(c.word);
        reader->SetRequestedVideoFormat(reader->GetVideoFormat(), c.word);
        EXPECT_THAT(film->desired.frameRect, ElementsAre(0, 0, c.width, c.height));
        EXPECT_EQ(film->desired.rowBytes, c.rowBytes);
        EXPECT_EQ(film->quality, c.quality);
    }
}

TEST_F(MedioraMediaReaderTest, DeliversFramesByTheirNumber) {
    const auto reader = MedioraMediaReader::Create(u"film", error, options);
    zedevirav::VideoFrame frame;
    std::vector<std::pair<int, zedevirav::VideoFrame*>> delivered;
    const auto note = [&](int inNumber, zedevirav::VideoFrame* inFrame) { delivered.emplace_back(inNumber, inFrame); };
    // Frame 50 at 25 frames a second has to be asked for at 2 seconds.
    EXPECT_TRUE(reader->ReadVideoFrameAsync(50, &frame, note));
    EXPECT_EQ(film->readTime.GetTicks(), 2 * kTicksPerSecond);
    // The read still starts and returns true; the failure shows only in the callback, which gets
    // number 51 and null in place of the frame.
    film->result = -1;
    EXPECT_TRUE(reader->ReadVideoFrameAsync(51, &frame, note));
    EXPECT_THAT(delivered, ElementsAre(std::pair(50, &frame), std::pair(51, nullptr)));

    // A default rate stands for a film without one. The reader made above would keep its old rate,
    // so a new one is opened, and its read must not start.
    film->videoRate = FrameRate();
    EXPECT_FALSE(MedioraMediaReader::Create(u"film", error, options)->ReadVideoFrameAsync(0, &frame, note));
}

TEST_F(MedioraMediaReaderTest, ChangesOfTheMediaArePassedOnWhileTheReaderLives) {
    auto reader = MedioraMediaReader::Create(u"film", error, options);
    int changes = 0;
    // The returned connection may be dropped: a plain signals2 connection does not disconnect when
    // it goes out of scope.
    reader->ConnectMediaChanged([&] { ++changes; });
    film->changed();
    EXPECT_EQ(changes, 1);
    // Destroys the reader, which closes the engine and ends its connection to the engine's signal.
    // The film lives on through the fixture, so it can be raised once more to show that nothing
    // arrives.
    reader.reset();
    film->changed();
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(film->closed, 1);
}

TEST(ImporterHost, ReadsPlainWaveFilesAsFloats) {
    test::TempFolder folder;
    test::WriteFile(folder / "a.wav", test::MakeWave(test::MakeFormatChunk(1, 2, 44100, 16) +
                                                     test::MakeChunk("data", {0, 0x40, 0, 0xC0, 0, 0x20, 0, 0})));
    const auto importer = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost);
    FerroFileWrapper file;
    ASSERT_TRUE(FerroHost::Instance().OpenFile(folder / "a.wav", importer, file));
    // Filled with 9, so each 0 expected below must have been written by the read.
    std::vector<float> left(5, 9), right(5, 9);
    std::int64_t read = 0;
    EXPECT_EQ(file.GetMediaReader()->GetSampleCount(), 2);
    // Five frames are asked for and two are there, so the result is 1, LengthChanged, and the last
    // three of each buffer are silence.
    EXPECT_EQ(file.GetMediaReader()->ReadChannels(0, 5, {left.data(), right.data()}, read), 1);
    EXPECT_EQ(read, 2);
    // The samples alternate between the channels in the file and arrive in one buffer for each, as
    // floats.
    EXPECT_THAT(left, ElementsAre(0.5f, 0.25f, 0, 0, 0));
    EXPECT_THAT(right, ElementsAre(-0.5f, 0, 0, 0, 0));

    // The wrapper still has the first file open. After the failed attempt it must hold the reason
    // and no longer offer the old reader.
    EXPECT_FALSE(FerroHost::Instance().OpenFile(folder / "missing.wav", importer, file));
    EXPECT_EQ(file.GetErrorInfo().GetErrorText(), u"The file does not exist.");
    EXPECT_FALSE(file.GetMediaReader());
}

}  // namespace
