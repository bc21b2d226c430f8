#include "Harness.h"

#include "vtbackend/layers/vidavad/Executors.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <vector>

namespace benchmarks {

namespace {

using Seconds = std::chrono::duration<double>;

// A ratio that is met is settled soon; one that is not gets more chances for an undisturbed call of each side.
constexpr int kLeastTurns = 5;
constexpr Seconds kSettled(0.5), kLongest(5);

struct Entry {
    std::string name;
    double allowed;
    std::function<Comparison::Sides()> prepare;
};

std::vector<Entry>& Entries() {
    static std::vector<Entry> entries;
    return entries;
}

Figures Measure(const Pair& inPair, double inAllowed) {
    Figures fastest{std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
    const auto start = std::chrono::steady_clock::now();
    for (int turn = 0;; ++turn) {
        const Seconds spent = std::chrono::steady_clock::now() - start;
        const bool isMet = fastest.subject <= inAllowed * fastest.baseline;
        if (turn >= kLeastTurns && spent > (isMet ? kSettled : kLongest)) return fastest;
        fastest.subject = std::min(fastest.subject, MeasureSeconds(inPair.subject) / inPair.subjectWork);
        fastest.baseline = std::min(fastest.baseline, MeasureSeconds(inPair.baseline) / inPair.baselineWork);
    }
}

Figures Measure(const Figures& inFigures, double) {
    return inFigures;
}

bool Run(const Entry& inEntry) {
    const Comparison::Sides sides = inEntry.prepare();
    const Figures figures = std::visit([&](const auto& inSides) { return Measure(inSides, inEntry.allowed); }, sides);
    const double ratio = figures.subject / figures.baseline;
    const bool isMet = ratio <= inEntry.allowed;
    std::printf("%-68s %8.2f  at most %6.2f  %s\n", inEntry.name.c_str(), ratio, inEntry.allowed,
                isMet ? "met" : "NOT MET");
    std::fflush(stdout);
    return isMet;
}

}  // namespace

double MeasureSeconds(const std::function<void()>& inWork) {
    const auto start = std::chrono::steady_clock::now();
    inWork();
    return Seconds(std::chrono::steady_clock::now() - start).count();
}

Comparison::Comparison(std::string inName, double inAllowedRatio, std::function<Sides()> inPrepare) {
    Entries().push_back({std::move(inName), inAllowedRatio, std::move(inPrepare)});
}

}  // namespace benchmarks

int main(int inCount, char** inArguments) {
    using namespace benchmarks;
    const std::string filter = inCount > 1 ? inArguments[1] : "";
    std::ranges::sort(Entries(), {}, &Entry::name);
    int run = 0, missed = 0;
    for (const Entry& entry : Entries()) {
        if (entry.name.find(filter) == std::string::npos) continue;
        ++run;
        missed += !Run(entry);
    }
    std::printf("%d of %d ratios met\n", run - missed, run);
    vidavad::threads::WaitForReleasedExecutors();
    return run > 0 && missed == 0 ? 0 : 1;
}
