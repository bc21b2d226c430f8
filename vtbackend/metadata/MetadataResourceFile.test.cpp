/*
 * Writes through one resource and reads through its copy, to show that both use one file.
 */
#include "vtbackend/metadata/MetadataResourceFile.h"

#include "support/AudioStore.h"

#include <gtest/gtest.h>

using namespace vtb;

TEST(MetadataResourceFile, GrowsAsItIsWrittenAndIsSharedByItsCopies) {
    test::AudioStore store;
    MetadataResourceFile file(MetadataResource::GetXmpMetadataResourceID());
    const MetadataResourceFile copy(file);
    EXPECT_EQ(file.GetSize(), 0u);
    EXPECT_TRUE(file.WriteBytes(0, 6, "012345"));
    // Overwrites two bytes and adds two: 4 + 4 = 8.
    EXPECT_TRUE(file.WriteBytes(4, 4, "abcd"));
    // Offset 9 would leave a gap after the 8 bytes, so it is refused.
    EXPECT_FALSE(file.WriteBytes(9, 1, "x"));
    ASSERT_EQ(copy.GetSize(), 8u);
    char bytes[9] = {};
    EXPECT_TRUE(copy.ReadBytes(0, 8, bytes));
    EXPECT_STREQ(bytes, "0123abcd");
    EXPECT_FALSE(copy.ReadBytes(1, 8, bytes));
    EXPECT_FALSE(copy.ReadBytes(0, 1, nullptr));
}
