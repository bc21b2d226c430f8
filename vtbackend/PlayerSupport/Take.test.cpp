#include "vtbackend/PlayerSupport/Take.h"

#include "support/AudioStore.h"
#include "support/Documents.h"
#include "support/ExpectSame.h"
#include "support/Format.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

using namespace vtb;
using test::Channels;
using test::MakeNoise;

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
        document->SerializeOut(stored);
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
