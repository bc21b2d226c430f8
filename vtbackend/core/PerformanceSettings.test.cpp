#include "vtbackend/core/PerformanceSettings.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

using namespace vtb::perf;

TEST(PerformanceSettings, ABlockHoldsWholeStepsAndIsNeverEmpty) {
    EXPECT_EQ(GetAFSBlockSize(), 61440u);
    for (const auto& [given, stored] : {std::pair{65536u, 64512u}, {3071u, 3072u}, {0u, 3072u}, {61440u, 61440u}}) {
        InitializePerformanceSettings(given, 8192, 4096, 32768);
        EXPECT_EQ(GetAFSBlockSize(), stored);
    }
    EXPECT_TRUE(GetProcessingBlockSize() == 8192 && GetSequenceRendererBlockSize() == 4096 &&
                GetConformBlockSize() == 32768);
    InitializePerformanceSettings(61440, 65536, 8192, 65536);
}

TEST(PerformanceSettings, ThePeakDataSizeFollowsTheDebugDatabase) {
    auto& database = vidavad::debug::DebugDatabase::Instance();
    EXPECT_EQ(GetTargetPeakDataSize(), 500000u);
    for (const auto& [entry, size] : {std::pair{"abc", 0u}, {"1200 bytes", 1200u}, {"4294967297", 1u}}) {
        database.SetEntry("Perf_TargetPeakDataSize", entry);
        EXPECT_EQ(GetTargetPeakDataSize(), size);
    }
    database.RemoveEntry("Perf_TargetPeakDataSize");
}
