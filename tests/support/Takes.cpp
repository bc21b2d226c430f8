#include "support/Takes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace test {

using namespace vtb;

void Take::Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inAudio) {
    for (std::size_t i = 0; i < audio.size(); ++i) {
        Samples& samples = audio[i];
        samples.erase(samples.begin() + inStart, samples.begin() + inEnd);
        samples.insert(samples.begin() + inStart, inAudio[i].begin(), inAudio[i].end());
    }
}

bool AreNear(const Channels& inLeft, const Channels& inRight, float inTolerance) {
    const auto isNear = [=](float inA, float inB) { return std::fabs(inA - inB) <= inTolerance; };
    return std::equal(inLeft.begin(), inLeft.end(), inRight.begin(), inRight.end(),
                      [&](const Samples& inA, const Samples& inB) {
                          return std::equal(inA.begin(), inA.end(), inB.begin(), inB.end(), isNear);
                      });
}

std::int64_t Scissors::Pick(std::int64_t inBelow) {
    return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
}

void Scissors::Edit(Take& ioTake) {
    const std::int64_t length = ioTake.GetLength();
    const std::int64_t start = Pick(length + 1), end = start + Pick(length - start + 1);
    const std::int64_t kind = Pick(4);
    if (kind == 0 && start < end) {
        ioTake.document->CopyAllBlocksInTimeRange(mClipboard, start, end);
        mCopied.clear();
        for (const Samples& samples : ioTake.audio)
            mCopied.emplace_back(samples.begin() + start, samples.begin() + end);
    } else if (kind == 1 && !mCopied.empty()) {
        AudioSelection audio;
        CopySelection(mClipboard, audio);
        SetStartOffsetOfSelection(audio, start);
        EXPECT_TRUE(ioTake.document->ReplaceAudio(start, end, audio));
        ioTake.Replace(start, end, mCopied);
    } else if (kind == 2) {
        EXPECT_TRUE(ioTake.document->AddSilence(start, start + 1000, false));
        ioTake.Replace(start, start, Channels(2, Samples(1000)));
    } else if (kind == 3) {
        EXPECT_TRUE(ioTake.document->RemoveAudio(start, end, true));
        ioTake.Replace(start, end, Channels(2));
    }
}

void Scissors::EmptyClipboard() {
    mClipboard.clear();
    mCopied.clear();
}

}  // namespace test
