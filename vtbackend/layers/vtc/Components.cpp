/*
 * Stores the segments of a retargeting result as two parallel lists, starts and ends, and joins
 * them again by index, which keeps the playing order.
 */
#include "vtbackend/layers/vtc/Components.h"

namespace vtc::components {

namespace {
// Written and read under the same names; a changed name makes lists stored before unreadable.
constexpr const char *kStartsKey = "Starts", *kEndsKey = "Ends";
}

void MusicRetargetResults::WriteToPropertyList(const boost::shared_ptr<MusicRetargetResults>& inResults,
                                               vidavad::proplist::PropList& outList) {
    std::vector<std::int64_t> starts, ends;
    for (const Segment& segment : inResults->segments) {
        starts.push_back(segment.start);
        ends.push_back(segment.end);
    }
    outList.SetValue(kStartsKey, starts);
    outList.SetValue(kEndsKey, ends);
}

bool MusicRetargetResults::ReadFromPropertyList(const vidavad::proplist::PropList& inList,
                                                const boost::shared_ptr<MusicRetargetResults>& outResults) {
    std::vector<std::int64_t> starts, ends;
    if (!inList.GetValue(kStartsKey, starts) || !inList.GetValue(kEndsKey, ends)) return false;
    // Every check comes before the clear below, so a failed read leaves outResults as it was.
    if (starts.size() != ends.size()) return false;
    outResults->segments.clear();
    for (std::size_t i = 0; i < starts.size(); ++i) outResults->segments.push_back({starts[i], ends[i]});
    return true;
}

}  // namespace vtc::components
