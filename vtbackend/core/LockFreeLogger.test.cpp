/*
 * Checks the ring through a subclass that keeps the subjects, and the way to trace and usage
 * logger through the real ProcessEvent. Trace sink, usage logger and process logger are global, so
 * the tests that replace them put them back at the end.
 */
#include "vtbackend/core/LockFreeLogger.h"

#include "support/RenderSide.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <vector>

using namespace vidavad;
using vtb::LockFreeLogger;

namespace {

class KeptEvents : public LockFreeLogger {
public:
    std::vector<UTF8String> subjects;

private:
    void ProcessEvent(const Event& inEvent) override { subjects.push_back(inEvent.subject); }
};

class KeptUsage : public debug::UsageLogger {
public:
    std::vector<UTF8String> events;
    void LogEvent(const char* inCategory, const char* inSubject, const char* inMessage) override {
        events.push_back(UTF8String(inCategory) + "/" + inSubject + "/" + inMessage);
    }
};

}  // namespace

TEST(LockFreeLogger, AFullRingDropsEventsUntilItIsDrained) {
    KeptEvents logger;
    std::vector<UTF8String> expected;
    // Three rounds of 300 pass 900 events through 500 places. Draining after each round keeps the
    // ring from filling, and the second round runs over its end at event 500.
    for (int round = 0; round < 3; ++round) {  // the second round wraps
        for (int i = 0; i < 300; ++i) {
            expected.push_back(std::to_string(i));
            test::RenderSide guard;
            EXPECT_TRUE(logger.LogEvent("Test", expected.back().c_str(), ""));
        }
        logger.ProcessEvents();
    }
    EXPECT_EQ(logger.subjects, expected);
    for (int i = 0; i < 500; ++i) EXPECT_TRUE(logger.LogEvent("Test", "", ""));
    EXPECT_FALSE(logger.LogEvent("Test", "", ""));
    logger.ProcessEvents();
    logger.subjects.clear();
    // Of 200 bytes 128 remain, and the event still counts as logged.
    EXPECT_TRUE(logger.LogEvent("Test", UTF8String(200, 'x').c_str(), ""));
    logger.ProcessEvents();
    EXPECT_EQ(logger.subjects, std::vector<UTF8String>{UTF8String(128, 'x')});
}

TEST(LockFreeLogger, EachCategoryIsTracedWhenItIsSwitchedOn) {
    std::vector<UTF8String> lines;
    // Cuts off what precedes the category, which may differ from run to run.
    debug::SetTraceSink([&](const UTF8String& line) { lines.push_back(line.substr(line.find("> ") + 2)); });
    const auto usage = std::make_shared<KeptUsage>();
    debug::UsageLogger::Set(usage);
    debug::SetTraceLevel("Test.On", 6);

    LockFreeLogger logger;
    for (const char* category : {"Test.Off", "Test.On"}) logger.LogEvent(category, "Prefetch", "Dropout");
    logger.ProcessEvents();
    // The logger has remembered by now that this category is on. The next event must not be
    // traced, which shows that the change of level discards that answer.
    debug::SetTraceLevel("Test.On", 0);
    logger.LogEvent("Test.On", "Prefetch", "Dropout");
    logger.ProcessEvents();

    // The sink refers to a local vector, so it must be gone before the test returns.
    debug::UsageLogger::Set({});
    debug::SetTraceSink({});
    EXPECT_EQ(lines, std::vector<UTF8String>{"<Test.On> <6> Prefetch: Dropout\r\n"});
    // Usage gets all three events, the trace only one.
    EXPECT_EQ(usage->events.size(), 3u);
    EXPECT_EQ(usage->events[0], "Test.Off/Prefetch/Dropout");
}

TEST(LockFreeLogger, SwitchedOffItStaysOff) {
    // A copy of the pointer, not a reference: it keeps the logger alive while the global one is
    // empty.
    const auto logger = LockFreeLogger::Get();
    ASSERT_TRUE(logger);
    LockFreeLogger::Set({});
    EXPECT_FALSE(LockFreeLogger::Get());
    LockFreeLogger::Set(logger);
}
