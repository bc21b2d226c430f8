#include "vtbackend/PlayerSupport/Take.h"

#include "support/AudioStore.h"
#include "support/Documents.h"
#include "support/ExpectSame.h"
#include "support/Format.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <tuple>
#include <utility>
#include <vector>

using namespace vtb;
using test::Channels;
using test::MakeNoise;
using test::Samples;

/// The document was stored in the middle of it.
TEST(TakeThreads, HasItsLastMomentsAfterACrashAndNoSilenceBehindThem) {
    constexpr std::int64_t kStart = 8000, kStored = 40000, kCount = 100'000, kRoom = 500'000;
    for (const bool isInPlace : {false, true}) {
        SCOPED_TRACE(isInPlace);
        test::ManualClock clock;
        test::AudioStore store;
        const Channels before{MakeNoise(10000, 1), MakeNoise(10000, 2)},
            input{MakeNoise(kCount, 3), MakeNoise(kCount, 4)};
        const auto document = test::MakeDocument(before);
        const auto format = test::MakeFormat(2);
        const Take::FilePtr file(isInPlace ? new PlayerAudioFileInterface(store.Folder() / "take.wav", format)
                                           : new PlayerAudioFileInterface(format));
        file->Open();
        Take take(document, file);
        const auto record = [&](std::int64_t inFrom, std::int64_t inTo) {
            std::vector<float*> channels;
            for (const test::Samples& channel : input) channels.push_back(const_cast<float*>(channel.data()) + inFrom);
            ASSERT_TRUE(file->WriteChannels(inFrom, inTo - inFrom, channels));
            take.Grow(kStart, {true, false});
            take.ReserveRoom(kRoom);
        };
        record(0, kStored);
        vidavad::proplist::PropList stored;
        AudioSourceSequence::CreateSnapshot(document)->SerializeOut(stored);  // as a host does that writes it elsewhere
        record(kStored, kCount);
        store.Crash(clock);

        ASSERT_TRUE(store.Recover());
        const auto restored = AudioSourceSequence::CreateFromSerialized(stored);
        ASSERT_TRUE(restored);
        Channels expected = before;
        for (test::Samples& channel : expected) channel.resize(kStart + kCount);
        std::copy(input[0].begin(), input[0].end(), expected[0].begin() + kStart);
        test::ExpectSame(test::ReadAll(*restored), expected);
    }
}

namespace {

/// Plain arrays beside a document that is recorded into.
struct PlainDocument {
    Channels audio;
    std::int64_t recorded = -1;  // samples of the take so far; -1 before it
    std::int64_t next = 0;       // where the next one goes

    std::int64_t GetLength() const { return std::ssize(audio[0]); }
    void Pad(std::int64_t inLength) {
        for (Samples& samples : audio) samples.resize(static_cast<std::size_t>(std::max(inLength, GetLength())));
    }
    void Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inAudio) {
        const std::int64_t added = std::ssize(inAudio[0]);
        if (added > 0) Pad(inStart);
        const std::int64_t start = std::min(inStart, GetLength()), end = std::clamp(inEnd, start, GetLength());
        for (std::size_t c = 0; c < audio.size(); ++c) {
            audio[c].erase(audio[c].begin() + start, audio[c].begin() + end);
            audio[c].insert(audio[c].begin() + start, inAudio[c].begin(), inAudio[c].end());
        }
        next = next < end ? std::min(next, start + added) : next + added - (end - start);
    }
    void Record(const Channels& inInput, std::int64_t inRecorded) {
        const std::int64_t from = std::exchange(recorded, inRecorded), start = next;
        next += recorded - from;
        if (recorded > from) Pad(next);
        for (std::size_t c = 0; c < audio.size(); ++c)
            std::copy(inInput[c].begin() + from, inInput[c].begin() + recorded, audio[c].begin() + start);
    }
};

struct Copy {
    AudioSelection audio;
    PlainDocument plain;
};

}  // namespace

/// Somebody edits, copies, stores and undoes while he records. Then he stops, or the power fails.
TEST(TakeThreads, LosesNothingWhateverIsDoneMeanwhile) {
    constexpr std::int64_t kInput = 60000, kRoom = 5000;
    const Channels input{MakeNoise(kInput, 3), MakeNoise(kInput, 4)};
    for (unsigned seed = 1; seed <= 20 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto pick = [&](std::int64_t inFrom, std::int64_t inTo) {
            return std::uniform_int_distribution<std::int64_t>(inFrom, inTo)(random);
        };
        test::ManualClock clock;
        test::AudioStore store;
        const std::int64_t length = pick(0, 1) * 9000;
        PlainDocument plain{{MakeNoise(length, 1), MakeNoise(length, 2)}};
        const auto document = AudioSourceSequence::CreateEmpty(u"", test::MakeFormat(2));
        if (length > 0) std::ignore = document->AddAudio(test::MakeSelection(plain.audio), false);
        const auto copy = [&] {
            Copy copied{{}, plain};
            document->CopyAllBlocksInTimeRange(copied.audio, 0, document->GetDuration());
            return copied;
        };
        std::vector<Copy> steps{copy()}, undone;

        const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(2)));
        file->Open();
        Take take(document, file);
        const std::int64_t start = plain.next = pick(0, 4) * 3000;
        plain.recorded = 0;
        take.Grow(start, {true, true});
        const auto record = [&] {
            const std::int64_t from = plain.recorded, end = std::min(from + pick(1, 3000), kInput);
            Channels buffers = input;
            EXPECT_TRUE(file->WriteChannels(from, end - from, {&buffers[0][from], &buffers[1][from]}));
            take.Grow(start, {true, true});
            take.ReserveRoom(take.GetEnd() + kRoom);
            plain.Record(input, end);
        };
        Copy clipboard = copy();
        vidavad::proplist::PropList stored, storedCopy;
        PlainDocument plainStored, plainStoredCopy;
        const auto storeAll = [&] {
            document->SerializeOut(stored);
            plainStored = plain;
            plainStoredCopy = clipboard.plain;
            AudioSourceSequence::Create(u"", clipboard.audio, document->GetSampleType())->SerializeOut(storedCopy);
        };
        storeAll();

        for (int i = 0; i < 30 && !HasFailure(); ++i) {
            const std::int64_t shown = document->GetDuration(), from = pick(0, std::max<std::int64_t>(shown - 1, 0)),
                               to = pick(from + 1, std::max(shown, from + 1));
            const auto kind = pick(0, 9);
            SCOPED_TRACE(testing::Message() << "step " << i << " of kind " << kind << " from " << from << " to " << to);
            if (kind < 4) {
                steps.push_back(copy());
                undone.clear();
            }
            if (kind == 0) {
                EXPECT_EQ(document->RemoveAudio(from, to, true), shown > 0);
                plain.Replace(from, to, Channels(2));
            } else if (kind == 1) {
                EXPECT_TRUE(document->AddSilence(from, to, true));
                plain.Pad(to);
                for (Samples& samples : plain.audio) std::fill(samples.begin() + from, samples.begin() + to, 0.0f);
            } else if (kind == 2) {
                EXPECT_TRUE(document->AddSilence(from, from + 700, false));
                plain.Replace(from, from, Channels(2, Samples(700)));
            } else if (kind == 3) {
                AudioSelection pasted = clipboard.audio;
                SetStartOffsetOfSelection(pasted, from);
                EXPECT_TRUE(document->ReplaceAudio(from, to, pasted));
                plain.Replace(from, to, clipboard.plain.audio);
            } else if (kind == 4) {
                clipboard = copy();
            } else if (kind == 5) {
                storeAll();
            } else if (std::vector<Copy>& taken = kind == 6 ? steps : undone; kind < 8 && !taken.empty()) {
                (kind == 6 ? undone : steps).push_back(copy());
                const Copy step = taken.back();
                taken.pop_back();
                EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), step.audio));
                const PlainDocument now = std::exchange(plain, step.plain);
                if (step.plain.recorded >= 0) {
                    plain.Record(input, now.recorded);  // also what has come since
                } else {
                    plain = now;
                    plain.Replace(0, now.GetLength(), step.plain.audio);  // from before the take, which begins anew
                }
            } else {
                record();
            }
            EXPECT_TRUE(test::ReadAll(*AudioSourceSequence::CreateSnapshot(document)) == plain.audio);
            EXPECT_TRUE(test::Read(*document, 0, plain.GetLength()) == plain.audio);
        }
        if (pick(0, 1)) {
            take.End();
            test::ExpectSame(test::ReadAll(*document), plain.audio);
            continue;
        }
        store.Crash(clock);
        ASSERT_TRUE(store.Recover());
        plainStored.Record(input, plain.recorded);
        test::ExpectSame(test::ReadAll(*AudioSourceSequence::CreateFromSerialized(stored)), plainStored.audio);
        test::ExpectSame(test::ReadAll(*AudioSourceSequence::CreateFromSerialized(storedCopy)), plainStoredCopy.audio);
    }
}

/// Somebody puts something into a new document just when he begins to record, and takes that back.
TEST(TakeThreads, LosesNothingByAnUndoToTheEmptyDocument) {
    constexpr std::int64_t kCount = 5000;
    test::AudioStore store;
    Channels input{MakeNoise(kCount, 3), MakeNoise(kCount, 4)};
    for (const std::int64_t start : {0, 2000}) {
        SCOPED_TRACE(start);
        const auto document = AudioSourceSequence::CreateEmpty(u"", test::MakeFormat(2));
        const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(2)));
        Take take(document, file);
        take.Grow(start, {true, true});
        AudioSelection step;
        document->CopyAllBlocksInTimeRange(step, 0, document->GetDuration());
        EXPECT_TRUE(document->AddSilence(0, 1000, false));
        EXPECT_TRUE(file->WriteChannels(0, kCount, {input[0].data(), input[1].data()}));
        take.Grow(start, {true, true});
        EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), step));
        EXPECT_EQ(document->GetDuration(), start + kCount);
        test::ExpectSame(test::Read(*document, start, kCount), input);
    }
}

/// The undo is of an edit in the first pass.
TEST(TakeThreads, LosesNothingOfALoopByAnUndo) {
    constexpr std::int64_t kStart = 4000, kLoopStart = 2000, kLoopEnd = 12000, kTurn = kLoopEnd - kStart;
    test::AudioStore store;
    for (const bool hasEnded : {false, true}) {
        SCOPED_TRACE(hasEnded);
        const Channels before{MakeNoise(20000, 1), MakeNoise(20000, 2)},
            input{MakeNoise(20000, 3), MakeNoise(20000, 4)};
        const auto document = test::MakeDocument(before);
        const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(2)));
        file->Open();
        Take take(document, file);
        Channels expected = before;
        const auto record = [&](std::int64_t inFrom, std::int64_t inTo) {
            const std::int64_t shift = inFrom < kTurn ? 0 : kLoopStart - kLoopEnd;
            Channels buffers = input;
            file->SetShift(shift);
            EXPECT_TRUE(file->WriteChannels(inFrom, inTo - inFrom, {&buffers[0][inFrom], &buffers[1][inFrom]}));
            take.Grow(kStart, {true, true}, {kLoopStart, kLoopEnd});
            for (std::size_t c = 0; c < 2; ++c)
                std::copy(&input[c][inFrom], &input[c][inTo], &expected[c][kStart + inFrom + shift]);
        };
        record(0, 3000);
        AudioSelection step;
        document->CopyAllBlocksInTimeRange(step, 0, document->GetDuration());
        EXPECT_TRUE(document->RemoveAudio(0, 1000, false));
        record(3000, kTurn);
        record(kTurn, 11000);
        if (hasEnded) take.End();
        EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), step));
        if (!hasEnded) record(11000, 12000);
        test::ExpectSame(test::ReadAll(*document), expected);
    }
}

TEST(TakeThreads, MovesAsAWholeWhenSomethingIsCutBeforeItsLoop) {
    constexpr std::int64_t kLoopStart = 2000, kLoopEnd = 12000;
    test::AudioStore store;
    const auto document = test::MakeDocument({MakeNoise(20000)});
    const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(1)));
    file->Open();
    Take take(document, file);
    Samples input = MakeNoise(11000, 3);
    for (const std::int64_t start : {0, 10000}) {
        file->SetShift(-start);
        EXPECT_TRUE(file->WriteChannels(start, start == 0 ? 10000 : 1000, {&input[static_cast<std::size_t>(start)]}));
        take.Grow(kLoopStart, {true}, {kLoopStart, kLoopEnd});
    }
    EXPECT_TRUE(document->RemoveAudio(0, 1000, true));
    take.End();
    EXPECT_EQ(take.GetStart(), kLoopStart - 1000);
    EXPECT_EQ(take.GetEnd(), kLoopEnd - 1000);
}

TEST(TakeThreads, IsShownWithTheSameRoomAheadWhateverIsPutInBeforeAndBehind) {
    test::AudioStore store;
    const auto document = test::MakeDocument({MakeNoise(10000)});
    const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(1)));
    file->Open();
    Take take(document, file);
    Samples input = MakeNoise(1000, 3);
    EXPECT_TRUE(file->WriteChannels(0, 1000, {input.data()}));
    take.Grow(10000, {true});
    take.ReserveRoom(20000);
    std::int64_t shown = 20000;
    document->ConnectAudioChanged([&](auto, auto, auto inRemoved, auto inAdded) { shown += inAdded - inRemoved; });
    const auto paste = [&](std::int64_t inPosition) {
        EXPECT_TRUE(document->ReplaceAudio(inPosition, inPosition, test::MakeSelection({MakeNoise(3000)}, inPosition)));
        EXPECT_EQ(document->GetDuration(), shown);
        return shown;
    };
    EXPECT_EQ(paste(0), 23000);
    EXPECT_EQ(paste(15000), 23000);
    EXPECT_EQ(paste(23000), 26000);
    take.End();
    EXPECT_EQ(document->GetDuration(), 26000);
}

/// The host's notes for a crash tell of all files.
TEST(TakeThreads, WithoutAFileLeavesADocumentThatCanBeStored) {
    test::AudioStore store;
    const Channels before{MakeNoise(10000, 1), MakeNoise(10000, 2)};
    const auto document = test::MakeDocument(before);
    Take take(document, new PlayerAudioFileInterface(PlayerAudioFileInterface::FilePtr()));
    take.Grow(10000, {true, true});
    vidavad::proplist::PropList stored;
    document->SerializeOut(stored);
    take.End();
    EXPECT_TRUE(take.IsEmpty());
    test::ExpectSame(test::ReadAll(*document), before);
}

/// Somebody silences a cough while he records, stops, and takes that back. Then he takes back the take, too.
TEST(TakeThreads, LosesNothingByAnUndoAfterItsEnd) {
    test::AudioStore store;
    const Channels before{MakeNoise(10000, 1), MakeNoise(10000, 2)}, input{MakeNoise(50000, 3), MakeNoise(50000, 4)};
    const auto document = test::MakeDocument(before);
    const Take::FilePtr file(new PlayerAudioFileInterface(test::MakeFormat(2)));
    file->Open();
    Take take(document, file);
    const auto record = [&](std::int64_t inFrom, std::int64_t inTo) {
        Channels buffers = input;
        EXPECT_TRUE(file->WriteChannels(inFrom, inTo - inFrom, {&buffers[0][inFrom], &buffers[1][inFrom]}));
        take.Grow(10000, {true, true});
    };
    record(0, 20000);
    AudioSelection step;
    document->CopyAllBlocksInTimeRange(step, 0, document->GetDuration());
    EXPECT_TRUE(document->RemoveAudio(15000, 16000, false));
    record(20000, 50000);
    take.End();
    EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), step));
    EXPECT_EQ(document->GetDuration(), 60000);
    test::ExpectSame(test::Read(*document, 10000, 50000), input);
    EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), take.GetDocumentBefore()));
    test::ExpectSame(test::ReadAll(*document), before);
}
