#include "support/DocumentPlayer.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <atomic>
#include <functional>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;

using DocumentPlayerThreads = test::DocumentPlayer;

TEST_F(DocumentPlayerThreads, TheDocumentIsHeardSampleForSample) {
    const test::TestFilter::Installation installation(100);
    for (const bool hasEffect : {false, true}) {
        // An effect that takes a hundred samples: what is heard stays in its place.
        if (hasEffect) document->GetAudioFilterComponentRack()->SetSlotEffect(3, test::TestFilter::kID, true, nullptr);
        for (const std::int64_t start : {std::int64_t(0), std::int64_t(32768 - 7), kLength - 3000}) {
            for (const std::int64_t block : {64, 1000, 8192}) {
                SCOPED_TRACE(std::to_string(start) + " in blocks of " + std::to_string(block) +
                             (hasEffect ? ", effect" : ""));
                player->SetPosition(start);
                player->Play();
                ExpectSame(Run(50000, block),
                           Pick(50000, [=](std::int64_t i) { return start + i < kLength ? start + i : -1; }));
                player->StopSynchronous(true, true);
            }
        }
    }
}

TEST_F(DocumentPlayerThreads, LoopsJumpsAndSpeedsAreHeardSampleForSample) {
    player->SetLoopBackTime(50000);
    player->SetEndTime(61234);
    player->SetLooping(true);
    player->SetPosition(40000);
    player->Play();
    ExpectSame(Run(60000, 1777),
               Pick(60000, [](std::int64_t i) { return i < 21234 ? 40000 + i : 50000 + (i - 21234) % 11234; }));
    player->SetLooping(false);
    player->SetPosition(100000);
    ExpectSame(Run(20000), Pick(20000, [](std::int64_t i) { return 100000 + i; }));
    player->SetSpeed(-1.0f);
    ExpectSame(Run(30000), Pick(30000, [](std::int64_t i) { return 119999 - i; }));
    player->SetSpeed(2.0f);
    Run(10000);
    player->SetSpeed(1.0f);
    ExpectSame(Run(10000), Pick(10000, [](std::int64_t i) { return 110000 + i; }));
}

/// The block that is played next lies in two of the pieces that are read ahead, and the latency of an effect that comes
/// while it pauses takes it to other places.
TEST_F(DocumentPlayerThreads, PlaybackGoesOnFromEverywhere) {
    const test::TestFilter::Installation installation(100);
    constexpr std::int64_t kPosition = 3 * 32768 - 50;
    const struct {
        const char* name;
        float speed;
        std::int64_t loopBack, end;
    } cases[] = {{"standing still", 0.0f, 0, 0},
                 {"backwards", -1.0f, 0, 0},
                 {"backwards, before the loop", -1.0f, 165000, 170000},
                 {"backwards, behind the loop", -1.0f, 10000, 60000},
                 {"standing still, before the loop", 0.0f, 165000, 170000},
                 // Between the two calls that move a loop, its end may lie before its start.
                 {"a loop that ends before its start", 1.0f, 160000, 20000}};
    bool hasEffect = false;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        player->SetSpeed(c.speed);
        player->SetLoopBackTime(c.loopBack);
        player->SetEndTime(c.end);
        player->SetLooping(c.loopBack != 0);
        player->SetPosition(kPosition);
        player->Play();
        player->Pause();
        hasEffect = !hasEffect;
        document->GetAudioFilterComponentRack()->SetSlotEffect(3, hasEffect ? test::TestFilter::kID : u"", true,
                                                               nullptr);
        player->Unpause();
        player->SetSpeed(1.0f);
        if (c.end > c.loopBack) player->SetLooping(false);
        ExpectSame(Run(90000, 1777), Pick(90000, [=](std::int64_t i) { return kPosition + i; }));
        player->StopSynchronous(true, true);
    }
}

TEST_F(DocumentPlayerThreads, AFadeSoundsTheSameBackwards) {
    constexpr std::int64_t kEnd = 20000;
    document->SetFadeParams({.start = 0, .end = 3000, .fadeIn = true});
    player->Play();
    Channels heard = Run(kEnd, 1777);
    player->StopSynchronous(true, true);
    for (test::Samples& samples : heard) std::reverse(samples.begin(), samples.end());
    player->SetPosition(kEnd);
    player->SetSpeed(-1.0f);
    player->Play();
    ExpectSame(Run(kEnd, 1777), heard);
}

TEST_F(DocumentPlayerThreads, EditsAheadOfThePositionAreHeard) {
    player->Play();
    Run(10000);
    ASSERT_TRUE(document->RemoveAudio(20000, 30000, true));
    ExpectSame(Run(30000), Pick(30000, [](std::int64_t i) { return 10000 + i; }));
    // The document grows while it plays, and its new end is heard, not its beginning.
    const std::int64_t end = document->GetDuration();
    ASSERT_TRUE(
        document->AddAudio(test::MakeSelection({test::MakeNoise(5000, 3), test::MakeNoise(5000, 4)}, end), true));
    player->SetPosition(end - 1000);
    ExpectSame(Run(10000), Pick(10000, [=](std::int64_t i) { return i < 6000 ? end - 1000 + i : -1; }));
    document->SetSpecEditRange(20000, 60000, 1000.0, 4000.0);
    player->SetPosition(10000);
    ExpectSame(Run(80000), Pick(80000, [](std::int64_t i) { return 10000 + i; }), 1e-6f);
}

/// At other speeds, effects that take long are left out. They come back with playback, which was started without them.
TEST_F(DocumentPlayerThreads, AnEffectThatWasLeftOutIsStartedBeforeItIsHeard) {
    const test::TestFilter::Installation installation(10000);
    document->GetAudioFilterComponentRack()->SetSlotEffect(3, test::TestFilter::kID, true, nullptr);
    for (const bool scrubs : {false, true}) {
        SCOPED_TRACE(scrubs ? "after scrubbing" : "at normal speed again");
        player->SetPosition(0);
        player->Play();
        Run(5000);
        player->SetSpeed(2.0f);
        player->StopSynchronous(true, true);
        player->SetSpeed(2.0f);
        player->Play();
        Run(5000);
        if (scrubs) player->StartScrubbing();
        player->SetSpeed(1.0f);
        if (scrubs) player->StopScrubbing();
        Run(1000);  // the tape slows down
        const std::int64_t position = player->GetPosition();
        ExpectSame(Run(20000), Pick(20000, [=](std::int64_t i) { return position + i; }));
        player->StopSynchronous(true, true);
    }
}

TEST_F(DocumentPlayerThreads, AnEffectStaysOutUntilTheSpeedIsNormalAgain) {
    const test::TestFilter::Installation installation(10000);
    const auto effect = AddEffect();
    const auto expectHeard = [&](bool inIsHeard) {
        const int before = effect->GetProcessedBlocks();
        Run(5000);
        EXPECT_EQ(effect->GetProcessedBlocks() > before, inIsHeard);
    };
    player->Play();
    expectHeard(true);
    player->SetSpeed(2.0f);
    expectHeard(false);
    player->StartScrubbing();
    player->StopScrubbing();
    expectHeard(false);
    player->StopSynchronous(true, true);
    player->Play();
    expectHeard(false);
    player->SetSpeed(1.0f);
    expectHeard(true);
}

/// A conversion gives the document a new rack, also when its channels stay.
TEST_F(DocumentPlayerThreads, AConvertedDocumentIsHeardWithItsNewEffects) {
    const test::TestFilter::Installation installation;
    Stream().SetPhaseMeterOn(true);
    Stream().SetPhaseMeterChannelIndexes(0, 1);
    const test::Samples noise = test::MakeNoise(kLength);
    ASSERT_TRUE(document->SetNewFormat(document->GetAudioFormat(), test::MakeSelection({noise, noise})));
    const auto rack = document->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    rack->GetSlotVtComp(0)->SetParam(0, 0.5f);
    player->Play();
    test::Samples expected(noise.begin(), noise.begin() + 10000);
    for (float& sample : expected) sample *= 0.5f;
    ExpectSame(Run(10000), {expected, expected});
    float phase = 0.0f;
    for (int read = 0; read < 9; ++read) phase = Stream().GetPhaseMeterValue(5000);
    EXPECT_NEAR(phase, 1.0f, 1e-3f);
}

TEST_F(DocumentPlayerThreads, ADocumentThatIsConvertedWhileSomebodyScrubsIsHeardWhenHeLetsGo) {
    player->Play();
    Run(1000);
    player->StartScrubbing();
    const test::Samples noise = test::MakeNoise(kLength);
    const auto mono = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    ASSERT_TRUE(document->SetNewFormat(mono, test::MakeSelection({noise})));
    Run(1000);
    player->StopScrubbing();
    const auto start = noise.begin() + player->GetPosition();
    const test::Samples expected(start, start + 3000);
    ExpectSame(Run(3000), {expected, expected});
}

TEST_F(DocumentPlayerThreads, WhoeverHearsADocumentThatIsConvertedToAnotherRateHearsItGoOn) {
    enum { kRests, kPlays, kPauses };
    for (const int state : {kRests, kPlays, kPauses}) {
        SCOPED_TRACE(state);
        Use(test::MakeDocument(test::MakeChannels(2, kLength)));
        player->SetLoopBackTime(20000);
        player->SetEndTime(60000);
        player->SetLooping(true);
        player->SetSelection(30000, 40000);
        player->SetPosition(30000);
        if (state != kRests) {
            player->Play();
            Run(5000);
        }
        if (state == kPauses) player->Pause();
        const std::int64_t position = 2 * player->GetPosition();
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 96000);
        ASSERT_TRUE(document->SetNewFormat(format, test::MakeSelection(test::MakeChannels(2, 2 * kLength))));
        EXPECT_EQ(player->GetPosition(), position);
        EXPECT_EQ(player->GetSelectionStart(), 60000);
        EXPECT_EQ(player->GetSelectionEnd(), 80000);
        if (state == kPauses) player->Unpause();
        if (state == kRests) player->Play();
        ExpectSame(Run(150000), Pick(150000, [=](std::int64_t i) { return 40000 + (position - 40000 + i) % 80000; }));
        player->StopSynchronous(true, true);
    }
}

/// Playback starts anew for it.
TEST_F(DocumentPlayerThreads, APausedPlayerStandsStillWhateverChanges) {
    const test::TestFilter::Installation installation(10000);
    AddEffect();
    std::atomic<bool> ends{false};
    std::thread device([&] {
        while (!ends) {
            lumaudiodevice::RunManualCycle(1, nullptr, nullptr);
            std::this_thread::yield();
        }
    });
    player->SetPosition(kLength / 2);
    player->Play();
    player->Pause();
    const std::int64_t position = player->GetPosition();
    for (int turn = 0; turn < 300 && player->GetPosition() == position; ++turn)
        player->SetSpeed(turn % 2 == 0 ? -1.0f : 1.0f);
    EXPECT_EQ(player->GetPosition(), position);
    ends = true;
    device.join();
}

/// It is read through something new, which may hear of an edit after others who have the audio read again.
TEST_F(DocumentPlayerThreads, WhatAConvertedDocumentGrowsByIsHeard) {
    constexpr std::int64_t kBefore = 1000, kAfter = 20000;
    bool isPlaying = false;
    Channels heard;
    const boost::signals2::scoped_connection edited = document->ConnectAudioChanged([&](const auto&...) {
        if (isPlaying) heard = Run(kAfter);
    });
    const auto format = document->GetAudioFormat();
    ASSERT_TRUE(document->SetNewFormat(format, test::MakeSelection(test::MakeChannels(2, kBefore))));
    player->SetPosition(0);
    player->Play();
    isPlaying = true;
    const Channels after = test::MakeChannels(2, kAfter);
    ASSERT_TRUE(document->ReplaceAudio(test::MakeSelection(after)));
    ExpectSame(heard, after);
}

/// What is rendered is heard later, so whoever draws it asks for a place.
TEST_F(DocumentPlayerThreads, ThePhaseScopeShowsTheRightPlaceAtEverySpeed) {
    constexpr std::int64_t kStart = 100000, kPlace = 20000;
    constexpr int kWindow = 1000;
    PhaseScopeAnalysisComponent& scope = *Stream().GetPhaseScopeAnalysisComponent();
    scope.StartCollectingFrequencyAnalysisData();
    const test::Samples audio = test::ReadAll(*document)[0];
    for (const float speed : {1.0f, 0.5f, 2.0f, -1.0f, -1.0f}) {
        SCOPED_TRACE(speed);
        player->SetPosition(kStart);
        player->SetSpeed(speed);
        player->Play();
        while (std::abs(player->GetPosition() - kStart) < 2 * kPlace) Run(1000);
        const std::int64_t centre = kStart + (speed < 0.0f ? -kPlace : kPlace);
        float** const window = scope.RequestAudioBuffers(centre, kWindow);
        ASSERT_TRUE(window);
        const auto place = std::find(audio.begin(), audio.end(), window[0][0]) - audio.begin();
        EXPECT_EQ(place, speed < 0.0f ? centre + kWindow / 2 - 1 : centre - kWindow / 2);
        player->StopSynchronous(true, true);
    }
}

/// Whoever shows the live spectrum has connected to it once.
TEST_F(DocumentPlayerThreads, ASpectrumThatIsShownGoesOnAfterAConversion) {
    AsyncQueueManager::Initialize(1);
    FrequencyAnalysisComponent* const spectrum = Stream().GetFrequencyAnalysisComponent();
    int results = 0;
    spectrum->ConnectAnalysisCompleted([&](const auto& inResult) { results += inResult != nullptr; });
    spectrum->StartCollectingFrequencyAnalysisData();
    const auto mark = std::make_shared<int>();
    Stream().GetAudioSequenceRenderer()->ConnectLatencyChanged([mark](auto&&...) {});
    for (const std::uint64_t channels : {2, 1, 2}) {
        SCOPED_TRACE(channels);
        const Channels audio(channels, test::MakeNoise(kLength));
        const auto format = test::MakeDocument(audio)->GetAudioFormat();
        ASSERT_TRUE(document->SetNewFormat(format, test::MakeSelection(audio)));
        player->SetPosition(0);
        player->Play();
        Run(100000);
        ASSERT_TRUE(Stream().GetFrequencyAnalysisComponent()->RequestFrequencyAnalysisData(50000, kFFTSize_4096,
                                                                                           kWindowType_Hann));
        store.PumpUntil([&] { return results > 0; });
        results = 0;
        player->StopSynchronous(true, true);
    }
    EXPECT_EQ(mark.use_count(), 1) << "what played before the conversion stays";
    AsyncQueueManager::Terminate();
}

TEST_F(DocumentPlayerThreads, TheDeviceGetsTheRateThatTheDocumentHasByNow) {
    struct Device : lumaudiodevice::CycleDevice {
        using CycleDevice::CycleDevice;
        void SetRenderSampleRate(float inRate) override { rate = inRate; }
        float rate = 0.0f;
    };
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    const boost::intrusive_ptr<Device> device(new Device({.inputLayout = stereo, .outputLayout = stereo}));
    lumaudiodevice::DeviceState::Get().Use(device);
    document->SetSampleRate(96000);
    player->Play();
    EXPECT_EQ(device->rate, 96000.0f);
    player->StopSynchronous(true, true);
    document->SetSampleRate(32000);
    player->StartScrubbing();
    EXPECT_EQ(device->rate, 32000.0f);
}

TEST_F(DocumentPlayerThreads, TheEndThatCountsIsThatOfTheDocumentAsItIsNow) {
    player->SetStopAtEndTime(true);
    player->SetPosition(kLength - 1000);
    player->Play();
    Run(500);
    ASSERT_TRUE(
        document->AddAudio(test::MakeSelection({test::MakeNoise(5000, 3), test::MakeNoise(5000, 4)}, kLength), true));
    ExpectSame(Run(5500, 500), Pick(5500, [](std::int64_t i) { return kLength - 500 + i; }));
    Run(1000);
    while (!player->IsStopped()) store.Pump();
}

TEST_F(DocumentPlayerThreads, WhoScrubsBeforeTheFirstSoundStillHearsIt) {
    player->Play();
    player->StartScrubbing();
    player->StopScrubbing();
    ExpectSame(Run(10000), Pick(10000, [](std::int64_t i) { return i; }));
}

/// A user who never rests, on a device that never waits. He does something else with each --gtest_random_seed.
TEST_F(DocumentPlayerThreads, NoCallEverHangs) {
    const test::TestFilter::Installation installation(100);
    std::minstd_rand random(3u + static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
    std::atomic<bool> ends{false};
    std::thread device([&] {
        while (!ends) {
            lumaudiodevice::RunManualCycle(700, nullptr, nullptr);
            std::this_thread::yield();  // others want to get between two cycles
        }
    });
    for (int step = 0; step < 2000; ++step) {
        const std::int64_t position = upTo(kLength), length = upTo(2000) + 1;
        switch (upTo(16)) {
            case 0:
            case 1:
            case 2:
                player->Play();
                break;
            case 3:
                player->StopSynchronous(true, true);
                break;
            case 4:
                player->Pause();
                break;
            case 5:
                player->Unpause();
                break;
            case 6:
                player->SetPosition(position);
                break;
            case 7:
                player->SetLooping(upTo(2) == 0);
                break;
            case 8:
                player->SetLoopBackTime(position);
                break;
            case 9:
                player->SetEndTime(position);
                break;
            case 10:
                player->SetSpeed(static_cast<float>(upTo(5) - 2));
                break;
            case 11:
                upTo(2) == 0 ? player->StartScrubbing() : player->StopScrubbing();
                break;
            case 12:
                document->RemoveAudio(position, position + length, true);
                break;
            case 13:
                document->AddSilence(position, position + length, false);
                break;
            case 14:
                document->GetAudioFilterComponentRack()->SetSlotEffect(1, upTo(2) == 0 ? test::TestFilter::kID : u"",
                                                                       true, nullptr);
                break;
            case 15:
                player->Record();
                break;
        }
        store.Pump();
    }
    player->StopSynchronous(true, true);
    EXPECT_TRUE(player->IsStopped());
    ends = true;
    device.join();
}

TEST_F(DocumentPlayerThreads, WhoScrubsInAPauseHearsIt) {
    for (const bool isScrubbingBefore : {false, true}) {
        SCOPED_TRACE(isScrubbingBefore);
        player->Play();
        Run(5000);
        if (isScrubbingBefore) player->StartScrubbing();
        player->Pause();
        player->StartScrubbing();
        player->SetPosition(50000);
        const Channels heard = Run(10000);
        const Channels expected = Pick(10000, [](std::int64_t i) { return 50000 + i; });
        for (std::size_t c = 0; c < heard.size(); ++c)  // it fades in
            ExpectSame({{heard[c].begin() + 1000, heard[c].end()}}, {{expected[c].begin() + 1000, expected[c].end()}});
        player->StopScrubbing();
        EXPECT_TRUE(player->IsPaused());
        Run(1000);
        test::ExpectSame(Run(5000), Channels(2, test::Samples(5000)));
        player->SetPosition(30000);
        player->Unpause();
        ExpectSame(Run(5000), Pick(5000, [](std::int64_t i) { return 30000 + i; }));
    }
}

TEST_F(DocumentPlayerThreads, WhoOnlyScrubsHasNothingToPause) {
    player->StartScrubbing();
    player->Pause();
    player->StopScrubbing();
    EXPECT_FALSE(player->IsPaused());
}

TEST_F(DocumentPlayerThreads, WhoScrubsMeanwhileHearsTheRightPlaceAsSoonAsHeLetsGo) {
    const test::TestFilter::Installation installation(10000);
    AddEffect();
    player->Play();
    Run(5000);
    player->StartScrubbing();
    player->SetPosition(100000);
    Run(5000);
    player->SetPosition(50000);
    player->StopScrubbing();
    ExpectSame(Run(20000), Pick(20000, [](std::int64_t i) { return 50000 + i; }));
}

TEST_F(DocumentPlayerThreads, WhoScrubsWhenPlaybackHasJustEndedHearsIt) {
    player->SetStopAtEndTime(true);
    player->SetPosition(kLength - 500);
    player->Play();
    Run(2000);
    player->StartScrubbing();
    player->SetPosition(50000);
    store.Pump();
    EXPECT_TRUE(player->IsScrubbing());
    const Channels heard = Run(2000);
    EXPECT_EQ(heard[0].back(), Pick(2000, [](std::int64_t i) { return 50000 + i; })[0].back());
}

/// As plug-ins do that open a dialog then.
TEST_F(DocumentPlayerThreads, WhatAnEffectAsksForWhileItStartsComesRightBehind) {
    const test::TestFilter::Installation installation(100);
    constexpr std::int64_t kPosition = 50000;
    const boost::intrusive_ptr<zedevirav::PlaybackStream> stream = player->GetMasterPlaybackStream();
    const struct {
        const char* what;
        std::function<void()> ask;
        bool isPlaying, isPaused, isRecording;
        std::int64_t position;
    } cases[] = {
        {"stop", [&] { player->StopSynchronous(true, true); }, false, false, false, 0},
        {"play", [&] { player->Play(); }, true, false, false, 0},
        {"record", [&] { player->Record(); }, true, false, true, 0},
        {"pause", [&] { player->Pause(); }, true, true, false, 0},
        {"jump", [&] { player->SetPosition(kPosition); }, true, false, false, kPosition},
        {"scrub and let go", [&] { player->StartScrubbing(), player->StopScrubbing(); }, true, false, false, 0},
        {"another stream", [&] { player->SetMasterPlaybackStream(nullptr); }, false, false, false, 0},
        {"the same stream", [&] { player->SetMasterPlaybackStream(stream); }, false, false, false, 0},
    };
    const auto effect = AddEffect();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        player->SetMasterPlaybackStream(stream);
        player->SetPosition(0);
        effect->onResume = [&, hasAsked = false]() mutable {
            if (!std::exchange(hasAsked, true)) c.ask();
        };
        player->Play();
        store.PumpUntil([&] { return !player->IsStartPending(); });
        EXPECT_EQ(player->IsPlaying(), c.isPlaying);
        EXPECT_EQ(player->IsPaused(), c.isPaused);
        EXPECT_EQ(player->IsRecording(), c.isRecording);
        EXPECT_EQ(stream->GetPosition(), c.position);
        if (c.isPlaying && !c.isPaused && !c.isRecording)
            ExpectSame(Run(5000), Pick(5000, [&](std::int64_t i) { return c.position + i; }));
        player->StopSynchronous(true, true);
    }
}

TEST_F(DocumentPlayerThreads, IsToldThatAnEffectHasEndedPlayback) {
    const test::TestFilter::Installation installation(100);
    const auto effect = AddEffect();
    int stops = 0;
    const boost::signals2::scoped_connection stopped =
        Stream().GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->Play();
    Run(5000);
    effect->onResume = [] { throw std::runtime_error("no licence"); };
    EXPECT_THROW(player->SetSpeed(-1.0f), std::runtime_error);  // starts it anew
    EXPECT_TRUE(player->IsStopped());
    EXPECT_EQ(stops, 1);
}

}  // namespace
}  // namespace vtb
