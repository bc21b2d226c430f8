#include "vtbackend/layers/vidavad/Debug.h"

#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

using namespace vidavad;

TEST(Debug, ATraceSiteFollowsItsCategory) {
    std::vector<UTF8String> lines;
    debug::SetTraceSink([&](const UTF8String& line) { lines.push_back(line); });
    debug::TraceSite site("Test.Site", 5);
    EXPECT_FALSE(site.Enabled());
    debug::SetTraceLevel("Test.Site", 5);
    EXPECT_TRUE(site.Enabled());
    EXPECT_FALSE(debug::TraceEnabled("Test.Site", 6));
    site.Write("ready");
    debug::SetTraceLevel("Test.Site", 0);
    EXPECT_FALSE(site.Enabled());
    debug::SetTraceSink({});
    const UTF8String id = std::to_string(threads::GetCurrentThreadID());
    EXPECT_EQ(lines, std::vector<UTF8String>{"<" + id + "> <Test.Site> <5> ready\r\n"});
}

TEST(Debug, MissingEntriesGiveTheDefaultWithoutStoringIt) {
    debug::DebugDatabase& database = debug::DebugDatabase::Instance();
    EXPECT_EQ(database.GetEntry("Test.Key", "a"), "a");
    EXPECT_EQ(database.GetEntry("Test.Key", "b"), "b");
    const std::uint32_t before = database.GetChangeCount();
    database.SetEntry("Test.Key", "true");
    EXPECT_NE(database.GetChangeCount(), before);
    EXPECT_EQ(database.GetEntry("Test.Key", "b"), "true");
    database.RemoveEntry("Test.Key");
    EXPECT_EQ(database.GetEntry("Test.Key", "b"), "b");
}

TEST(DebugThreads, APageIsNoLongerWrittenOnceItIsUnregistered) {
    std::promise<void> writing, finish;
    std::atomic<bool> done{false};
    std::vector<bool> shown;
    debug::RegisterDebugMonitorCallback(
        "Test.Page",
        [&](UTF16StringStream& page) {
            writing.set_value();
            finish.get_future().wait();
            page << "text\r\n";
            done = true;
        },
        [&](bool enabled) { shown.push_back(enabled); });
    UTF16StringStream page;
    std::thread viewer([&] { EXPECT_TRUE(debug::WriteDebugMonitorPage("Test.Page", page)); });
    writing.get_future().wait();
    std::thread releaser([&] { finish.set_value(); });
    debug::UnregisterDebugMonitorCallback("Test.Page");
    EXPECT_TRUE(done);
    viewer.join();
    releaser.join();
    EXPECT_EQ(page.str(), u"text\r\n");
    EXPECT_EQ(shown, (std::vector<bool>{true, false}));
    EXPECT_FALSE(debug::WriteDebugMonitorPage("Test.Page", page));
}

TEST(Debug, AQuietCheckIsNotReportedAgain) {
    int reports = 0;
    debug::SetAssertHandler([&](const debug::AssertReport& report) {
        ++reports;
        report.quiet = true;
        return true;
    });
    bool quiet = false;
    EXPECT_TRUE(debug::BreakAfterAssertDialog(quiet, "ok", "message", "file", 1, "function"));
    EXPECT_FALSE(debug::BreakAfterAssertDialog(quiet, "ok", "message", "file", 1, "function"));
    debug::SetAssertHandler({});
    EXPECT_EQ(reports, 1);
}

TEST(Debug, ProfiledRunsShowOnTheirPage) {
    std::atomic<debug::ProfileDataLog*> log{nullptr};
    { debug::CodeProfilerScope scope(log, "Test.Section"); }
    EXPECT_EQ(log, nullptr);
    debug::CodeProfilerManager::SetProfiling(true);
    for (int i = 0; i < 3; ++i) debug::CodeProfilerScope scope(log, "Test.Section");
    debug::CodeProfilerManager::SetProfiling(false);
    UTF16StringStream page;
    ASSERT_TRUE(debug::WriteDebugMonitorPage("CodeProfiler", page));
    EXPECT_NE(page.str().find(u"Test.Section: 3 runs"), UTF16String::npos);
}
