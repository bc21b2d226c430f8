/// Speed and memory as ratios to a baseline from the same run, since machines differ and are noisy.
///
///     static const benchmarks::Comparison kCopy("PropertyList: copying to building", 3.0, [] {
///         const auto list = std::make_shared<PropList>(Build());
///         return benchmarks::Pair{.subject = [=] { Copy(*list); }, .baseline = [] { Build(); }};
///     });
///
/// Every source file of this folder registers its comparisons so. The program runs those whose names contain its
/// argument, and ends with 0 when each ratio was met.
#pragma once

#include <functional>
#include <string>
#include <variant>

namespace benchmarks {

/// Both sides of a comparison of times. They take turns, and the fastest call of each counts.
struct Pair {
    std::function<void()> subject;
    std::function<void()> baseline;
    double subjectWork = 1;  // the time of a call is divided by this, for sides that differ in size
    double baselineWork = 1;
};

/// Both sides of a comparison of anything else, bytes for example, or times that the comparison takes itself.
struct Figures {
    double subject;
    double baseline;
};

struct Comparison {
    using Sides = std::variant<Pair, Figures>;

    /// inPrepare is called when the comparison's turn comes, and for figures again while they are too high. What both
    /// sides share lives in what they capture.
    Comparison(std::string inName, double inAllowedRatio, std::function<Sides()> inPrepare);
};

/// For comparisons that take their own times.
double MeasureSeconds(const std::function<void()>& inWork);

/// Makes the compiler compute a value that nobody uses.
template <class T>
void Keep(const T& inValue) {
    asm volatile("" : : "m"(inValue) : "memory");
}

}  // namespace benchmarks
