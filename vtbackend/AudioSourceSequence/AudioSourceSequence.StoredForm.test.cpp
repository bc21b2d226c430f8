#include "support/Documents.h"
#include "support/NoMemory.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <limits>
#include <new>
#include <optional>
#include <utility>

using namespace vtb;
using test::Channels;
using test::MakeChannels;
using test::Samples;
using vidavad::proplist::PropList;

namespace {

TEST(StoredDocuments, OfLaterVersionsAreRefusedAndKeepTheirAudio) {
    test::ManualClock clock;
    test::DocumentStore store;
    const Channels audio = MakeChannels(1);
    PropList list;
    {
        const auto document = test::MakeDocument(audio);
        document->SerializeOut(list);
        store.Crash(clock);
    }
    ASSERT_TRUE(store.Recover());
    PropList later = list;
    later.SetValue("Version", std::uint32_t{2});
    later.GetSubList("SourceChannels_0")->RemoveValue("Start");  // it may be called otherwise then
    vidavad::UTF16String reason;
    EXPECT_FALSE(AudioSourceSequence::CreateFromSerialized(later, &reason));
    EXPECT_NE(reason, u"");
    afs::AudioFileSystem::Terminate();
    afs::AudioFileSystem::Initialize();
    ASSERT_TRUE(store.Recover());
    const auto document = AudioSourceSequence::CreateFromSerialized(list);
    ASSERT_TRUE(document);
    EXPECT_EQ(test::ReadAll(*document), audio);
}

/// The host stores its documents again and again, whatever is missing.
TEST(StoredDocuments, HaveAudioAgainThatWasAwayForAWhile) {
    for (const bool hasOtherAudio : {false, true}) {
        SCOPED_TRACE(hasOtherAudio);
        test::ManualClock clock;
        test::DocumentStore store;
        const std::filesystem::path path = store.Folder() / "take.wav", away = store.Folder() / "away";
        const Samples samples = test::MakeNoise(1000);
        Channels audio;
        PropList list;
        {
            const auto file = afs::AudioFileSystem::AudioFileOpenWave(
                path.u16string(), zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
            ASSERT_TRUE(file->WriteChannels(0, 1000, {const_cast<float*>(samples.data())}, 0, 0));
            file->EndWrite(true);
            const auto document = AudioSourceSequence::Create(u"Take", file, u"Take");
            ASSERT_TRUE(document->AddSilence(100, 200, false));
            if (hasOtherAudio) document->AddAudio(test::MakeSelection(MakeChannels(1), 500), false);
            audio = test::ReadAll(*document);
            document->SerializeOut(list);
            store.Crash(clock);
        }
        std::filesystem::rename(path, away);
        ASSERT_TRUE(store.Recover());
        {
            const auto document = AudioSourceSequence::CreateFromSerialized(list);
            ASSERT_EQ(document != nullptr, hasOtherAudio);
            if (document) document->SerializeOut(list);
            store.Crash(clock);
        }
        std::filesystem::rename(away, path);
        ASSERT_TRUE(store.Recover());
        const auto document = AudioSourceSequence::CreateFromSerialized(list);
        ASSERT_TRUE(document);
        EXPECT_EQ(test::ReadAll(*document), audio);
    }
}

TEST(StoredDocuments, TellOfEachFileOnce) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeChannels(2));
    for (std::int64_t position = 100; position < 600; position += 100) {
        ASSERT_TRUE(document->RemoveAudio(position, position + 10, true));
        ASSERT_TRUE(document->AddSilence(position, position + 10, true));
    }
    PropList list;
    document->SerializeOut(list);
    EXPECT_EQ(list.GetSubList("AudioSources")->GetKeys().size(), 2u);  // the silence is one source
    const auto restored = AudioSourceSequence::CreateFromSerialized(list);
    ASSERT_TRUE(restored);
    EXPECT_EQ(test::ReadAll(*restored), test::ReadAll(*document));
}

TEST(StoredDocuments, ComeBack) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto document = test::MakeDocument(audio);
    document->RemoveAudio(100, 200, true);
    PropList list;
    document->SerializeOut(list);
    const auto restored = AudioSourceSequence::CreateFromSerialized(list);
    ASSERT_NE(restored, nullptr);
    EXPECT_EQ(restored->GetName(), document->GetName());
    EXPECT_EQ(restored->GetAudioFormat(), document->GetAudioFormat());
    EXPECT_NE(restored->GetID(), document->GetID());
    EXPECT_EQ(test::ReadAll(*restored), test::ReadAll(*document));

    auto gap = list;
    gap.RemoveValue("SourceChannels_0");
    EXPECT_EQ(AudioSourceSequence::CreateFromSerialized(gap)->GetDuration(), 0);  // reads up to the first gap
    auto damaged = list;
    damaged.GetSubList("SourceChannels_1")->RemoveValue("ChannelLabel");
    EXPECT_EQ(AudioSourceSequence::CreateFromSerialized(damaged), nullptr);
    for (const char* key : {"Name", "Format"}) {
        auto partial = list;
        partial.RemoveValue(key);
        EXPECT_EQ(AudioSourceSequence::CreateFromSerialized(partial), nullptr) << key;
    }
}

TEST(StoredDocuments, AreSilentWhereAudioIsGoneAndSaySo) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(1);
    const auto document = test::MakeDocument(audio);
    const auto length = std::ssize(audio[0]);
    document->AddAudio(test::MakeSelection(audio, length), false);
    PropList list;
    document->SerializeOut(list);
    int errors = 0;
    afs::AudioFileSystem::GetFileIOErrorSignal().connect([&](afs::AudioFileSystem*) { ++errors; });
    const auto loseAudio = [&](const char* inSource) {
        PropList& file = *list.GetSubList("AudioSources")->GetSubList(inSource)->GetSubList("VirtualAudioFile");
        file.SetValue("BlockListStartIdx", std::uint32_t{12345});
    };
    loseAudio("AudioSource_0");
    const auto restored = AudioSourceSequence::CreateFromSerialized(list);
    ASSERT_TRUE(restored);
    EXPECT_EQ(restored->GetDuration(), 2 * length);
    EXPECT_EQ(test::Read(*restored, length, length), audio);
    test::Samples samples(static_cast<std::size_t>(length));
    float* const buffer = samples.data();
    EXPECT_FALSE(restored->GetAudioData(0, length, 1, &buffer, false));  // nobody saves it as silence
    EXPECT_NE(samples, audio[0]);
    store.Pump();
    EXPECT_GT(errors, 0);
    loseAudio("AudioSource_1");
    EXPECT_FALSE(AudioSourceSequence::CreateFromSerialized(list));
}

/// Somebody deletes the file that a take goes on in. All other audio is as safe as before.
TEST(StoredDocuments, TellOfADeletedFileOnlyWhereTheyUseIt) {
    test::DocumentStore store;
    const std::u16string path = store.Folder() / "take.wav";
    const auto file = afs::AudioFileSystem::AudioFileOpenWave(
        path, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
    const auto record = [&] {
        Samples samples(1000, 0.5f);
        ASSERT_TRUE(file->WriteChannels(file->GetSampleCount(), 1000, {samples.data()}, 0, 0));
    };
    int errors = 0;
    afs::AudioFileSystem::GetFileIOErrorSignal().connect([&](afs::AudioFileSystem*) { ++errors; });
    const auto countErrors = [&](const AudioSourceSequence::Ptr& inDocument) {
        PropList list;
        inDocument->SerializeOut(list);
        store.Pump();
        return std::exchange(errors, 0);
    };
    record();
    const auto take = AudioSourceSequence::Create(u"Take", file, u"Take");
    EXPECT_EQ(countErrors(take), 0);
    std::filesystem::remove(path);
    for (const bool hasEnded : {false, false, true}) {
        if (hasEnded)
            file->EndWrite(true);
        else
            record();
        EXPECT_EQ(countErrors(test::MakeDocument(MakeChannels(1))), 0);
        EXPECT_EQ(countErrors(take), 1);
    }
}

/// Each time another block of memory is refused, until there is enough.
TEST(StoredDocuments, KeepTheirAudioWhenThereIsNoMemoryToRestoreThem) {
    constexpr std::size_t kDocuments = 50;  // one for each refusal that a document comes back in spite of
    test::ManualClock clock;
    test::DocumentStore store;
    const Channels audio = MakeChannels(2, 10);
    std::vector<PropList> saved(kDocuments);
    {
        std::vector<AudioSourceSequence::Ptr> documents;
        for (PropList& list : saved) {
            documents.push_back(test::MakeDocument(audio));
            ASSERT_TRUE(documents.back()->AddAudio(test::MakeSelection(audio, 10), false));  // another file
            documents.back()->SerializeOut(list);
        }
        store.Crash(clock);
    }
    ASSERT_TRUE(store.Recover());
    std::size_t next = 0;
    bool wasRefused = true;
    for (int blocks = 0; wasRefused; ++blocks) {
        ASSERT_LT(next, kDocuments);
        AudioSourceSequence::Ptr document;
        try {
            const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
            document = AudioSourceSequence::CreateFromSerialized(saved[next]);
            wasRefused = here.HasRefused();
        } catch (const std::bad_alloc&) {
            continue;
        }
        ASSERT_TRUE(document) << blocks;
        EXPECT_EQ(test::Read(*document, 0, 10), audio) << blocks;
        EXPECT_EQ(test::Read(*document, 10, 10), audio) << blocks;
        ++next;
    }
}

/// What was copied there would be shorter than what somebody chose.
TEST(StoredDocuments, HaveNoHoleWhereATakeLostItsLastMomentsBeforeOtherAudio) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(1, 1000);
    const auto document = test::MakeDocument(audio);
    ASSERT_TRUE(document->AddAudio(test::MakeSelection(audio, 1000), false));
    for (const std::int64_t lost : {100, 1000}) {
        SCOPED_TRACE(lost);
        PropList list;
        document->SerializeOut(list);
        list.GetSubList("SourceChannels_0")->SetValue("SourceSampleOffset", std::vector<std::int64_t>{lost, 0});
        const auto restored = AudioSourceSequence::CreateFromSerialized(list);
        ASSERT_TRUE(restored);
        EXPECT_EQ(test::Read(*restored, 1000, 1000), audio);
        AudioSelection part;
        restored->CopyAllBlocksInTimeRange(part, 950, 1200);
        SetStartOffsetOfSelection(part, 2000);
        ASSERT_TRUE(restored->AddAudio(part, false));
        EXPECT_EQ(restored->GetDuration(), 2250);
    }
}

TEST(StoredDocuments, OfSomeChannelsComeBackToo) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(3);
    const auto source = test::MakeDocument(audio);
    for (const std::vector<std::uint64_t>& channels : {std::vector<std::uint64_t>{2}, {1, 1}, {2, 0}}) {
        PropList list;
        AudioSourceSequence::CreateByCopy(source, channels)->SerializeOut(list);
        Channels expected;
        for (const std::uint64_t channel : channels) expected.push_back(audio[channel]);
        EXPECT_EQ(test::ReadAll(*AudioSourceSequence::CreateFromSerialized(list)), expected);
    }
}

/// Calls inFunction(list, key) for every value and list, and for what these hold.
void ForEachEntry(PropList& ioList, const std::function<void(PropList&, const std::string&)>& inFunction) {
    for (const std::string& key : ioList.GetKeys()) {
        if (PropList* const inner = ioList.GetSubList(key)) ForEachEntry(*inner, inFunction);
        inFunction(ioList, key);
    }
}

/// Removes the entry, or gives it a number that its type can hold.
void Damage(PropList& ioList, const std::string& inKey, std::optional<std::int64_t> inNumber) {
    std::int64_t wide = 0;
    std::int32_t narrow = 0;
    if (!inNumber)
        ioList.RemoveValue(inKey);
    else if (ioList.GetValue(inKey, wide))
        ioList.SetValue(inKey, *inNumber);
    else if (ioList.GetValue(inKey, narrow))
        ioList.SetValue(inKey, static_cast<std::int32_t>(*inNumber));
}

TEST(StoredDocuments, AreRefusedOrCanBeUsedWhenDamaged) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeChannels(2));
    document->RemoveAudio(100, 200, true);
    PropList sound;
    document->SerializeOut(sound);
    int entries = 0;
    ForEachEntry(sound, [&](PropList&, const std::string&) { ++entries; });
    using Limits = std::numeric_limits<std::int64_t>;
    for (int damaged = 0; damaged < entries; ++damaged) {
        for (const std::optional<std::int64_t> number :
             {std::optional<std::int64_t>(), {Limits::min()}, {Limits::max()}, {-1}, {0}, {5000}}) {
            PropList list = sound;
            int entry = 0;
            ForEachEntry(list, [&](PropList& ioInner, const std::string& inKey) {
                if (entry++ == damaged) Damage(ioInner, inKey, number);
            });
            const auto restored = AudioSourceSequence::CreateFromSerialized(list);
            if (!restored) continue;
            AudioSelection part;
            restored->CopyAllBlocksInTimeRange(part, 0, 500);
            restored->RemoveAudio(50, 300, true);
            restored->AddSilence(10, 20, false);
            restored->ReplaceAudio(0, 0, part);
            test::Read(*restored, restored->GetDuration() - 50, 100);
        }
    }
}

}  // namespace
