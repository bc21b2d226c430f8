#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <random>
#include <tuple>
#include <utility>
#include <vector>

namespace vidavad::utility {

/// Values that each belong to a span of time. Finds those that meet another one without looking at all.
///
/// A copy costs nothing and stays as it is: trees share what they have in common, and a change makes only the way to
/// the changed place anew. So one thread may search a copy while another changes the tree.
template <class T>
class SpanTree {
public:
    struct Span {
        std::int64_t start, end;  ///< it has no time when they are equal
        T value;                  ///< differs from those of all spans that start when this one does
    };

    SpanTree() = default;
    explicit SpanTree(std::vector<Span> inSpans) {
        std::sort(inSpans.begin(), inSpans.end(), IsBefore);
        mRoot = Build(inSpans, 0, inSpans.size());
    }

    void Insert(Span inSpan) {
        auto [before, after] = Split(mRoot, [&](const Span& inOther) { return IsBefore(inOther, inSpan); });
        mRoot = Join(Join(before, Make(std::move(inSpan), nullptr, nullptr)), after);
    }
    void Erase(const Span& inSpan) {
        const auto [before, rest] = Split(mRoot, [&](const Span& inOther) { return IsBefore(inOther, inSpan); });
        mRoot = Join(before, Split(rest, [&](const Span& inOther) { return !IsBefore(inSpan, inOther); }).second);
    }

    /// Takes out as many as there are, and then puts in others.
    void Change(std::vector<Span> inErased, std::vector<Span> inInserted) {
        // To place many one by one would take longer than to begin anew.
        if (inErased.size() + inInserted.size() < GetCount() / kFew) {
            for (const Span& span : inErased) Erase(span);
            for (Span& span : inInserted) Insert(std::move(span));
            return;
        }
        std::sort(inErased.begin(), inErased.end(), IsBefore);
        std::sort(inInserted.begin(), inInserted.end(), IsBefore);
        std::vector<Span> before, left, all;
        Collect(mRoot.get(), before);
        std::set_difference(before.begin(), before.end(), inErased.begin(), inErased.end(), std::back_inserter(left),
                            IsBefore);
        std::merge(left.begin(), left.end(), inInserted.begin(), inInserted.end(), std::back_inserter(all), IsBefore);
        mRoot = Build(all, 0, all.size());
    }
    std::size_t GetCount() const { return mRoot ? mRoot->count : 0; }

    /// Calls the function with the value of each span that meets [inStart, inEnd), in the order of their starts.
    template <class Function>
    void ForEachIn(std::int64_t inStart, std::int64_t inEnd, Function&& inFunction) const {
        Visit(mRoot.get(), inStart, inEnd, inFunction);
    }

private:
    static constexpr std::size_t kFew = 16;  ///< a change of one in so many

    struct Node;
    using NodePtr = std::shared_ptr<const Node>;
    struct Node {
        Span span;
        NodePtr left, right;
        std::int64_t latestEnd;  ///< of the subtree, as the next
        std::size_t count;
    };

    static bool IsBefore(const Span& inLeft, const Span& inRight) {
        return std::tie(inLeft.start, inLeft.value) < std::tie(inRight.start, inRight.value);
    }

    static NodePtr Make(Span inSpan, NodePtr inLeft, NodePtr inRight) {
        std::int64_t latestEnd = inSpan.end;
        std::size_t count = 1;
        for (const Node* const part : {inLeft.get(), inRight.get()}) {
            if (!part) continue;
            latestEnd = std::max(latestEnd, part->latestEnd);
            count += part->count;
        }
        return std::make_shared<const Node>(
            Node{std::move(inSpan), std::move(inLeft), std::move(inRight), latestEnd, count});
    }

    static NodePtr Build(std::vector<Span>& ioSpans, std::size_t inFirst, std::size_t inLast) {
        if (inFirst == inLast) return nullptr;
        const std::size_t middle = inFirst + (inLast - inFirst) / 2;
        return Make(std::move(ioSpans[middle]), Build(ioSpans, inFirst, middle), Build(ioSpans, middle + 1, inLast));
    }

    /// The function tells of each span whether it belongs to the first part.
    template <class Function>
    static std::pair<NodePtr, NodePtr> Split(const NodePtr& inNode, const Function& inIsFirst) {
        if (!inNode) return {};
        if (inIsFirst(inNode->span)) {
            auto [first, second] = Split(inNode->right, inIsFirst);
            return {Make(inNode->span, inNode->left, std::move(first)), std::move(second)};
        }
        auto [first, second] = Split(inNode->left, inIsFirst);
        return {std::move(first), Make(inNode->span, std::move(second), inNode->right)};
    }

    /// All of the left one come before those of the right one. Each node has the same chance to be the root, which
    /// keeps the tree flat in whatever order it is changed.
    NodePtr Join(const NodePtr& inLeft, const NodePtr& inRight) {
        if (!inLeft || !inRight) return inLeft ? inLeft : inRight;
        if (mRandom() % (inLeft->count + inRight->count) < inLeft->count)
            return Make(inLeft->span, inLeft->left, Join(inLeft->right, inRight));
        return Make(inRight->span, Join(inLeft, inRight->left), inRight->right);
    }

    static void Collect(const Node* inNode, std::vector<Span>& outSpans) {
        if (!inNode) return;
        Collect(inNode->left.get(), outSpans);
        outSpans.push_back(inNode->span);
        Collect(inNode->right.get(), outSpans);
    }

    template <class Function>
    static void Visit(const Node* inNode, std::int64_t inStart, std::int64_t inEnd, Function& ioFunction) {
        if (!inNode || inNode->latestEnd <= inStart) return;
        Visit(inNode->left.get(), inStart, inEnd, ioFunction);
        if (inNode->span.start >= inEnd) return;
        if (inNode->span.end > inStart) ioFunction(inNode->span.value);
        Visit(inNode->right.get(), inStart, inEnd, ioFunction);
    }

    NodePtr mRoot;
    std::minstd_rand mRandom;
};

}  // namespace vidavad::utility
