/// Speed and memory as ratios to a baseline from the same run.
///
///     static const benchmarks::Comparison kCopy("PropList.CopyToBuild", 3.0, [] {
///         auto list = std::make_shared<PropList>(Build());
///         return benchmarks::Pair{[=] { Copy(*list); }, [] { Build(); }};
///     });
///
/// Each file registers its comparisons. The program runs those whose names contain its argument and ends with 0 when
/// every ratio was met.
#pragma once

#include <functional>
#include <string>

namespace benchmarks {

/// The two sides of a comparison. A side does its work once for each call and is timed as a whole.
struct Pair {
    std::function<void()> subject;
    std::function<void()> baseline;
    double subjectWork = 1;  // divides the time of its side: items in a call, when the sides differ in size
    double baselineWork = 1;
};

/// Prepares both sides; what they share lives in what it captures.
using Setup = std::function<Pair()>;

/// A comparison of figures that are not times, such as bytes: subject and baseline, measured once.
struct Figures {
    double subject;
    double baseline;
};

class Comparison {
public:
    Comparison(std::string inName, double inAllowedRatio, Setup inSetup);
    Comparison(std::string inName, double inAllowedRatio, std::function<Figures()> inMeasure);
};

/// Keeps the compiler from dropping a result.
template <class T>
void Keep(const T& inValue) {
    asm volatile("" : : "r,m"(inValue) : "memory");
}

}  // namespace benchmarks
