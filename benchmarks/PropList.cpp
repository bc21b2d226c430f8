/*
 * Checks how the cost of property lists grows with their number. One builder makes a list with
 * many child lists, and two round trips, through a file and through JSON, run on a large and a
 * small one. A third comparison sets a plain copy against building the same list.
 */
#include "Harness.h"

#include "vtbackend/layers/vidavad/PropList.h"

#include <cstdio>
#include <filesystem>

namespace {

using namespace vidavad::proplist;

constexpr int kManyLists = 100'000, kFewLists = 10'000;

/// A document's list: one child list for each of its blocks.
PropList Build(int inLists) {
    PropList list;
    for (int i = 0; i < inLists; ++i) {
        PropList* block = list.NewSubList("Block_" + std::to_string(i));
        block->SetValue("FileName", u"/media/session/take.wav");
        // Needs 64 bits: the last of 100,000 blocks starts at 99,999 * 48,000 = 4,799,952,000,
        // beyond 32 bits.
        block->SetValue("Start", std::int64_t{48000} * i);
        block->SetValue("SourceFlags", std::uint32_t{260});
    }
    return list;
}

void SaveAndLoad(int inLists) {
    // The name is the same in each run, so runs must not overlap. The file is removed at the end
    // of each.
    const auto path = std::filesystem::temp_directory_path() / "vt-benchmark-list.xml";
    const vidavad::filesupport::File file(path.u16string());
    // Declarators are initialized from left to right, so the copy can use the list beside it. The
    // copy is what gets saved.
    const PropList built = Build(inLists), copied = built;
    PropList loaded;
    utils::SavePropList(file, copied);
    utils::LoadPropList(file, loaded, true);
    std::filesystem::remove(path);
}

void ToJsonAndBack(int inLists) {
    const auto text = JSONConvert<PropList>::ToJSON(Build(inLists)).GetJSONString(false);
    benchmarks::Keep(JSONConvert<PropList>::FromJSON(JSONParse(text)));
}

// The work counts allow a comparison per list: at a steady cost for each, the large run takes ten
// times as long and the two figures per list come out equal.
benchmarks::Pair ManyToFew(void (*inRun)(int)) {
    return {.subject = [=] { inRun(kManyLists); },
            .baseline = [=] { inRun(kFewLists); },
            .subjectWork = kManyLists,
            .baselineWork = kFewLists};
}

const benchmarks::Comparison kSaving("Property list: built, copied, saved and loaded, each of 100,000 lists to 10,000",
                                     3.0, [] { return ManyToFew(SaveAndLoad); });

const benchmarks::Comparison kJson("Property list: built, to JSON and back, each of 100,000 lists to 10,000", 3.0,
                                   [] { return ManyToFew(ToJsonAndBack); });

const benchmarks::Comparison kCopying("Property list: copying 100,000 lists to building them", 3.0, [] {
    // Built outside the timed work, so the subject pays for the copy alone.
    const auto list = std::make_shared<PropList>(Build(kManyLists));
    return benchmarks::Pair{.subject = [=] { benchmarks::Keep(PropList(*list)); },
                            .baseline = [] { benchmarks::Keep(Build(kManyLists)); }};
});

}  // namespace
