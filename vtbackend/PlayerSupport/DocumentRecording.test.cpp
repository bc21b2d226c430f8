#include "support/DocumentPlayer.h"
#include "support/Format.h"
#include "support/FullDisk.h"
#include "support/ManualClock.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"
#include "vtbackend/PlayerSupport/Take.h"

#include <boost/signals2/connection.hpp>

#include <atomic>
#include <filesystem>
#include <optional>
#include <random>
#include <stdexcept>
#include <thread>
#include <utility>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;
using test::MakeNoise;

class DocumentRecordingThreads : public test::DocumentPlayer {
protected:
    struct Result {
        std::int64_t start, length;
        AudioSelection before;
    };

    DocumentRecordingThreads() { Follow(); }

    /// Hears what comes of the next recordings.
    void Follow() {
        mReady = Stream().ConnectRecordingSourceBlockSelectionReady(
            [this](std::int64_t inStart, std::int64_t inLength, const AudioSelection& inBefore) {
                EXPECT_FALSE(result) << "told twice";
                result = {inStart, inLength, inBefore};
            });
    }
    /// The document as it should be with the input from a position on.
    static Channels Overwrite(Channels inDocument, const Channels& inInput, std::int64_t inFrom, std::int64_t inCount,
                              std::int64_t inPosition) {
        for (std::size_t c = 0; c < inDocument.size(); ++c) {
            const auto end = static_cast<std::size_t>(inPosition + inCount);
            if (inDocument[c].size() < end) inDocument[c].resize(end);
            std::copy_n(inInput[c].begin() + inFrom, inCount, inDocument[c].begin() + inPosition);
        }
        return inDocument;
    }

    std::optional<Result> result;

private:
    boost::signals2::scoped_connection mReady;
};

/// What was played to a punch-in comes in a cycle later: the device tells of no more.
TEST_F(DocumentRecordingThreads, TheInputStandsAtItsPlace) {
    const std::int64_t none = zedevirav::Playable::kInvalidPunchTime;
    const struct {
        const char* what;
        std::int64_t start, count, punchIn, punchOut, position, length;  // what is expected of it
        std::int64_t offset = 0;
    } cases[] = {{"over the middle", 30000, 90000, none, none, 30000, 90000},
                 {"shorter than a buffer", 1000, 700, none, none, 1000, 700},
                 {"beyond the end", kLength - 5000, 60000, none, none, kLength - 5000, 60000},
                 {"between punches inside blocks", 10000, 50000, 20300, 41700, 20300, 21400},
                 {"stopped before the punch", 10000, 5000, 50000, none, 0, 0},
                 {"earlier by an offset", 30000, 90000, none, none, 29500, 90000, 500},
                 {"earlier than the document begins", 300, 60000, none, none, 0, 59800, 500}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Channels before = test::ReadAll(*document);
        const Channels input{MakeNoise(c.count, 5), MakeNoise(c.count, 6)};
        result.reset();
        player->SetPosition(c.start);
        Stream().SetPunchInTime(c.punchIn);
        Stream().SetPunchOutTime(c.punchOut);
        Stream().SetAudioInputSourceOffset(c.offset);
        player->Record();
        constexpr std::int64_t kCycle = 1000;
        Run(c.count, kCycle, input);
        EXPECT_TRUE(player->IsRecording());
        player->StopSynchronous(true, true);
        EXPECT_FALSE(player->IsRecording());
        ASSERT_TRUE(result);
        EXPECT_EQ(result->start, c.position);
        EXPECT_EQ(result->length, c.length);
        EXPECT_EQ(GetSelectionLength(result->before), static_cast<std::int64_t>(before[0].size()));
        const std::int64_t first = c.position + c.offset - c.start + (c.punchIn == none ? 0 : kCycle);
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, c.length ? first : 0, c.length, c.position));
    }
}

/// Whoever hears of the first samples may stop the recording, which then puts in the rest.
TEST_F(DocumentRecordingThreads, WhatIsPutInWhileSomebodyHearsOfTheFirstSamplesComesOnce) {
    constexpr std::int64_t kFirst = 2000, kCount = 3000, kPosition = 1000;
    for (const bool hearsOfEveryEdit : {false, true}) {
        SCOPED_TRACE(hearsOfEveryEdit);
        const Channels before = test::ReadAll(*document);
        Channels input{MakeNoise(kCount, 5), MakeNoise(kCount, 6)};
        const boost::intrusive_ptr<PlayerAudioFileInterface> file(new PlayerAudioFileInterface(test::MakeFormat(2)));
        Take take(document, file);
        const auto record = [&](std::int64_t inStart, std::int64_t inEnd) {
            EXPECT_TRUE(file->WriteChannels(inStart, inEnd - inStart, {&input[0][inStart], &input[1][inStart]}));
            take.Grow(kPosition, {true, true});
        };
        bool isFirst = true;
        const auto stop = [&](auto&&...) {
            if (std::exchange(isFirst, false)) record(kFirst, kCount);
        };
        const boost::signals2::scoped_connection listener(hearsOfEveryEdit ? document->ConnectAudioChanged(stop)
                                                                           : document->ConnectRecordingDataAdded(stop));
        record(0, kFirst);
        EXPECT_FALSE(isFirst);
        EXPECT_EQ(take.GetEnd(), kPosition + kCount);
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, kCount, kPosition));
    }
}

TEST_F(DocumentRecordingThreads, ALoopThatTurnsInTheFirstCycleLeavesNoGap) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(5000, 5), MakeNoise(5000, 6)};
    player->SetLoopBackTime(20000);
    player->SetEndTime(30000);
    player->SetLooping(true);
    player->SetPosition(29700);
    Run(3000);  // somebody has spoken before
    player->Record();
    Run(5000, 1000, input);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(Overwrite(before, input, 0, 300, 29700), input, 300, 4700, 20000));
}

/// He tries a passage again and again, from rest or while it plays, jumps in it, and may go on behind it in the end.
/// Each pass goes over the one before, and all else stays as it was.
TEST_F(DocumentRecordingThreads, InALoopEachSampleLiesWhereItWasHeard) {
    constexpr std::int64_t kLongest = 1000, kDelay = 1300 + 1500 + kLongest, kMost = 60000;
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice({.inputLayout = stereo,
                                     .outputLayout = stereo,
                                     .inputLatency = 1300,
                                     .outputLatency = 1500,
                                     .cycleLatency = kLongest});
    for (unsigned seed = 1; seed <= 100 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto pick = [&](std::int64_t inBelow) { return static_cast<std::int64_t>(random() % inBelow); };
        const Channels input{MakeNoise(kMost, seed), MakeNoise(kMost, seed + 1)};
        Channels expected = test::ReadAll(*document);
        result.reset();
        const std::int64_t loopBack = pick(50000), loopEnd = loopBack + 50 + pick(20000);
        const std::int64_t punchIn = loopBack + pick(loopEnd - loopBack);
        const std::int64_t punchOut = punchIn + 1 + pick(loopEnd - punchIn);
        const bool isPunched = pick(2) == 0, joins = pick(2) == 0;
        player->SetLoopBackTime(loopBack);
        player->SetEndTime(loopEnd);
        player->SetLooping(true);
        Stream().SetPunchInTime(isPunched ? punchIn : zedevirav::Playable::kInvalidPunchTime);
        Stream().SetPunchOutTime(isPunched ? punchOut : zedevirav::Playable::kInvalidPunchTime);
        player->SetPosition(loopBack + pick(loopEnd - loopBack));

        std::vector<std::int64_t> heard;  // where, by the device's time
        const auto run = [&](std::int64_t inCycles) {
            for (; inCycles > 0; --inCycles) {
                const std::int64_t cycle = 1 + pick(kLongest), done = std::ssize(heard);
                std::int64_t position = player->GetPosition();
                for (std::int64_t i = 0; i < cycle; ++i, ++position) {
                    if (Stream().IsLooping() && position == loopEnd) position = loopBack;
                    heard.push_back(position);
                }
                Run(cycle, cycle,
                    {{input[0].begin() + done, input[0].end()}, {input[1].begin() + done, input[1].end()}});
            }
        };
        if (joins) {
            player->Play();
            run(1 + pick(10));
        }
        const std::int64_t first = std::ssize(heard);
        player->Record();
        run(1 + pick(20));
        if (pick(2) == 0) player->SetPosition(loopBack + pick(loopEnd - loopBack));
        run(1 + pick(20));
        if (pick(3) == 0) player->SetLooping(false);
        run(pick(10));
        player->StopSynchronous(true, true);

        std::int64_t since = first, start = kLength, end = 0;
        while (since > 0 && heard[since - 1] + 1 == heard[since]) --since;
        const std::int64_t delay = joins || isPunched ? kDelay : 0;
        for (std::int64_t i = std::max(first, since + delay); i < std::ssize(heard); ++i) {
            const std::int64_t position = heard[i - delay];
            if (isPunched && (position < punchIn || position >= punchOut)) continue;
            for (std::size_t c = 0; c < 2; ++c) expected[c][position] = input[c][i];
            start = std::min(start, position);
            end = std::max(end, position + 1);
        }
        ASSERT_TRUE(result);
        EXPECT_EQ(result->length, std::max<std::int64_t>(end - start, 0));
        EXPECT_EQ(result->start, end > 0 ? start : 0);
        ExpectSame(test::ReadAll(*document), expected);
    }
}

/// What came in after the document was stored is in the file of the take.
TEST_F(DocumentRecordingThreads, AfterACrashWhatWasRecordedInALoopIsStillInIt) {
    player->SetLoopBackTime(20000);
    player->SetEndTime(29700);
    player->SetLooping(true);
    for (const std::int64_t since : {1000, 12000, 45000}) {
        SCOPED_TRACE(since);
        result.reset();
        const Channels input{MakeNoise(45000, 5), MakeNoise(45000, 6)};
        player->SetPosition(25000);
        player->Record();
        Run(7000, 1000, input);
        store.PumpUntil([&] { return !document->GetAudioSourceChannel(0)->GetTakes().empty(); });
        vidavad::proplist::PropList stored;
        document->SerializeOut(stored);
        Run(since, 1000, input);
        player->StopSynchronous(true, true);
        const auto restored = AudioSourceSequence::CreateFromSerialized(stored);
        ASSERT_TRUE(restored);
        ExpectSame(test::ReadAll(*restored), test::ReadAll(*document));
    }
}

/// What had been written by then tells that it was left.
TEST_F(DocumentRecordingThreads, AfterACrashWhatWasRecordedBehindALoopThatWasLeftIsStillThere) {
    constexpr std::int64_t kBuffer = 17000;  // one that is written, and a little more
    const Channels input{MakeNoise(50000, 5), MakeNoise(50000, 6)};
    const auto runUntilWritten = [&] {
        const auto getWritten = [&] {
            const auto takes = document->GetAudioSourceChannel(0)->GetTakes();
            return takes.empty() ? 0 : takes[0].count;
        };
        const std::int64_t before = getWritten();
        Run(kBuffer, 1000, input);
        store.PumpUntil([&] { return getWritten() > before; });
    };
    player->SetLoopBackTime(10000);
    player->SetEndTime(80000);
    player->SetLooping(true);
    player->SetPosition(10000);
    player->Record();
    runUntilWritten();
    player->SetLooping(false);
    runUntilWritten();
    vidavad::proplist::PropList stored;
    document->SerializeOut(stored);
    Run(50000, 1000, input);
    player->StopSynchronous(true, true);
    const auto restored = AudioSourceSequence::CreateFromSerialized(stored);
    ASSERT_TRUE(restored);
    ExpectSame(test::ReadAll(*restored), test::ReadAll(*document));
}

/// It is played at normal speed from the punch-in on, whatever is left of the other one. What was played to that has no
/// place.
TEST_F(DocumentRecordingThreads, APunchInAtAnotherSpeedLeavesNoGap) {
    constexpr std::int64_t kCycle = 1000;
    const Channels input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    for (const float speed : {2.0f, 0.5f, 30.0f}) {
        SCOPED_TRACE(speed);
        const Channels before = test::ReadAll(*document);
        result.reset();
        player->SetPosition(10000);
        player->SetSpeed(speed);
        player->Play();
        Run(2 * kCycle, kCycle);
        player->Record();
        Run(30000, kCycle, input);
        player->StopSynchronous(true, true);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->length, 30000 - kCycle);
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, kCycle, 30000 - kCycle, result->start));
    }
}

TEST_F(DocumentRecordingThreads, WhoScrubsMeanwhileLosesNothingBehindTheDocumentsEnd) {
    constexpr std::int64_t kStart = kLength - 5000;
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    player->SetPosition(kStart);
    player->Record();
    player->StartScrubbing();
    Run(30000, 1000, input);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, kStart));
}

/// Port 3 is the device's second channel.
TEST_F(DocumentRecordingThreads, WhatIsRecordedMayBeChosenWhileItPlays) {
    const Channels input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    for (const bool isPlaying : {false, true}) {
        SCOPED_TRACE(isPlaying);
        Use(test::MakeDocument({MakeNoise(kLength, 1), MakeNoise(kLength, 2)}));
        Follow();
        result.reset();
        const Channels before = test::ReadAll(*document);
        if (isPlaying) {
            player->Play();
            Run(5000);
        }
        Stream().SetMasterInputPortID(3);
        Stream().SetEnabledChannelsForRecording({true, false});
        player->Record();
        Run(30000, 1000, input);
        player->StopSynchronous(true, true);
        ASSERT_TRUE(result);
        ExpectSame(test::ReadAll(*document),
                   {Overwrite({before[0]}, {input[1]}, 0, 30000, result->start)[0], before[1]});
    }
}

/// Somebody plays exactly what he hears, and all stays as it was.
TEST_F(DocumentRecordingThreads, WhatIsPlayedToAPunchInLiesWhereItWasHeard) {
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    constexpr std::int64_t kStart = 10000, kPunchIn = 30000, kEnd = 80000, kCycle = 1000;
    constexpr std::int64_t kDelay = 1300 + 1500 + kCycle;
    lumaudiodevice::UseManualDevice(
        {.inputLayout = stereo, .outputLayout = stereo, .inputLatency = 1300, .outputLatency = 1500});
    const Channels before = test::ReadAll(*document);
    const auto run = [&](std::int64_t inFrom, std::int64_t inTo) {
        Channels heard;
        for (const test::Samples& channel : before)
            heard.emplace_back(channel.begin() + inFrom - kDelay, channel.begin() + inTo - kDelay);
        Run(inTo - inFrom, kCycle, heard);
    };
    for (const bool isByHand : {false, true}) {
        SCOPED_TRACE(isByHand);
        result.reset();
        player->SetPosition(kStart);
        Stream().SetPunchInTime(isByHand ? zedevirav::Playable::kInvalidPunchTime : kPunchIn);
        if (isByHand)
            player->Play();
        else
            player->Record();
        run(kStart, kPunchIn);
        player->Record();
        run(kPunchIn, kEnd);
        player->StopSynchronous(true, true);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->start, isByHand ? kPunchIn - kDelay : kPunchIn);
        EXPECT_EQ(result->start + result->length, kEnd - kDelay);
        ExpectSame(test::ReadAll(*document), before);
    }
}

/// Between his takes he listens to other places, and speaks in the pauses.
TEST_F(DocumentRecordingThreads, WhoPlaysWhatHeHearsChangesNothingWheneverHeBegins) {
    constexpr std::int64_t kCycle = 1000, kDelay = 1300 + 1500 + kCycle;
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice(
        {.inputLayout = stereo, .outputLayout = stereo, .inputLatency = 1300, .outputLatency = 1500});
    const Channels before = test::ReadAll(*document);
    test::Samples heard = MakeNoise(kDelay, 5);
    const auto run = [&](std::int64_t inCycles) {
        for (; inCycles > 0; --inCycles) {
            const test::Samples input(heard.end() - kDelay, heard.end());
            const std::int64_t position = player->GetPosition();
            Run(kCycle, kCycle, {input, input});
            const bool isPlaying = player->GetPosition() > position;
            const test::Samples next = isPlaying ? before[0] : MakeNoise(kCycle, 6);
            const auto first = next.begin() + (isPlaying ? position : 0);
            heard.insert(heard.end(), first, first + kCycle);
        }
    };
    Stream().SetEnabledChannelsForRecording({true, false});
    std::mt19937 random(1);
    const auto pick = [&](int inBelow) { return std::uniform_int_distribution(0, inBelow - 1)(random); };
    for (int take = 0; take < 50 && !HasFailure(); ++take) {
        SCOPED_TRACE(take);
        result.reset();
        std::int64_t since = 1000 * pick(50);
        player->SetPosition(since);
        player->Play();
        run(pick(8));
        if (pick(2) == 0) player->SetPosition(since = 1000 * pick(50));
        run(pick(8));
        if (pick(2) == 0) {
            player->Pause();
            run(pick(8));
            since = player->GetPosition();
        }
        const std::int64_t start = std::max(since, player->GetPosition() - kDelay);
        player->Record();
        run(10 + pick(10));
        const std::int64_t end = player->GetPosition() - kDelay;
        player->StopSynchronous(true, true);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->start, start);
        EXPECT_EQ(result->length, end - start);
        ExpectSame(test::ReadAll(*document), before);
    }
}

/// Its first samples still wait to be written.
TEST_F(DocumentRecordingThreads, ATakeMovesWithWhatIsCutBeforeItRightAfterItsBeginning) {
    constexpr std::int64_t kCut = 20000, kBefore = 5000;
    const Channels input{MakeNoise(50000, 5), MakeNoise(50000, 6)};
    player->SetPosition(kLength);
    player->Record();
    Run(kBefore, 1000, input);
    store.PumpUntil([&] { return document->GetDuration() > kLength; });
    EXPECT_TRUE(document->RemoveAudio(0, kCut, true));
    Run(50000 - kBefore, 1000,
        {{input[0].begin() + kBefore, input[0].end()}, {input[1].begin() + kBefore, input[1].end()}});
    player->StopSynchronous(true, true);
    ExpectSame(test::Read(*document, kLength - kCut, 50000), input);
}

/// The first one leaves the position at its end.
TEST_F(DocumentRecordingThreads, ATimedTakeMayBeTriedAgain) {
    constexpr std::int64_t kStart = 10000, kEnd = 30000;
    player->SetPosition(kStart);
    player->SetEndTime(kEnd);
    player->SetStopAtEndTime(true);
    for (unsigned take = 0; take < 2; ++take) {
        result.reset();
        const Channels before = test::ReadAll(*document), input{MakeNoise(kEnd, take), MakeNoise(kEnd, take + 2)};
        player->Record();
        Run(kEnd, 1000, input);
        store.PumpUntil([&] { return player->IsStopped(); });
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, kEnd - kStart, kStart));
    }
}

/// Who saves then has it in his file, and a crash costs nothing of it.
TEST_F(DocumentRecordingThreads, AllOfItIsInTheDocumentWhileItPausesOrHasPunchedOut) {
    constexpr std::int64_t kCount = 20000;
    for (const bool isPunchedOut : {false, true}) {
        SCOPED_TRACE(isPunchedOut);
        result.reset();
        const unsigned seed = isPunchedOut ? 5 : 7;
        const Channels before = test::ReadAll(*document), input{MakeNoise(50000, seed), MakeNoise(50000, seed + 1)};
        player->SetPosition(0);
        if (isPunchedOut) Stream().SetPunchOutTime(kCount);
        player->Record();
        Run(kCount, 1000, input);
        if (!isPunchedOut) player->Pause();
        Run(10000, 1000, input);
        const Channels expected = Overwrite(before, input, 0, kCount, 0);
        store.PumpUntil([&] { return test::Read(*document, 0, kLength) == expected; });
        EXPECT_TRUE(player->IsRecording());
        player->StopSynchronous(true, true);
    }
}

/// Nobody waits for its first cycles, which tell how long the way through it is.
TEST_F(DocumentRecordingThreads, BeginsWhenTheDeviceKnowsItsLatency) {
    struct Device : lumaudiodevice::CycleDevice {
        using CycleDevice::CycleDevice;
        bool IsLatencyMeasured() const override { return isMeasured; }
        std::int64_t GetInputLatency() const override { return isMeasured ? 700 : 0; }
        std::atomic<bool> isMeasured{false};
    };
    constexpr std::int64_t kPunchIn = 20000, kCycle = 1000;
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    const boost::intrusive_ptr<Device> device(new Device({.inputLayout = stereo, .outputLayout = stereo}));
    lumaudiodevice::DeviceState::Get().Use(device);
    const Channels before = test::ReadAll(*document), input{MakeNoise(50000, 5), MakeNoise(50000, 6)};
    Stream().SetPunchInTime(kPunchIn);
    player->Record();
    for (int cycle = 0; cycle < 10; ++cycle) lumaudiodevice::RunManualCycle(kCycle, nullptr, nullptr);
    EXPECT_TRUE(player->IsRecordPending());
    device->isMeasured = true;
    Run(50000, kCycle, input);
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, kPunchIn + 700 + kCycle, result->length, kPunchIn));
}

TEST_F(DocumentRecordingThreads, WhatComesInWhileNothingCanBeRenderedIsAtItsPlace) {
    constexpr std::int64_t kStart = 10000, kCount = 180000;
    const struct { std::int64_t from, to; } cases[] = {{0, 50000}, {50000, 170000}, {170000, kCount}, {0, kCount}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.from);
        const auto seed = static_cast<unsigned>(c.from);
        const Channels before = test::ReadAll(*document),
                       input{MakeNoise(kCount, seed + 5), MakeNoise(kCount, seed + 6)};
        result.reset();
        player->SetPosition(kStart);
        player->Record();
        const auto run = [&](std::int64_t inFrom, std::int64_t inTo) {
            Run(inTo - inFrom, 1000,
                {{input[0].begin() + inFrom, input[0].end()}, {input[1].begin() + inFrom, input[1].end()}});
        };
        run(0, c.from);
        {
            const test::Holdup holdup(player);
            run(c.from, c.to);
        }
        run(c.to, kCount);
        player->StopSynchronous(true, true);
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, kCount, kStart));
    }
}

TEST_F(DocumentRecordingThreads, APauseLeavesNoGap) {
    const Channels before = test::ReadAll(*document), first{MakeNoise(30000, 5), MakeNoise(30000, 6)},
                   second{MakeNoise(40000, 7), MakeNoise(40000, 8)};
    player->Record();
    Run(20000, 1000, first);
    {
        const test::Holdup holdup(player);
        Run(10000, 1000, {{first[0].begin() + 20000, first[0].end()}, {first[1].begin() + 20000, first[1].end()}});
    }
    player->Pause();
    Run(10000, 1000, second);
    player->Unpause();
    Run(40000, 1000, second);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(Overwrite(before, first, 0, 30000, 0), second, 0, 40000, 30000));
}

TEST_F(DocumentRecordingThreads, WhatCameInBeforeTheDeviceWasUnpluggedStays) {
    std::atomic<bool> isApplicationTold = false;
    lumaudiodevice::SetDeviceLostFunction([&] { isApplicationTold = true; });
    vtb::ActivePlayerManager::Get().SetActivePlayer(player);  // listens too
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    int stops = 0;
    const boost::signals2::scoped_connection stopped =
        player->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->Record();
    Run(20000, 1000, input);
    {
        const test::Holdup holdup(player);
        Run(10000, 1000, {{input[0].begin() + 20000, input[0].end()}, {input[1].begin() + 20000, input[1].end()}});
        std::thread(&lumaudiodevice::UnplugManualDevice).join();
    }
    store.PumpUntil([&] { return player->IsStopped(); });
    store.PumpUntil([&] { return stops > 0; });
    EXPECT_FALSE(lumaudiodevice::GetCurrentDevice());
    EXPECT_TRUE(isApplicationTold);
    lumaudiodevice::SetDeviceLostFunction({});
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, 30000);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, 0));
    EXPECT_EQ(stops, 1);

    player->Play();  // no time would pass
    EXPECT_TRUE(player->IsStopped());
}

TEST_F(DocumentRecordingThreads, WithoutInputTheDocumentStaysAsItIs) {
    lumaudiodevice::UseManualDevice({.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
    const Channels before = test::ReadAll(*document);
    player->Record();
    Run(30000);
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->start + result->length, 0);
    ExpectSame(test::ReadAll(*document), before);
}

/// The file has ended with the first take, though it is empty.
TEST_F(DocumentRecordingThreads, WhatFollowsATakeWithoutInputIsNotSoughtInItsFile) {
    Stream().SetAudioInputSource(store.Folder() / "take.wav", zodedezezuriz::kAudioSampleType_Float32);
    player->Record();
    player->StopSynchronous(true, true);
    result.reset();
    player->Record();
    Run(1000, 1000, {MakeNoise(1000, 5), MakeNoise(1000, 6)});
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, 1000);
    EXPECT_EQ(Stream().GetAudioInputSource()->GetAudioFileInterface()->GetFullPath(), u"");
}

TEST_F(DocumentRecordingThreads, OnAFullDiskWhatWasWrittenStays) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(150000, 5), MakeNoise(150000, 6)};
    player->Record();
    Run(50000, 1000, {MakeNoise(50000, 5), MakeNoise(50000, 6)});
    constexpr std::int64_t kWritten = 32768;
    const auto file = Stream().GetAudioInputSource()->GetAudioFileInterface();
    store.PumpUntil([&] { return file->GetSampleCount() >= kWritten; });
    store.SetFree(0);
    Run(100000);
    player->StopSynchronous(true, true);
    store.SetFree(test::AudioStore::kPlenty);
    ASSERT_TRUE(result);
    ExpectSame(test::Read(*document, 0, kWritten), {test::Samples(input[0].begin(), input[0].begin() + kWritten),
                                                    test::Samples(input[1].begin(), input[1].begin() + kWritten)});
    const std::int64_t rest = 160000;
    ExpectSame(test::Read(*document, rest, 1000),
               {test::Samples(before[0].begin() + rest, before[0].begin() + rest + 1000),
                test::Samples(before[1].begin() + rest, before[1].begin() + rest + 1000)});
}

/// His last two seconds wait in memory. The drive has room that the engine only keeps free, or none for the moment.
TEST_F(DocumentRecordingThreads, WhoStopsItBecauseTheDiskIsFullKeepsItsEnd) {
    constexpr std::int64_t kFull = 100000, kWritten = 98304, kEnd = 196000;
    const Channels input{MakeNoise(kEnd, 5), MakeNoise(kEnd, 6)};
    test::TestDrive drive(store.TempDir());
    std::vector<AudioSourceSequence::Ptr> others;  // or they would leave room
    for (const bool hasRoom : {true, false}) {
        SCOPED_TRACE(hasRoom);
        others.push_back(document);
        Use(test::MakeDocument({MakeNoise(kLength, 1), MakeNoise(kLength, 2)}));
        player->Record();
        Run(kFull, 1000, input);
        const auto file = Stream().GetAudioInputSource()->GetAudioFileInterface();
        store.PumpUntil([&] { return file->GetSampleCount() >= kWritten; });
        store.SetFree(hasRoom ? 90 << 20 : 0);
        drive.SetFull(!hasRoom);
        Run(kEnd - kFull, 1000,
            {{input[0].begin() + kFull, input[0].end()}, {input[1].begin() + kFull, input[1].end()}});
        player->StopSynchronous(true, true);
        ExpectSame(test::Read(*document, 0, kEnd), input);

        const auto take = boost::dynamic_pointer_cast<PlayerAudioFileInterface>(file)->GetVirtualAudioFile();
        EXPECT_EQ(take->GetAudioFileCache()->IsDirty(), !hasRoom);
        drive.SetFull(false);
        while (take->GetAudioFileCache()->IsDirty()) std::this_thread::yield();
        take->GetAudioFileCache()->ReleaseAllBlocks(false);
        ExpectSame(test::Read(*document, 0, kEnd), input);
        store.SetFree(test::AudioStore::kPlenty);
    }
}

TEST_F(DocumentRecordingThreads, NeedsNoRoomOnAFullDiskBeforeItBegins) {
    int shortages = 0;
    const boost::signals2::scoped_connection connection =
        afs::AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect([&](afs::AudioFileSystem*) { ++shortages; });
    store.SetFree(0);
    const auto window = NewPlayerFactory::Create(document);
    store.Pump();
    EXPECT_EQ(shortages, 0);
}

TEST_F(DocumentRecordingThreads, IsToldOfWhenTheDiskRefusesItsEnd) {
    std::atomic<int> warnings = 0;
    const boost::signals2::scoped_connection connection =
        afs::AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect([&](afs::AudioFileSystem*) { ++warnings; });
    player->Record();
    Run(1000, 1000, {MakeNoise(1000, 5), MakeNoise(1000, 6)});
    const test::FullDisk disk(0);
    player->StopSynchronous(true, true);
    store.Pump();
    EXPECT_EQ(warnings, 1);
}

/// The recording tries again every second.
TEST_F(DocumentRecordingThreads, TellsOfAFullDiskOnceUntilThereIsRoom) {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    test::Samples samples(100000, 0.5f);
    for (const bool isInPlace : {true, false}) {
        SCOPED_TRACE(isInPlace);
        int warnings = 0, shortages = 0, lows = 0;
        const auto count = [](int& outCount) { return [&outCount](afs::AudioFileSystem*) { ++outCount; }; };
        const boost::signals2::scoped_connection connections[] = {
            afs::AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect(count(warnings)),
            afs::AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect(count(shortages)),
            afs::AudioFileSystem::GetDirectWriteLowSpaceSignal().connect(count(lows))};
        const boost::intrusive_ptr<PlayerAudioFileInterface> file(
            isInPlace ? new PlayerAudioFileInterface(store.TempDir() + u"/take.wav", format)
                      : new PlayerAudioFileInterface(format));
        file->Open();
        std::int64_t position = 0;
        for (int i = 0; i < 2; ++i) {
            store.SetFree(0);
            while (file->WriteChannels(position, 100000, {samples.data()})) position += 100000;
            for (int again = 0; again < 5; ++again)
                EXPECT_FALSE(file->WriteChannels(position, 100000, {samples.data()}));
            store.Pump();
            EXPECT_EQ(std::exchange(warnings, 0), 1);
            EXPECT_LE(std::exchange(shortages, 0), 1);
            EXPECT_LE(std::exchange(lows, 0), 1);
            store.SetFree(test::AudioStore::kPlenty);
            EXPECT_TRUE(file->WriteChannels(position, 100000, {samples.data()}));
            position += 100000;
        }
    }
}

/// The device brings a minute of audio while the main thread does something else.
TEST_F(DocumentRecordingThreads, NeedsNoMainThread) {
    constexpr std::int64_t kMinute = 60 * 48000, kCycle = 4800;
    const Channels input{MakeNoise(kMinute, 5), MakeNoise(kMinute, 6)};
    player->Record();
    zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(kCycle);
    const auto file = Stream().GetAudioInputSource()->GetAudioFileInterface();
    for (std::int64_t done = 0; done < kMinute; done += kCycle) {
        while (!Stream().HasRoomForRecording(kCycle)) std::this_thread::yield();  // no real minute has passed
        const float* const cycle[] = {input[0].data() + done, input[1].data() + done};
        lumaudiodevice::RunManualCycle(kCycle, cycle, nullptr);
    }
    constexpr std::int64_t kBuffer = 16384;
    while (file->GetSampleCount() < kMinute / kBuffer * kBuffer) std::this_thread::yield();
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, kMinute);
    ExpectSame(test::Read(*document, 0, kMinute), input);
    EXPECT_EQ(document->GetDuration(), kMinute);
    for (std::uint64_t c = 0; c < 2; ++c) EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(c), input[c]));
}

/// Whatever is done to the document meanwhile, all that comes in joins what was there before.
TEST_F(DocumentRecordingThreads, GoesOnWhereAnEditHasTakenIt) {
    constexpr std::int64_t kStart = 20000, kInDocument = 2 * 16384, kCount = 100000, kTip = kStart + kInDocument;
    const struct {
        const char* what;
        std::int64_t from, to, inserted;  // replaces a range by silence of another length
        std::int64_t tip;                 // where the recording goes on
    } cases[] = {{"inserted before it", 5000, 5000, 7000, kTip + 7000},
                 {"cut before it", 5000, 10000, 0, kTip - 5000},
                 {"inserted inside", kStart + 9000, kStart + 9000, 7000, kTip + 7000},
                 {"cut inside", kStart + 9000, kStart + 12000, 0, kTip - 3000},
                 {"inserted behind it", 150000, 150000, 7000, kTip},
                 {"silenced at its end", kTip - 5000, kTip, 5000, kTip}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Use(test::MakeDocument({MakeNoise(kLength, 1), MakeNoise(kLength, 2)}));
        Follow();
        result.reset();
        const Channels input{MakeNoise(kCount, 5), MakeNoise(kCount, 6)};
        Channels expected = Overwrite(test::ReadAll(*document), input, 0, kInDocument, kStart);
        player->SetPosition(kStart);
        player->Record();
        Run(40000, 1000, input);
        store.PumpUntil([&] { return test::Read(*document, 0, kLength) == expected; });  // there is room behind it
        if (c.inserted == c.to - c.from) {
            document->RemoveAudio(c.from, c.to, false);
        } else {
            document->RemoveAudio(c.from, c.to, true);
            document->AddSilence(c.from, c.from + c.inserted, false);
        }
        for (test::Samples& channel : expected) {
            channel.erase(channel.begin() + c.from, channel.begin() + c.to);
            channel.insert(channel.begin() + c.from, static_cast<std::size_t>(c.inserted), 0.0f);
        }
        Run(kCount - 40000, 1000,
            {{input[0].begin() + 40000, input[0].end()}, {input[1].begin() + 40000, input[1].end()}});
        player->StopSynchronous(true, true);
        ExpectSame(test::ReadAll(*document), Overwrite(expected, input, kInDocument, kCount - kInDocument, c.tip));
        ASSERT_TRUE(result);
        EXPECT_EQ(result->start + result->length, c.tip + kCount - kInDocument);
    }
}

/// A punch-out that fills the last buffer leaves nothing to come in at the end.
TEST_F(DocumentRecordingThreads, TellsWhereATakeLiesThoughAnEditHasMovedItSinceItsPunchOut) {
    constexpr std::int64_t kPunchIn = 20000, kTake = 16384, kInserted = 7000;
    const test::Samples before = test::ReadAll(*document)[0];
    Stream().SetPunchInTime(kPunchIn);
    Stream().SetPunchOutTime(kPunchIn + kTake);
    player->Record();
    Run(50000, 1000, {MakeNoise(50000, 5), MakeNoise(50000, 6)});
    store.PumpUntil([&] { return test::Read(*document, kPunchIn, 1)[0][0] != before[kPunchIn]; });
    document->AddSilence(0, kInserted, false);
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->start, kPunchIn + kInserted);
    EXPECT_EQ(result->length, kTake);
}

/// Whoever chooses the file for the next take does not end this one.
TEST_F(DocumentRecordingThreads, ATakeIsWholeThoughTheNextFileIsChosenMeanwhile) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(60000, 5), MakeNoise(60000, 6)};
    player->SetPosition(kLength - 1000);
    player->Record();
    Run(60000, 1000, input);
    Stream().SetAudioInputSource(store.Folder() / "next.wav", zodedezezuriz::kAudioSampleType_Float32);
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, 60000);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 60000, kLength - 1000));
}

TEST_F(DocumentRecordingThreads, BehindTheEndNoSilenceStays) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(60000, 5), MakeNoise(60000, 6)};
    player->SetPosition(kLength);
    player->Record();
    Run(60000, 1000, input);
    store.PumpUntil([&] { return document->GetDuration() > kLength + 60000; });  // there is room for more
    document->AddSilence(1000, 6000, false);
    player->StopSynchronous(true, true);
    EXPECT_EQ(document->GetDuration(), kLength + 65000);
    ExpectSame(test::Read(*document, kLength + 5000, 60000), input);
    ExpectSame(test::Read(*document, 6000, kLength - 1000),
               {{before[0].begin() + 1000, before[0].end()}, {before[1].begin() + 1000, before[1].end()}});
}

/// Players keep up with conversions, in playback and in what they record.
TEST_F(DocumentRecordingThreads, FollowsTheChannelsOfTheDocument) {
    const auto convert = [&](std::uint64_t inChannels) {
        const Channels audio(inChannels, MakeNoise(kLength, 9));
        const auto converted = test::MakeDocument(audio);
        AudioSelection selection;
        converted->CopyAllBlocksInTimeRange(selection, 0, kLength);
        ASSERT_TRUE(document->SetNewFormat(converted->GetAudioFormat(), selection));
        player->SetPosition(0);
        player->Play();
        ExpectSame(Run(5000),
                   {{audio[0].begin(), audio[0].begin() + 5000}, {audio[0].begin(), audio[0].begin() + 5000}});
        player->StopSynchronous(true, true);

        const Channels input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
        result.reset();
        player->SetPosition(10000);
        player->Record();
        Run(30000, 1000, input);
        player->StopSynchronous(true, true);
        ASSERT_TRUE(result);
        ExpectSame(test::ReadAll(*document),
                   Overwrite(audio, {input.begin(), input.begin() + static_cast<std::ptrdiff_t>(inChannels)}, 0, 30000,
                             10000));
    };
    for (const std::uint64_t channels : {1, 2, 1}) {
        SCOPED_TRACE(channels);
        convert(channels);
    }
}

/// What comes in has the format with which it began, also behind a punch-in that is still to come.
TEST_F(DocumentRecordingThreads, KeepsTheFormatOfItsDocumentUntilItsEnd) {
    constexpr std::int64_t kPunchIn = 20000;
    const auto convert = [&] {
        AudioSelection converted = test::MakeSelection({MakeNoise(kLength, 1), MakeNoise(kLength, 2)});
        for (auto& [index, entry] : converted) entry.sampleRate = 24000;
        return document->SetNewFormat(test::MakeFormat(2, 24000), converted);
    };
    const auto other = test::MakeDocument({MakeNoise(kLength, 3)});
    const std::function<bool()> changes[] = {convert, [&] { return document->SetSampleRate(44100); },
                                             [&] { return document->SetChannelLayout(other->GetChannelLayout()); },
                                             [&] { return document->Copy(other, {}, false, false); }};
    const zodedezezuriz::AudioFormat format = document->GetAudioFormat();
    Stream().SetPunchInTime(kPunchIn);
    player->Record();
    for (int i = 0; i < 2; ++i) {
        Run(kPunchIn - 1000, 1000, {MakeNoise(kPunchIn, 5), MakeNoise(kPunchIn, 6)});
        for (const auto& change : changes) EXPECT_FALSE(change());
        EXPECT_EQ(document->GetAudioFormat(), format);
    }
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_GT(result->length, 0);
    for (const auto& change : changes) EXPECT_TRUE(change());
}

/// Somebody normalizes it, and has the result before more of the take has come.
TEST_F(DocumentRecordingThreads, IsNotReplacedByWhatWasMadeOfItsBeginning) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(50000, 5), MakeNoise(50000, 6)};
    player->SetPosition(1000);
    player->Record();
    Run(50000, 1000, input);
    AudioSelection now;
    store.PumpUntil([&] { return document->CopyAllBlocksInTimeRange(now, 0, kLength) && !now.at(0).takes.empty(); });
    const std::int64_t length = document->GetDuration();
    const AudioSelection result = test::MakeSelection(test::MakeChannels(2, length));
    EXPECT_FALSE(document->ReplaceAudio(0, length, result));
    EXPECT_FALSE(document->AddAudio(result, true));
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 50000, 1000));
    EXPECT_TRUE(document->ReplaceAudio(0, length, result));
}

TEST_F(DocumentRecordingThreads, EndsWhenAnotherDeviceIsChosen) {
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    player->Record();
    Run(20000, 1000, input);
    {
        const test::Holdup holdup(player);
        Run(10000, 1000, {{input[0].begin() + 20000, input[0].end()}, {input[1].begin() + 20000, input[1].end()}});
    }
    lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
    EXPECT_TRUE(player->IsStopped());
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, 0));
    player->SetPosition(50000);
    player->Play();
    ExpectSame(Run(5000), Pick(5000, [](std::int64_t i) { return 50000 + i; }));
}

TEST_F(DocumentRecordingThreads, EndsWhenItsPlayerLosesTheDevice) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    player->Record();
    Run(30000, 1000, input);
    zedevirav::AudioDeviceRenderer::Terminate();
    ASSERT_TRUE(result);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, 0));
}

TEST_F(DocumentRecordingThreads, AKilledRecordingComesBack) {
    test::ManualClock clock;
    constexpr std::int64_t kRecorded = 100000, kOnDisk = 5 * 16384;
    const Channels input{MakeNoise(kRecorded, 5), MakeNoise(kRecorded, 6)};
    player->Record();
    Run(kRecorded, 1000, input);
    const auto recording =
        boost::dynamic_pointer_cast<PlayerAudioFileInterface>(Stream().GetAudioInputSource()->GetAudioFileInterface());
    const Channels onDisk{{input[0].begin(), input[0].begin() + kOnDisk},
                          {input[1].begin(), input[1].begin() + kOnDisk}};
    store.PumpUntil([&] { return test::Read(*document, 0, kOnDisk) == onDisk; });
    recording->GetVirtualAudioFile()->FlushWrittenDataToDisk();
    vidavad::proplist::PropList saved;
    document->SerializeOut(saved);
    store.Crash(clock);
    ASSERT_TRUE(store.Recover());

    const AudioSourceSequence::Ptr recovered = AudioSourceSequence::CreateFromSerialized(saved);
    ASSERT_TRUE(recovered);
    ExpectSame(test::Read(*recovered, 0, kOnDisk), onDisk);
}

/// What it was to be played to may be listened to all the same, and tried again.
TEST_F(DocumentRecordingThreads, ARecordingThatAnEffectRefusesLeavesNothing) {
    const test::TestFilter::Installation installation;
    const auto effect = AddEffect();
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    effect->onResume = [] { throw std::runtime_error("no licence"); };
    EXPECT_THROW(player->Record(), std::runtime_error);
    EXPECT_TRUE(player->IsStopped());
    EXPECT_FALSE(document->IsFormatHeld());
    effect->onResume = {};
    player->Play();
    ExpectSame(Run(30000, 1000, input), Pick(30000, [](std::int64_t i) { return i; }));
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), before);

    result.reset();
    player->SetPosition(0);
    player->Record();
    Run(30000, 1000, input);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, 0));
}

/// As in a loop of takes that nobody interrupts.
TEST_F(DocumentRecordingThreads, WhoHearsThatATakeIsReadyMayRecordTheNextOne) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    int takes = 0, stops = 0;
    const boost::signals2::scoped_connection ready = Stream().ConnectRecordingSourceBlockSelectionReady(
                                                 [&](std::int64_t inStart, std::int64_t inLength,
                                                     const AudioSelection&inBefore) {
                                                     if (++takes < 3) player->Record();
                                                     EXPECT_EQ(inStart + inLength, takes * 30000);
                                                     EXPECT_EQ(GetSelectionLength(inBefore), kLength);
                                                     result.reset();
                                                 }),
                                             stopped =
                                                 Stream().GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->Record();
    Channels expected = before;
    for (int take = 0; take < 3; ++take) {
        EXPECT_TRUE(Stream().IsRecording());
        Run(30000, 1000, input);
        player->StopSynchronous(true, true);
        expected = Overwrite(expected, input, 0, 30000, take * 30000);
    }
    EXPECT_EQ(takes, 3);
    EXPECT_EQ(stops, 1);
    EXPECT_TRUE(player->IsStopped());
    ExpectSame(test::ReadAll(*document), expected);
}

TEST_F(DocumentRecordingThreads, WhoHearsThatATakeIsReadyMayPlayIt) {
    const Channels input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    int stops = 0;
    const boost::signals2::scoped_connection ready = Stream().ConnectRecordingSourceBlockSelectionReady(
                                                 [&](std::int64_t inStart, auto&&...) {
                                                     player->SetPosition(inStart);
                                                     player->Play();
                                                 }),
                                             stopped =
                                                 Stream().GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->Record();
    Run(30000, 1000, input);
    player->StopSynchronous(true, true);
    EXPECT_EQ(stops, 0);
    ExpectSame(Run(30000), input);
    EXPECT_TRUE(player->IsPlaying());
    player->StopSynchronous(true, true);
    EXPECT_EQ(stops, 1);
}

TEST_F(DocumentRecordingThreads, ARecordingGoesForwardsWhateverTheSpeed) {
    constexpr std::int64_t kStart = 10000;
    for (const float speed : {-1.0f, -2.0f, 0.0f}) {
        SCOPED_TRACE(speed);
        const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
        result.reset();
        player->SetPosition(kStart);
        player->SetSpeed(speed);
        player->Record();
        Run(30000, 1000, input);
        player->StopSynchronous(true, true);
        ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, kStart));
    }
}

TEST_F(DocumentRecordingThreads, IsSeenToGrowThoughAListenerHasThrown) {
    bool throws = true;
    const boost::signals2::scoped_connection listener = document->ConnectRecordingDataAdded([&](auto&&...) {
        if (std::exchange(throws, false)) throw std::runtime_error("a listener of the host");
    });
    const Channels input{MakeNoise(100000, 5), MakeNoise(100000, 6)};
    constexpr std::int64_t kWritten = 5 * 16384;
    const Channels expected{{input[0].begin(), input[0].begin() + kWritten},
                            {input[1].begin(), input[1].begin() + kWritten}};
    player->Record();
    Run(40000, 1000, input);
    store.PumpUntil([&] { return !throws; });
    Run(60000, 1000, {{input[0].begin() + 40000, input[0].end()}, {input[1].begin() + 40000, input[1].end()}});
    store.PumpUntil([&] { return test::Read(*document, 0, kWritten) == expected; });
}

TEST_F(DocumentRecordingThreads, IsSeenToGrowThoughWhoHearsOfThePunchInThrows) {
    bool throws = true;
    const boost::signals2::scoped_connection listener = Stream().ConnectPunchedIn([&](std::int64_t) {
        if (std::exchange(throws, false)) throw std::runtime_error("a listener of the host");
    });
    player->SetPosition(kLength);
    player->Play();
    Run(1000);
    player->Record();
    Run(60000, 1000, {MakeNoise(60000, 5), MakeNoise(60000, 6)});
    store.PumpUntil([&] { return document->GetDuration() > kLength; });
    EXPECT_FALSE(throws);
}

/// Each change of the document, up to the last one, in which the silence goes that was kept ahead.
TEST_F(DocumentRecordingThreads, IsReadyInTheEndWhateverListenersThrow) {
    const auto fail = [](auto&&...) { throw std::runtime_error("a listener of the host"); };
    const boost::signals2::scoped_connection listeners[] = {document->ConnectAudioChanged(fail),
                                                            document->ConnectRecordingDataAdded(fail)};
    player->SetPosition(kLength);
    player->Record();
    Run(60000, 1000, {MakeNoise(60000, 5), MakeNoise(60000, 6)});
    store.PumpUntil([&] { return document->GetDuration() > kLength + 60000; });
    player->StopSynchronous(true, true);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, 60000);
    EXPECT_EQ(document->GetDuration(), kLength + 60000);
}

/// Its loop turns in the middle of the call.
TEST_F(DocumentRecordingThreads, IsSeenToGrowWhileADialogIsOpenThatTellsOfIt) {
    const Channels input{MakeNoise(100000, 5), MakeNoise(100000, 6)};
    constexpr std::int64_t kWritten = 5 * 16384;
    const Channels expected{{input[0].begin(), input[0].begin() + kWritten},
                            {input[1].begin(), input[1].begin() + kWritten}};
    bool opens = true;
    const boost::signals2::scoped_connection listener = document->ConnectRecordingDataAdded([&](auto&&...) {
        if (!std::exchange(opens, false)) return;
        Run(60000, 1000, {{input[0].begin() + 40000, input[0].end()}, {input[1].begin() + 40000, input[1].end()}});
        store.PumpUntil([&] { return test::Read(*document, 0, kWritten) == expected; });
    });
    player->Record();
    Run(40000, 1000, input);
    store.PumpUntil([&] { return !opens; });
    player->StopSynchronous(true, true);
    ExpectSame(test::Read(*document, 0, 100000), input);
}

/// What is heard of then is all that there is.
TEST_F(DocumentRecordingThreads, EndsWhereItIsStoppedThoughItsEndWasSetLater) {
    constexpr std::int64_t kBuffer = 16384;
    const boost::signals2::scoped_connection listener =
        document->ConnectRecordingDataAdded([&](auto&&...) { player->StopSynchronous(true, true); });
    player->SetPosition(kLength);
    player->SetEndTime(kLength + 500000);
    player->SetStopAtEndTime(true);
    player->Record();
    Run(kBuffer, 1024, {MakeNoise(kBuffer, 5), MakeNoise(kBuffer, 6)});
    store.PumpUntil([&] { return player->IsStopped(); });
    EXPECT_EQ(document->GetDuration(), kLength + kBuffer);
}

TEST_F(DocumentRecordingThreads, LeavesNoSilenceWhenWhoHearsOfItStopsItAndRecordsTheNextOne) {
    constexpr std::int64_t kBuffer = 16384;
    int takes = 1;
    const boost::signals2::scoped_connection listener = document->ConnectRecordingDataAdded([&](auto&&...) {
        if (takes++ > 1) return;
        player->StopSynchronous(true, true);
        player->Record();
    });
    player->SetPosition(kLength);
    player->Record();
    Run(kBuffer, 1024, {MakeNoise(kBuffer, 5), MakeNoise(kBuffer, 6)});
    store.PumpUntil([&] { return takes > 1; });
    result.reset();
    player->StopSynchronous(true, true);
    EXPECT_EQ(document->GetDuration(), kLength + kBuffer);
}

TEST_F(DocumentRecordingThreads, AFileThatIsChosenStaysWhenAnEffectRefusesTheRecording) {
    const test::TestFilter::Installation installation;
    const auto effect = AddEffect();
    const std::u16string path = store.Folder() / "old take.wav";
    const test::Bytes take(1000, 7);
    test::WriteFile(path, take);
    Stream().SetAudioInputSource(path, zodedezezuriz::kAudioSampleType_Float32);
    effect->onResume = [] { throw std::runtime_error("no licence"); };
    EXPECT_THROW(player->Record(), std::runtime_error);
    EXPECT_EQ(test::ReadFile(path), take);

    effect->onResume = {};
    result.reset();
    player->Record();
    Run(30000, 1000, {MakeNoise(30000, 5), MakeNoise(30000, 6)});
    player->StopSynchronous(true, true);
    EXPECT_GT(test::ReadFile(path).size(), 30000 * 2 * sizeof(float));
}

TEST_F(DocumentRecordingThreads, AFileThatIsChosenStaysUntilTheRecordingBegins) {
    const std::u16string path = store.Folder() / "old take.wav";
    test::Bytes take(1000, 7);
    test::WriteFile(path, take);
    Stream().SetAudioInputSource(path, zodedezezuriz::kAudioSampleType_Float32);
    EXPECT_EQ(test::ReadFile(path), take);
    player->Play();
    Run(5000);
    player->StopSynchronous(true, true);
    Stream().SetAudioInputSource(store.Folder() / "another.wav", zodedezezuriz::kAudioSampleType_Float32);
    EXPECT_EQ(test::ReadFile(path), take);
    EXPECT_FALSE(std::filesystem::exists(store.Folder() / "another.wav"));
}

}  // namespace
}  // namespace vtb
