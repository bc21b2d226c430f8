#include "vtbackend/AsyncOperations/ClipOperationManager.h"

#include "support/MainLoop.h"
#include "support/TestOperation.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

using namespace vtb;
using test::HeldOperation;
using vidavad::utility::Guid;

namespace {

class ClipOperationManagerThreads : public testing::Test {
protected:
    ClipOperationManagerThreads() {
        ThreadUtils::Initialize();
        AsyncQueueManager::Initialize(2);
        mManager = new ClipOperationManager;
        mManager->ConnectToOperationFinishedSignal([this](const auto&, const auto& inOperation) {
            mFinished += static_cast<char>(inOperation->GetGeneralDescription()[0]);
        });
    }
    ~ClipOperationManagerThreads() override {
        mManager.reset();
        for (const HeldOperation::Ptr& operation : mOperations) operation->Cancel();
        AsyncQueueManager::Terminate();
        ThreadUtils::Terminate();
    }

    HeldOperation::Ptr Queue(const Clip::Ptr& inClip, char16_t inName, const Guid& inHash = {},
                             bool inCancelMatching = false) {
        const HeldOperation::Ptr operation = Make(inName);
        operation->SetHash(inHash);
        mManager->QueueOperation(inClip, operation, inCancelMatching);
        return operation;
    }
    HeldOperation::Ptr Make(char16_t inName) {
        mOperations.push_back(new HeldOperation(vidavad::UTF16String(1, inName)));
        return mOperations.back();
    }
    void AwaitRunning(const HeldOperation::Ptr& inOperation) {
        mMainLoop.PumpUntil([&] { return inOperation->isHeld.load(); });
    }
    void AwaitEnd(const HeldOperation::Ptr& inOperation) {
        inOperation->released = true;
        mMainLoop.PumpUntil([&] { return inOperation->GetOperationStatus() > AsyncOperation::Processing; });
    }

    test::MainLoop mMainLoop;
    boost::intrusive_ptr<ClipOperationManager> mManager;
    std::vector<HeldOperation::Ptr> mOperations;
    std::string mFinished;
    const Clip::Ptr mClip{new Clip};
    const Clip::Ptr mOtherClip{new Clip};
};

TEST_F(ClipOperationManagerThreads, RunsTheOperationsOfAClipOneAfterAnother) {
    const auto a = Queue(mClip, u'a'), b = Queue(mClip, u'b'), c = Queue(mClip, u'c');
    const auto other = Queue(mOtherClip, u'x');
    AwaitRunning(a);
    AwaitRunning(other);
    EXPECT_FALSE(b->isHeld);
    EXPECT_TRUE(mClip->IsBusy());
    EXPECT_EQ(mManager->GetCurrentOperation(mClip, {}), a);
    for (const auto& operation : {a, b, c}) {
        AwaitRunning(operation);
        AwaitEnd(operation);
    }
    EXPECT_EQ(mFinished, "abc");
    EXPECT_FALSE(mClip->IsBusy());
    EXPECT_FALSE(mManager->HasQueuedOperations(mClip, {}));
    EXPECT_TRUE(mManager->HasQueuedOperations(nullptr, {}));
}

TEST_F(ClipOperationManagerThreads, GoesOnAfterACanceledOperation) {
    for (const bool inSync : {false, true}) {
        const auto first = Queue(mClip, u'a'), waiting = Queue(mClip, u'b'), last = Queue(mClip, u'c');
        AwaitRunning(first);
        EXPECT_FALSE(mManager->CancelOperation(mClip, waiting, inSync));
        EXPECT_EQ(waiting->GetOperationStatus(), AsyncOperation::NotStarted);
        EXPECT_TRUE(mManager->CancelOperation(mClip, first, inSync));
        EXPECT_EQ(mManager->GetCurrentOperation(mClip, {}), inSync ? last : first);
        AwaitRunning(last);
        EXPECT_EQ(first->GetOperationStatus(), AsyncOperation::Canceled);
        EXPECT_EQ(mFinished, inSync ? "" : "a");
        AwaitEnd(last);
        mFinished.clear();
    }
}

TEST_F(ClipOperationManagerThreads, GoesOnAfterOneThatNeverBegan) {
    for (const bool inSync : {false, true}) {
        // Both threads are taken.
        const Clip::Ptr clips[] = {new Clip, new Clip};
        const auto x = Queue(clips[0], u'x'), y = Queue(clips[1], u'y');
        AwaitRunning(x);
        AwaitRunning(y);
        const auto first = Queue(mClip, u'a'), next = Queue(mClip, u'b');
        EXPECT_FALSE(mManager->CancelOperation(mClip, first, inSync));
        AwaitEnd(x);
        AwaitRunning(next);
        EXPECT_EQ(first->GetOperationStatus(), AsyncOperation::Canceled);
        AwaitEnd(y);
        AwaitEnd(next);
    }
}

TEST_F(ClipOperationManagerThreads, WaitsForOneThatItHasForgottenWhileItRan) {
    std::atomic<bool> isRunning{false}, released{false};
    const test::TestOperation::Ptr stubborn(new test::TestOperation([&](test::TestOperation&) {
        isRunning = true;
        while (!released) std::this_thread::yield();  // also when it is cancelled
        isRunning = false;
    }));
    mManager->QueueOperation(mClip, stubborn, false);
    mMainLoop.PumpUntil([&] { return isRunning.load(); });
    EXPECT_TRUE(mManager->CancelOperation(mClip, stubborn, true));
    const auto a = Queue(mClip, u'a'), b = Queue(mClip, u'b');
    mManager->CancelOperation(mClip, a, true);
    const auto other = Queue(mOtherClip, u'x');
    AwaitRunning(other);  // on the thread that the clip's next operation would have taken
    EXPECT_EQ(b->GetOperationStatus(), AsyncOperation::NotStarted);
    released = true;
    AwaitRunning(b);
}

TEST_F(ClipOperationManagerThreads, GoesOnWhoeverHearsOfAnEndFirst) {
    for (const bool inSync : {false, true}) {
        const auto first = Make(u'a'), next = Make(u'b');
        // A listener from before the queue replaces the operation that has just ended, and opens a dialog.
        first->ConnectToProcessingFinishedSignal(
            [&](const auto& inOperation) {
                mManager->CancelOperation(mClip, inOperation, inSync);
                AwaitRunning(next);
            },
            -1);
        mManager->QueueOperation(mClip, first, false);
        mManager->QueueOperation(mClip, next, false);
        AwaitRunning(first);
        AwaitEnd(first);
        AwaitEnd(next);
        EXPECT_FALSE(mClip->IsBusy());
    }
}

TEST_F(ClipOperationManagerThreads, GoesOnInEachClipOfAnOperation) {
    const auto both = Queue(mClip, u'a');
    mManager->QueueOperation(mOtherClip, both, false);
    const auto next = Queue(mClip, u'b'), otherNext = Queue(mOtherClip, u'c');
    AwaitRunning(both);
    AwaitEnd(both);
    for (const auto& operation : {next, otherNext}) {
        AwaitRunning(operation);
        AwaitEnd(operation);
    }
    EXPECT_FALSE(mClip->IsBusy() || mOtherClip->IsBusy());
}

TEST_F(ClipOperationManagerThreads, BeginsWhatBelongsToTwoClipsWhenItIsTheFirstOfBoth) {
    const auto other = Queue(mOtherClip, u'x');
    AwaitRunning(other);
    const auto both = Queue(mClip, u'a'), reversed = Queue(mOtherClip, u'b');
    mManager->QueueOperation(mOtherClip, both, false);
    mManager->QueueOperation(mClip, reversed, false);
    const Clip::Ptr third(new Clip);
    const auto later = Queue(third, u'y');
    AwaitRunning(later);  // on the thread that it would have taken
    EXPECT_EQ(both->GetOperationStatus(), AsyncOperation::NotStarted);
    AwaitEnd(other);
    AwaitRunning(both);
    AwaitEnd(later);
    EXPECT_EQ(reversed->GetOperationStatus(), AsyncOperation::NotStarted);
    AwaitEnd(both);
    AwaitRunning(reversed);
    AwaitEnd(reversed);
    EXPECT_FALSE(mClip->IsBusy() || mOtherClip->IsBusy());
}

TEST_F(ClipOperationManagerThreads, TellsEachListenerWhateverAnotherThrows) {
    int told = 0;
    const auto fail = [](const auto&, const auto&) { throw std::runtime_error("no window"); };
    const auto count = [&](const auto&, const auto&) { ++told; };
    mManager->ConnectToOperationStartedSignal(fail);
    mManager->ConnectToOperationStartedSignal(count);
    mManager->ConnectToOperationFinishedSignal(fail);
    mManager->ConnectToOperationFinishedSignal(count);
    const auto operation = Queue(mClip, u'A');
    AwaitRunning(operation);
    AwaitEnd(operation);
    EXPECT_EQ(told, 2);
}

TEST_F(ClipOperationManagerThreads, GoesOnAfterAnAbort) {
    for (const int i : {0, 1, 2, 3}) {
        const auto first = Queue(mClip, u'a'), next = Queue(mClip, u'b');
        AwaitRunning(first);
        const bool isForgotten = i % 2 == 1, isByItself = i > 1;
        if (isForgotten) mManager->CancelOperation(mClip, first, true);
        isByItself ? first->EmergencyAbort() : void(AsyncQueueManager::EmergencyAbort(first));
        AwaitRunning(next);
        AwaitEnd(next);
        EXPECT_FALSE(mClip->IsBusy());
    }
}

TEST_F(ClipOperationManagerThreads, EndsWhileTwoClipsWaitForOneOperation) {
    const Clip::Ptr clips[] = {new Clip, new Clip};
    AwaitRunning(Queue(clips[0], u'x'));
    AwaitRunning(Queue(clips[1], u'y'));  // both threads are taken
    const auto both = Queue(mClip, u'a');
    mManager->QueueOperation(mOtherClip, both, false);
    mManager.reset();
    EXPECT_EQ(both->GetOperationStatus(), AsyncOperation::Canceled);
    EXPECT_EQ(mFinished, "");
    EXPECT_FALSE(mClip->IsBusy() || mOtherClip->IsBusy());
}

TEST_F(ClipOperationManagerThreads, ReplacesWhatIsOfTheSameKind) {
    const Guid kind = Guid::CreateUnique();
    const auto running = Queue(mClip, u'a'), old = Queue(mClip, u'b', kind), other = Queue(mClip, u'c');
    const auto replacement = Queue(mClip, u'd', kind, true);
    EXPECT_EQ(mManager->GetCurrentOperation(mClip, kind), replacement);
    for (const auto& operation : {running, other, replacement}) {
        AwaitRunning(operation);
        AwaitEnd(operation);
    }
    EXPECT_EQ(old->GetOperationStatus(), AsyncOperation::NotStarted);
}

TEST_F(ClipOperationManagerThreads, KeepsAClipBusyUntilItsContentIsMade) {
    const auto content = Queue(mClip, u'a'), scan = Make(u'b');
    std::string told;
    const boost::signals2::scoped_connection listener = mClip->GetClipBusyStateChangedSignal().connect(
        [&](const auto&, bool inBusy) { told += inBusy ? "busy " : "free "; });
    scan->SetIsBlockingContent(false);
    mManager->QueueOperation(mClip, scan, false);
    EXPECT_TRUE(mClip->IsBusy());
    AwaitRunning(content);
    EXPECT_EQ(told, "");
    AwaitEnd(content);
    AwaitRunning(scan);
    EXPECT_FALSE(mClip->IsBusy());
    AwaitEnd(scan);
    EXPECT_EQ(told, "free ");
}

TEST_F(ClipOperationManagerThreads, LeavesNoClipBusy) {
    const auto ended = Make(u'a');
    ended->Cancel();
    mManager->QueueOperation(mClip, ended, false);
    EXPECT_FALSE(mClip->IsBusy());
    EXPECT_FALSE(mManager->HasQueuedOperations(mClip, {}));

    boost::signals2::scoped_connection listener =
        mClip->GetClipBusyStateChangedSignal().connect([&](const auto&, bool) { mManager->CancelAllOperations(true); });
    Queue(mClip, u'x');
    EXPECT_FALSE(mClip->IsBusy());
    listener.disconnect();

    const auto running = Queue(mClip, u'b'), waiting = Queue(mClip, u'c');
    AwaitRunning(running);
    mManager.reset();
    EXPECT_FALSE(mClip->IsBusy());
    AwaitEnd(running);
    EXPECT_EQ(waiting->GetOperationStatus(), AsyncOperation::NotStarted);
}

/// Of one clip, one after the other, whatever is queued, cancelled and aborted.
TEST_F(ClipOperationManagerThreads, WorksOnEachClipOnceAtATimeAndLosesNone) {
    std::minstd_rand random(5);
    const auto pick = [&](std::size_t inCount) { return random() % inCount; };
    const std::vector<Clip::Ptr> clips{new Clip, new Clip, new Clip, new Clip};
    std::vector<std::atomic<int>> workers(clips.size());
    std::atomic<int> collisions{0};
    std::vector<test::TestOperation::Ptr> operations;
    for (int step = 0; step < 3000; ++step) {
        const std::size_t deed = pick(10);
        if (deed < 4) {
            const std::size_t first = pick(clips.size()), second = pick(clips.size());
            operations.push_back(new test::TestOperation([&, first, second](test::TestOperation& o) {
                const std::set<std::size_t> own{first, second};
                for (const std::size_t clip : own) collisions += workers[clip]++ > 0;
                for (int i = 0; i < 20 && !o.IsCancelRequested(); ++i) std::this_thread::yield();
                for (const std::size_t clip : own) --workers[clip];
            }));
            for (const std::size_t clip : {first, second})
                mManager->QueueOperation(clips[clip], operations.back(), pick(20) == 0);
        } else if (deed < 6 && !operations.empty()) {
            const auto& operation =
                operations[operations.size() - 1 - pick(std::min<std::size_t>(operations.size(), 9))];
            const std::size_t way = pick(6);
            if (way < 4) mManager->CancelOperation(clips[way], operation, pick(2) == 0);
            if (way == 4) operation->EmergencyAbort();
            if (way == 5) AsyncQueueManager::Cancel(operation);
        } else {
            mMainLoop.Pump();
        }
    }
    const auto isRunning = [](const auto& i) { return i->GetOperationStatus() == AsyncOperation::Processing; };
    mMainLoop.PumpUntil(
        [&] { return !mManager->HasQueuedOperations(nullptr, {}) && std::ranges::none_of(operations, isRunning); });
    EXPECT_EQ(collisions, 0);
    for (const Clip::Ptr& clip : clips) EXPECT_FALSE(clip->IsBusy());
}

}  // namespace
