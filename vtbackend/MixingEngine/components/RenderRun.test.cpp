#include "vtbackend/MixingEngine/components/RenderRun.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

namespace vtb {
namespace {

using zedevirav::PlayOrder;

/// Forwards and backwards, in loops and play lists: what lies before the place where playback begins, and then what is
/// heard from there on.
TEST(RenderRun, LeadsInStraightToWherePlaybackBegins) {
    std::minstd_rand random(3);
    const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
    for (int i = 0; i < 2000 && !testing::Test::HasFailure(); ++i) {
        PlayOrder order;
        if (upTo(2) == 0) order.speed = -1.0f;
        if (upTo(2) == 0) order.loopEnd = (order.loopBack = upTo(1000)) + 1 + upTo(600);
        for (std::int64_t regions = order.Loops() ? 0 : upTo(4); regions > 0; --regions) {
            const std::int64_t start = upTo(1000);
            order.regions.push_back({start, start + 1 + upTo(300), 1 + upTo(3)});
        }
        order.loopRegion = order.regions.size();
        const std::int64_t position = 1 + upTo(1500), count = upTo(300), lead = upTo(400);
        const bool isReverse = order.IsReverse();

        std::vector<std::int64_t> expected;
        PlayOrder::Place place = order.Find(position);
        for (std::int64_t before = count; before > 0; --before)
            expected.push_back(isReverse ? place.position + before - 1 : place.position - before);
        while (std::ssize(expected) < count + lead) {
            const PlayOrder::Piece piece = order.GetPiece(place, 1);
            if (!piece.isHeard) break;
            expected.push_back(piece.start);
            place = piece.next;
        }
        expected.erase(expected.begin(), expected.begin() + std::min(lead, std::ssize(expected)));

        RenderRun run;
        run.blockSize = 1 + upTo(64);
        run.SetOrder(order);
        std::vector<std::int64_t> read;
        for (std::int64_t left = count; left > 0; left -= std::min(left, run.blockSize))
            run.ForEachPiece(run.GetBlockBefore(position, left), lead, [&](std::int64_t, const TimelineBlock& inPiece) {
                for (std::int64_t k = 0; k < inPiece.count; ++k)
                    read.push_back(isReverse ? inPiece.GetEnd() - 1 - k : inPiece.position + k);
            });
        read.resize(std::min(read.size(), expected.size()));  // behind the end there is only silence
        EXPECT_EQ(read, expected) << i;
    }
}

}  // namespace
}  // namespace vtb
