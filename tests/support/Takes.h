/// Documents with plain arrays beside them, which get the same edits and must hold the same audio.
///
///     test::Scissors scissors(random);
///     scissors.Edit(take);
///     EXPECT_TRUE(test::ReadAll(*take.document) == take.audio);
#pragma once

#include "support/Documents.h"

#include <cstdint>
#include <random>

namespace test {

struct Take {
    vtb::AudioSourceSequence::Ptr document;
    Channels audio;

    std::int64_t GetLength() const { return std::ssize(audio[0]); }
    /// In the arrays only.
    void Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inAudio);
};

/// The same lengths, and no sample further away than the tolerance.
bool AreNear(const Channels& inLeft, const Channels& inRight, float inTolerance);

/// Cuts, copies, pastes and inserts silence by chance. All takes share one clipboard.
class Scissors {
public:
    explicit Scissors(std::mt19937& ioRandom) : mRandom(ioRandom) {}

    void Edit(Take& ioTake);
    void EmptyClipboard();

private:
    std::int64_t Pick(std::int64_t inBelow);

    std::mt19937& mRandom;
    vtb::AudioSelection mClipboard;
    Channels mCopied;
};

}  // namespace test
