#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

namespace vidavad::utility {

/// Values that each belong to a span of time. Finds those that meet another one without looking at all.
template <class T>
class SpanTree {
public:
    struct Span {
        std::int64_t start, end;  ///< it has no time when they are equal
        T value;
        std::int64_t latestEnd = 0;  ///< among the spans of the subtree
    };

    SpanTree() = default;
    explicit SpanTree(std::vector<Span> inSpans) : mSpans(std::move(inSpans)) {
        std::stable_sort(mSpans.begin(), mSpans.end(),
                         [](const Span& inLeft, const Span& inRight) { return inLeft.start < inRight.start; });
        SetLatestEnds(0, mSpans.size());
    }

    /// Calls the function with the value of each span that meets [inStart, inEnd), in the order of their starts.
    template <class Function>
    void ForEachIn(std::int64_t inStart, std::int64_t inEnd, Function&& inFunction) const {
        Visit(0, mSpans.size(), inStart, inEnd, inFunction);
    }

private:
    std::int64_t SetLatestEnds(std::size_t inFirst, std::size_t inLast) {
        if (inFirst == inLast) return std::numeric_limits<std::int64_t>::min();
        const std::size_t middle = inFirst + (inLast - inFirst) / 2;
        Span& span = mSpans[middle];
        span.latestEnd = std::max({span.end, SetLatestEnds(inFirst, middle), SetLatestEnds(middle + 1, inLast)});
        return span.latestEnd;
    }

    template <class Function>
    void Visit(std::size_t inFirst, std::size_t inLast, std::int64_t inStart, std::int64_t inEnd,
               Function& ioFunction) const {
        if (inFirst == inLast) return;
        const std::size_t middle = inFirst + (inLast - inFirst) / 2;
        const Span& span = mSpans[middle];
        if (span.latestEnd <= inStart) return;
        Visit(inFirst, middle, inStart, inEnd, ioFunction);
        if (span.start >= inEnd) return;
        if (span.end > inStart) ioFunction(span.value);
        Visit(middle + 1, inLast, inStart, inEnd, ioFunction);
    }

    std::vector<Span> mSpans;  ///< by start; the middle of each part is the root of its subtree
};

}  // namespace vidavad::utility
