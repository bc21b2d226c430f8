#include "vtbackend/layers/zedevirav/PlayOrder.h"

#include "vtbackend/layers/vidavad/Published.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <string>
#include <thread>

namespace zedevirav {
namespace {

constexpr std::int64_t kSilence = -1, kEnded = -2;

/// Goes through an order sample by sample, as somebody would who has it explained to him.
class Listener {
public:
    Listener(const PlayOrder& inOrder, std::int64_t inPosition)
        : mOrder(inOrder), mPosition(inPosition), mFollowsList(!inOrder.regions.empty() && inOrder.speed > 0.0f) {
        if (mFollowsList) EnterList();
    }

    /// The position of the sample that is heard next.
    std::int64_t Hear() {
        if (mFollowsList) return HearFromList();
        const bool loops = mOrder.loopEnd > mOrder.loopBack;
        if (mOrder.speed < 0.0f) {
            if (loops && (mPosition == mOrder.loopBack || mPosition == 0)) mPosition = mOrder.loopEnd;
            return mPosition == 0 ? kSilence : --mPosition;
        }
        if (loops)
            while (mPosition >= mOrder.loopEnd) mPosition -= mOrder.loopEnd - mOrder.loopBack;
        else if (mPosition >= mOrder.end)
            return HearBehindEnd();
        return mPosition++;
    }

private:
    void EnterList() {
        for (std::size_t i = 0; i < mOrder.regions.size(); ++i) {
            mRegion = (mOrder.startRegion + i) % mOrder.regions.size();
            if (mPosition >= mOrder.regions[mRegion].start && mPosition < mOrder.regions[mRegion].end) return;
        }
        mRegion = mOrder.startRegion;
        mPosition = mOrder.regions[mRegion].start;
    }
    std::int64_t HearFromList() {
        if (mRegion >= mOrder.regions.size()) return HearBehindEnd();
        const std::int64_t heard = mPosition++;
        if (mPosition < mOrder.regions[mRegion].end) return heard;
        if (++mRepeats == mOrder.regions[mRegion].repeats) {
            mRepeats = 0;
            if (++mRegion == mOrder.regions.size()) mRegion = mOrder.loopRegion;
        }
        if (mRegion < mOrder.regions.size()) mPosition = mOrder.regions[mRegion].start;
        return heard;
    }
    std::int64_t HearBehindEnd() const { return mOrder.stopsAtEnd ? kEnded : kSilence; }

    const PlayOrder mOrder;
    std::int64_t mPosition, mRepeats = 0;
    std::size_t mRegion = 0;
    const bool mFollowsList;
};

class RandomOrders {
public:
    std::int64_t UpTo(std::int64_t inCount) { return static_cast<std::int64_t>(mRandom()) % inCount; }
    PlayOrder Make() {
        PlayOrder order;
        order.speed = UpTo(2) == 0 ? 1.0f : -1.0f;
        order.end = UpTo(4) == 0 ? PlayOrder::kNoEnd : UpTo(100);
        order.stopsAtEnd = UpTo(2) == 0;
        if (UpTo(2) == 0) {
            order.loopBack = UpTo(90);
            order.loopEnd = UpTo(100);
        }
        PlayListData list;
        for (std::int64_t i = UpTo(3) == 0 ? 1 + UpTo(4) : 0; i > 0; --i) {
            const std::int64_t start = UpTo(100);
            list.regions.push_back({start, start + UpTo(12), static_cast<std::int32_t>(UpTo(4)), 0});
        }
        list.startRegion = static_cast<std::int32_t>(UpTo(4));
        list.loopRegion = static_cast<std::int32_t>(UpTo(6)) - 1;
        order.SetPlayList(list, UpTo(2) == 0);
        return order;
    }

private:
    std::minstd_rand mRandom{1};
};

std::string Describe(const PlayOrder& inOrder, std::int64_t inStart) {
    std::string text = "from " + std::to_string(inStart) + (inOrder.IsReverse() ? " backwards" : "") + ", end " +
                       std::to_string(inOrder.end) + (inOrder.stopsAtEnd ? ", stops" : "") + ", loop " +
                       std::to_string(inOrder.loopBack) + " to " + std::to_string(inOrder.loopEnd) + ", regions";
    for (const auto& [start, end, repeats] : inOrder.regions)
        text += " " + std::to_string(start) + "-" + std::to_string(end) + "x" + std::to_string(repeats);
    return text + ", first " + std::to_string(inOrder.startRegion) + ", again " + std::to_string(inOrder.loopRegion);
}

TEST(PlayOrders, GiveInPiecesWhatAListenerHearsSampleBySample) {
    constexpr std::int64_t kHeard = 300;
    RandomOrders random;
    for (int i = 0; i < 20000; ++i) {
        const PlayOrder order = random.Make();
        const std::int64_t start = random.UpTo(110);
        SCOPED_TRACE(Describe(order, start));
        Listener listener(order, start), reader(order, start);
        std::vector<std::int64_t> played, heard, frames;
        PlayOrder::Place place{start};
        const std::int64_t distance = random.UpTo(kHeard);
        while (static_cast<std::int64_t>(played.size()) < kHeard) {
            const PlayOrder::Piece piece = order.GetPiece(place, 1 + random.UpTo(40));
            if (piece.count == 0) played.resize(kHeard, kEnded);
            for (std::int64_t k = 0; k < piece.count; ++k)
                played.push_back(!piece.isHeard      ? kSilence
                                 : order.IsReverse() ? piece.start + piece.count - 1 - k
                                                     : piece.start + k);
            place = piece.next;
        }
        played.resize(kHeard);
        for (std::int64_t k = 0; k < kHeard; ++k) heard.push_back(listener.Hear());
        ASSERT_EQ(played, heard);

        const PlayOrder::Piece next = order.GetPiece(order.Move({start}, distance), 1);
        ASSERT_EQ(next.count == 0 ? kEnded
                  : next.isHeard  ? next.start
                                  : kSilence,
                  heard[static_cast<std::size_t>(distance)]);

        // What is read ahead is what will be heard, nearest first.
        constexpr std::size_t kMostFrames = 5;
        const std::int64_t length = 1 + random.UpTo(10);
        for (std::int64_t k = 0; k < 2000 && frames.size() < kMostFrames; ++k) {
            const std::int64_t sample = reader.Hear();
            if (sample < 0) break;
            if (std::find(frames.begin(), frames.end(), sample / length) == frames.end())
                frames.push_back(sample / length);
        }
        ASSERT_EQ(order.GetFrames({start}, length, kMostFrames), frames);
    }
}

TEST(PlayOrders, AreTheSameInUnitsOfPictures) {
    PlayOrder order;
    order.loopBack = 48000;
    order.loopEnd = 96000;
    const PlayOrder pictures = order.ToScale(48000, 30000);
    EXPECT_EQ(pictures.loopBack, 30000);
    EXPECT_EQ(pictures.loopEnd, 60000);
    EXPECT_EQ(pictures.end, PlayOrder::kNoEnd);
    order.loopEnd = 96001;  // one more picture begins
    EXPECT_EQ(order.ToScale(48000, 25).loopEnd, 51);
}

TEST(PublishedThreads, ReadersSeeEachValueWholeAndNeverAnOlderOneThanBefore) {
    using Values = std::array<int, 64>;
    vidavad::threads::Published<Values> published(Values{});
    std::atomic<bool> ends{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            for (int last = 0; !ends;) {
                const auto reading = published.Read();
                EXPECT_EQ(std::count(reading->begin(), reading->end(), reading->front()), 64);
                EXPECT_GE(reading->front(), last);
                last = reading->front();
            }
        });
    }
    for (int i = 0; i < 5000; ++i)
        published.Change([](Values& ioValues) {
            for (int& value : ioValues) ++value;
        });
    ends = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(published.Read()->back(), 5000);
}

}  // namespace
}  // namespace zedevirav
