#include "support/MainLoop.h"
#include "support/VideoReader.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/PlayerSupport/NewVideoPlaybackStreamFactory.h"
#include "vtbackend/PlayerSupport/VideoClipTrackPrefetchSource.h"
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"
#include "vtbackend/PlayerSupport/VideoPrefetchController.h"

#include <gtest/gtest.h>

#include <future>
#include <map>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

namespace vtb {
namespace {

using test::MakeVideoFormat;
using test::VideoReader;
using zedevirav::VideoFrame;

constexpr std::int64_t kSampleRate = 48000, kSamplesPerPicture = 1920;
constexpr int kPicturesAhead = 37;  // 1.5 seconds of them

/// A silent player with pictures beside it, 25 a second, on the device that is driven by hand.
class VideoPlaybackThreads : public ::testing::Test {
protected:
    VideoPlaybackThreads() {
        ThreadUtils::Initialize();
        lumaudiodevice::UseManualDevice(
            {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
        controller->SetSource(reader, MakeVideoFormat(), 0, 1000 * kSampleRate, 0);
        stream = NewVideoPlaybackStreamFactory::Create(controller, 0, 0, player->GetMessageQueue());
        player->SetMasterPlaybackStream(
            new zedevirav::AudioPlaybackStream(kSampleRate, 8192, {}, 1000 * kSampleRate, 2, true));
        player->SetVideoPlaybackStream(stream);
        player->SetEndTime(1000 * kSampleRate);
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(player);
    }
    ~VideoPlaybackThreads() override {
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        player.reset();
        stream.reset();
        lumaudiodevice::UseNoDevice();
        ThreadUtils::Terminate();
    }

    static void RunForOnePicture() {
        zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(kSamplesPerPicture);
        lumaudiodevice::RunManualCycle(kSamplesPerPicture, nullptr, nullptr);
    }
    std::int64_t GetPlayedFrame() const { return stream->GetPosition() / stream->GetSampleSize(); }
    /// What a viewer gets for the playing position: null while it is not there.
    boost::shared_ptr<zedevirav::VideoFrameData> GetPicture() const {
        VideoFrame* frame = nullptr;
        return stream->GetFrameBuffer(0, GetPlayedFrame(), &frame) ? frame->data : nullptr;
    }
    int WaitForPicture() const {
        for (;; std::this_thread::yield())
            if (const auto picture = GetPicture()) return VideoReader::GetNumber(*picture);
    }

    test::MainLoop mainLoop;
    const VideoReader::Ptr reader{new VideoReader};
    const boost::intrusive_ptr<VideoPrefetchController> controller{
        new VideoPrefetchController(MakeVideoFormat(), kSampleRate)};
    std::shared_ptr<zedevirav::Player> player = zedevirav::Player::Create();
    boost::intrusive_ptr<VideoPlaybackStream> stream;
};

TEST_F(VideoPlaybackThreads, EveryPictureIsReadOnceWhateverTheRateAndTheUnits) {
    constexpr int kPictures = 150;
    const struct {
        std::int64_t rate, perSeconds, timeScale, offsetInSeconds;
        int buffers;
    } cases[] = {{25, 1, 48000, 0, 37},       {30000, 1001, 30000, 0, 44}, {30000, 1001, 44100, 0, 44},
                 {24000, 1001, 90000, 2, 35}, {1, 1, 48000, 10, 3},        {1000, 1, 48000, 0, 180}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.rate) + "/" + std::to_string(c.perSeconds));
        reader->ForgetAskedFrames();
        controller->SetPositionTimeScale(c.timeScale);
        controller->SetSource(reader, MakeVideoFormat(c.rate, c.perSeconds), 0, 1000 * c.timeScale, 0);
        VideoPrefetchSource source(controller, c.offsetInSeconds * c.timeScale);
        EXPECT_EQ(source.GetNumPrefetchBuffers(), c.buffers);
        EXPECT_EQ(source.GetDuration(), 1000 * c.rate / c.perSeconds);
        source.Start(0, 1);
        for (int i = 0; i < kPictures; ++i) {
            VideoFrame* frame = nullptr;
            ASSERT_EQ(source.GetNextFrame(&frame), i);
            while (frame->state != 1) std::this_thread::yield();
            source.RecycleBuffer(frame);
        }
        std::vector<int> expected(kPictures);
        std::iota(expected.begin(), expected.end(), static_cast<int>(c.offsetInSeconds * c.rate / c.perSeconds));
        EXPECT_EQ(reader->GetAskedFrames(), expected);
    }
}

TEST_F(VideoPlaybackThreads, PicturesFollowTheSoundThroughJumpsLoopsAndStops) {
    player->Play();
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(WaitForPicture(), i);
        RunForOnePicture();
    }
    player->SetPosition(500 * kSamplesPerPicture);
    for (int i = 0; i < 50; ++i) {
        ASSERT_EQ(WaitForPicture(), 500 + i);
        RunForOnePicture();
    }
    player->StopSynchronous(true, true);
    // A loop that has fewer pictures than are read ahead starts, too.
    player->SetLoopBackTime(10 * kSamplesPerPicture);
    player->SetEndTime(15 * kSamplesPerPicture);
    player->SetLooping(true);
    player->SetPosition(10 * kSamplesPerPicture);
    player->Play();
    for (int i = 0; i < 50; ++i) {
        ASSERT_EQ(WaitForPicture(), 10 + i % 5);
        RunForOnePicture();
    }
}

TEST_F(VideoPlaybackThreads, SoundGoesOnWhileAPictureIsLate) {
    std::promise<void> go;
    reader->onRead = [&](int inFrame) {
        if (inFrame == 60) go.get_future().wait();
        return true;
    };
    player->Play();
    while (WaitForPicture() < 59) RunForOnePicture();
    while (GetPlayedFrame() < 200) RunForOnePicture();
    const auto late = GetPicture();
    EXPECT_TRUE(!late || VideoReader::GetNumber(*late) == -1);
    go.set_value();
    int number = -1;
    while (number == -1) {  // those that came too late are left out
        RunForOnePicture();
        number = WaitForPicture();
    }
    EXPECT_EQ(number, GetPlayedFrame());
}

TEST_F(VideoPlaybackThreads, PicturesMayComeOutOfOrderAndAFailureEndsPlayback) {
    reader->isAsync = true;
    player->Play();
    while (reader->GetNumPendingVideoReads() < kPicturesAhead) std::this_thread::yield();
    for (int i = kPicturesAhead - 1; i > 0; --i) reader->Deliver(i, true);
    EXPECT_FALSE(player->IsPlaying());
    reader->Deliver(0, true);
    RunForOnePicture();
    EXPECT_EQ(WaitForPicture(), 1);
    while (reader->GetNumPendingVideoReads() == 0) std::this_thread::yield();
    std::thread([&] { reader->Deliver(kPicturesAhead, false); }).join();
    mainLoop.PumpUntil([&] { return player->IsStopped(); });
}

TEST_F(VideoPlaybackThreads, AShownPictureStaysAsLongAsSomebodyShowsIt) {
    player->Play();
    RunForOnePicture();
    ASSERT_EQ(WaitForPicture(), 1);
    const auto shown = GetPicture();
    for (int i = 0; i < 100; ++i) {
        RunForOnePicture();
        WaitForPicture();
    }
    EXPECT_EQ(VideoReader::GetNumber(*shown), 1);
    player->StopSynchronous(true, true);

    // So do single ones, also while the file is so slow that the next are asked for before the first is there. They lie
    // far from those that are still read ahead.
    constexpr int kFirst = 500;
    reader->isAsync = true;
    std::map<int, boost::shared_ptr<zedevirav::VideoFrameData>> pictures;
    const auto ask = [&](int inFrame) {
        stream->RenderFrame(
            VideoPlaybackStream::Position(inFrame, 25), [&](const auto& inPicture, const auto& inPosition) {
                pictures[static_cast<int>(boost::rational_cast<std::int64_t>(inPosition * 25))] = inPicture;
            });
    };
    for (int i = 0; i < 5; ++i) ask(kFirst + i);
    for (int i = 4; i >= 0; --i) reader->Deliver(kFirst + i, true);
    for (int i = 5; i < 10; ++i) {
        ask(kFirst + i);
        reader->Deliver(kFirst + i, true);
    }
    EXPECT_EQ(pictures.size(), 10u);
    for (const auto& [number, picture] : pictures) EXPECT_EQ(VideoReader::GetNumber(*picture), number);
}

/// Its reads can't be cancelled, and end when the next pictures have been there for long.
TEST_F(VideoPlaybackThreads, APictureThatComesAfterAJumpIsNotDrawnOverALaterOne) {
    reader->isAsync = true;
    player->Play();
    while (reader->GetNumPendingVideoReads() < kPicturesAhead) std::this_thread::yield();
    reader->isAsync = false;
    player->SetPosition(500 * kSamplesPerPicture);
    ASSERT_EQ(WaitForPicture(), 500);
    for (int i = 0; i < kPicturesAhead; ++i) reader->Deliver(i, true);
    for (int i = 0; i < kPicturesAhead; ++i) {
        ASSERT_EQ(WaitForPicture(), 500 + i);
        RunForOnePicture();
    }
}

TEST_F(VideoPlaybackThreads, AClipThatMovesIsSeenWhereItLies) {
    player->Play();
    for (int i = 0; i < 10; ++i) {
        RunForOnePicture();
        WaitForPicture();
    }
    controller->SetSource(reader, MakeVideoFormat(), 0, 1000 * kSampleRate, 100 * kSamplesPerPicture);
    for (int i = 0; i < 50; ++i) {
        while (WaitForPicture() < 100) std::this_thread::yield();  // the old one until the new one is there
        ASSERT_EQ(WaitForPicture(), 110 + i);
        RunForOnePicture();
    }
}

TEST_F(VideoPlaybackThreads, TheViewersSizeReachesTheReader) {
    const struct {
        double factor;
        std::int32_t width, height, scaledWidth, scaledHeight;
    } sizes[] = {{0.5, 1920, 1080, 960, 540}, {0.25, 30, 20, 8, 8}, {1.0, 1921, 1081, 1921, 1081}};
    for (const auto& c : sizes) {
        std::int32_t width = 0, height = 0;
        VideoPlaybackStream::ApplyVideoScalingFactor(c.factor, c.width, c.height, &width, &height);
        EXPECT_EQ(width, c.scaledWidth);
        EXPECT_EQ(height, c.scaledHeight);
    }
    const struct {
        double factor, stored;
        std::int32_t flags, width;
        bool followsPosition;
    } cases[] = {{2.0, 2.0, 0x10000, 32, false}, {1.005, 1.0, 0x10001, 16, true}, {0.0, 1.0, 2, 16, false}};
    for (const auto& c : cases) {
        stream->SetVideoScalingFactor(c.factor, c.flags);
        mainLoop.PumpUntil([&] {
            std::int32_t flags = 0;
            return stream->GetVideoScalingFactor(&flags) == c.stored && flags == c.flags;
        });
        EXPECT_EQ(controller->GetSettings().requestedFormat.GetWidth(), c.width);
        EXPECT_EQ(controller->GetSettings().requestFlags, c.flags);
        EXPECT_EQ(stream->UpdateFrameOnStopped(), c.followsPosition);
    }
}

TEST_F(VideoPlaybackThreads, TheVideoTrackIsAsLongAsTheSession) {
    constexpr std::int64_t kVideoScale = 90000;
    const auto session = MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), kSampleRate);
    const auto track = VideoClipTrack::Create(MakeVideoFormat(), kVideoScale, {});
    session->InsertVideoClipTrack(track, 0);
    const VideoClipTrackPrefetchSource source(session, track, 0);
    EXPECT_EQ(source.GetDuration(), session->GetDuration() / kSamplesPerPicture);
    session->AddVideoClip(VideoClip::CreateClip(0, 3600 * kVideoScale, 0, MakeVideoFormat(), kVideoScale, reader),
                          track);
    EXPECT_GE(source.GetDuration(), 3600 * 25);
    EXPECT_EQ(source.GetDuration(), session->GetDuration() / kSamplesPerPicture);
    EXPECT_EQ(NewVideoPlaybackStreamFactory::Create(session, nullptr, 0, 0, {}), nullptr);
}

}  // namespace
}  // namespace vtb
