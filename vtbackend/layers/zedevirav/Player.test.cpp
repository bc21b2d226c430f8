#include "vtbackend/layers/zedevirav/Player.h"

#include "support/MainLoop.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/zedevirav/PrefetchReader.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace zedevirav {
namespace {

using Samples = std::vector<float>;
constexpr std::int64_t kFrameLength = 32768, kDuration = 10 * kFrameLength + 1000;
constexpr std::int64_t kBlock = 1000;

/// Each sample says where it stands: its value is its position plus one, and what the test adds to it.
class NumberedSource : public AudioPrefetchSource {
public:
    explicit NumberedSource(int inBuffers = 4, int inBuffersBeforeReady = 1) {
        mChannelLayout = zodedezezuriz::CreateMonoChannelLayout();
        mSamplesPerFrame = mFramesPerEntry = kFrameLength;
        mNumPrefetchBuffers = inBuffers;
        mBuffersToFillBeforeReady = inBuffersBeforeReady;
        mDuration = kDuration;
    }
    ~NumberedSource() override { EXPECT_EQ(mOut, 0) << "frames that nobody gave back"; }

    void RecycleBuffer(AudioFrame* inFrame) override {
        --mOut;
        AudioPrefetchSource::RecycleBuffer(inFrame);
    }
    std::int64_t GetNextFrame(AudioFrame** outFrame) override {
        EXPECT_LE(++mOut, mNumPrefetchBuffers);
        const std::int64_t number = mNextFrameNumber;
        FramePtr frame = TakeFrame(1);
        if (failures > 0 && failures-- > 0) {
            --mOut;
            throw "whatever a format plug-in throws";
        }
        for (std::int64_t i = 0; i < kFrameLength; ++i)
            frame->buffers[0][i] = static_cast<float>(number * kFrameLength + i + 1) + added;
        return HandOut(std::move(frame), outFrame);
    }

    static inline std::atomic<float> added{0.0f};
    static inline std::atomic<int> failures{0};  // so many reads fail

private:
    int mOut = 0;
};

/// A player on the device that is driven by hand.
class Players : public ::testing::Test {
protected:
    Players() {
        const auto mono = zodedezezuriz::CreateMonoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = mono, .outputLayout = mono});
        stream = new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true);
        player->SetMasterPlaybackStream(stream);
        player->SetEndTime(kDuration);
        AudioDeviceRenderer::Instance().ConnectToPlayer(player);
    }
    ~Players() override {
        AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        NumberedSource::added = 0.0f;
        lumaudiodevice::UseNoDevice();
    }

    Samples Play(std::int64_t inCount, std::int64_t inBlock = kBlock) {
        Samples played(static_cast<std::size_t>(inCount));
        for (std::int64_t done = 0; done < inCount; done += inBlock) {
            const auto count = static_cast<std::uint32_t>(std::min(inBlock, inCount - done));
            AudioDeviceRenderer::Instance().WaitForPlayer(count);
            float* output = played.data() + done;
            lumaudiodevice::RunManualCycle(count, nullptr, &output);
        }
        return played;
    }
    /// What the positions hold, one after another; -1 is silence.
    static Samples Expect(std::int64_t inCount, const std::function<std::int64_t(std::int64_t)>& inPosition) {
        Samples samples;
        for (std::int64_t i = 0; i < inCount; ++i) {
            const std::int64_t position = inPosition(i);
            samples.push_back(position < 0 ? 0.0f : static_cast<float>(position + 1) + NumberedSource::added);
        }
        return samples;
    }

    test::MainLoop mainLoop;
    const std::shared_ptr<Player> player = Player::Create();
    boost::intrusive_ptr<AudioPlaybackStream> stream;
};

using PlayerThreads = Players;

/// Tells the first sample that is not right, rather than all of them.
void ExpectSamples(const Samples& inPlayed, const Samples& inExpected) {
    ASSERT_EQ(inPlayed.size(), inExpected.size());
    const auto [played, expected] = std::mismatch(inPlayed.begin(), inPlayed.end(), inExpected.begin());
    if (played != inPlayed.end())
        ADD_FAILURE() << *played << " instead of " << *expected << " at " << played - inPlayed.begin();
}

/// A sound that breaks off fades within some milliseconds.
void ExpectSilenceAfterFade(const Samples& inPlayed) {
    constexpr std::ptrdiff_t kFade = 300;
    EXPECT_TRUE(std::all_of(inPlayed.begin() + kFade, inPlayed.end(), [](float sample) { return sample == 0; }));
}

TEST_F(PlayerThreads, PlaysFromAnyPlaceAndRunsOnInSilenceBehindTheEnd) {
    for (const std::int64_t start : {std::int64_t(0), kFrameLength - 10, 5 * kFrameLength + 123, kDuration - 500}) {
        for (const std::int64_t block : {1000, 4096, 8192}) {
            SCOPED_TRACE(std::to_string(start) + " in blocks of " + std::to_string(block));
            player->SetPosition(start);
            player->Play();
            ExpectSamples(Play(50000, block),
                          Expect(50000, [=](std::int64_t i) { return start + i < kDuration ? start + i : -1; }));
            EXPECT_TRUE(player->IsPlaying());
            player->StopSynchronous(true, true);
            EXPECT_TRUE(player->IsStopped());
            EXPECT_EQ(player->GetPosition(), start + 50000);
        }
    }
}

TEST_F(PlayerThreads, LoopsOfAnyLength) {
    const struct {
        std::int64_t back, end, start;
    } cases[] = {{0, kDuration, kDuration - 3000},
                 {kFrameLength - 50, kFrameLength + 50, 30000},  // both sides of a frame's end, again and again
                 {40000, 40001, 39999},
                 {kFrameLength, 9 * kFrameLength, 8 * kFrameLength},
                 {kFrameLength, 4 * kFrameLength, 0}};  // as many frames as there are buffers, and a run-up
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.back) + " to " + std::to_string(c.end));
        player->SetPosition(c.start);
        player->SetLoopBackTime(c.back);
        player->SetEndTime(c.end);
        player->SetLooping(true);
        player->Play();
        const auto position = [&](std::int64_t i) {
            return c.start + i < c.end ? c.start + i : c.back + (c.start + i - c.end) % (c.end - c.back);
        };
        ExpectSamples(Play(400000, 8192), Expect(400000, position));
        player->StopSynchronous(true, true);
    }
}

/// A reader that reads ahead when the test says so, up to the end of the first frame.
struct ReadingByHand {
    ReadingByHand() {
        reader.SetPlan(plan);
        plan->Change([](ReadingPlan::Orders& outOrders) {
            outOrders.isRunning = true;
            outOrders.order.end = kFrameLength;
        });
    }
    void ReadFrom(std::int64_t inPosition) {
        plan->SetPlanned({{inPosition}, plan->GetChanges()});
        while (reader.Serve() == PrefetchReader<AudioFrame*>::kMore) continue;
    }

    const std::shared_ptr<ReadingPlan> plan = std::make_shared<ReadingPlan>();
    PrefetchReader<AudioFrame*> reader{std::make_unique<NumberedSource>()};
};

TEST(PrefetchReaders, SeeAJumpThatComesWhileTheyStillLookAtWhatWasBefore) {
    ReadingByHand reading;
    reading.ReadFrom(2 * kFrameLength);  // nothing is heard there
    reading.plan->Touch();               // the jump
    reading.reader.Serve();
    reading.ReadFrom(0);
    EXPECT_TRUE(reading.reader.GetFrame(0));
}

TEST(PrefetchReadersThreads, KeepAFrameWhileItIsReadAnew) {
    ReadingByHand reading;
    reading.ReadFrom(0);
    std::atomic<bool> ends{false};
    std::atomic<int> missing{0};
    std::thread playback([&] {
        while (!ends) missing += !reading.reader.GetFrame(0);
    });
    for (int i = 0; i < 3000; ++i) {
        reading.reader.Renew();
        reading.ReadFrom(0);
    }
    ends = true;
    playback.join();
    EXPECT_EQ(missing, 0);
}

TEST_F(PlayerThreads, JumpsTurnsAndLoopsChangeWhileItPlays) {
    player->Play();
    Play(5000);
    player->SetPosition(200000);
    ExpectSamples(Play(70000), Expect(70000, [](std::int64_t i) { return 200000 + i; }));
    player->SetSpeed(-1.0f);
    // Each block is handed out as it stands in the media; whoever renders it turns it round.
    ExpectSamples(Play(80000),
                  Expect(80000, [](std::int64_t i) { return 270000 - (i / kBlock + 1) * kBlock + i % kBlock; }));
    player->SetSpeed(2.0f);
    const Samples fast = Play(30000);
    constexpr std::size_t kTurn = 100;  // in which samples from before it take part
    for (std::size_t i = kTurn; i < fast.size(); ++i)
        ASSERT_NEAR(fast[i], 190001.0 + 2.0 * static_cast<double>(i), 1.0) << i;
    player->SetSpeed(1.0f);
    player->SetLoopBackTime(240000);
    player->SetEndTime(260000);
    player->SetLooping(true);
    ExpectSamples(Play(30000), Expect(30000, [](std::int64_t i) { return i < 10000 ? 250000 + i : 230000 + i; }));
    player->SetLooping(false);
    ExpectSamples(Play(60000), Expect(60000, [](std::int64_t i) { return 240000 + i; }));
}

/// It comes while the cycle tells the streams where it stands itself.
TEST_F(PlayerThreads, AJumpInTheMiddleOfACycleIsHeardWithTheNextOne) {
    struct Stream : AudioPlaybackStream {
        Stream() : AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true) {}
        void MoveTo(const PlayOrder::Place& inPlace, bool inIsJump) override {
            if (const auto jump = std::exchange(meanwhile, {})) jump();
            AudioPlaybackStream::MoveTo(inPlace, inIsJump);
        }
        std::function<void()> meanwhile;
    };
    const boost::intrusive_ptr<Stream> jumping(new Stream);
    player->SetMasterPlaybackStream(jumping);
    player->Play();
    Play(3000);
    jumping->meanwhile = [this] { player->SetPosition(50000); };
    Play(kBlock);
    ExpectSamples(Play(3000), Expect(3000, [](std::int64_t i) { return 50000 + i; }));
}

TEST_F(PlayerThreads, GoesOnAtTheLoopsEndWhenItTurnsAtItsStart) {
    for (const std::int64_t back : {std::int64_t(0), std::int64_t(20000)}) {
        SCOPED_TRACE(back);
        player->SetLoopBackTime(back);
        player->SetEndTime(back + 10000);
        player->SetLooping(true);
        player->SetPosition(back);
        player->SetSpeed(-1.0f);
        player->Play();
        ExpectSamples(Play(3000), Expect(3000, [=](std::int64_t i) {
                          return back + 10000 - (i / kBlock + 1) * kBlock + i % kBlock;
                      }));
        EXPECT_TRUE(player->IsPlaying());
        player->StopSynchronous(true, true);
    }
}

TEST_F(PlayerThreads, HearsTheMediaAsItIsAfterAChange) {
    player->Play();
    Play(100);
    for (const float added : {0.25f, 0.5f}) {
        NumberedSource::added = added;
        stream->Flush();
        const std::int64_t start = player->GetPosition();
        ExpectSamples(Play(200000),
                      Expect(200000, [=](std::int64_t i) { return start + i < kDuration ? start + i : -1; }));
        player->SetPosition(10);
    }
}

TEST_F(PlayerThreads, ReadsThatFailTakeNothingFromLaterOnes) {
    NumberedSource::failures = 1 << 30;
    player->Play();
    ExpectSamples(Play(1000), Samples(1000));  // and playback begins without them
    NumberedSource::failures = 10;             // more than there are frames
    while (NumberedSource::failures > 0) {
        player->SetPosition(200000);
        Play(1000);
        player->SetPosition(0);
        Play(1000);
    }
    player->SetPosition(50000);
    ExpectSamples(Play(100000), Expect(100000, [](std::int64_t i) { return 50000 + i; }));
}

TEST_F(PlayerThreads, PausesAndStopsAtTheEnd) {
    int stops = 0;
    const boost::signals2::scoped_connection stopped =
        stream->GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->SetEndTime(50000);
    player->SetStopAtEndTime(true);
    player->Play();
    Play(20000);
    player->Pause();
    EXPECT_TRUE(player->IsPaused() && player->IsPlaying());
    ExpectSilenceAfterFade(Play(5000));
    player->Unpause();
    ExpectSamples(Play(30000), Expect(30000, [](std::int64_t i) { return 20000 + i; }));
    ExpectSilenceAfterFade(Play(10000));
    mainLoop.PumpUntil([&] { return player->IsStopped(); });
    EXPECT_EQ(stops, 1);
    player->Play();
    ExpectSamples(Play(1000), Expect(1000, [](std::int64_t i) { return i; }));
}

/// What it was asked for while another one had the device counts no more.
TEST_F(PlayerThreads, BeginsNothingWhenItIsActivatedAfterAStop) {
    const std::shared_ptr<Player> other = Player::Create();
    other->SetMasterPlaybackStream(new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
    for (const bool isStopped : {false, true}) {
        other->Play();
        if (isStopped) other->Deactivate();
        AudioDeviceRenderer::Instance().ConnectToPlayer(other);
        other->Activate();
        EXPECT_EQ(other->IsStopped(), isStopped);
        AudioDeviceRenderer::Instance().ConnectToPlayer(player);
        other->StopSynchronous(true, true);
    }
}

/// As when its window is made anew.
TEST_F(PlayerThreads, AStreamFollowsItsNewPlayerWhenTheOldOneLetsGoOfIt) {
    for (const bool isClosed : {false, true}) {
        SCOPED_TRACE(isClosed);
        std::shared_ptr<Player> old = Player::Create();
        old->SetMasterPlaybackStream(stream);
        player->SetMasterPlaybackStream(stream);
        isClosed ? old.reset() : old->SetMasterPlaybackStream(nullptr);
        player->SetPosition(0);
        player->SetLoopBackTime(0);
        player->SetEndTime(2000);
        player->SetLooping(true);
        player->Play();
        ExpectSamples(Play(5000), Expect(5000, [](std::int64_t i) { return i % 2000; }));
        EXPECT_EQ(player->GetPosition(), 1000);
        player->StopSynchronous(true, true);
        player->SetLooping(false);
    }
}

/// Not even the player, which comes to the stream later.
TEST_F(PlayerThreads, AListenerThatThrowsKeepsNobodyElseFromHearing) {
    const auto fail = [](const auto&) { throw std::runtime_error("a window that is gone"); };
    const boost::intrusive_ptr<AudioPlaybackStream> heard(
        new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
    heard->GetMediaChangedSignal().connect(fail);
    heard->GetStoppedSignal().connect(fail);
    int stops = 0;
    stream->GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->SetMasterPlaybackStream(heard);
    player->AddPlaybackStream(stream);
    player->Play();
    Play(3000);
    EXPECT_THROW(heard->GetMediaChangedSignal()(heard), std::runtime_error);
    EXPECT_EQ(heard->GetStartTime(), 3000) << "it has not begun anew";
    player->StopSynchronous(true, true);
    EXPECT_EQ(stops, 1);
}

TEST_F(PlayerThreads, AStreamMayBringOthersWhileAllOfThemAreSet) {
    struct Bringing : AudioPlaybackStream {
        Bringing() : AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true) {}
        void SetLooping(bool inLooping) override {
            if (const auto bring = std::exchange(bringOthers, {})) bring();
            AudioPlaybackStream::SetLooping(inLooping);
        }
        void Start() override {
            ++starts;
            AudioPlaybackStream::Start();
        }
        std::function<void()> bringOthers;
        int starts = 0;
    };
    const std::vector<boost::intrusive_ptr<Bringing>> streams{new Bringing, new Bringing, new Bringing};
    streams[0]->bringOthers = [&] {
        for (int twice = 0; twice < 2; ++twice) player->AddPlaybackStream(streams[2]);
    };
    player->SetMasterPlaybackStream(streams[0]);
    player->AddPlaybackStream(streams[1]);
    player->SetLooping(true);
    EXPECT_TRUE(streams[1]->IsLooping());
    player->SetMasterPlaybackStream(streams[1]);  // which stands beside the master until then
    player->Play();
    EXPECT_EQ(streams[1]->starts, 1);
    EXPECT_EQ(streams[2]->starts, 1);
}

TEST_F(PlayerThreads, AStreamMayChangeASettingOrTakeTheMasterAwayWhenItHearsOfASetting) {
    struct Hearing : AudioPlaybackStream {
        Hearing() : AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true) {}
        void FollowOrder(const PlayOrder& inOrder) override {
            if (const auto hear = std::exchange(hears, {})) hear();
            AudioPlaybackStream::FollowOrder(inOrder);
            loops = inOrder.Loops();
        }
        std::function<void()> hears;
        bool loops = false;
    };
    const boost::intrusive_ptr<Hearing> master(new Hearing), other(new Hearing);
    player->SetMasterPlaybackStream(master);
    player->AddPlaybackStream(other);
    player->SetEndTime(1000);
    master->hears = [&] { player->SetLooping(false); };
    player->SetLooping(true);
    EXPECT_FALSE(other->loops);
    master->hears = [&] { player->SetMasterPlaybackStream(nullptr); };
    player->SetLooping(true);
    EXPECT_EQ(player->GetMasterPlaybackStream(), nullptr);
}

/// As a window does that closes when playback has ended.
TEST_F(PlayerThreads, WhoeverHearsThatItHasStoppedMayLetGoOfIt) {
    for (const bool isStopped : {true, false}) {
        std::shared_ptr<Player> closed = Player::Create();
        const std::weak_ptr<Player> observed = closed;
        boost::intrusive_ptr<AudioPlaybackStream> other(
            new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
        closed->SetMasterPlaybackStream(other);
        closed->SetStopAtEndTime(true);
        closed->SetPosition(kDuration - 500);
        other->GetStoppedSignal().connect([&](const auto&) {
            AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
            other.reset();
            closed.reset();
        });
        AudioDeviceRenderer::Instance().ConnectToPlayer(closed);
        closed->Play();
        Play(isStopped ? 100 : 2000);
        if (isStopped) closed->StopSynchronous(true, true);
        mainLoop.PumpUntil([&] { return observed.expired(); });
    }
}

TEST_F(PlayerThreads, MayBeGoneBeforeTheMainThreadHearsOfItsEnd) {
    player->SetStopAtEndTime(true);
    for (int i = 0; i < 20; ++i) {
        std::shared_ptr<Player> closed = Player::Create();
        closed->SetMasterPlaybackStream(new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
        closed->SetStopAtEndTime(true);
        closed->SetPosition(kDuration - 500);
        AudioDeviceRenderer::Instance().ConnectToPlayer(closed);
        closed->Play();
        Play(2000);
        std::this_thread::yield();
        AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        closed.reset();
        mainLoop.Pump();
    }
}

TEST_F(PlayerThreads, ARecordingThatCannotJoinPlaybackLeavesNothing) {
    struct Refusing : AudioPlaybackStream {
        Refusing() : AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true) {}
        void Record() override {
            AudioPlaybackStream::Record();
            throw std::runtime_error("no memory for the last track");
        }
    };
    stream = new Refusing;
    stream->SetInputSource(new AudioInputSource(zodedezezuriz::CreateMonoChannelLayout(), 48000, nullptr));
    stream->SetCanPunchIn(true);
    player->SetMasterPlaybackStream(stream);
    player->Play();
    Play(5000);
    EXPECT_THROW(player->Record(), std::runtime_error);
    EXPECT_TRUE(player->IsStopped());
    EXPECT_FALSE(stream->IsRecording());
    player->SetPosition(0);
    player->Play();
    ExpectSamples(Play(5000), Expect(5000, [](std::int64_t i) { return i; }));
}

/// In whichever step, for each of the streams.
TEST_F(PlayerThreads, AStreamThatThrowsNeitherGoesOnNorKeepsItFromPlayingAgain) {
    struct Failing : AudioPlaybackStream {
        Failing() : AudioPlaybackStream(48000, 8192, {}, kDuration, 1, true) { SetCanPunchIn(true); }
        void Fail() {
            if (calls++ == failing) throw std::runtime_error("a stream of the host");
        }
        void StartPending() override { Fail(), AudioPlaybackStream::StartPending(); }
        void PreRollMedia() override { AudioPlaybackStream::PreRollMedia(), Fail(); }
        void RecordPending() override { Fail(), AudioPlaybackStream::RecordPending(); }
        void Record() override { AudioPlaybackStream::Record(), Fail(); }
        void Start() override { AudioPlaybackStream::Start(), Fail(); }
        void Pause() override { Fail(), AudioPlaybackStream::Pause(); }
        void Unpause() override { Fail(), AudioPlaybackStream::Unpause(); }
        void StartScrubbing() override { AudioPlaybackStream::StartScrubbing(), Fail(); }
        void StopScrubbing() override { Fail(), AudioPlaybackStream::StopScrubbing(); }
        void SetPosition(std::int64_t inPosition) override { Fail(), AudioPlaybackStream::SetPosition(inPosition); }
        void StopRecord() override { Fail(), AudioPlaybackStream::StopRecord(); }
        void Stop(bool inNotify) override { Fail(), AudioPlaybackStream::Stop(inNotify); }
        int calls = 0, failing = -1;
    };
    const boost::intrusive_ptr<Failing> streams[] = {new Failing, new Failing};
    streams[0]->SetInputSource(new AudioInputSource(zodedezezuriz::CreateMonoChannelLayout(), 48000, nullptr));
    player->SetMasterPlaybackStream(streams[0]);
    player->AddPlaybackStream(streams[1]);
    const std::function<void()> steps[] = {
        [&] { player->Play(); },           [&] { player->Pause(); },
        [&] { player->StartScrubbing(); }, [&] { player->StopScrubbing(); },
        [&] { player->Unpause(); },        [&] { player->Record(); },
        [&] { player->SetPosition(5); },   [&] { player->StopSynchronous(true, true); }};
    for (const auto& failing : streams)
        for (int call = 0; call < 30; ++call) {
            SCOPED_TRACE((failing == streams[0] ? "master " : "other ") + std::to_string(call));
            failing->calls = 0;
            failing->failing = call;
            for (const auto& step : steps) {
                try {
                    step();
                } catch (const std::runtime_error&) {
                }
                Play(kBlock);
            }
            failing->failing = -1;
            for (const auto& stream : streams)
                EXPECT_TRUE(stream->IsStopped() && !stream->IsRecording() && !stream->IsPaused());
            player->SetPosition(0);
            player->Play();
            Play(kBlock);
            EXPECT_EQ(player->GetPosition(), kBlock);
            player->StopSynchronous(true, true);
        }
}

/// The others begin without it, and it can play with the next start.
TEST_F(PlayerThreads, AStreamThatCannotJoinAStartRests) {
    struct SlowDevice : lumaudiodevice::CycleDevice {
        using CycleDevice::CycleDevice;
        bool IsLatencyMeasured() const override { return isMeasured; }
        std::atomic<bool> isMeasured{false};
    };
    struct Refusing : AudioPlaybackStream {
        explicit Refusing(int inStep) : AudioPlaybackStream(48000, 8192, {}, kDuration, 1, true), step(inStep) {}
        void Take(int inStep) const {
            if (inStep == step) throw std::runtime_error("a film that is gone");
        }
        void StartPending() override { AudioPlaybackStream::StartPending(), Take(0); }
        void PreRollMedia() override { AudioPlaybackStream::PreRollMedia(), Take(1); }
        void Start() override { AudioPlaybackStream::Start(), Take(2); }
        int step;
    };
    for (int step = 0; step < 3; ++step) {
        SCOPED_TRACE(step);
        const boost::intrusive_ptr<SlowDevice> device(new SlowDevice(lumaudiodevice::ManualDeviceOptions()));
        lumaudiodevice::DeviceState::Get().Use(device);
        player->Play();
        const boost::intrusive_ptr<Refusing> refusing(new Refusing(step));
        int beginnings = 0;
        const boost::signals2::scoped_connection ready =
            refusing->GetStreamReadySignal().connect([&](const auto&) { ++beginnings; });
        EXPECT_THROW(player->AddPlaybackStream(refusing), std::runtime_error);
        device->isMeasured = true;
        mainLoop.PumpUntil([&] { return player->IsPlaying(); });
        EXPECT_TRUE(refusing->IsStopped());
        EXPECT_EQ(beginnings, 0);
        player->StopSynchronous(true, true);
        refusing->step = -1;
        player->Play();
        mainLoop.PumpUntil([&] { return refusing->IsPlaying(); });
        player->StopSynchronous(true, true);
    }
}

/// The old ones have no other owner, and their messages still wait for a cycle.
TEST_F(PlayerThreads, GetsOtherStreamsWhileItPlays) {
    std::atomic<bool> ends{false};
    std::thread device([&] {
        while (!ends) {
            lumaudiodevice::RunManualCycle(500, nullptr, nullptr);
            EXPECT_FALSE(player->IsRecording());  // anybody may ask
            std::this_thread::yield();            // others want to get between two cycles
        }
    });
    stream.reset();
    const auto makeStream = [] {
        const boost::intrusive_ptr<AudioPlaybackStream> made(
            new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
        made->SetMessageQueueProcessingThread(1);
        return made;
    };
    for (int i = 0; i < 300; ++i) {
        player->SetMasterPlaybackStream(makeStream());
        player->Play();
        for (int message = 0; message < 10; ++message) player->GetMasterPlaybackStream()->PostFunction([] {});
    }
    ends = true;
    device.join();
}

/// The cycles are those of the other one.
TEST_F(PlayerThreads, WhatIsChangedAtRestTakesEffectWhileTheDeviceIsAtWorkForAnotherPlayer) {
    struct BusyDevice : lumaudiodevice::CycleDevice {
        using CycleDevice::CycleDevice;
        bool IsAtWork() const override { return true; }
    };
    stream->SetMessageQueueProcessingThread(QueuePump::kDeviceThread);
    player->Play();
    Play(kBlock);
    player->StopSynchronous(true, true);
    AudioDeviceRenderer::Instance().ConnectToPlayer(Player::Create());
    lumaudiodevice::DeviceState::Get().Use(new BusyDevice(lumaudiodevice::ManualDeviceOptions()));
    for (const auto& queue : {stream->GetMessageQueue(), player->GetMessageQueue()}) {
        std::atomic<bool> isDone{false};
        queue->Post(new DeferredFunctionMessage([&] { isDone = true; }));
        mainLoop.PumpUntil([&] { return isDone.load(); });
    }
}

TEST_F(PlayerThreads, MayBeAskedForItsStateWhileItLosesItsStreams) {
    std::atomic<bool> ends{false};
    std::thread asks([&] {
        while (!ends) EXPECT_FALSE(player->IsRecording() || player->IsRecordPending());
    });
    stream->Start();  // as when it plays
    for (int i = 0; i < 10000; ++i) player->SetMasterPlaybackStream(i % 2 == 0 ? nullptr : stream);
    ends = true;
    asks.join();
}

/// Its recordings are followed by whichever thread comes first.
TEST(PlayerWithoutMainLoopThreads, HearsOfItsRecordingFromOneThreadAtATime) {
    struct Listener : AudioPlaybackStream {
        Listener() : AudioPlaybackStream(48000, 8192, {}, kDuration, 1, true) {}
        void OnRecorded(std::int64_t inPosition, std::int64_t inCount) override {
            EXPECT_EQ(listeners++, 0);
            EXPECT_EQ(inPosition, heard);
            std::this_thread::yield();
            heard = inPosition + inCount;
            --listeners;
        }
        std::atomic<int> listeners{0};
        std::atomic<std::int64_t> heard{0};
    };
    struct File : AudioFileInterface, vidavad::utility::RefCountedObject {
        vidavad::UTF16String GetFullPath() override { return {}; }
        void Reset() override {}
        bool WriteChannels(std::int64_t, std::int64_t, const std::vector<float*>&) override { return true; }
        void SetFormat(const zodedezezuriz::AudioFormat&) override {}
        std::int64_t GetSampleCount() override { return 0; }
        void EndWrite() override {}
    };
    const auto mono = zodedezezuriz::CreateMonoChannelLayout();
    lumaudiodevice::UseManualDevice({.inputLayout = mono, .outputLayout = mono});
    for (int take = 0; take < 100; ++take) {
        const boost::intrusive_ptr<Listener> stream(new Listener);
        stream->SetInputSource(new AudioInputSource(mono, 48000, new File));
        const std::shared_ptr<Player> player = Player::Create();
        player->SetMasterPlaybackStream(stream);
        AudioDeviceRenderer::Instance().ConnectToPlayer(player);
        player->Record();
        constexpr std::int64_t kTake = 100000;
        float samples[1000] = {};
        float* const channel = samples;
        for (std::int64_t done = 0; done < kTake; done += 1000) stream->PutAudioData(done, 1000, &channel);
        player->StopSynchronous(true, true);
        EXPECT_EQ(stream->heard, kTake);
    }
    AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
    lumaudiodevice::UseNoDevice();
}

/// Such as a program that plays one file after the other. Another thread presses the same buttons.
TEST(PlayerWithoutMainLoopThreads, WhoHearsOfItMayUseIt) {
    const auto mono = zodedezezuriz::CreateMonoChannelLayout();
    lumaudiodevice::UseManualDevice({.inputLayout = mono, .outputLayout = mono});
    const std::shared_ptr<Player> player = Player::Create();
    const boost::intrusive_ptr<AudioPlaybackStream> stream(
        new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
    player->SetMasterPlaybackStream(stream);
    AudioDeviceRenderer::Instance().ConnectToPlayer(player);
    player->SetEndTime(kDuration);
    player->SetStopAtEndTime(true);
    std::atomic<int> beginnings{0}, ends{0};
    const boost::signals2::scoped_connection ready = stream->GetStreamReadySignal().connect([&](const auto&) {
        ++beginnings;
        player->SetPosition(kDuration - kBlock);
    });
    const boost::signals2::scoped_connection stopped = stream->GetStoppedSignal().connect([&](const auto&) {
        if (++ends < 200) player->Play();
    });
    player->Play();
    while (ends < 200) {
        lumaudiodevice::RunManualCycle(kBlock, nullptr, nullptr);
        std::this_thread::yield();  // the playback thread wants to get between two cycles
        if (ends % 3 == 1) player->StopSynchronous(true, true);
    }
    EXPECT_GT(beginnings, 0);
    AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
    lumaudiodevice::UseNoDevice();
}

/// The device may go on for longer than anything else.
TEST(PlayerAtExit, AProcessMayEndWhileItRecords) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto record = [](bool inDeviceIsFirst) {
        const auto mono = zodedezezuriz::CreateMonoChannelLayout();
        if (inDeviceIsFirst) {
            lumaudiodevice::UseManualDevice({.inputLayout = mono, .outputLayout = mono});
            std::atexit([] { lumaudiodevice::RunManualCycle(kBlock, nullptr, nullptr); });
        }
        const boost::intrusive_ptr<AudioPlaybackStream> stream(
            new AudioPlaybackStream(48000, 8192, {new NumberedSource}, kDuration, 1, true));
        stream->SetInputSource(new AudioInputSource(mono, 48000, nullptr));
        const std::shared_ptr<Player> player = Player::Create();
        player->SetMasterPlaybackStream(stream);
        AudioDeviceRenderer::Instance().ConnectToPlayer(player);
        if (!inDeviceIsFirst) lumaudiodevice::UseManualDevice({.inputLayout = mono, .outputLayout = mono});
        player->Record();
        AudioDeviceRenderer::Instance().WaitForPlayer(kBlock);
        lumaudiodevice::RunManualCycle(kBlock, nullptr, nullptr);
    };
    EXPECT_EXIT(record(false); std::exit(0), ::testing::ExitedWithCode(0), "");
    EXPECT_EXIT(record(true); std::exit(0), ::testing::ExitedWithCode(0), "");
}

TEST_F(PlayerThreads, AnythingMayHappenAtAnyTime) {
    std::minstd_rand random(7);
    const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
    std::atomic<bool> ends{false};
    std::thread device([&] {
        Samples block(8192);
        float* output = block.data();
        while (!ends) {
            lumaudiodevice::RunManualCycle(500, nullptr, &output);
            std::this_thread::yield();  // others want to get between two cycles
        }
    });
    for (int step = 0; step < 3000; ++step) {
        switch (upTo(12)) {
            case 0:
            case 1:
                player->Play();
                break;
            case 2:
                player->StopSynchronous(true, true);
                break;
            case 3:
                player->Pause();
                break;
            case 4:
                player->Unpause();
                break;
            case 5:
                player->SetPosition(upTo(kDuration));
                break;
            case 6:
                player->SetLooping(upTo(2) == 0);
                break;
            case 7:
                player->SetLoopBackTime(upTo(kDuration));
                break;
            case 8:
                player->SetEndTime(upTo(kDuration));
                break;
            case 9:
                player->SetSpeed(static_cast<float>(upTo(5) - 2));
                break;
            case 10:
                upTo(2) == 0 ? player->StartScrubbing() : player->StopScrubbing();
                break;
            case 11:
                stream->Flush();
                break;
        }
        mainLoop.Pump();
    }
    player->StopSynchronous(true, true);
    EXPECT_TRUE(player->IsStopped());
    ends = true;
    device.join();
}

}  // namespace
}  // namespace zedevirav
