#include "vtbackend/layers/vidavad/SpanTree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace vidavad::utility {
namespace {

using Tree = SpanTree<int>;

/// The values in the order of their spans' starts, found by looking at all.
std::vector<int> Find(std::vector<Tree::Span> inSpans, std::int64_t inStart, std::int64_t inEnd) {
    std::erase_if(inSpans, [&](const Tree::Span& inSpan) { return inSpan.start >= inEnd || inSpan.end <= inStart; });
    std::sort(inSpans.begin(), inSpans.end(), [](const Tree::Span& inLeft, const Tree::Span& inRight) {
        return std::pair(inLeft.start, inLeft.value) < std::pair(inRight.start, inRight.value);
    });
    std::vector<int> values;
    for (const Tree::Span& span : inSpans) values.push_back(span.value);
    return values;
}

TEST(SpanTreeTest, ManyChangesAtOnceAreLikeOneAfterAnother) {
    std::mt19937 random(1);
    for (const int erased : {0, 1, 50, 1000}) {
        std::vector<Tree::Span> spans, left, added;
        for (int i = 0; i < 1000; ++i) spans.push_back({static_cast<int>(random() % 50), 60, i});
        Tree tree(spans);
        for (int i = 0; i < erased; ++i) {
            left.push_back(spans.back());
            spans.pop_back();
            added.push_back({i % 70, 70, 2000 + i});
        }
        left.push_back({7, 60, 5000});  // isn't there
        spans.insert(spans.end(), added.begin(), added.end());
        tree.Change(left, added);
        EXPECT_EQ(tree.GetCount(), spans.size());
        std::vector<int> found;
        tree.ForEachIn(10, 30, [&](int inValue) { found.push_back(inValue); });
        EXPECT_EQ(found, Find(spans, 10, 30));
    }
}

TEST(SpanTreeTest, FindsWhatLiesThereAfterEveryChangeAndCopiesStayAsTheyWere) {
    std::mt19937 random(1);
    const auto pick = [&](int inCount) { return static_cast<int>(random() % static_cast<unsigned>(inCount)); };
    std::vector<Tree::Span> spans;
    for (int i = 0; i < 100; ++i) spans.push_back({pick(50), pick(80), i});
    Tree tree(spans);
    for (int change = 0; change < 2000; ++change) {
        const std::vector<Tree::Span> before = spans;
        const Tree copy = tree;
        const std::size_t changed = static_cast<std::size_t>(pick(static_cast<int>(spans.size())));
        tree.Erase(spans[changed]);
        if (pick(10) == 0 && spans.size() > 1) {
            spans.erase(spans.begin() + static_cast<std::ptrdiff_t>(changed));
        } else {
            spans[changed].start = pick(50);
            spans[changed].end = spans[changed].start + pick(30);
            tree.Insert(spans[changed]);
        }
        if (pick(10) == 0) {
            spans.push_back({pick(50), 50, 100 + change});
            tree.Insert(spans.back());
        }
        const int start = pick(60), end = start + pick(20);
        std::vector<int> found, foundInCopy;
        tree.ForEachIn(start, end, [&](int inValue) { found.push_back(inValue); });
        copy.ForEachIn(start, end, [&](int inValue) { foundInCopy.push_back(inValue); });
        ASSERT_EQ(found, Find(spans, start, end));
        ASSERT_EQ(foundInCopy, Find(before, start, end));
    }
}

}  // namespace
}  // namespace vidavad::utility
