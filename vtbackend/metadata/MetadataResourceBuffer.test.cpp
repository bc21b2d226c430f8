/*
 * Checks which ranges a buffer in memory lets be read, and that a refused read leaves the target
 * alone.
 */
#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <gtest/gtest.h>

#include <limits>

using namespace vtb;

TEST(MetadataResourceBuffer, ReadsWhatLiesWithinIt) {
    MetadataResourceBuffer buffer(MetadataResource::GetXmpMetadataResourceID(), "0123456789", 10);
    EXPECT_EQ(buffer.GetTypeID().AsUTF8String(), "0D2AE778-D75A-41EA-8B43-55E42F73BA5B");
    EXPECT_EQ(buffer.GetLocationHint(), 1.0);
    constexpr std::int64_t kHuge = std::numeric_limits<std::int64_t>::max();
    struct Case {
        std::int64_t offset, count;
        bool isRead;
    };
    // The cases touch the end exactly, pass it by one, start at it, and use zero, negative and
    // huge numbers, whose sum would overflow if signed.
    for (const Case& c : {Case{0, 10, true}, Case{7, 3, true}, Case{7, 4, false}, Case{10, 1, false}, Case{3, 0, false},
                          Case{-1, 2, false}, Case{kHuge, kHuge, false}, Case{3, -1, false}}) {
        char bytes[10] = {};
        EXPECT_EQ(buffer.ReadBytes(c.offset, c.count, bytes), c.isRead) << c.offset << ", " << c.count;
        // The content is its own index: a read at 7 must deliver '7' first.
        EXPECT_EQ(bytes[0], c.isRead ? '0' + c.offset : 0);
    }
    EXPECT_FALSE(buffer.ReadBytes(0, 1, nullptr));
    EXPECT_EQ(MetadataResourceBuffer({}, nullptr, 10).GetSize(), 0u);
}
