#include "support/Documents.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <gmock/gmock.h>

#include <atomic>
#include <memory>
#include <thread>

using namespace vtb;
using test::Channels;
using test::Samples;

namespace {

/// Holds the peak queue up in a scan of its own document until it is let go.
class BusyQueue {
public:
    BusyQueue() : mDocument(test::MakeDocument({Samples(10)})) {
        // The scan may still be on its way out when this object is gone, so it has a share in the marks.
        mConnection = mDocument->ConnectPeakGenerationFinishedToQueue([marks = mMarks](AudioSequence::Ptr) {
            marks->isHeld = true;
            while (!marks->isReleased) std::this_thread::yield();
        });
        pk::PeakThreadQueue::Queue(mDocument, false);
        while (!mMarks->isHeld) std::this_thread::yield();
    }
    void Release() { mMarks->isReleased = true; }
    ~BusyQueue() { Release(); }

private:
    struct Marks {
        std::atomic<bool> isHeld{false}, isReleased{false};
    };

    const std::shared_ptr<Marks> mMarks = std::make_shared<Marks>();
    AudioSourceSequence::Ptr mDocument;
    boost::signals2::scoped_connection mConnection;
};

/// Samples whose first reader is held up until the test lets it go.
class HeldSource : public AudioSource {
public:
    explicit HeldSource(Samples inSamples) : HeldSource(std::make_shared<State>(std::move(inSamples))) {}

    void AwaitReader() const {
        while (!mState->isRead) std::this_thread::yield();
    }
    void LetReaderGo() const { mState->isReleased = true; }

    Ptr Copy(std::uint64_t) const override { return new HeldSource(mState); }
    std::int64_t GetSampleCount() const override { return static_cast<std::int64_t>(mState->samples.size()); }
    std::uint64_t GetNumAvailableChannels() const override { return 1; }
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        mState->isRead = true;
        while (!mState->isReleased) std::this_thread::yield();
        std::copy_n(mState->samples.begin() + inStart, inCount, outSamples);
        return true;
    }

private:
    struct State {
        explicit State(Samples inSamples) : samples(std::move(inSamples)) {}
        const Samples samples;
        std::atomic<bool> isRead{false}, isReleased{false};
    };
    explicit HeldSource(std::shared_ptr<State> inState) : AudioSource({}, 0), mState(std::move(inState)) {}

    const std::shared_ptr<State> mState;
};

bool HasOverview(const AudioSourceSequence& inDocument) {
    const Channels audio = test::ReadAll(inDocument);
    for (std::uint64_t i = 0; i < audio.size(); ++i)
        if (!test::HasPeaksOf(*inDocument.GetAudioSourceChannel(i), audio[i])) return false;
    return true;
}

TEST(PeakQueueThreads, ScansEachDocumentOnceInTheOrderOfTheLastRequests) {
    test::DocumentStore store;
    std::vector<AudioSourceSequence::Ptr> documents;
    std::string order;
    std::atomic<int> ended{0};
    for (const char name : {'A', 'B', 'C', 'D'}) {
        documents.push_back(test::MakeDocument({Samples(100)}));
        documents.back()->SetName({static_cast<char16_t>(name)});
        documents.back()->ConnectPeakGenerationFinishedToQueue([&, name](AudioSequence::Ptr) {
            order += name;
            ++ended;
        });
    }
    BusyQueue busy;
    for (const int i : {0, 1, 2, 0, 3}) pk::PeakThreadQueue::Queue(documents[static_cast<std::size_t>(i)], false);
    documents[3]->SetHighPriority();

    vidavad::UTF16StringStream page;
    vidavad::debug::WriteDebugMonitorPage("vtb.pk.PeakThreadQueue", page);
    EXPECT_THAT(std::string(page.str().begin(), page.str().end()),
                testing::EndsWith("Pending Operations:  4\r\n\t[0] D\r\n\t[1] B\r\n"));
    busy.Release();
    store.PumpUntil([&] { return ended == 4; });
    EXPECT_EQ(order, "DBCA");
}

TEST(PeakQueueThreads, ForgetsCancelledScans) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(1000)});
    BusyQueue busy;
    document->RescanPeakForCrashRecovery();
    EXPECT_TRUE(document->IsGeneratingPeaks());
    pk::PeakThreadQueue::CancelAllRescan();
    EXPECT_FALSE(document->IsGeneratingPeaks());
    EXPECT_FALSE(pk::PeakThreadQueue::IsPending(document.get()));
    document->TryRescanPeak(false);
    EXPECT_TRUE(pk::PeakThreadQueue::IsPending(document.get()));
}

TEST(PeakQueueThreads, TellsTheEndOfACancelledScan) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::Samples(1)});
    document->AddSilence(0, std::int64_t{1} << 50, false);  // would take for ever
    int started = 0, finished = 0;
    document->ConnectPeakGenerationStarted([&](AudioSequence::Ptr) { ++started; });
    document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { ++finished; });
    document->TryRescanPeak(true);
    store.PumpUntil([&] { return started == 1; });
    pk::PeakThreadQueue::CancelAllRescan();
    store.PumpUntil([&] { return finished == 1; });
    EXPECT_FALSE(document->IsGeneratingPeaks());
}

TEST(PeakQueueThreads, ScansWhatIsAskedForRightAfterACancel) {
    test::DocumentStore store;
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(test::MakeNoise(1000));
    const auto document = test::MakeDocument({Samples(1000)});
    document->ReplaceAudio(source, 0);
    document->RescanPeakForCrashRecovery();
    source->AwaitReader();
    pk::PeakThreadQueue::CancelAllRescan();
    document->TryRescanPeak(false);
    source->LetReaderGo();
    store.PumpUntil([&] { return HasOverview(*document); });
}

TEST(PeakQueueThreads, LetsGoOfAStoppedDocumentAtOnce) {
    test::DocumentStore store;
    BusyQueue busy;
    const auto document = AudioSourceSequence::Create(u"", test::MakeAudioFile({test::MakeNoise(1000)}), u"");
    EXPECT_TRUE(document->IsGeneratingPeaks());
    document->StopGeneratePeakData();
    EXPECT_FALSE(document->IsGeneratingPeaks());
    EXPECT_FALSE(pk::PeakThreadQueue::IsPending(document.get()));
}

TEST(PeakScanThreads, RenewsTheWholeOverviewOfAReplacedFile) {
    test::DocumentStore store;
    for (const bool isTold : {false, true}) {
        const auto document = test::MakeDocument({test::MakeNoise(200000, 1)});
        int finished = 0;
        document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { ++finished; });
        {
            BusyQueue busy;
            document->ReplaceAudio(AudioSource::Create(test::MakeAudioFile({test::MakeNoise(250000, 2)}), 0), 500);
            EXPECT_FALSE(HasOverview(*document));
            document->TryRescanPeak(isTold);
        }
        EXPECT_TRUE(document->IsGeneratingPeaks());
        store.PumpUntil([&] { return finished == 1; });
        EXPECT_TRUE(HasOverview(*document));
    }
}

/// A copy, a selection or another document never takes what was there before for the waveform of the new audio.
TEST(PeakScanThreads, OutdatedPeaksAreKnownAsSuchWhereverTheyGo) {
    test::DocumentStore store;
    AudioSourceSequence::Ptr document = test::MakeDocument({test::MakeNoise(5000, 1)}), copy, other;
    {
        BusyQueue busy;
        document->ReplaceAudio(AudioSource::Create(test::MakeAudioFile({test::MakeNoise(2000, 2)}), 0), 1000);
        document->RemoveAudio(0, 700, true);
        copy = AudioSourceSequence::CreateByCopy(document, u"", false, false);
        AudioSelection selection;
        document->CopyAllBlocksInTimeRange(selection, 100, 900);
        other = test::MakeDocument({test::MakeNoise(5000, 3)});
        ASSERT_TRUE(other->ReplaceAudio(100, 200, selection));
    }
    for (const auto& each : {document, copy, other}) store.PumpUntil([&] { return HasOverview(*each); });
}

/// On a drive that comes and goes.
class AwaySource : public AudioSource {
public:
    explicit AwaySource(Samples inSamples) : AudioSource({}, 0), mSamples(std::move(inSamples)) {}
    std::int64_t GetSampleCount() const override { return static_cast<std::int64_t>(mSamples.size()); }
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        std::copy_n(mSamples.begin() + inStart, inCount, outSamples);
        return !isAway;
    }
    std::atomic<bool> isAway{true};

private:
    const Samples mSamples;
};

TEST(PeakScanThreads, WhatCannotBeReadIsMeasuredOnceItCan) {
    test::DocumentStore store;
    const boost::intrusive_ptr<AwaySource> source(new AwaySource(test::MakeNoise(200000, 3)));
    const auto document = test::MakeDocument({test::MakeNoise(300000, 1), test::MakeNoise(300000, 2)});
    document->GetAudioSourceChannel(std::uint64_t{0})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(50000, 250000, 0, source), true);
    ASSERT_TRUE(document->AddSilence(0, 1, true));
    store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });  // also while the drive is away
    EXPECT_GE(document->GetAudioSourceChannel(std::uint64_t{0})->CountOutdatedPeakData(), 200000);
    source->isAway = false;
    AudioSourceSequence::GeneratePeakData(document, 0, 0, false);
    EXPECT_TRUE(HasOverview(*document));
}

TEST(PeakScanThreads, PastingReadsNoAudio) {
    test::DocumentStore store;
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(test::MakeNoise(3000));  // would wait for ever
    const auto document = test::MakeDocument({test::MakeNoise(1000)});
    AudioSelection selection = test::MakeSelection({Samples(3000)}, 500);
    selection[0].blocks->begin()->second = AudioSourceBlock::Create(500, 3500, 0, source);
    selection[0].peakData = nullptr;
    ASSERT_TRUE(document->ReplaceAudio(500, 600, selection));
    EXPECT_EQ(document->GetDuration(), 3900);
    source->LetReaderGo();
    store.PumpUntil([&] { return HasOverview(*document); });
}

TEST(PeakScanThreads, ToldTwiceIsTheLatterKindAndStillEnds) {
    test::DocumentStore store;
    AudioSourceSequence::Ptr document;
    {
        BusyQueue busy;
        document = AudioSourceSequence::Create(u"", test::MakeAudioFile({test::MakeNoise(1000)}), u"");
        pk::PeakThreadQueue::Queue(document, false);  // takes the place of the first scan
    }
    store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    EXPECT_TRUE(HasOverview(*document));
}

TEST(PeakScanThreads, TellsItsEndWhenNoOtherRunFollows) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(1000, 1)});
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(test::MakeNoise(2000, 2));
    int finished = 0;
    document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { ++finished; });
    std::atomic<int> scans{0};
    std::atomic<bool> isReleased{false};
    {
        BusyQueue busy;
        document->ReplaceAudio(source, 0);
        document->ConnectPeakGenerationFinishedToQueue([&](AudioSequence::Ptr) {
            ++scans;
            while (!isReleased) std::this_thread::yield();
        });
        document->TryRescanPeak(true);
    }
    source->AwaitReader();
    document->TryRescanPeak(false);  // something has changed meanwhile
    source->LetReaderGo();
    store.PumpUntil([&] { return scans == 1; });
    store.Pump();
    EXPECT_EQ(finished, 0);
    EXPECT_TRUE(document->IsGeneratingPeaks());
    isReleased = true;
    store.PumpUntil([&] { return finished == 1; });
    EXPECT_FALSE(document->IsGeneratingPeaks());
    EXPECT_TRUE(HasOverview(*document));
}

TEST(PeakScanThreads, EndsHoweverOftenItIsAskedForMeanwhile) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(500'000)});
    const auto other = test::MakeDocument({test::MakeNoise(1000)});
    document->ReplaceAudio(AudioSource::Create(test::MakeAudioFile({test::MakeNoise(500'000, 2)}), 0), 0);
    int finished = 0;
    document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { ++finished; });
    document->TryRescanPeak(true);
    other->RescanPeakForCrashRecovery();
    store.PumpUntil([&] {
        document->TryRescanPeak(true);
        return finished > 1 && !other->IsGeneratingPeaks();
    });
    EXPECT_TRUE(HasOverview(*document));
}

TEST(PeakScanThreads, ACopyMadeBeforeTheOverviewIsThereGetsItsOwn) {
    test::DocumentStore store;
    AudioSourceSequence::Ptr document, copy;
    {
        BusyQueue busy;
        document = AudioSourceSequence::Create(u"", test::MakeAudioFile({test::MakeNoise(1000)}), u"");
        copy = AudioSourceSequence::CreateByCopy(document, u"", false, false);
        EXPECT_TRUE(copy->IsGeneratingPeaks());
    }
    store.PumpUntil([&] { return !document->IsGeneratingPeaks() && !copy->IsGeneratingPeaks(); });
    EXPECT_TRUE(HasOverview(*copy));
    EXPECT_FALSE(AudioSourceSequence::CreateByCopy(document, u"", false, false)->IsGeneratingPeaks());
}

TEST(PeakScanThreads, GoesOnAfterItLetOthersGoFirst) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(1000, 1)});
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(test::MakeNoise(100000, 2));
    document->ReplaceAudio(source, 0);
    source->AwaitReader();
    document->StopReGeneratePeakData();
    source->LetReaderGo();
    store.PumpUntil([&] { return HasOverview(*document); });
}

/// As when somebody cuts or records into a long file that has just been opened.
TEST(PeakScanThreads, TheFirstOneIsWholeWhateverIsEditedMeanwhile) {
    test::DocumentStore store;
    const boost::intrusive_ptr<HeldSource> beginning = new HeldSource(test::MakeNoise(1000));
    const auto document =
        AudioSourceSequence::CreateEmpty(u"", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000));
    const AudioSourceChannel::Ptr channel = document->GetAudioSourceChannel(0);
    channel->AddAudioSourceBlock(AudioSourceBlock::Create(0, 1000, 0, beginning), false);
    const AudioSource::Ptr silence = CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 1, 0);
    channel->AddAudioSourceBlock(AudioSourceBlock::Create(1000, 20000000, 0, silence), false);
    document->UpdateDuration();
    document->RescanPeakForCrashRecovery();
    beginning->AwaitReader();
    const boost::intrusive_ptr<HeldSource> other = new HeldSource(Samples(1));
    const auto next = test::MakeDocument({Samples(1)});  // keeps the queue from scanning the first one twice
    next->ReplaceAudio(other, 0);
    next->TryRescanPeak(false);

    beginning->LetReaderGo();
    document->RemoveAudio(100, 200, true);
    store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    EXPECT_EQ(channel->GetPeakChannel()->GetDuration(), channel->GetDuration());
    other->LetReaderGo();
}

TEST(PeakScanThreads, IsNotAnnouncedAfterItWasStopped) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(1000)});
    std::atomic<bool> isDone{false};
    document->ConnectPeakGenerationFinishedToQueue([&](AudioSequence::Ptr) { isDone = true; });
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(Samples(1000));
    document->ReplaceAudio(source, 0);
    document->TryRescanPeak(true);
    source->AwaitReader();
    document->StopGeneratePeakData();
    source->LetReaderGo();
    while (!isDone) std::this_thread::yield();
    store.Pump();
    EXPECT_FALSE(document->IsGeneratingPeaks());
}

/// Both channels carry the same audio, so a reader who sees half an edit sees them differ.
TEST(PeakScanThreads, ReadersScansAndEditsAgree) {
    test::DocumentStore store;
    const Samples audio = test::MakeNoise(200000);
    const auto document = AudioSourceSequence::Create(u"", test::MakeAudioFile({audio, audio}), u"");
    std::atomic<bool> isDone{false};
    std::atomic<int> torn{0};
    std::vector<std::thread> readers;
    for (unsigned i = 0; i < 2; ++i) {
        readers.emplace_back([&, i] {
            for (std::int64_t position = 1000 * i; !isDone; position = (position + 4999) % 150000) {
                const Channels read = test::Read(*document, position, 3000);
                if (read[0] != read[1]) ++torn;
            }
        });
    }
    std::thread editor([&] {
        AudioSelection clipboard;
        for (int i = 0; i < 300; ++i) {
            const std::int64_t position = i * 7919 % 100000;
            document->CopyAllBlocksInTimeRange(clipboard, position, position + 5000);
            document->RemoveAudio(position, position + 5000, true);
            SetStartOffsetOfSelection(clipboard, (position * 3) % 100000);
            document->ReplaceAudio(clipboard.begin()->second.startTime, 0, clipboard);
            if (i % 10 == 0) document->TryRescanPeak(false);
        }
        isDone = true;
    });
    store.PumpUntil([&] { return isDone.load(); });
    editor.join();
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(torn, 0);
    EXPECT_EQ(document->GetDuration(), 200000);
    store.PumpUntil([&] { return !document->IsGeneratingPeaks() && HasOverview(*document); });
}

/// What a listener holds goes with the effect that it listens to.
TEST(PeakScanThreads, ADocumentThatEndsWithItsScanLeavesItsEffectsToTheMainThread) {
    test::DocumentStore store;
    std::atomic<bool> isGone{false};
    const boost::intrusive_ptr<HeldSource> source = new HeldSource(Samples(1000));
    {
        const std::shared_ptr<void> listener(nullptr, [&](void*) {
            EXPECT_TRUE(ThreadUtils::IsCallingThreadUIThread());
            isGone = true;
        });
        const auto document = test::MakeDocument({Samples(1000)});
        document->GetAmplifyComponent()->ConnectParameterChanged(0, [listener](std::uint32_t, float) {});
        document->ReplaceAudio(source, 0);
        document->TryRescanPeak(false);
        source->AwaitReader();
    }
    source->LetReaderGo();
    store.PumpUntil([&] { return isGone.load(); });
}

/// Its start is told when the main thread has time, which may be after its end.
TEST(PeakScanThreads, IsOverWhenItWasGivenUpBeforeAnybodyHeardOfIt) {
    test::DocumentStore store;
    for (const bool isStopped : {false, true}) {
        const auto document = test::MakeDocument({test::MakeNoise(1000, 1)});
        std::string told;
        document->ConnectPeakGenerationStarted([&](AudioSequence::Ptr) { told += 'S'; });
        document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { told += 'F'; });
        const auto isEnded = std::make_shared<std::atomic<bool>>(false);  // the last scan ends after this
        document->ConnectPeakGenerationFinishedToQueue([isEnded](AudioSequence::Ptr) { *isEnded = true; });
        const boost::intrusive_ptr<HeldSource> source = new HeldSource(test::MakeNoise(2000, 2));
        ASSERT_TRUE(document->ReplaceAudio(source, 0));
        source->AwaitReader();
        *isEnded = false;  // of this scan
        document->TryRescanPeak(true);
        if (isStopped)
            document->StopGeneratePeakData();
        else
            pk::PeakThreadQueue::CancelAllRescan();
        source->LetReaderGo();
        while (!*isEnded) std::this_thread::yield();
        document->TryRescanPeak(false);
        store.Pump();
        EXPECT_FALSE(document->IsGeneratingPeaks());
        EXPECT_TRUE(isStopped || told.ends_with('F')) << told;
        store.PumpUntil([&] { return HasOverview(*document); });
    }
}

TEST(PeakScanThreads, AClosedDocumentIsScannedNoFurther) {
    test::DocumentStore store;
    {
        const auto closed = test::MakeDocument({Samples(1)});
        closed->AddSilence(0, std::int64_t{1} << 50, false);  // would take for ever
        bool isStarted = false;
        closed->ConnectPeakGenerationStarted([&](AudioSequence::Ptr) { isStarted = true; });
        closed->TryRescanPeak(true);
        store.PumpUntil([&] { return isStarted; });
    }
    const auto next = test::MakeDocument({test::MakeNoise(1000)});
    next->TryRescanPeak(true);
    store.PumpUntil([&] { return !next->IsGeneratingPeaks(); });
}

TEST(PeakScanThreads, ADocumentGoesWhileItIsScanned) {
    test::DocumentStore store;
    const auto file = test::MakeAudioFile({test::MakeNoise(300000)});
    for (int i = 0; i < 20; ++i) AudioSourceSequence::Create(u"", file, u"")->StopGeneratePeakData();
}

}  // namespace
