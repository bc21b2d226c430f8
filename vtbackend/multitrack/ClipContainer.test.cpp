/*
 * Tests the container in three ways: fixed cases for order and stacking, a long random run
 * compared with answers worked out from all clips afresh, and readers on several threads while
 * clips move. The fixed cases use a subclass that records the add and remove hooks. The random run
 * changes clips directly as well as through the container, since the stored ends and z-orders have
 * to follow both.
 */
#include "vtbackend/multitrack/ClipContainer.h"

#include "vtbackend/multitrack/Clip.h"

#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <thread>

using namespace vtb;
using testing::ElementsAre;

namespace {

// Records each hook with the raw pointer of its clip, so that a test can check which ones ran and
// in what order.
class Container : public ClipContainer {
public:
    std::vector<std::pair<char, Clip*>> hooks;

private:
    void OnClipAdded(ClipPtr inClip) override { hooks.emplace_back('+', inClip.get()); }
    void OnClipRemoved(ClipPtr inClip) override { hooks.emplace_back('-', inClip.get()); }
};

Clip::Ptr MakeClip(std::int64_t inStart, std::int64_t inEnd, std::int32_t inZOrder = 0) {
    const Clip::Ptr clip(new Clip);
    clip->SetStartTime(inStart);
    clip->SetEndTime(inEnd);
    clip->SetZOrder(inZOrder);
    return clip;
}

ClipContainer::ClipVector GetClips(const ClipContainer& inContainer) {
    ClipContainer::ClipVector clips;
    inContainer.GetClips(clips);
    return clips;
}

TEST(ClipContainer, KeepsTheOrderOfStartsThenOfArrival) {
    const boost::intrusive_ptr<Container> container(new Container);
    const Clip::Ptr first = MakeClip(10, 20), second = MakeClip(10, 15), early = MakeClip(-100, -10);
    // The same clip goes in twice, with another of equal start between, to show that each entry
    // keeps its own place.
    for (const Clip::Ptr& clip : {first, second, early, first}) container->AddClip(clip);
    EXPECT_THAT(GetClips(*container), ElementsAre(early, first, second, first));
    EXPECT_EQ(container->GetDuration(), 20);

    EXPECT_TRUE(container->RemoveClip(first));
    // The entry that came first is gone, and the later one still stands behind second.
    EXPECT_THAT(GetClips(*container), ElementsAre(early, second, first));
    container->hooks.clear();
    EXPECT_TRUE(container->MoveClip(second, 500));
    EXPECT_THAT(container->hooks, ElementsAre(std::pair('-', second.get()), std::pair('+', second.get())));
    // Moving keeps the length: 10 to 15 becomes 500 to 505.
    EXPECT_EQ(second->GetEndTime(), 505);
    EXPECT_TRUE(container->FindClip(second));

    // Has the same times as first, so only its identity tells it apart.
    const Clip::Ptr stranger = MakeClip(10, 20);
    EXPECT_TRUE(container->MoveClip(stranger, 0));
    EXPECT_EQ(stranger->GetStartTime(), 10);
    EXPECT_FALSE(container->RemoveClip(stranger));
    // Still filed under -100 but now looked up under -200, so the removal finds nothing.
    early->SetStartTime(-200);  // behind the container's back
    EXPECT_FALSE(container->RemoveClip(early));
}

TEST(ClipContainer, KnowsWhoLiesAboveWhom) {
    const boost::intrusive_ptr<Container> container(new Container);
    EXPECT_EQ(container->GetMaxZOrder(), -1);
    EXPECT_TRUE(container->AreClipsAtFront({}, false));
    const Clip::Ptr a = MakeClip(0, 100, 3), b = MakeClip(50, 150, 3), c = MakeClip(200, 300, 4);
    for (const Clip::Ptr& clip : {a, b}) container->AddClip(clip);
    // b has the same z-order, 3, and equal does not count as above.
    EXPECT_TRUE(container->IsClipAtFront(a));
    container->AddClip(c);
    // c is higher at 4, and without the overlap condition it counts although it starts at 200,
    // long after a has ended.
    EXPECT_FALSE(container->IsClipAtFront(a));
    EXPECT_TRUE(container->AreClipsAtFront({a}, true));  // c is elsewhere
    // Now b is above a, and they share the time from 50 to 100.
    b->SetZOrder(4);
    EXPECT_FALSE(container->AreClipsAtFront({a}, true));
    // Starts out holding c, to show that old contents are replaced.
    ClipContainer::ClipVector below{c};
    container->GetClipsBelow(b, below);
    EXPECT_THAT(below, ElementsAre(a));
    // b ends at 150 and c starts at 200, so exactly 50 fit between. Starting one earlier meets the
    // end of b.
    EXPECT_TRUE(container->HasEmptyRange(150, 50));
    EXPECT_FALSE(container->HasEmptyRange(149, 50));

    // A clip at the very back pushes the others up by one, and the tie of b and c at 4 is broken.
    container->AddClip(MakeClip(20, 30, 0));
    container->MakeZOrdersUnique();
    EXPECT_THAT((std::vector{a->GetZOrder(), b->GetZOrder(), c->GetZOrder()}), ElementsAre(1, 2, 3));
}

// It keeps its answers up to date while clips change, in it or before they come back.
TEST(ClipContainer, AnswersAsIfItLookedAtAllClips) {
    // The fixed seed makes each run take the same steps.
    std::mt19937 random(1);
    const auto pick = [&random](int inCount) { return static_cast<int>(random() % static_cast<unsigned>(inCount)); };
    const boost::intrusive_ptr<Container> container(new Container);
    ClipContainer::ClipVector clips;
    // Starts lie below 100 and ends at 100 or more, so no clip is empty. Twelve clips share five
    // z-orders, which makes ties frequent.
    for (int i = 0; i < 12; ++i) clips.push_back(MakeClip(pick(100), 100 + pick(100), pick(5)));
    for (int step = 0; step < 2000; ++step) {
        const Clip::Ptr clip = clips[static_cast<std::size_t>(pick(12))];
        switch (pick(5)) {
            case 0:
                if (!container->RemoveClip(clip)) container->AddClip(clip);
                break;
            case 1:
                // Also called for clips that are not in the container, which then have to stay as
                // they are.
                container->MoveClip(clip, pick(200) - 50);
                break;
            case 2:
                clip->SetEndTime(clip->GetStartTime() + 1 + pick(60));
                break;
            // Two of the five picks end here, so z-orders change most often.
            default:
                clip->SetZOrder(pick(5));
        }
        // These are the answers for an empty container, and the loops below raise them clip by
        // clip.
        std::int64_t end = 0;
        std::int32_t highest = -1;
        bool isCovered = false;
        ClipContainer::ClipSet given;
        for (const Clip::Ptr& present : GetClips(*container)) {
            end = std::max(end, present->GetEndTime());
            highest = std::max(highest, present->GetZOrder());
            if (pick(3) == 0) given.insert(present);
        }
        // Compares each given clip with each other one, the slow way to the answer that the
        // container finds in one pass.
        for (const Clip::Ptr& below : given)
            for (const Clip::Ptr& above : GetClips(*container))
                isCovered |= !given.contains(above) && above->GetZOrder() > below->GetZOrder() &&
                             above->IsOverlappingRange(below->GetStartTime(), below->GetDuration());
        ASSERT_EQ(container->GetDuration(), end) << step;
        ASSERT_EQ(container->GetMaxZOrder(), highest) << step;
        ASSERT_EQ(container->AreClipsAtFront(given, true), !isCovered) << step;
    }
}

// What readers rely on: under a token nothing moves, and each clip stands where it says.
TEST(ClipContainerThreads, ReadersSeeWholeClipsInOrder) {
    const boost::intrusive_ptr<Container> container(new Container);
    ClipContainer::ClipVector clips;
    for (std::int64_t i = 0; i < 20; ++i) {
        clips.push_back(MakeClip(i * 100, i * 100 + 50));
        container->AddClip(clips.back());
    }
    std::atomic<bool> isDone{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            while (!isDone) {
                // Taken anew in each round, so that the moving thread gets its turns in between.
                const auto token = container->GetSafeIteratorAccessToken();
                std::int64_t last = -1;
                for (auto entry = container->ClipBegin(); entry != container->ClipEnd(); ++entry) {
                    // A reader that got in halfway through a move could find a key that differs
                    // from the clip's start.
                    EXPECT_EQ(entry->first, entry->second->GetStartTime());
                    EXPECT_EQ(entry->second->GetDuration(), 50);
                    EXPECT_LE(last, entry->first);
                    last = entry->first;
                }
                EXPECT_GE(container->Count(), 19u);  // the holder of the token may ask
            }
        });
    std::mt19937 random(5);
    for (int i = 0; i < 3000; ++i) container->MoveClip(clips[random() % clips.size()], random() % 5000);
    // Has to be set before the joins, as the readers loop until they see it.
    isDone = true;
    for (std::thread& reader : readers) reader.join();
}

}  // namespace
