// The engine on every disk that a power failure may leave: nothing that was not synced arrived, or some of it, in any
// order, in pieces. What a host was told to rely on must be there, and the rest be short, at the end, and told.
#include "support/ChildProcess.h"
#include "support/DiskJournal.h"
#include "support/Documents.h"
#include "support/MediaStore.h"
#include "support/Takes.h"
#include "support/WaveFile.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/xmp/TXMPMeta.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>

using namespace vtb;
using afs::AudioFileSystem;
using test::Channels;
using test::PowerFailure;
using test::operator+;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

constexpr float kNoiseFloor = 1e-3f;  // silence has some noise

/// Some moments of a journal, in each state.
template <class Check>
void ForEachFailure(std::size_t inFrom, std::size_t inTo, int inMoments, const Check& inCheck) {
    std::mt19937 random(1);
    for (int i = 0; i < inMoments; ++i) {
        const std::size_t moment = i == 0 ? inTo : inFrom + random() % (inTo - inFrom + 1);
        for (const test::Arrived arrived : test::kAllStates) {
            const PowerFailure failure{moment, arrived, static_cast<std::uint32_t>(random())};
            SCOPED_TRACE("state " + std::to_string(static_cast<int>(arrived)) + " after change " +
                         std::to_string(moment) + " of " + std::to_string(inTo));
            inCheck(failure);
            if (testing::Test::HasFatalFailure()) return;
        }
    }
}

/// What a host stores of its documents, and what was in them each time.
class Session {
public:
    explicit Session(const std::u16string& inPath) : mFile(inPath) {}

    void Store(const std::vector<test::Take>& inTakes) {
        PropList list;
        list.SetValue("Number", static_cast<std::int32_t>(mStored.size()));
        mStored.emplace_back();
        for (const test::Take& take : inTakes) {
            take.document->SerializeOut(*list.NewSubList("Document_" + std::to_string(mStored.back().size())));
            mStored.back().push_back(take.audio);
        }
        vidavad::filesupport::SafeSave save(mFile);
        vidavad::proplist::utils::SavePropList(save.GetTempFile(), list);
        save.Commit();
    }

    /// The documents of the last session that is there must hold what they held when it was stored.
    void ExpectAllBack(std::int32_t inAtLeast) const {
        PropList list;
        std::int32_t number = -1;
        if (mFile.Exists()) {
            ASSERT_TRUE(vidavad::proplist::utils::LoadPropList(mFile, list));
            list.GetValue("Number", number);
        }
        ASSERT_GE(number, inAtLeast);
        if (number < 0) return;
        const std::vector<Channels>& stored = mStored[static_cast<std::size_t>(number)];
        std::vector<AudioSourceSequence::Ptr> documents;  // they share files
        for (std::size_t i = 0; i < stored.size(); ++i) {
            SCOPED_TRACE("document " + std::to_string(i) + " of session " + std::to_string(number));
            documents.push_back(
                AudioSourceSequence::CreateFromSerialized(*list.GetSubList("Document_" + std::to_string(i))));
            ASSERT_TRUE(documents.back());
            EXPECT_TRUE(test::AreNear(test::ReadAll(*documents.back()), stored[i], kNoiseFloor));
        }
    }
    std::int32_t GetLast() const { return static_cast<std::int32_t>(mStored.size()) - 1; }

private:
    const File mFile;
    std::vector<std::vector<Channels>> mStored;
};

void StartAgain(const test::AudioStore& inStore) {
    AudioFileSystem::Initialize();
    const bool isAfterCrash = AudioFileSystem::DoesFolderHaveValidRecoveryData(inStore.RecoveryDir());
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(inStore.TempDir(), {}, {}, inStore.RecoveryDir(), isAfterCrash));
}

}  // namespace

TEST(PowerFailure, StoredDocumentsKeepTheirAudioWhileOthersCloseAndChange) {
    if (test::RunAsOrdinaryUser()) return;
    test::DocumentStore store;
    test::DiskJournal disk(store.Folder().Path());
    Session session(store.Folder() / "session.xml");
    std::vector<std::size_t> moments;  // from which on a session can't be lost
    {
        std::mt19937 random(7);
        test::Scissors scissors(random);
        std::vector<test::Take> takes;
        for (unsigned step = 0; step < 24; ++step) {
            if (takes.size() > 3) takes.erase(takes.begin() + static_cast<std::ptrdiff_t>(random() % takes.size()));
            if (takes.size() < 2 || step % 3 == 0) {
                const Channels audio{test::MakeNoise(60000 + random() % 60000, step)};
                takes.push_back({test::MakeDocument(audio), audio});
            }
            for (int i = 0; i < 3; ++i) scissors.Edit(takes[random() % takes.size()]);
            session.Store(takes);
            moments.push_back(disk.GetLength());
        }
        disk.Stop();  // before they close
    }
    const std::size_t end = disk.GetLength();
    ForEachFailure(moments.front(), end, 12, [&](const PowerFailure& inFailure) {
        AudioFileSystem::Terminate();
        disk.Restore(inFailure);
        ASSERT_NO_FATAL_FAILURE(StartAgain(store));
        const auto stored = std::ranges::upper_bound(moments, inFailure.moment) - moments.begin();
        session.ExpectAllBack(static_cast<std::int32_t>(stored) - 1);
    });
}

TEST(PowerFailure, AnotherOneInTheMiddleOfTheRecoveryTakesNothingMore) {
    if (test::RunAsOrdinaryUser()) return;
    test::DocumentStore store;
    Session session(store.Folder() / "session.xml");
    test::DiskJournal first(store.Folder().Path());
    {
        std::vector<test::Take> takes;
        for (unsigned i = 0; i < 3; ++i) {
            const Channels audio{test::MakeNoise(100000, i)};
            takes.push_back({test::MakeDocument(audio), audio});
            session.Store(takes);
        }
        first.Stop();  // before they close
    }
    for (const test::Arrived arrived : {test::Arrived::kNothing, test::Arrived::kTornBy512}) {
        AudioFileSystem::Terminate();
        first.Restore({first.GetLength(), arrived});
        test::DiskJournal second(store.Folder().Path());
        const std::size_t start = second.GetLength();
        ASSERT_NO_FATAL_FAILURE(StartAgain(store));
        AudioFileSystem::FlushSystemForRecover(nullptr, true);
        const auto other =
            test::MakeAudioFile({test::MakeNoise(200000, 9)});  // new audio beside what is still to come back
        AudioFileSystem::FlushSystemForRecover(nullptr, true);
        second.Stop();
        ForEachFailure(start, second.GetLength(), 5, [&](const PowerFailure& inFailure) {
            AudioFileSystem::Terminate();
            second.Restore(inFailure);
            ASSERT_NO_FATAL_FAILURE(StartAgain(store));
            session.ExpectAllBack(session.GetLast());
        });
    }
}

TEST(PowerFailure, ARecordingLosesItsLastMomentsOnlyAndTheHostIsTold) {
    if (test::RunAsOrdinaryUser()) return;
    constexpr std::int64_t kSecond = 48000, kStep = kSecond / 10, kMostLost = 3 * kSecond;
    for (const bool isInPlace : {false, true}) {
        SCOPED_TRACE(isInPlace);
        test::ManualClock clock;
        test::AudioStore store;
        test::DiskJournal disk(store.Folder().Path());
        const test::Samples audio = test::MakeNoise(20 * kSecond);
        std::vector<std::size_t> moments;  // after each step
        PropList stored;
        {
            auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, kSecond);
            const auto take = isInPlace ? AudioFileSystem::AudioFileOpenWave(store.Folder() / "take.wav", format, false)
                                        : AudioFileSystem::AudioFileCreate(0, false);
            take->SetFormat(format);
            take->PrimeStartingBlock();
            take->SetIsHighPriorityWrite(true);
            for (std::int64_t frame = 0; frame < std::ssize(audio); frame += kStep) {
                ASSERT_TRUE(take->WriteChannels(frame, kStep, {const_cast<float*>(audio.data() + frame)}, 0, 0));
                clock.Advance(std::chrono::milliseconds(100));
                if (frame % kSecond == 0) test::FlushRecoveryFiles(clock);
                moments.push_back(disk.GetLength());
            }
            take->SerializeOut(stored);
        }
        disk.Stop();
        ForEachFailure(moments[20], moments.back(), 6, [&](const PowerFailure& inFailure) {
            const auto step = std::ranges::lower_bound(moments, inFailure.moment) - moments.begin();
            AudioFileSystem::Terminate();
            disk.Restore(inFailure);
            ASSERT_NO_FATAL_FAILURE(StartAgain(store));
            int errors = 0;
            AudioFileSystem::GetFileIOErrorSignal().connect([&](AudioFileSystem*) { ++errors; });
            const auto take = AudioFileSystem::AudioFileCreateFromSerialized(stored);
            ASSERT_TRUE(take);
            test::Samples back(audio.size());
            take->ReadChannels(0, std::ssize(back), {back.data()}, 0, 0);
            const auto good = std::mismatch(back.begin(), back.end(), audio.begin()).first - back.begin();
            EXPECT_GE(good, step * kStep - kMostLost);
            store.Pump();
            EXPECT_EQ(errors > 0, good < std::ssize(audio));
            EXPECT_TRUE(std::all_of(back.begin() + good + 15360, back.end(), [](float s) {
                return std::abs(s) < kNoiseFloor;
            })) << "there is audio behind the gap";
        });
    }
}

TEST(PowerFailure, AFinishedTakeIsOnTheDiskWhenItSaysSo) {
    if (test::RunAsOrdinaryUser()) return;
    test::AudioStore store;
    test::DiskJournal disk(store.Folder().Path());
    const std::u16string path = store.Folder() / "take.wav";
    const test::Samples audio = test::MakeNoise(150000);
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    auto take = AudioFileSystem::AudioFileOpenWave(path, format, false);
    ASSERT_TRUE(take->WriteChannels(0, std::ssize(audio), {const_cast<float*>(audio.data())}, 0, 0));
    take->EndWrite(true);
    std::promise<bool> isThere;
    AudioFileSystem::BringToDisk(take, [&](bool inIsThere) { isThere.set_value(inIsThere); });
    ASSERT_TRUE(isThere.get_future().get());
    disk.Stop();
    take.reset();
    for (const test::Arrived arrived : test::kAllStates) {
        AudioFileSystem::Terminate();
        disk.Restore({disk.GetLength(), arrived});
        ASSERT_NO_FATAL_FAILURE(StartAgain(store));
        const auto back = AudioFileSystem::AudioFileOpenWave(path, format, true);
        ASSERT_TRUE(back);
        test::Samples samples(audio.size());
        EXPECT_TRUE(back->ReadChannels(0, std::ssize(samples), {samples.data()}, 0, 0));
        EXPECT_TRUE(samples == audio);
    }
}

TEST(PowerFailure, ADocumentKeepsItsAudioWhenItsFileIsReplaced) {
    if (test::RunAsOrdinaryUser()) return;
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::Bytes samples;
    for (std::uint32_t i = 0; i < 100000; ++i) test::Append(samples, i * 2654435761u >> 8, 2);
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples)));
    test::DiskJournal disk(store.store.Folder().Path());
    Session session(store / "session.xml");
    Channels saved;
    {
        const test::OpenedMedia media = test::Open(store.host, path, true);
        test::Take take{media.document, test::ReadAll(*media.document)};
        session.Store({take});
        take.document->RemoveAudio(0, 1000, true);
        take.Replace(0, 1000, {{}});
        saved = take.audio;
        ASSERT_TRUE(test::Save(store.host, media, path)->DidSaveComplete());
        session.Store({take});
        disk.Stop();  // before it closes
    }
    for (const test::Arrived arrived : test::kAllStates) {
        AudioFileSystem::Terminate();
        disk.Restore({disk.GetLength(), arrived});
        ASSERT_NO_FATAL_FAILURE(StartAgain(store.store));
        session.ExpectAllBack(session.GetLast());
        EXPECT_TRUE(test::ReadAll(*test::Open(store.host, path).document) == saved);
    }
}

TEST(PowerFailure, AFileHasItsOldTitleOrTheNewOne) {
    if (test::RunAsOrdinaryUser()) return;
    const std::string packet = TXMPMeta().Serialize(10000);
    const std::pair<const char*, test::Bytes> files[] = {
        {"take.wav", test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2}))},
        {"take.any", test::Bytes(5000, 1) + test::Bytes(packet.begin(), packet.end()) + test::Bytes(5000, 1)}};
    for (const auto& [name, file] : files) {
        SCOPED_TRACE(name);
        test::MediaStore store;
        const std::u16string path = store / name;
        test::WriteFile(path, file);
        const std::vector<std::u16string> titles{u"",    u"first", u"second", u"third", std::u16string(5000, u'x'),
                                                 u"last"};
        test::DiskJournal disk(store.store.Folder().Path());
        std::vector<std::size_t> moments{disk.GetLength()};  // from which on a title is there
        for (std::size_t i = 1; i < titles.size(); ++i) {
            XmpMetadata metadata;
            metadata.SetAudioTitle(titles[i]);
            ASSERT_TRUE(metadata.WriteToFile(path, 0, nullptr));
            moments.push_back(disk.GetLength());
        }
        disk.Stop();
        ForEachFailure(moments[0], moments.back(), 40, [&](const PowerFailure& inFailure) {
            disk.Restore(inFailure);
            const auto title = std::ranges::find(titles, test::ReadTitle(path)) - titles.begin();
            const auto written = std::ranges::upper_bound(moments, inFailure.moment) - moments.begin() - 1;
            EXPECT_GE(title, written);
            EXPECT_LE(title, written + 1);
        });
    }
}
