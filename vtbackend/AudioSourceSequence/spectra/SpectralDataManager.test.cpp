/*
 * Checks which requests the manager runs, keeps, drops and cancels, by reading its debug page. The
 * fixture posts requests too long to finish by themselves, and GetLine condenses the page into a
 * short line to compare. The manager is one object for all tests, so each test starts its worker
 * with Initialize, and the fixture's destructor stops it. Because the worker runs on its own
 * thread, tests wait for a request to be running before they rely on it.
 */
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"

#include "support/Documents.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

using namespace vtb;
using namespace vtb::spectral;
using Document = AudioSourceSequence::Ptr;

namespace {

/// Requests that stay: they ask for so many columns behind the document's end that only cancelling ends them soon.
/// Starts and ends are counted in units of which each holds 400 million columns, and in which the debug page shows
/// them.
class SpectralQueueThreads : public testing::Test {
protected:
    // A unit is 1e12 samples. From 3 to 6 that makes 3e12 / 2500 = 1.2e9 columns, which fits the
    // 32-bit column count; ten units are about the limit.
    static constexpr double kStep = 2500.0, kUnit = 4e8 * kStep;

    SpectralQueueThreads() {
        mDocuments[0]->SetName(u"A");
        mDocuments[1]->SetName(u"B");
    }
    // Runs before the members are destroyed, so the worker has let go of the documents and the
    // cache by then.
    ~SpectralQueueThreads() override { GetManager().Terminate(); }

    static SpectralDataManager& GetManager() { return SpectralDataManager::GetInstance(); }

    struct Wish {
        int document;
        double start, end;
        bool isFullResolution = true;
        double step = kStep;
    };

    SpectralDataRequest::Ptr Post(const Wish& inWish) {
        const SpectralDataRequest::Ptr request(new SpectralDataRequest);
        const double length = (inWish.end - inWish.start) * kUnit;
        request->Init(mDocuments[inWish.document], inWish.start * kUnit, inWish.end * kUnit,
                      static_cast<std::uint32_t>(length / inWish.step), 512, kFFTWindowType_Hann, mCache);
        GetManager().PostRequest(request, inWish.isFullResolution);
        return request;
    }

    /// The running request and those that wait, as in "A2-3: A4-5 B1-2".
    static std::string GetLine() {
        vidavad::UTF16StringStream page;
        vidavad::debug::WriteDebugMonitorPage("vtb.spectral.SpectralDataManager", page);
        std::string line;
        const std::u16string text = page.str();
        const std::size_t pending = text.find(u"Pending");
        // A range has its comma before the closing bracket, a request's number does not. The
        // character before the tab is taken as the document's name, so names must be one letter
        // long. What stands before "Pending" is running and gets the colon.
        for (std::size_t place = text.find(u"\t["); place != text.npos; place = text.find(u"\t[", place + 1)) {
            const std::size_t comma = text.find(u", ", place);
            if (text.find(u"]", place) < comma) continue;  // the number of a request
            if (!line.empty()) line += ' ';
            line += static_cast<char>(text[place - 1]);
            line += std::to_string(ToUnits(text, place + 2)) + '-' + std::to_string(ToUnits(text, comma + 2));
            if (place < pending) line += ':';
        }
        return line;
    }

    // The page shows seconds: 3 units are 3e12 / 48000 = 62500000, and the way back gives 3. This
    // holds only for documents of 48000 samples a second. stod stops where the number ends, so the
    // rest of the page does no harm.
    static long ToUnits(const std::u16string& inText, std::size_t inPlace) {
        const std::string number(inText.begin() + static_cast<std::ptrdiff_t>(inPlace), inText.end());
        return std::lround(std::stod(number) * 48000.0 / kUnit);
    }

    // The colon tells the running request from a waiting one of the same range. There is no time
    // limit: a request that never runs hangs the test.
    static void WaitForRunning(const std::string& inRequest) {
        while (!GetLine().starts_with(inRequest + ':')) std::this_thread::yield();
    }

    test::DocumentStore mStore;
    const Document mDocuments[2] = {test::MakeDocument({test::MakeNoise(1000)}),
                                    test::MakeDocument({test::MakeNoise(1000)})};
    const SpectralDataCache::Ptr mCache = SpectralDataCache::Create();
};

}  // namespace

TEST_F(SpectralQueueThreads, KeepsOnlyWhatTheViewsStillNeed) {
    struct Case {
        const char* name;
        std::vector<Wish> queued;
        Wish wish;
        const char* line;
    };
    constexpr bool kDisplay = false;
    // Every case begins with A3-6 running. In "zoomed out", A1-6 covers it and the waiting A1-2,
    // so both go, B1-2 moves up and A1-6 waits behind it.
    const Case kCases[] = {
        {"the running range again", {}, {0, 3, 6}, "A3-6:"},
        {"another range", {{0, 1, 2}}, {0, 1, 2}, "A3-6: A1-2 A1-2"},
        {"zoomed out", {{0, 1, 2}, {1, 1, 2}}, {0, 1, 6, true, kStep + 0.2}, "B1-2: A1-6"},
        {"hardly zoomed out", {}, {0, 3, 5, true, kStep + 0.05}, "A3-6: A3-5"},
        {"a zoomed-out display", {{0, 1, 2}, {1, 1, 2}}, {0, 2, 7, kDisplay, kStep + 0.2}, "A1-2: B1-2 A2-7"},
        {"another view that is zoomed out", {{1, 1, 2}}, {0, 4, 7, true, kStep + 0.2}, "A3-6: B1-2 A4-7"},
        {"a wider display", {{1, 1, 2}}, {0, 2, 7, kDisplay}, "B1-2: A2-7"},
        {"a display to one side", {{1, 1, 2}, {0, 4, 5}}, {0, 3, 7, kDisplay}, "A3-6: B1-2 A3-7"},
        {"a display that waits already", {{0, 1, 3}, {1, 1, 2}}, {0, 1, 2, kDisplay}, "A3-6: A1-3 B1-2"},
        {"another document", {{0, 1, 2}, {1, 1, 2}}, {1, 0, 4}, "A3-6: A1-2 B0-4"},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        GetManager().Initialize();
        Post({0, 3, 6});
        WaitForRunning("A3-6");
        for (const Wish& wish : test.queued) Post(wish);
        Post(test.wish);
        // After a cancellation the worker needs a moment to take the next request. Four characters
        // hold the running one, as units have a single digit here.
        WaitForRunning(std::string(test.line).substr(0, 4));
        EXPECT_EQ(test.line, GetLine());
        GetManager().Terminate();
        EXPECT_EQ("", GetLine());
    }
}

TEST_F(SpectralQueueThreads, CancelsByDocumentAndByRequest) {
    GetManager().Initialize();
    const auto running = Post({0, 3, 6});
    WaitForRunning("A3-6");
    Post({0, 1, 2});
    Post({1, 1, 2});
    const auto removed = Post({1, 3, 4});
    RemoveSpectralRequest(removed->GetID());
    EXPECT_EQ("A3-6: A1-2 B1-2", GetLine());
    CancelCurrentSpectralRequest(mDocuments[1]);
    EXPECT_EQ("A3-6: A1-2", GetLine());
    EXPECT_FALSE(running->IsCancelled());

    CancelCurrentSpectralRequest(mDocuments[0]);  // as a change of settings does; the view asks for the same again
    EXPECT_TRUE(running->IsCancelled());
    // The cancelled request may still be running, but it must not swallow this one. The loop
    // compares the whole line, since "A3-6: A3-6" would mean that the old one has not ended yet.
    const auto again = Post({0, 3, 6});
    while (GetLine() != "A3-6:") std::this_thread::yield();
    EXPECT_FALSE(again->IsCancelled());
    CancelCurrentSpectralRequest(nullptr);
    EXPECT_TRUE(again->IsCancelled());
}

TEST_F(SpectralQueueThreads, ThePageCountsAllRequestsAndListsTheFirst) {
    GetManager().Initialize();
    Post({0, 3, 6});
    WaitForRunning("A3-6");
    // Full-resolution requests of the running document are not compared with waiting ones, so all
    // 15 equal ones stay.
    for (int i = 0; i < 15; ++i) Post({0, 1, 2});
    vidavad::UTF16StringStream page;
    vidavad::debug::WriteDebugMonitorPage("vtb.spectral.SpectralDataManager", page);
    EXPECT_NE(page.str().npos, page.str().find(u"]\r\nPending Operations:  15\r\n\t[1] A\t["));
    EXPECT_NE(page.str().npos, page.str().find(u"\t[11] A\t["));
    EXPECT_EQ(page.str().npos, page.str().find(u"\t[12]"));
}
