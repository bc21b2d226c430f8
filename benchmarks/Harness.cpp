#include "Harness.h"

#include "vtbackend/layers/vidavad/Executors.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <thread>
#include <vector>

namespace benchmarks {

namespace {

using Seconds = std::chrono::duration<double>;

// A ratio that is met is settled soon. On a busy machine, one that is not gets many more chances for an undisturbed
// call of each side.
constexpr int kLeastTurns = 5;
constexpr Seconds kSettled(0.5), kLongest(30);

struct Entry {
    std::string name;
    double allowed;
    std::function<Comparison::Sides()> prepare;
};

std::vector<Entry>& Entries() {
    static std::vector<Entry> entries;
    return entries;
}

/// The lowest ratio of a turn would be that of a disturbed baseline; so the lowest figures of each side count.
void TakeLowest(Figures& ioLowest, const Figures& inFigures) {
    ioLowest.subject = std::min(ioLowest.subject, inFigures.subject);
    ioLowest.baseline = std::min(ioLowest.baseline, inFigures.baseline);
}

bool IsMet(const Figures& inFigures, const Entry& inEntry) {
    return inFigures.subject <= inEntry.allowed * inFigures.baseline;
}

/// Calls both sides in turn, until the ratio is settled.
Figures Measure(const Pair& inPair, const Entry& inEntry) {
    Figures lowest{std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
    const auto start = std::chrono::steady_clock::now();
    for (int turn = 0;; ++turn) {
        const Seconds spent = std::chrono::steady_clock::now() - start;
        if (turn >= kLeastTurns && spent > (IsMet(lowest, inEntry) ? kSettled : kLongest)) return lowest;
        TakeLowest(lowest, {.subject = MeasureSeconds(inPair.subject) / inPair.subjectWork,
                            .baseline = MeasureSeconds(inPair.baseline) / inPair.baselineWork});
    }
}

/// Some figures are times, too: while they are too high, they are taken anew.
Figures Measure(const Figures& inFigures, const Entry& inEntry) {
    Figures lowest = inFigures;
    for (int turn = 1; turn < kLeastTurns && !IsMet(lowest, inEntry); ++turn)
        TakeLowest(lowest, std::get<Figures>(inEntry.prepare()));
    return lowest;
}

bool Run(const Entry& inEntry) {
    const Comparison::Sides sides = inEntry.prepare();
    const Figures figures = std::visit([&](const auto& inSides) { return Measure(inSides, inEntry); }, sides);
    const bool isMet = IsMet(figures, inEntry);
    std::printf("%-68s %8.2f  at most %6.2f  %s\n", inEntry.name.c_str(), figures.subject / figures.baseline,
                inEntry.allowed, isMet ? "met" : "NOT MET");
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
    double load = 0;  // of the last minute, this program included
    const unsigned processors = std::thread::hardware_concurrency();
    if (missed > 0 && ::getloadavg(&load, 1) == 1 && load > processors)
        std::printf("%.0f threads shared %u processors: what takes several at once can't be judged so.\n", load,
                    processors);
    vidavad::threads::WaitForReleasedExecutors();
    return run > 0 && missed == 0 ? 0 : 1;
}
