#include "support/DocumentPlayer.h"
#include "support/FullDisk.h"
#include "support/ManualClock.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <boost/signals2/connection.hpp>

#include <atomic>
#include <optional>
#include <string>
#include <thread>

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

TEST_F(DocumentRecordingThreads, TheInputStandsAtItsPlace) {
    const std::int64_t none = zedevirav::Playable::kInvalidPunchTime;
    const struct {
        const char* what;
        std::int64_t start, count, punchIn, punchOut, position, length;  // what is expected of it
    } cases[] = {{"over the middle", 30000, 90000, none, none, 30000, 90000},
                 {"shorter than a buffer", 1000, 700, none, none, 1000, 700},
                 {"beyond the end", kLength - 5000, 60000, none, none, kLength - 5000, 60000},
                 {"between punches inside blocks", 10000, 50000, 20300, 41700, 20300, 21400},
                 {"stopped before the punch", 10000, 5000, 50000, none, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Channels before = test::ReadAll(*document);
        const Channels input{MakeNoise(c.count, 5), MakeNoise(c.count, 6)};
        result.reset();
        player->SetPosition(c.start);
        Stream().SetPunchInTime(c.punchIn);
        Stream().SetPunchOutTime(c.punchOut);
        player->Record();
        Run(c.count, 1000, input);
        EXPECT_TRUE(player->IsRecording());
        player->StopSynchronous(true, true);
        EXPECT_FALSE(player->IsRecording());
        ASSERT_TRUE(result);
        EXPECT_EQ(result->start, c.position);
        EXPECT_EQ(result->length, c.length);
        EXPECT_EQ(GetSelectionLength(result->before), static_cast<std::int64_t>(before[0].size()));
        ExpectSame(test::ReadAll(*document),
                   Overwrite(before, input, c.length ? c.position - c.start : 0, c.length, c.position));
    }
}

TEST_F(DocumentRecordingThreads, APauseLeavesNoGap) {
    const Channels before = test::ReadAll(*document), first{MakeNoise(30000, 5), MakeNoise(30000, 6)},
                   second{MakeNoise(40000, 7), MakeNoise(40000, 8)};
    player->Record();
    Run(30000, 1000, first);
    player->Pause();
    Run(10000, 1000, second);
    player->Unpause();
    Run(40000, 1000, second);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), Overwrite(Overwrite(before, first, 0, 30000, 0), second, 0, 40000, 30000));
}

TEST_F(DocumentRecordingThreads, WhatCameInBeforeTheDeviceWasUnpluggedStays) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(30000, 5), MakeNoise(30000, 6)};
    int stops = 0;
    const boost::signals2::scoped_connection stopped =
        player->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) { ++stops; });
    player->Record();
    Run(30000, 1000, input);
    std::thread(&lumaudiodevice::UnplugManualDevice).join();
    store.PumpUntil([&] { return player->IsStopped(); });
    store.PumpUntil([&] { return stops > 0; });
    EXPECT_FALSE(lumaudiodevice::GetCurrentDevice());
    ASSERT_TRUE(result);
    EXPECT_EQ(result->length, 30000);
    ExpectSame(test::ReadAll(*document), Overwrite(before, input, 0, 30000, 0));
    EXPECT_EQ(stops, 1);
}

TEST_F(DocumentRecordingThreads, WithoutInputTheDocumentStaysAsItIs) {
    lumaudiodevice::UseManualDevice({.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
    const Channels before = test::ReadAll(*document);
    player->Record();
    Run(30000);
    player->StopSynchronous(true, true);
    ExpectSame(test::ReadAll(*document), before);
}

TEST_F(DocumentRecordingThreads, OnAFullDiskWhatWasWrittenStays) {
    const Channels before = test::ReadAll(*document), input{MakeNoise(150000, 5), MakeNoise(150000, 6)};
    player->Record();
    Run(50000, 1000, {MakeNoise(50000, 5), MakeNoise(50000, 6)});
    constexpr std::int64_t kWritten = 32768;
    const auto file = Stream().GetAudioInputSource()->GetAudioFileInterface();
    const auto queue = Stream().GetMessageQueue();
    store.PumpUntil([&] {  // every way of the record message there and back writes one buffer
        lumaudiodevice::RunBetweenCycles([&] { queue->PumpFromRealtimeThread(); });
        queue->PumpFromControlThread();
        return file->GetSampleCount() >= kWritten;
    });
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

TEST_F(DocumentRecordingThreads, IsToldOfWhenTheDiskRefusesItsEnd) {
    std::atomic<int> warnings = 0;
    const boost::signals2::scoped_connection connection =
        afs::AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect([&](afs::AudioFileSystem*) { ++warnings; });
    player->Record();
    Run(1000, 1000, {MakeNoise(1000, 5), MakeNoise(1000, 6)});
    const test::FullDisk disk(0);
    player->StopSynchronous(true, true);
    EXPECT_EQ(warnings, 1);
}

TEST_F(DocumentRecordingThreads, AKilledRecordingComesBack) {
    test::ManualClock clock;
    constexpr std::int64_t kRecorded = 100000, kOnDisk = 5 * 16384;
    const Channels input{MakeNoise(kRecorded, 5), MakeNoise(kRecorded, 6)};
    player->Record();
    Run(kRecorded, 1000, input);
    const auto recording =
        boost::dynamic_pointer_cast<PlayerAudioFileInterface>(Stream().GetAudioInputSource()->GetAudioFileInterface());
    store.PumpUntil([&] { return recording->GetSampleCount() >= kOnDisk; });
    recording->GetVirtualAudioFile()->FlushWrittenDataToDisk();
    vidavad::proplist::PropList saved;
    document->SerializeOut(saved);
    store.Crash(clock);
    ASSERT_TRUE(store.Recover());

    const AudioSourceSequence::Ptr recovered = AudioSourceSequence::CreateFromSerialized(saved);
    ASSERT_TRUE(recovered);
    ExpectSame(test::Read(*recovered, 0, kOnDisk), {test::Samples(input[0].begin(), input[0].begin() + kOnDisk),
                                                    test::Samples(input[1].begin(), input[1].begin() + kOnDisk)});
}

}  // namespace
}  // namespace vtb
