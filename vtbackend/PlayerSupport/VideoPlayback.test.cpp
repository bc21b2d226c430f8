#include "support/MainLoop.h"
#include "support/ManualClock.h"
#include "support/VideoReader.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"
#include "vtbackend/PlayerSupport/NewVideoPlaybackStreamFactory.h"
#include "vtbackend/PlayerSupport/VideoClipTrackPrefetchSource.h"
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <future>
#include <map>
#include <memory>
#include <numeric>
#include <random>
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

/// A silent player with pictures beside it, at first 25 a second, on the device that is driven by hand.
class VideoPlaybackThreads : public ::testing::Test {
protected:
    VideoPlaybackThreads() {
        ThreadUtils::Initialize();
        lumaudiodevice::UseManualDevice(
            {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
        LoadFilm(MakeVideoFormat());
    }
    ~VideoPlaybackThreads() override {
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        player.reset();
        stream.reset();
        reader->ForgetPending();
        lumaudiodevice::UseNoDevice();
        ThreadUtils::Terminate();
    }

    void LoadFilm(const VideoFormat& inFormat) {
        controller = new VideoPrefetchController(inFormat, kSampleRate);
        controller->SetSource(reader, inFormat, 0, 1000 * kSampleRate, 0);
        player = zedevirav::Player::Create();
        stream = NewVideoPlaybackStreamFactory::Create(controller, 0, 0, player->GetMessageQueue());
        player->SetMasterPlaybackStream(
            new zedevirav::AudioPlaybackStream(kSampleRate, 8192, {}, 1000 * kSampleRate, 2, true));
        player->SetVideoPlaybackStream(stream);
        player->SetEndTime(1000 * kSampleRate);
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(player);
    }
    static void Run(std::int64_t inSamples) {
        zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(static_cast<std::uint32_t>(inSamples));
        lumaudiodevice::RunManualCycle(static_cast<std::uint32_t>(inSamples), nullptr, nullptr);
    }
    static void RunForOnePicture() { Run(kSamplesPerPicture); }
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
    boost::intrusive_ptr<VideoPrefetchController> controller;
    std::shared_ptr<zedevirav::Player> player;
    boost::intrusive_ptr<VideoPlaybackStream> stream;
};

TEST_F(VideoPlaybackThreads, EveryPictureIsReadOnceWhateverTheRateAndTheUnits) {
    constexpr int kPictures = 150;
    const struct {
        std::int64_t rate, perSeconds, timeScale, offsetInSeconds;
        int buffers;
    } cases[] = {{25, 1, 48000, 0, 37},       {30000, 1001, 30000, 0, 44}, {30000, 1001, 44100, 0, 44},
                 {24000, 1001, 90000, 2, 35}, {1, 1, 48000, 10, 3},        {1000, 1, 48000, 0, 93}};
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
        const VideoFormat::Rate middleOfFirst =
            VideoFormat::Rate(c.rate, c.perSeconds) * c.offsetInSeconds + VideoFormat::Rate(1, 2);
        std::iota(expected.begin(), expected.end(), boost::rational_cast<int>(middleOfFirst));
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

TEST_F(VideoPlaybackThreads, InAPauseThePictureFollowsTheCursorWhereverPlaybackWouldGoOn) {
    player->SetEndTime(15 * kSamplesPerPicture);
    for (const bool loops : {true, false}) {
        player->SetLoopBackTime(10 * kSamplesPerPicture);
        player->SetLooping(loops);
        player->SetStopAtEndTime(true);
        player->SetPosition(10 * kSamplesPerPicture);
        player->Play();
        RunForOnePicture();
        player->Pause();
        for (const int picture : {500, 3, 15, 12, 14}) {
            player->SetPosition(picture * kSamplesPerPicture + 1);
            ASSERT_EQ(WaitForPicture(), picture) << loops;
        }
        player->Unpause();
        RunForOnePicture();
        EXPECT_EQ(WaitForPicture(), loops ? 10 : 15);
        player->StopSynchronous(true, true);
    }
}

/// Does what people do to a film while it plays, and looks whether the picture is that of the sound.
TEST_F(VideoPlaybackThreads, PicturesMatchTheSoundAtEveryRateAndSpeed) {
    const VideoFormat::Rate rates[] = {{24000, 1001}, 24, 25, {30000, 1001}, 30, 48, 50, {60000, 1001}, 60, 1000};
    constexpr float kSpeeds[] = {1.0f, -1.0f, 0.5f, 2.0f, -4.0f, 8.0f};
    constexpr int kMostShown = 60;  // a second; of what passes faster only some is read
    std::mt19937 random(1);
    const auto upTo = [&](std::int64_t inMost) {
        return std::uniform_int_distribution<std::int64_t>(0, inMost)(random);
    };
    for (const VideoFormat::Rate& rate : rates) {
        SCOPED_TRACE(boost::rational_cast<double>(rate));
        const VideoFormat format = MakeVideoFormat(rate.numerator(), rate.denominator());
        const auto toPicture = [&](std::int64_t inPosition) {
            return boost::rational_cast<std::int64_t>(VideoFormat::Rate(inPosition, kSampleRate) * rate);
        };
        LoadFilm(format);
        float speed = 1.0f;
        std::int64_t slipped = 0;
        const boost::function<void()> actions[] = {
            [&] { player->SetPosition(upTo(100 * kSampleRate)); },
            [&] {
                const std::int64_t start = upTo(100 * kSampleRate);
                player->SetLoopBackTime(start);
                player->SetEndTime(start + 1 + upTo(upTo(1) ? kSampleRate / 10 : 3 * kSampleRate));
                player->SetLooping(true);
                player->SetPosition(start);
            },
            [&] { player->SetLooping(false); },
            [&] { player->SetSpeed(speed = kSpeeds[upTo(std::ssize(kSpeeds) - 1)]); },
            [&] {
                slipped = upTo(100);  // by pictures, which mostly begin between two samples
                const std::int64_t inPoint =
                    boost::rational_cast<std::int64_t>(slipped * kSampleRate / rate + VideoFormat::Rate(upTo(2), 3));
                controller->SetSource(reader, format, 0, 1000 * kSampleRate, inPoint);
            },
            [&] {
                player->StopSynchronous(true, true);
                player->Play();
            }};
        player->Play();
        std::vector<boost::shared_ptr<zedevirav::VideoFrameData>> kept;  // as viewers do
        for (int i = 0; i < 60; ++i) {
            if (upTo(3) == 0) actions[upTo(std::ssize(actions) - 1)]();
            Run(1 + upTo(3000));
            const auto step = std::max<std::int64_t>(
                static_cast<std::int64_t>(boost::rational_cast<double>(rate) * std::abs(speed)) / kMostShown, 1);
            const std::int64_t picture = toPicture(player->GetPosition());
            const std::int64_t expected = picture - picture % step + slipped;
            while (WaitForPicture() != expected) std::this_thread::yield();  // the old one until it has been read anew
            if (upTo(2) == 0) kept.push_back(GetPicture());
        }
    }
}

/// As with wireless headphones. After a jump the picture is there at once and waits for its sound.
TEST_F(VideoPlaybackThreads, PicturesComeWithTheirSoundHoweverLateTheDevicePlaysIt) {
    constexpr std::int64_t kLatency = 9600, kLoopStart = 20 * kSamplesPerPicture, kLoopEnd = 29 * kSamplesPerPicture;
    lumaudiodevice::UseManualDevice(
        {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout(), .outputLatency = kLatency});
    player->SetLoopBackTime(kLoopStart);
    player->SetEndTime(kLoopEnd);
    player->SetLooping(true);
    std::mt19937 random(2);
    const auto upTo = [&](std::int64_t inMost) {
        return std::uniform_int_distribution<std::int64_t>(0, inMost)(random);
    };
    std::vector<std::int64_t> sounds{0};  // the places of those that come out of the device, one after the other
    std::int64_t now = 0;                 // and that of the one that is heard
    int speed = 1;
    player->Play();
    for (int i = 0; i < 600; ++i) {
        const std::int64_t action = upTo(40);
        if (action == 0) {
            now = 0;
            sounds = {upTo(kLoopEnd - 1)};
            player->SetPosition(sounds.front());
        } else if (action <= 2) {
            player->IsPaused() ? player->Unpause() : player->Pause();
        } else if (action == 3) {
            player->StopSynchronous(true, true);
            now = std::ssize(sounds) - 1;
            EXPECT_EQ(GetPlayedFrame(), sounds.back() / kSamplesPerPicture);
            player->SetSpeed(static_cast<float>(speed = 3 - speed));
            player->Play();
        }
        const std::int64_t cycle = 1 + upTo(3000);
        Run(cycle);
        const std::int64_t unheard = std::ssize(sounds) - 1 - now;
        if (player->IsPaused()) {
            now += std::min(unheard, cycle * speed);
        } else {
            std::int64_t next = player->GetPosition(), place = sounds.back();
            for (; place != next; sounds.push_back(place))
                if (++place == kLoopEnd) place = kLoopStart;
            now = std::max(now, std::ssize(sounds) - 1 - kLatency * speed);
        }
        ASSERT_EQ(GetPlayedFrame(), sounds[static_cast<std::size_t>(now)] / kSamplesPerPicture) << i;
        ASSERT_EQ(WaitForPicture(), GetPlayedFrame()) << i;
    }
}

TEST_F(VideoPlaybackThreads, SoundStartsWithoutPicturesAndTheyJoinIn) {
    std::promise<void> go;
    reader->onRead = [isThere = go.get_future().share()](int) {
        isThere.wait();
        return true;
    };
    player->Play();
    while (GetPlayedFrame() < 100) RunForOnePicture();
    go.set_value();
    EXPECT_EQ(WaitForPicture(), GetPlayedFrame());

    // A viewer that keeps the last one doesn't keep its place.
    player->StopSynchronous(true, true);
    player->SetPosition(500 * kSamplesPerPicture);
    player->Play();
    const auto isRead = [&](int inPicture) {
        const std::vector<int> asked = reader->GetAskedFrames();
        return std::find(asked.begin(), asked.end(), inPicture) != asked.end();
    };
    while (!isRead(500 + kPicturesAhead - 1)) std::this_thread::yield();
}

/// A host makes a stream for each film that comes into a session.
TEST_F(VideoPlaybackThreads, PicturesJoinInWhateverIsGoingOnAndNobodyHearsIt) {
    enum { kPlays, kPauses, kScrubs, kScrubsInPlayback };
    for (const int state : {kPlays, kPauses, kScrubs, kScrubsInPlayback}) {
        SCOPED_TRACE(state);
        LoadFilm(MakeVideoFormat());
        std::vector<boost::intrusive_ptr<zedevirav::PlaybackStream>> stopped;
        const auto listen = [&](zedevirav::PlaybackStream& ioStream) {
            ioStream.GetStoppedSignal().connect([&](const auto& inStream) { stopped.push_back(inStream); });
        };
        listen(*player->GetMasterPlaybackStream());
        listen(*stream);
        if (state != kScrubs) player->Play();
        if (state != kScrubs) RunForOnePicture();
        if (state == kPauses) player->Pause();
        if (state == kScrubs || state == kScrubsInPlayback) player->StartScrubbing();
        for (const int rate : {30, 1, 25}) {
            player->SetVideoPlaybackStream(nullptr);
            RunForOnePicture();
            if (state != kScrubs) {
                EXPECT_EQ(stopped, std::vector<boost::intrusive_ptr<zedevirav::PlaybackStream>>{stream});
            }
            EXPECT_TRUE(stream->IsStopped());
            stopped.clear();
            controller = new VideoPrefetchController(MakeVideoFormat(rate), kSampleRate);
            controller->SetSource(reader, MakeVideoFormat(rate), 0, 1000 * kSampleRate, 0);
            stream = NewVideoPlaybackStreamFactory::Create(controller, 0, 0, player->GetMessageQueue());
            listen(*stream);
            const std::int64_t before = player->GetPosition();
            player->SetVideoPlaybackStream(stream);
            EXPECT_EQ(stream->IsPaused(), state == kPauses);
            RunForOnePicture();
            EXPECT_EQ(player->GetPosition(), before + (state == kPauses ? 0 : kSamplesPerPicture));
            EXPECT_EQ(WaitForPicture(), player->GetPosition() * rate / kSampleRate);
        }
        player->StopSynchronous(true, true);
        EXPECT_EQ(stopped.size(), state == kScrubs ? 0u : 2u);
    }
}

TEST_F(VideoPlaybackThreads, ADecoderThatIsTooSlowReadsWhatCanStillBeSeen) {
    constexpr int kPicturesPerRead = 3;
    struct Time {
        std::atomic<std::int64_t> now{0}, readEnds{0};
        std::atomic<bool> isOver{false};
    };
    const auto time = std::make_shared<Time>();  // the last read may end after the test
    reader->onRead = [time](int) {
        const std::int64_t end = time->now + kPicturesPerRead;
        time->readEnds = end;
        while (time->now < end && !time->isOver) std::this_thread::yield();
        return true;
    };
    player->Play();
    int seen = 0;
    for (int i = 0; i < 200; ++i) {
        RunForOnePicture();
        time->now = GetPlayedFrame();
        while (time->now >= time->readEnds) std::this_thread::yield();  // until it reads the next one
        if (const auto picture = GetPicture()) seen += VideoReader::GetNumber(*picture) == GetPlayedFrame();
    }
    time->isOver = true;
    EXPECT_GT(seen, 10);  // a third of them at best
}

TEST_F(VideoPlaybackThreads, NothingIsReadForWhoeverScrubsInAWindowThatIsNotHeard) {
    const std::shared_ptr<zedevirav::Player> unheard = player;
    LoadFilm(MakeVideoFormat());
    controller->SetSource(new VideoReader, MakeVideoFormat(), 0, 1000 * kSampleRate, 0);
    unheard->StartScrubbing();
    unheard->StopScrubbing();
    player->Play();
    RunForOnePicture();
    WaitForPicture();  // by then all have been read for who asked before
    EXPECT_EQ(reader->GetAskedFrames(), std::vector<int>());
}

TEST_F(VideoPlaybackThreads, PicturesMayComeOutOfOrderAndPlaybackGoesOnWithoutOne) {
    reader->isAsync = true;
    player->Play();
    while (reader->GetNumPendingVideoReads() < kPicturesAhead) std::this_thread::yield();
    for (int i = kPicturesAhead - 1; i > 0; --i) reader->Deliver(i, true);
    reader->Deliver(0, true);
    RunForOnePicture();
    EXPECT_EQ(WaitForPicture(), 1);
    while (reader->GetNumPendingVideoReads() == 0) std::this_thread::yield();
    std::thread([&] { reader->Deliver(kPicturesAhead, false); }).join();
    mainLoop.Pump();
    while (GetPlayedFrame() < kPicturesAhead) RunForOnePicture();
    EXPECT_EQ(WaitForPicture(), -1);
}

/// As from a drive in the network.
TEST_F(VideoPlaybackThreads, APictureThatCannotBeReadForAMomentIsBlackNoLongerThanThat) {
    std::atomic<bool> isAway{true};
    reader->onRead = [&](int) { return !isAway; };
    player->Play();
    RunForOnePicture();
    player->Pause();
    test::ManualClock clock;
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(WaitForPicture(), -1);
        reader->ForgetAskedFrames();
        if (i == 2) isAway = false;
        clock.Advance(std::chrono::seconds(1));
        mainLoop.PumpUntil([&] { return !reader->GetAskedFrames().empty(); });
    }
    while (WaitForPicture() != 1) std::this_thread::yield();
    player->StopSynchronous(true, true);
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

    // So do single ones, also while the file is so slow that the next are asked for before the first is there, and
    // whatever is played beside it.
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
    player->StopSynchronous(true, true);
    player->Play();
    player->StopSynchronous(true, true);
    NewVideoPlaybackStreamFactory::Create(controller, 0, 0, {});  // another viewer comes and goes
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

TEST_F(VideoPlaybackThreads, AClipBetweenTwoPicturesShowsWhatFitsTheSoundBest) {
    for (const int twentieths : {1, 9, 11, 19}) {
        controller->SetSource(reader, MakeVideoFormat(), kSamplesPerPicture * twentieths / 20, 1000 * kSampleRate, 0);
        std::promise<int> shown;
        stream->RenderFrame(VideoPlaybackStream::Position(10, 25), [&](const auto& picture, const auto&) {
            shown.set_value(VideoReader::GetNumber(*picture));
        });
        EXPECT_EQ(shown.get_future().get(), twentieths < 10 ? 10 : 9) << twentieths;
    }
}

TEST_F(VideoPlaybackThreads, LargePicturesAreReadAheadAsFarAsMemoryAllows) {
    VideoFormat large = MakeVideoFormat(60);
    large.SetSize(3840, 2160);
    LoadFilm(large);
    EXPECT_EQ(VideoPrefetchSource(controller, 0).GetNumPrefetchBuffers(), 16);
    stream->SetVideoScalingFactor(0.25, 0);
    mainLoop.PumpUntil([&] { return controller->GetSettings().requestedFormat.GetWidth() == 960; });
    EXPECT_EQ(VideoPrefetchSource(controller, 0).GetNumPrefetchBuffers(), 90);
}

TEST_F(VideoPlaybackThreads, WhoeverChoosesAnotherSizeSeesWhatWasReadAheadInIt) {
    player->Play();
    RunForOnePicture();
    ASSERT_EQ(WaitForPicture(), 1);
    stream->SetVideoScalingFactor(2.0, 0);
    mainLoop.PumpUntil([&] {
        const auto picture = GetPicture();
        return picture &&
               static_cast<const zodedezezuriz::VideoFrameHeader*>(picture->GetVideoFrameHeader())->frameRect[2] == 32;
    });
    EXPECT_EQ(WaitForPicture(), 1);
}

TEST_F(VideoPlaybackThreads, AllWhoLookAtAFilmSeeItInTheSizeThatWasChosenLast) {
    const auto choose = [&](VideoPlaybackStream& ioStream, double inFactor, std::int32_t inWidth) {
        ioStream.SetVideoScalingFactor(inFactor, 0);
        mainLoop.PumpUntil([&] { return controller->GetSettings().requestedFormat.GetWidth() == inWidth; });
    };
    player->Play();
    RunForOnePicture();
    player->Pause();
    choose(*stream, 2.0, 32);
    auto other = NewVideoPlaybackStreamFactory::Create(controller, 0, 0, {});
    EXPECT_EQ(controller->GetSettings().requestedFormat.GetWidth(), 32);
    EXPECT_EQ(other->GetVideoScalingFactor(nullptr), 2.0);
    choose(*other, 4.0, 64);
    EXPECT_EQ(stream->GetScaledWidth(), 64);
    const auto getShownWidth = [&] {
        const auto picture = GetPicture();
        return picture
                   ? static_cast<const zodedezezuriz::VideoFrameHeader*>(picture->GetVideoFrameHeader())->frameRect[2]
                   : 0;
    };
    while (getShownWidth() != 64) std::this_thread::yield();
    // Who opens it when it was closed begins anew.
    other.reset();
    player->SetVideoPlaybackStream(nullptr);
    stream.reset();
    mainLoop.PumpUntil([&] { return !controller->HasViewers(); });
    stream = NewVideoPlaybackStreamFactory::Create(controller, 0, 0, {});
    EXPECT_EQ(stream->GetScaledWidth(), 16);
}

TEST_F(VideoPlaybackThreads, AFilmThatTakesAnothersPlaceComesInItsOwnSize) {
    stream->SetVideoScalingFactor(0.5, 1);
    mainLoop.PumpUntil([&] { return controller->GetSettings().requestedFormat.GetWidth() == 8; });
    VideoFormat other = MakeVideoFormat();
    other.SetSize(1920, 1080);
    controller->SetSource(reader, other, 0, 1000 * kSampleRate, 0);
    EXPECT_EQ(controller->GetSettings().requestedFormat.GetWidth(), 960);
    EXPECT_EQ(stream->GetScaledHeight(), 540);
}

TEST_F(VideoPlaybackThreads, TheViewerMayChooseAnotherSizeJustWhenAnotherFilmComes) {
    VideoFormat other = MakeVideoFormat();
    other.SetSize(1920, 1080);
    for (int i = 0; i < 20000 && !HasFailure(); ++i) {
        const bool isOther = i % 2 == 0;
        std::atomic<bool> hasChosen{false};
        stream->SetVideoScalingFactor(isOther ? 0.5 : 1.0, 0);
        player->GetMessageQueue()->Post(new zedevirav::PostMessageToQueueMessage(
            new zedevirav::DeferredFunctionMessage([&] { hasChosen = true; }), stream->GetMessageQueue()));
        controller->SetSource(reader, isOther ? other : MakeVideoFormat(), 0, 1000 * kSampleRate, 0);
        mainLoop.PumpUntil([&] { return hasChosen.load(); });
        EXPECT_EQ(stream->GetScaledWidth(), isOther ? 960 : 16);
    }
}

TEST_F(VideoPlaybackThreads, AReaderThatThrowsForAWhileIsSeenAgain) {
    VideoPrefetchSource source(controller, 0);
    source.Start(0, 1);
    VideoFrame* frame = nullptr;
    reader->throwsOnRequests = true;
    for (int i = 0; i < 2 * kPicturesAhead; ++i) EXPECT_ANY_THROW(source.GetNextFrame(&frame));
    reader->throwsOnRequests = false;
    EXPECT_EQ(source.GetNextFrame(&frame), 0);
}

TEST_F(VideoPlaybackThreads, SteppingShowsEachPictureWhereverTheClipLies) {
    constexpr int kPictures = 20;
    for (const VideoFormat::Rate& rate : {VideoFormat::Rate(25), {30000, 1001}, {24000, 1001}, {60000, 1001}}) {
        const VideoFormat format = MakeVideoFormat(rate.numerator(), rate.denominator());
        LoadFilm(format);
        for (std::int64_t first = 0; first < kPictures; ++first) {
            // The clip begins with one of the pictures, at the sample before or behind.
            const VideoFormat::Rate start = first * kSampleRate / rate;
            const auto sample = boost::rational_cast<std::int64_t>(start + VideoFormat::Rate(first % 2, 2));
            controller->SetSource(reader, format, sample, 1000 * kSampleRate, 0);
            reader->ForgetAskedFrames();
            for (std::int64_t i = 0; i < kPictures; ++i) {
                std::promise<void> isThere;
                stream->RenderFrame((first + i) / rate, [&](const auto&, const auto&) { isThere.set_value(); });
                isThere.get_future().wait();
            }
            std::vector<int> expected(kPictures);
            std::iota(expected.begin(), expected.end(), 0);
            ASSERT_EQ(reader->GetAskedFrames(), expected) << boost::rational_cast<double>(rate) << " from " << first;
        }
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

TEST_F(VideoPlaybackThreads, EditsOfAClipAreSeen) {
    const auto session = MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), kSampleRate);
    const auto track = VideoClipTrack::Create(MakeVideoFormat(), kSampleRate, {});
    session->InsertVideoClipTrack(track, 0);
    const auto clip = VideoClip::CreateClip(1000, 2000, 0, MakeVideoFormat(), kSampleRate, reader);
    session->AddVideoClip(clip, track);
    const auto edit = [&](auto inEdit, std::int64_t ClipMove::*inTime, std::int64_t inValue) {
        const ClipMove::Ptr move(new ClipMove(clip, track));
        (*move).*inTime = inValue;
        ((*session).*inEdit)({move});
    };
    edit(&MultitrackSequence::MoveClips, &ClipMove::destStart, 5000);
    edit(&MultitrackSequence::TrimClips, &ClipMove::destEnd, 5500);
    edit(&MultitrackSequence::SlipClips, &ClipMove::destInPoint, 300);
    const auto settings = track->GetPrefetchController()->GetSettings();
    EXPECT_EQ(settings.startTime, 5000);
    EXPECT_EQ(settings.endTime, 5500);
    EXPECT_EQ(settings.contentInPoint, 300);
}

}  // namespace
}  // namespace vtb
