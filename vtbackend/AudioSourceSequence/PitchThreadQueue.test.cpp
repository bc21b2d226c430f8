/*
 * Checks the order, cancelling and shutdown of the pitch queue by the letters that documents add
 * to mEnded when their scans end. Stopped scans add their letter too, so the string shows every
 * end and not just full scans. Tests call Initialize themselves, some only after queueing, and the
 * fixture terminates the queue.
 */
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"

#include "support/Documents.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <thread>

using namespace vtb;
using namespace vtb::pitch;
using Document = AudioSourceSequence::Ptr;

namespace {

// An hour in samples at 48000 a second, 172800000. Twenty of them no longer fit into 32 bits,
// hence the 64-bit type.
constexpr std::int64_t kHours = 3600LL * 48000;

/// Writes down which document's scan ended, in order.
class PitchQueueThreads : public testing::Test {
protected:
    // Runs before the members go, so no scan is still under way when the store, the mutex and the
    // string are destroyed.
    ~PitchQueueThreads() override { PitchThreadQueue::Terminate(); }

    Document MakeDocument(char inName) {
        const Document document = test::MakeDocument({test::MakeNoise(20000)});
        document->SetName({static_cast<char16_t>(inName)});
        document->ConnectPitchProfileScanFinishedToQueue([this, inName](const AudioSequence::Ptr&) {
            const std::lock_guard lock(mMutex);
            mEnded += inName;
        });
        return document;
    }
    /// So long that only a stopped scan of it ends during the test.
    Document MakeLongDocument(char inName) {
        const Document document = MakeDocument(inName);
        document->AddSilence(0, 20 * kHours, false);
        return document;
    }
    std::string GetEnded() {
        const std::lock_guard lock(mMutex);
        return mEnded;
    }

    test::DocumentStore mStore;

private:
    std::mutex mMutex;
    std::string mEnded;
};

}  // namespace

// The second wish for a moves it behind b, and c comes last: "bac".
TEST_F(PitchQueueThreads, ScansOneDocumentAfterTheOtherAndALaterWishLater) {
    const Document a = MakeDocument('a'), b = MakeDocument('b'), c = MakeDocument('c');
    for (const Document& document : {a, b, a}) PitchThreadQueue::Queue(document);
    mStore.Pump();
    EXPECT_EQ("", GetEnded());  // nobody serves them yet
    PitchThreadQueue::Initialize();
    // Initialize starts nothing by itself; this call also sets those in line going.
    PitchThreadQueue::Queue(c);
    mStore.PumpUntil([&] { return GetEnded().size() == 3; });
    EXPECT_EQ("bac", GetEnded());
    EXPECT_FALSE(a->IsScanningPitchProfile());
}

TEST_F(PitchQueueThreads, AWishForTheDocumentThatIsScannedPutsItBehindTheOthers) {
    PitchThreadQueue::Initialize();
    const Document slow = MakeLongDocument('s'), next = MakeDocument('n');
    PitchThreadQueue::Queue(slow);
    PitchThreadQueue::Queue(next);
    mStore.PumpUntil([&] { return slow->IsScanningPitchProfile(); });
    const Document other = MakeDocument('x');
    PitchThreadQueue::Queue(other);
    // The only reference is the temporary one, so the document leaves the line at the end of the
    // statement, and the page below counts 2 pending and not 3.
    PitchThreadQueue::Queue(MakeDocument('c'));  // closed at once
    vidavad::UTF16StringStream page;
    vidavad::debug::WriteDebugMonitorPage("vtb.pitch.PitchThreadQueue", page);
    // Percent and time left vary, so only the text before and after them is compared.
    EXPECT_TRUE(
        page.str().starts_with(u"Thread Count:  1\r\nTerminated:  False\r\nRunning Operation:\r\n\ts\tProgress:  "));
    EXPECT_TRUE(page.str().ends_with(u"s\r\nPending Operations:  2\r\n\t[1] n\r\n"));  // one for each thread

    // Stops the running scan, which adds the first s. Then n and x have their turns, and s runs
    // again.
    PitchThreadQueue::Queue(slow);
    mStore.PumpUntil([&] { return GetEnded() == "snx" && slow->IsScanningPitchProfile(); });
    PitchThreadQueue::Queue(next);
    // Drops n, which has only just come back into line, and cancels s, whose end adds the last
    // letter.
    PitchThreadQueue::CancelAll();
    mStore.PumpUntil([&] { return GetEnded().size() == 4; });
    EXPECT_EQ("snxs", GetEnded());
}

TEST_F(PitchQueueThreads, StopsAtAnyMoment) {
    const Document slow = MakeLongDocument('s'), next = MakeLongDocument('n');
    for (int i = 0; i < 60; ++i) {
        PitchThreadQueue::Initialize();
        PitchThreadQueue::Queue(slow);
        PitchThreadQueue::Queue(next);
        // From 0 to 19 yields, so that Terminate meets the scans at different moments. Odd rounds
        // also queue the running or waiting document again.
        for (int wait = 0; wait < i % 20; ++wait) std::this_thread::yield();
        if (i % 2) PitchThreadQueue::Queue(slow);
        PitchThreadQueue::Terminate();
        ASSERT_FALSE(slow->IsScanningPitchProfile() || next->IsScanningPitchProfile());
    }
}

TEST_F(PitchQueueThreads, ADocumentStandsInLineOnceWhoeverAsksForIt) {
    const Document document = MakeDocument('d');
    // Two threads make a million requests in all while no worker is there. They have to leave a
    // single entry.
    const auto ask = [&] {
        for (int i = 0; i < 500000; ++i) PitchThreadQueue::Queue(document);
    };
    std::thread other(ask);
    ask();
    other.join();
    PitchThreadQueue::Initialize();
    // A marker behind d: any further entry of d would have been scanned before it and would show
    // in the string.
    const Document last = MakeDocument('x');
    PitchThreadQueue::Queue(last);
    mStore.PumpUntil([&] { return GetEnded().ends_with('x'); });
    EXPECT_EQ("dx", GetEnded());
}
