/*
 * Follows two cached flags through changes of one database entry. Their defaults differ, so equal
 * answers prove that the entry decides.
 */
#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

TEST(DebugFlags, FollowTheDatabase) {
    auto& database = vidavad::debug::DebugDatabase::Instance();
    const std::string key = "vtb.DebugFlagsTest";
    // The flags keep only the pointer, so key must outlive them.
    vtb::CachedDebugFlag on(key.c_str(), true), off(key.c_str(), false);
    EXPECT_TRUE(on.GetValue());  // read although nothing has changed yet
    EXPECT_FALSE(off.GetValue());
    const struct {
        const char* text;
        bool value;
    } cases[] = {{"true", true}, {"TRUE", false}, {"1", false}, {"true ", false}, {"false", false}};
    for (const auto& test : cases) {
        database.SetEntry(key, test.text);
        EXPECT_EQ(on.GetValue(), test.value) << test.text;
        EXPECT_EQ(off.GetValue(), test.value) << test.text;
    }
    // Removal has to count as a change too: the last entry was "false", and a stale cache would
    // keep that answer.
    database.RemoveEntry(key);
    EXPECT_TRUE(on.GetValue());
}
