#include "vtbackend/queues/AsyncOperation.h"

#include "support/MainLoop.h"
#include "support/ManualClock.h"
#include "support/NoMemory.h"
#include "support/TestOperation.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <functional>
#include <new>
#include <stdexcept>
#include <thread>
#include <vector>

using test::TestOperation;
using vidavad::threads::Gate;
using vtb::AsyncOperation;
using vtb::AsyncOperationError;

namespace {

/// The test is the application: its thread is the main thread, and a worker runs the operation.
class AsyncOperationThreads : public testing::Test {
protected:
    AsyncOperationThreads() { vtb::ThreadUtils::Initialize(); }
    ~AsyncOperationThreads() override { vtb::ThreadUtils::Terminate(); }

    /// Writes down what listeners hear, and a fault where they hear it on another thread.
    void Listen(AsyncOperation& ioOperation) {
        const auto write = [this](const char* inWhat) {
            return [this, inWhat](AsyncOperation::Ptr inOperation) {
                if (!vtb::ThreadUtils::IsCallingThreadUIThread()) mHeard += "on a worker: ";
                mHeard += inWhat + std::to_string(inOperation->GetOperationStatus()) + " ";
            };
        };
        ioOperation.ConnectToProcessingStartedSignal(write("started "), 0);
        ioOperation.ConnectToProcessingFinishedSignal(write("finished "), 0);
    }

    /// Runs it on a worker to its very end. The main loop stands still until the worker has begun.
    void Run(AsyncOperation& ioOperation) {
        bool ended = false;
        const bool willBegin = ioOperation.GetOperationStatus() == AsyncOperation::NotStarted;
        std::thread worker([&] {
            ioOperation.ProcessStart(true);
            vtb::ThreadUtils::CallFunctionOnUIThread([&] { ended = true; });
        });
        while (willBegin && ioOperation.GetOperationStatus() == AsyncOperation::NotStarted) std::this_thread::yield();
        mMainLoop.PumpUntil([&] { return ended; });
        worker.join();
    }

    std::string TakeHeard() { return std::exchange(mHeard, {}); }

    test::MainLoop mMainLoop;
    std::string mHeard;
};

}  // namespace

TEST_F(AsyncOperationThreads, EndsWithWhatItsBodyDid) {
    AsyncOperationError warnings;
    warnings.AddWarning(u"clipped");
    const struct {
        const char* name;
        TestOperation::Body body;
        AsyncOperation::AsyncOperationStatus status;
        int code;
        vidavad::UTF16String text;
        unsigned warnings;
    } cases[] = {
        {"returns", {}, AsyncOperation::Completed, 0, u"", 0},
        {"is cancelled", [](TestOperation& o) { o.Cancel(); }, AsyncOperation::Canceled, 0, u"", 0},
        {"fails",
         [](TestOperation&) {
             throw vtb::AsyncOperationException({5, u"disk"});
         },
         AsyncOperation::Failed, 5, u"disk", 0},
        {"warns", [&](TestOperation&) { throw vtb::AsyncOperationException(warnings); }, AsyncOperation::Completed, 0,
         u"", 1},
        {"has no memory", [](TestOperation&) { throw std::bad_alloc(); }, AsyncOperation::Failed, -1,
         u"An error was encountered: Not enough memory to perform operation", 0},
        {"throws what ours do", [](TestOperation&) { throw vidavad::config::lum_exception("The disk is full."); },
         AsyncOperation::Failed, -1, u"The disk is full.", 0},
        {"throws", [](TestOperation&) { throw std::runtime_error("?"); }, AsyncOperation::Failed, -1,
         u"An unknown exception was caught (Code E06D7363).", 0},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        const TestOperation::Ptr operation = new TestOperation(expected.body);
        Listen(*operation);
        Run(*operation);
        EXPECT_EQ(TakeHeard(), "started 1 finished " + std::to_string(expected.status) + " ");
        EXPECT_EQ(operation->GetOperationStatus(), expected.status);
        const AsyncOperationError error = operation->GetOperationError();
        EXPECT_EQ(error.GetErrorCode(), expected.code);
        EXPECT_EQ(error.GetErrorText(), expected.text);
        EXPECT_EQ(error.GetWarningCount(), expected.warnings);
        EXPECT_EQ(operation->IsCancelRequested(), expected.status >= AsyncOperation::Canceled);
    }
}

TEST_F(AsyncOperationThreads, TellsOnlyProgressThatCanBeSeen) {
    const TestOperation::Ptr operation = new TestOperation;
    std::vector<float> told;
    operation->ConnectToProgressChangedSignal([&](float inPercent, bool) {
        told.push_back(inPercent);
        if (inPercent == 50.0f) operation->Cancel();
    });
    for (const float percent : {0.05f, 0.06f, 0.11f, 0.12f, 99.98f, 99.99f, 100.0f, 100.0f}) {
        EXPECT_FALSE(operation->SetProgress(percent));
    }
    EXPECT_EQ(told, (std::vector<float>{0.06f, 0.12f, 99.98f, 100.0f}));
    EXPECT_TRUE(operation->SetProgress(50.0f));
    EXPECT_TRUE(operation->SetProgress(50.0f));
}

TEST_F(AsyncOperationThreads, GoesOnWhateverAListenerOfItsProgressThrows) {
    const TestOperation::Ptr operation = new TestOperation([](TestOperation& o) { o.SetProgress(50.0f); });
    float told = 0;
    operation->ConnectToProgressChangedSignal([](float, bool) { throw std::runtime_error("no window"); });
    operation->ConnectToProgressChangedSignal([&](float inPercent, bool) { told = inPercent; });
    Run(*operation);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(told, 50.0f);
}

TEST_F(AsyncOperationThreads, EstimatesTheTimeLeftWhileItRuns) {
    test::ManualClock clock;
    double before = 0, at25 = 0, at100 = 0, duration = 0;
    const TestOperation::Ptr operation = new TestOperation([&](TestOperation& o) {
        clock.Advance(std::chrono::seconds(3));
        before = o.GetTimeLeftInOperationInSeconds();
        o.GetProgressRef() = 25.0f;
        at25 = o.GetTimeLeftInOperationInSeconds();
        o.SetProgress(100.0f);
        at100 = o.GetTimeLeftInOperationInSeconds();
        duration = o.GetDurationOfOperationInSeconds();
    });
    EXPECT_EQ(operation->GetTimeLeftInOperationInSeconds(), -1.0);
    Run(*operation);
    EXPECT_EQ(before, -1.0);
    EXPECT_DOUBLE_EQ(at25, 12.0);
    EXPECT_EQ(at100, 0.0);
    EXPECT_EQ(duration, -1.0);
    EXPECT_DOUBLE_EQ(operation->GetDurationOfOperationInSeconds(), 3.0);
    EXPECT_EQ(operation->GetTimeLeftInOperationInSeconds(), -1.0);
}

TEST_F(AsyncOperationThreads, CancelledBeforeItsStartItEndsWithoutRunning) {
    bool ran = false;
    const TestOperation::Ptr operation = new TestOperation([&](TestOperation&) { ran = true; });
    Listen(*operation);
    operation->Cancel();
    EXPECT_EQ(TakeHeard(), "started 0 finished 3 ");
    Run(*operation);
    EXPECT_FALSE(ran);
    EXPECT_EQ(TakeHeard(), "");
    EXPECT_FALSE(operation->ConnectToProcessingFinishedSignal([](AsyncOperation::Ptr) {}, 0).connected());
    EXPECT_FALSE(operation->ConnectToProcessingStartedSignal([](AsyncOperation::Ptr) {}, 0).connected());
}

/// A listener of the start may cancel too, or turn the main loop, as a dialog does.
TEST_F(AsyncOperationThreads, NobodyHearsTwiceWhateverItsListenersDo) {
    const TestOperation::Ptr waiting = new TestOperation;
    waiting->ConnectToProcessingStartedSignal([](AsyncOperation::Ptr o) { o->Cancel(); }, -1);
    Listen(*waiting);
    waiting->Cancel();
    EXPECT_EQ(TakeHeard(), "started 0 finished 3 ");

    const TestOperation::Ptr starting = new TestOperation;
    Listen(*starting);
    starting->ConnectToProcessingStartedSignal([&](AsyncOperation::Ptr) { mMainLoop.Pump(); }, 1);
    std::thread([&] { starting->Cancel(); }).join();
    std::thread([&] { starting->Cancel(); }).join();
    mMainLoop.Pump();
    EXPECT_EQ(TakeHeard(), "started 0 finished 3 ");
}

TEST_F(AsyncOperationThreads, CancelledWhileAWorkerStartsItItEndsWithItsBodyWhichSeesTheRequest) {
    bool sawRequest = false;
    const TestOperation::Ptr operation = new TestOperation([&](TestOperation& o) {
        sawRequest = o.SetProgress(1.0f);
        EXPECT_EQ(o.GetOperationStatus(), AsyncOperation::Processing);
    });
    Listen(*operation);
    std::thread([&] { operation->Cancel(); }).join();  // its end waits for the main thread when the worker starts
    Run(*operation);
    EXPECT_TRUE(sawRequest);
    EXPECT_EQ(TakeHeard(), "started 1 finished 3 ");
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
}

TEST_F(AsyncOperationThreads, LetsGoOfWhatItReadsHoweverItEnds) {
    struct Reader : TestOperation {
        void ReleaseSnapshot() override { holdsAudio = false; }
        bool holdsAudio = true;
    };
    const std::pair<const char*, std::function<void(Reader&)>> ends[] = {
        {"completed", [this](Reader& o) { Run(o); }},
        {"cancelled before it began", [](Reader& o) { o.Cancel(); }},
        {"aborted before it began", [](Reader& o) { o.EmergencyAbort(); }},
    };
    for (const auto& [name, end] : ends) {
        const boost::intrusive_ptr<Reader> operation(new Reader);
        end(*operation);
        EXPECT_FALSE(operation->holdsAudio) << name;
    }
}

TEST_F(AsyncOperationThreads, AbortedBeforeItsBodyHasBegunItNeverRuns) {
    int runs = 0;
    const TestOperation::Body body = [&](TestOperation&) { ++runs; };

    const TestOperation::Ptr waiting = new TestOperation(body);
    Listen(*waiting);
    waiting->EmergencyAbort();
    Run(*waiting);
    EXPECT_EQ(TakeHeard(), "");
    EXPECT_EQ(waiting->GetOperationStatus(), AsyncOperation::Canceled);

    const TestOperation::Ptr starting = new TestOperation(body);
    starting->ConnectToProcessingStartedSignal([](AsyncOperation::Ptr o) { o->EmergencyAbort(); }, 0);
    Run(*starting);
    EXPECT_EQ(starting->GetOperationStatus(), AsyncOperation::Canceled);
    EXPECT_EQ(runs, 0);
}

/// The main thread takes something down that the body uses. The body in turn waits for the main thread, and another
/// thread wants to hear of the operation.
TEST_F(AsyncOperationThreads, AbortedWhileItRunsItHasLeftWhenTheAbortReturns) {
    Gate running(false);
    std::atomic<bool> left{false};
    const TestOperation::Ptr operation = new TestOperation([&](TestOperation& o) {
        running.Open();
        while (!o.SetProgress(o.GetProgress() + 1.0f)) std::this_thread::yield();
        const TestOperation::Ptr part = new TestOperation;
        part->ProcessStart(true);
        o.ConnectToProcessingFinishedSignal([](AsyncOperation::Ptr) {}, 0);
        left = true;
    });
    Listen(*operation);
    std::thread worker([&] { operation->ProcessStart(false); });
    while (!running.PassThrough(0)) mMainLoop.Pump();
    std::thread listener([&] {
        while (!left) operation->ConnectToProcessingFinishedSignal([](AsyncOperation::Ptr) {}, 0).disconnect();
    });
    operation->EmergencyAbort();
    EXPECT_TRUE(left);
    worker.join();
    listener.join();
    mMainLoop.Pump();
    EXPECT_EQ(TakeHeard(), "started 1 ");
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
}

TEST_F(AsyncOperationThreads, ItsListenersMayAskItAnythingWhileOthersConnect) {
    const TestOperation::Ptr operation = new TestOperation;
    Gate telling(false);
    std::thread other;
    operation->ConnectToProcessingStartedSignal(
        [&](AsyncOperation::Ptr o) {
            other = std::thread([&] {
                telling.Open();
                operation->ConnectToProcessingStartedSignal([](AsyncOperation::Ptr) {}, 0);
            });
            telling.PassThrough(-1);
            o->GetOperationError();
            o->GetProgressDescription();
        },
        0);
    operation->Cancel();
    other.join();
}

TEST_F(AsyncOperationThreads, EndsAlsoWhenNobodyTurnsTheMainLoopAnyMore) {
    int ended = 0;
    const auto run = [&] {
        const TestOperation::Ptr operation = new TestOperation;
        operation->ConnectToProcessingFinishedSignal([&](AsyncOperation::Ptr) { ++ended; }, 0);
        return std::pair(operation, std::thread([operation] { operation->ProcessStart(false); }));
    };
    auto [starting, worker] = run();
    while (starting->GetOperationStatus() == AsyncOperation::NotStarted) std::this_thread::yield();
    vtb::ThreadUtils::GetUIThreadExecutor()->Terminate();  // throws away what workers wait for
    worker.join();
    EXPECT_EQ(ended, 1);
    vtb::ThreadUtils::Terminate();
    run().second.join();
    EXPECT_EQ(ended, 2);
}

TEST_F(AsyncOperationThreads, EndsWhereverMemoryRunsOutForAMoment) {
    bool wasRefused = true;
    for (int blocks = 0; wasRefused; ++blocks) {
        const TestOperation::Ptr operation(new TestOperation([](TestOperation&) { std::vector<int>(100).clear(); }));
        Listen(*operation);
        bool ended = false;
        std::thread worker([&] {
            {
                const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
                operation->ProcessStart(true);
                wasRefused = here.HasRefused();
            }
            vtb::ThreadUtils::CallFunctionOnUIThread([&] { ended = true; });
        });
        mMainLoop.PumpUntil([&] { return ended; });
        worker.join();
        const auto status = operation->GetOperationStatus();
        EXPECT_TRUE(status == AsyncOperation::Completed || status == AsyncOperation::Failed) << status;
        EXPECT_EQ(TakeHeard(), "started 1 finished " + std::to_string(status) + " ");
    }
}

TEST_F(AsyncOperationThreads, ADescriptionThatWasReadOutlivesItsReplacement) {
    const TestOperation::Ptr operation = new TestOperation({}, u"Reading a file with a long name");
    const vidavad::UTF16String& first = operation->GetProgressDescription();
    operation->SetProgressDescription(u"Writing a file with a long name");
    EXPECT_EQ(first, u"Reading a file with a long name");
    EXPECT_EQ(operation->GetProgressDescription(), u"Writing a file with a long name");
    operation->SetProgressDescription(first);
    EXPECT_EQ(&operation->GetProgressDescription(), &first);
}
