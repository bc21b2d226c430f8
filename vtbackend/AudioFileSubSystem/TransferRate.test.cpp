#include "vtbackend/AudioFileSubSystem/TransferRate.h"

#include <gtest/gtest.h>

TEST(TransferRate, CoversTheLastSecondOnceTenLooksWereTaken) {
    vtb::afs::TransferRate rate;
    for (int look = 0; look < 9; ++look) EXPECT_EQ(rate.Update(look * 100, look * 0.25), 0);
    EXPECT_EQ(rate.Update(900, 2.25), 400);
    EXPECT_EQ(rate.Update(1900, 2.25), 1400);
    for (int look = 0; look < 9; ++look) rate.Update(1900, 2.25);
    EXPECT_EQ(rate.Update(1900, 2.25), 0);  // no time has passed
}
