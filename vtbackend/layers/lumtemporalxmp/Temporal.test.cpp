/*
 * Checks how the start of a marker becomes ticks, by parsing a small packet for each case and
 * reading its only marker through the track iterators.
 */
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"

#include <gtest/gtest.h>

#include <string>

using namespace lumtemporalxmp;

TEST(XMPDocOpsTemporal, ReadsTimesInAnyRateAndBeyondAnyFile) {
    // The track runs at f25, so "50" is 2 seconds. A rate in the time itself wins: 30 frames at
    // 30000 in 1001 seconds last 1.001 seconds. In the last case the seconds exceed what ReadRate
    // accepts, so f25 applies and the count is clamped.
    const struct {
        const char* time;
        std::int64_t ticks;
    } cases[] = {{"50", 2 * kTicksPerSecond},
                 {"30f30000s1001", kTicksPerSecond * 1001 / 1000},
                 {"-1f3", -kTicksPerSecond / 3},
                 {"9223372036854775807", std::int64_t(1) << 62},
                 {"9223372036854775807f1s9223372036854775807", std::int64_t(1) << 62}};
    for (const auto& test : cases) {
        const std::string packet =
            "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
            "xmlns:d='http://ns.adobe.com/xmp/1.0/DynamicMedia/'><rdf:Description><d:Tracks><rdf:Bag>"
            "<rdf:li rdf:parseType='Resource'>"
            "<d:frameRate>f25</d:frameRate><d:markers><rdf:Seq><rdf:li d:startTime='" +
            std::string(test.time) +
            "'/></rdf:Seq></d:markers></rdf:li></rdf:Bag></d:Tracks></rdf:Description></rdf:RDF>";
        TXMPMeta meta;
        meta.Parse(packet.data(), packet.size());
        XMPDocOpsTemporal operations;
        operations.OpenXMP(&meta, "", 0);
        // Must stop the test on failure, because the next line dereferences the first track.
        ASSERT_EQ(operations.TrackListIteratorEnd() - operations.TrackListIteratorBegin(), 1);
        const auto& markers = operations.TrackListIteratorBegin()[0]->GetMarkers();
        ASSERT_EQ(markers.size(), 1u);
        EXPECT_EQ(markers[0].GetStart(), test.ticks) << test.time;
    }
}
