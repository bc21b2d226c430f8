#include "support/Documents.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <limits>
#include <random>
#include <set>
#include <thread>

using namespace vtb;
using test::Channels;
using test::Samples;
using testing::ElementsAre;

namespace {

using Change = std::array<std::int64_t, 3>;

/// What viewers hear of a document's edits.
class Changes {
public:
    explicit Changes(AudioSourceSequence& inDocument)
        : mConnection(inDocument.ConnectAudioChanged(
              [this](AudioSequence::Ptr, std::int64_t inPosition, std::int64_t inRemoved, std::int64_t inInserted) {
                  mChanges.push_back({inPosition, inRemoved, inInserted});
              })) {}
    std::vector<Change> Take() { return std::exchange(mChanges, {}); }

private:
    std::vector<Change> mChanges;
    boost::signals2::scoped_connection mConnection;
};

Samples MakeRamp(std::int64_t inCount, float inStart = 0.0f) {
    Samples samples(static_cast<std::size_t>(inCount));
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = inStart + static_cast<float>(i) / 4096.0f;
    return samples;
}

void ExpectContents(const AudioSourceSequence& inDocument, const Channels& inExpected) {
    ASSERT_EQ(inDocument.GetDuration(), static_cast<std::int64_t>(inExpected.front().size()));
    ASSERT_EQ(test::ReadAll(inDocument), inExpected);
    for (std::size_t i = 0; i < inExpected.size(); ++i) {
        ASSERT_EQ(inDocument.GetAudioSourceChannel(i)->GetDuration(), inDocument.GetDuration());
        ASSERT_TRUE(test::HasPeaksOf(*inDocument.GetAudioSourceChannel(i), inExpected[i])) << "channel " << i;
    }
}

/// An array of samples that is edited as the document is.
class Model {
public:
    explicit Model(Channels inChannels) : mChannels(std::move(inChannels)) {}
    const Channels& Get() const { return mChannels; }
    std::int64_t GetLength() const { return static_cast<std::int64_t>(mChannels.front().size()); }

    Channels Copy(std::int64_t inStart, std::int64_t inEnd) const {
        Channels copy;
        for (const Samples& samples : mChannels) copy.emplace_back(samples.begin() + inStart, samples.begin() + inEnd);
        return copy;
    }
    void Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inWith) {
        for (std::size_t i = 0; i < mChannels.size(); ++i) {
            Samples& samples = mChannels[i];
            samples.erase(samples.begin() + inStart, samples.begin() + std::min(inEnd, GetLengthOf(samples)));
            samples.insert(samples.begin() + inStart, inWith[i].begin(), inWith[i].end());
        }
    }
    Channels MakeSilence(std::int64_t inCount) const {
        return Channels(mChannels.size(), Samples(static_cast<std::size_t>(inCount)));
    }

private:
    static std::int64_t GetLengthOf(const Samples& inSamples) { return static_cast<std::int64_t>(inSamples.size()); }
    Channels mChannels;
};

/// One answers the first edit by another, and a worker edits beside the main thread.
TEST(DocumentEditsThreads, AreToldInTheirOrderWhoeverMakesThem) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeRamp(1000)});
    const boost::signals2::scoped_connection answering =
        document->ConnectAudioChanged([&, isFirst = true](auto&&...) mutable {
            if (!std::exchange(isFirst, false)) return;
            EXPECT_TRUE(document->RemoveAudio(0, 20, true));
        });
    Changes changes(*document);
    std::thread([&] { EXPECT_TRUE(document->RemoveAudio(500, 510, true)); }).join();
    EXPECT_TRUE(document->RemoveAudio(100, 101, true));
    store.Pump();
    EXPECT_THAT(changes.Take(), ElementsAre(Change{500, 10, 0}, Change{100, 1, 0}, Change{0, 20, 0}));
}

TEST(DocumentEdits, AreNoLongerToldToWhoStopsListeningAtTheFirst) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeRamp(1000)});
    int told = 0;
    boost::signals2::connection listener;
    listener = document->ConnectAudioChanged([&](auto&&...) {
        ++told;
        listener.disconnect();  // as its object's destructor does
    });
    std::thread([&] {
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(document->RemoveAudio(0, 20, true));
    }).join();
    store.Pump();
    EXPECT_EQ(told, 1);
}

TEST(DocumentEdits, AgreeWithAnArrayOfSamplesWhateverTheirOrder) {
    test::DocumentStore store;
    Model model({test::MakeNoise(9000, 1), test::MakeNoise(9000, 2)});
    const auto document = test::MakeDocument(model.Get());
    std::mt19937 random(5);
    const auto pick = [&](std::int64_t inFrom, std::int64_t inTo) {
        return std::uniform_int_distribution<std::int64_t>(inFrom, inTo)(random);
    };
    AudioSelection clipboard;
    Channels copied = model.MakeSilence(0);

    for (int i = 0; i < 12000; ++i) {
        const std::int64_t length = model.GetLength(), start = pick(0, length), end = pick(start, length);
        const std::int64_t shortEnd = std::min(end, start + 700);
        const int kind = static_cast<int>(pick(0, 8));
        SCOPED_TRACE(testing::Message() << "edit " << i << " of kind " << kind << " at " << start << " to " << end);
        if (kind == 0 || copied.front().empty()) {
            ASSERT_TRUE(document->CopyAllBlocksInTimeRange(clipboard, start, end));
            copied = model.Copy(start, end);
        } else if (kind <= 3 && length < 20000) {  // paste: insert, replace a range, overwrite in place
            AudioSelection pasted;
            CopySelection(clipboard, pasted);
            SetStartOffsetOfSelection(pasted, start);
            const auto count = static_cast<std::int64_t>(copied.front().size());
            const std::int64_t replacedEnd = kind == 1 ? start : kind == 2 ? end : start + count;
            ASSERT_TRUE(kind == 3 ? document->ReplaceAudio(pasted)
                                  : document->ReplaceAudio(start, replacedEnd, pasted));
            model.Replace(start, replacedEnd, copied);
        } else if (kind == 4 && length < 20000) {
            ASSERT_TRUE(document->AddSilence(start, shortEnd, false));
            model.Replace(start, start, model.MakeSilence(shortEnd - start));
        } else if (kind == 5) {
            ASSERT_TRUE(document->AddSilence(start, shortEnd, true));
            model.Replace(start, shortEnd, model.MakeSilence(shortEnd - start));
        } else if (kind == 6) {
            ASSERT_TRUE(document->RemoveAudio(start, shortEnd, false));
            model.Replace(start, shortEnd, model.MakeSilence(shortEnd - start));
        } else if (kind == 7) {
            ASSERT_EQ(document->Trim(length - end), end < length);
            model.Replace(end, length, model.MakeSilence(0));
        } else if (length > 3000) {
            ASSERT_TRUE(document->RemoveAudio(start, end, true));
            model.Replace(start, end, model.MakeSilence(0));
        }
        if (model.GetLength() < 500) {  // new audio
            const Channels audio = {test::MakeNoise(9000, 2 * i + 3u), test::MakeNoise(9000, 2 * i + 4u)};
            ASSERT_TRUE(document->AddAudio(test::MakeSelection(audio), false));
            model.Replace(0, 0, audio);
        }
        ExpectContents(*document, model.Get());
        if (HasFatalFailure()) return;
    }
}

TEST(DocumentEdits, TellWhatTheyChanged) {
    test::DocumentStore store;
    struct Case {
        const char* name;
        std::function<bool(AudioSourceSequence&)> edit;
        std::vector<Change> changes;
        std::int64_t duration;
    };
    const AudioSelection audio = test::MakeSelection({Samples(100, 0.5f), Samples(100, 0.5f)}, 300);
    const AudioSource::Ptr source = AudioSource::Create(test::MakeAudioFile({Samples(500), Samples(500)}), 0);
    AudioSelection unequal = audio;
    unequal[1] = test::MakeSelection({Samples(50)}, 300)[0];
    AudioSelection unknown = audio;
    unknown[7] = audio.at(0);
    AudioSelection slower = audio;
    for (auto& [index, info] : slower) info.sampleRate = 24000;
    const AudioSource::Ptr slowSource = AudioSource::Create(
        afs::AudioFileSystem::AudioFileCreateNormal(24000, zodedezezuriz::CreateStereoChannelLayout()), 0);
    AudioSelection early;
    CopySelection(audio, early);
    SetStartOffsetOfSelection(early, -50);
    constexpr std::int64_t lowest = std::numeric_limits<std::int64_t>::min();
    constexpr std::int64_t highest = std::numeric_limits<std::int64_t>::max();
    const Case cases[] = {
        {"cut", [](auto& d) { return d.RemoveAudio(100, 300, true); }, {{100, 200, 0}}, 800},
        {"cut in one channel",
         [](auto& d) {
             return d.RemoveAudio({{1, d.GetAudioSourceChannel(std::uint64_t{1})}}, 100, 300, true);
         },
         {{100, 900, 900}},
         1000},
        {"cut past the end", [](auto& d) { return d.RemoveAudio(900, 1200, true); }, {{900, 100, 0}}, 900},
        {"mute", [](auto& d) { return d.RemoveAudio(100, 300, false); }, {{100, 200, 200}}, 1000},
        {"mute past the end", [](auto& d) { return d.RemoveAudio(900, 1200, false); }, {{900, 100, 100}}, 1000},
        {"cut all and more", [&](auto& d) { return d.RemoveAudio(0, highest, true); }, {{0, 1000, 0}}, 0},
        {"cut from before the start", [&](auto& d) { return d.RemoveAudio(lowest, 500, true); }, {}, 1000},
        {"cut behind the end", [](auto& d) { return d.RemoveAudio(1000, 1200, true); }, {}, 1000},
        {"cut backwards", [](auto& d) { return d.RemoveAudio(300, 100, true); }, {}, 1000},
        {"insert silence", [](auto& d) { return d.AddSilence(100, 150, false); }, {{100, 0, 50}}, 1050},
        {"overwrite with silence", [](auto& d) { return d.AddSilence(950, 1050, true); }, {{950, 50, 100}}, 1050},
        {"silence behind the end", [](auto& d) { return d.AddSilence(1100, 1200, false); }, {{1000, 0, 200}}, 1200},
        {"trim", [](auto& d) { return d.Trim(300); }, {{700, 300, 0}}, 700},
        {"trim nothing", [](auto& d) { return d.Trim(0); }, {}, 1000},
        {"trim too much", [](auto& d) { return d.Trim(1001); }, {}, 1000},
        {"insert", [&](auto& d) { return d.AddAudio(audio, false); }, {{0, 0, 100}}, 1100},
        {"replace what was selected", [&](auto& d) { return d.AddAudio(audio, true); }, {{300, 100, 100}}, 1000},
        {"replace more", [&](auto& d) { return d.ReplaceAudio(300, 700, audio); }, {{300, 400, 100}}, 700},
        {"replace in one channel",
         [&](auto& d) {
             return d.ReplaceAudio(300, 700, {{0, audio.at(0)}});
         },
         {{300, 700, 700}},
         1000},
        {"append", [&](auto& d) { return d.ReplaceAudio(1000, 2000, audio); }, {{300, 0, 100}}, 1100},
        {"overwrite", [&](auto& d) { return d.ReplaceAudio(audio); }, {{300, 100, 100}}, 1000},
        {"replace with nothing",
         [&](auto& d) {
             return d.ReplaceAudio(200, 300, AudioSelection{{0, {}}, {1, {}}});
         },
         {{200, 100, 0}},
         900},
        {"replace in no channel", [](auto& d) { return d.ReplaceAudio(200, 300, {}); }, {{0, 0, 0}}, 1000},
        {"start behind the end", [&](auto& d) { return d.ReplaceAudio(1001, 1002, audio); }, {}, 1000},
        {"start before the document", [&](auto& d) { return d.ReplaceAudio(-1, 100, audio); }, {}, 1000},
        {"another sample rate", [&](auto& d) { return d.AddAudio(slower, false); }, {}, 1000},
        {"another sample rate in place", [&](auto& d) { return d.ReplaceAudio(slower); }, {}, 1000},
        {"a file of another sample rate", [&](auto& d) { return d.ReplaceAudio(slowSource, 0); }, {}, 1000},
        {"unequal entries", [&](auto& d) { return d.ReplaceAudio(0, 100, unequal); }, {}, 1000},
        {"unknown channel", [&](auto& d) { return d.ReplaceAudio(0, 100, unknown); }, {}, 1000},
        {"unknown channel in place", [&](auto& d) { return d.ReplaceAudio(unknown); }, {}, 1000},
        {"audio before the start", [&](auto& d) { return d.ReplaceAudio(0, 100, early); }, {}, 1000},
        {"audio before the start in place", [&](auto& d) { return d.ReplaceAudio(early); }, {}, 1000},
        {"no audio", [&](auto& d) { return d.AddAudio({}, true); }, {}, 1000},
        {"too few channels to insert",
         [&](auto& d) {
             return d.AddAudio({{0, audio.at(0)}}, false);
         },
         {},
         1000},
        {"one channel in place",
         [&](auto& d) {
             return d.AddAudio({{0, audio.at(0)}}, true);
         },
         {{300, 100, 100}},
         1000},
        {"a whole file", [&](auto& d) { return d.ReplaceAudio(source, 800); }, {{800, 200, 500}}, 1300},
        {"a whole file behind the end", [&](auto& d) { return d.ReplaceAudio(source, 2000); }, {{1000, 0, 500}}, 1500},
        {"silence without end",
         [](auto& d) {
             return d.ReplaceAudio(CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 2, 0), 500);
         },
         {},
         1000},
        {"no file", [&](auto& d) { return d.ReplaceAudio(AudioSource::Ptr(), 0); }, {}, 1000},
    };
    for (const Case& edit : cases) {
        SCOPED_TRACE(edit.name);
        const auto document = test::MakeDocument({MakeRamp(1000), MakeRamp(1000)});
        const Channels before = test::ReadAll(*document);
        Changes changes(*document);
        EXPECT_EQ(edit.edit(*document), !edit.changes.empty());
        EXPECT_EQ(changes.Take(), edit.changes);
        EXPECT_EQ(document->GetDuration(), edit.duration);
        for (std::uint64_t i = 0; i < 2; ++i)
            EXPECT_EQ(document->GetAudioSourceChannel(i)->GetDuration(), edit.duration);
        if (edit.changes.empty()) {
            EXPECT_EQ(test::ReadAll(*document), before);
        }
    }
}

TEST(DocumentEdits, OfAnyRangeKeepChannelsAndOverviewInStep) {
    test::DocumentStore store;
    const AudioSelection audio = test::MakeSelection({Samples(10), Samples(10)}, 100);
    const std::function<void(AudioSourceSequence&, std::int64_t, std::int64_t)> edits[] = {
        [](auto& d, auto a, auto b) { d.RemoveAudio(a, b, true); },
        [](auto& d, auto a, auto b) { d.RemoveAudio(a, b, false); },
        [](auto& d, auto a, auto b) { d.AddSilence(a, b, true); },
        [](auto& d, auto a, auto b) { d.AddSilence(a, b, false); },
        [](auto& d, auto a, auto) { d.Trim(a); },
        [&](auto& d, auto a, auto b) { d.ReplaceAudio(a, b, audio); },
    };
    using Limits = std::numeric_limits<std::int64_t>;
    const std::int64_t positions[] = {Limits::min(), -1, 0, 500, 1000, 5000, Limits::max()};
    for (const std::int64_t start : positions) {
        for (const std::int64_t end : positions) {
            for (const auto& edit : edits) {
                SCOPED_TRACE(testing::Message() << "edit " << &edit - edits << " of " << start << " to " << end);
                const auto document = test::MakeDocument({Samples(1000), Samples(1000)});
                edit(*document, start, end);
                for (std::uint64_t i = 0; i < 2; ++i) {
                    const auto channel = document->GetAudioSourceChannel(i);
                    EXPECT_EQ(channel->GetDuration(), document->GetDuration());
                    EXPECT_EQ(channel->GetPeakChannel()->GetDuration(), document->GetDuration());
                }
            }
        }
    }
}

TEST(DocumentEdits, LeaveNoHoleThatLaterOnesWouldStumbleOver) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeRamp(1000), MakeRamp(1000, 2.0f)});
    AudioSelection added = test::MakeSelection({Samples(100, 0.5f)}, 1000);
    added[1] = test::MakeSelection({Samples(50, 0.25f)}, 1050)[0];
    ASSERT_TRUE(document->ReplaceAudio(added));  // the second channel gets nothing from 1000 to 1050
    const Channels before = test::ReadAll(*document);

    AudioSelection copied;
    ASSERT_TRUE(document->CopyAllBlocksInTimeRange(copied, 1000, 1080));
    EXPECT_TRUE(document->ReplaceAudio(1000, 1080, copied));
    EXPECT_EQ(test::ReadAll(*document), before);

    ASSERT_TRUE(document->CopyAllBlocksInTimeRange(copied, 900, 1100));
    copied[1].blocks->erase(1000);
    SetStartOffsetOfSelection(copied, 0);
    ASSERT_TRUE(document->ReplaceAudio(0, 0, copied));
    EXPECT_EQ(document->GetAudioSourceChannel(1)->CopyAllBlocksInTimeRange(100, 101)->size(), 1u);
    store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    for (std::uint64_t i = 0; i < 2; ++i) {
        Samples expected(before[i].begin() + 900, before[i].end());
        expected.insert(expected.end(), before[i].begin(), before[i].end());
        EXPECT_EQ(test::ReadAll(*document)[i], expected);
        EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(i), expected));
    }
}

TEST(DocumentEdits, ShowNoBlockThatWasTakenOutOfWhatIsPasted) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(900, 0.5f)});
    ASSERT_TRUE(document->ReplaceAudio(test::MakeSelection({Samples(300, 0.25f)}, 300)));
    AudioSelection copied;
    ASSERT_TRUE(document->CopyAllBlocksInTimeRange(copied, 0, 900));
    copied[0].blocks->erase(300);
    const auto pasted = test::MakeDocument({Samples(10)});
    ASSERT_TRUE(pasted->ReplaceAudio(0, 10, copied));
    Samples expected(900, 0.5f);
    std::fill_n(expected.begin() + 300, 300, 0.0f);
    EXPECT_EQ(test::ReadAll(*pasted)[0], expected);
    store.PumpUntil([&] { return !pasted->IsGeneratingPeaks(); });
    EXPECT_TRUE(test::HasPeaksOf(*pasted->GetAudioSourceChannel(std::uint64_t{0}), expected));
}

TEST(DocumentEdits, CanBeUndoneWhateverTheDocumentHeldBefore) {
    test::DocumentStore store;
    const auto empty =
        AudioSourceSequence::CreateEmpty(u"Empty", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
    const auto bereft = test::MakeDocument({MakeRamp(1000), MakeRamp(1000)});
    ASSERT_TRUE(bereft->RemoveAudioSourceChannel(1));
    vidavad::proplist::PropList list;
    bereft->SerializeOut(list);
    const auto restored = AudioSourceSequence::CreateFromSerialized(list);  // its second channel has no audio
    for (const auto& document : {empty, restored}) {
        const Channels before = test::ReadAll(*document);
        AudioSelection kept;
        ASSERT_TRUE(document->CopyAllBlocksInTimeRange(kept, 0, document->GetDuration()));
        ASSERT_TRUE(document->AddAudio(test::MakeSelection({Samples(100, 0.5f), Samples(100, 0.5f)}), false));
        EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), kept));
        EXPECT_EQ(test::ReadAll(*document), before);
    }
}

TEST(DocumentEdits, OfSomeChannelsKeepAllEquallyLong) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeRamp(1000), MakeRamp(1000, 2.0f)});
    Changes changes(*document);
    AudioSourceChannelGroup group;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, group);
    ASSERT_TRUE(document->RemoveAudio(group, 0, 400, true));
    EXPECT_THAT(changes.Take(), ElementsAre(Change{0, 1000, 1000}));

    Samples first = MakeRamp(1000);
    first.erase(first.begin(), first.begin() + 400);
    first.resize(1000);
    ExpectContents(*document, {first, MakeRamp(1000, 2.0f)});

    // The layout still counts a channel that was taken out; edits of it pass by the gap.
    ASSERT_TRUE(document->RemoveAudioSourceChannel(1));
    document->GetAudioSourceChannelGroup(std::vector<bool>{true, true}, group);
    EXPECT_EQ(group.at(1), nullptr);
    EXPECT_TRUE(document->RemoveAudio(group, 0, 400, true));
    EXPECT_EQ(document->GetDuration(), 600);
}

/// Tells how long its document is whenever its samples are read.
class WatchingSource : public AudioSource {
public:
    explicit WatchingSource(const AudioSourceSequence& inDocument) : AudioSource({}, 0), mDocument(inDocument) {}
    std::int64_t GetSampleCount() const override { return 1000; }
    bool GetAudioData(std::int64_t, std::int64_t inCount, float* outSamples) const override {
        std::fill_n(outSamples, inCount, 0.5f);
        mSeen.insert(mDocument.GetDuration());
        return true;
    }
    const std::set<std::int64_t>& GetSeen() const { return mSeen; }

private:
    const AudioSourceSequence& mDocument;
    mutable std::set<std::int64_t> mSeen;
};

TEST(DocumentEdits, NeverShowTheLengthOfHalfAnEdit) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeRamp(1000)});
    const boost::intrusive_ptr<WatchingSource> source(new WatchingSource(*document));
    const AudioSourceChannel::Ptr channel = document->GetAudioSourceChannel(std::uint64_t{0});
    channel->AddAudioSourceBlock(AudioSourceBlock::Create(0, 1000, 0, source), true);
    Samples buffer(1000);
    AudioSourceChannel::PeakScan scan;
    channel->ScanPeakData(1000, scan, buffer.data());
    // A player that saw another length might stop. The edit reads the audio on both sides, whose peaks it cuts.
    ASSERT_TRUE(document->ReplaceAudio(300, 400, test::MakeSelection({Samples(100)}, 300)));
    EXPECT_THAT(source->GetSeen(), ElementsAre(1000));
}

TEST(DocumentEdits, OfAnOfflineDocumentMoveItsLengthOnly) {
    test::DocumentStore store;
    const auto document =
        AudioSourceSequence::CreateForOffline(u"Gone", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
    EXPECT_TRUE(document->AddSilence(0, 48000, true));
    EXPECT_EQ(document->GetDuration(), 48000);
    EXPECT_TRUE(document->AddSilence(0, 1000, false));
    EXPECT_TRUE(document->RemoveAudio(0, 9000, true));
    EXPECT_TRUE(document->RemoveAudio(0, 9000, false));
    EXPECT_EQ(document->GetDuration(), 40000);
    EXPECT_EQ(document->GetAudioSourceChannel(std::uint64_t{0})->GetNumBlocks(), 0);
}

}  // namespace
