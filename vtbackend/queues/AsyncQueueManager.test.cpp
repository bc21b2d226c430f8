#include "vtbackend/queues/AsyncQueueManager.h"

#include "support/MainLoop.h"
#include "support/ManualClock.h"
#include "support/TestOperation.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/System.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

using namespace vtb::AsyncQueueManager;
using test::HeldOperation;
using test::TestOperation;
using vtb::AsyncOperation;

namespace {

class AsyncQueueManagerThreads : public testing::Test {
protected:
    AsyncQueueManagerThreads() {
        vtb::ThreadUtils::Initialize();
        Initialize(2);
    }
    ~AsyncQueueManagerThreads() override {
        for (const HeldOperation::Ptr& operation : mOperations) Cancel(operation);
        Terminate();
        vtb::ThreadUtils::Terminate();
    }

    HeldOperation::Ptr Make(char16_t inName) {
        mOperations.push_back(new HeldOperation(vidavad::UTF16String(1, inName)));
        mOperations.back()->ConnectToProcessingFinishedSignal(
            [this, inName](AsyncOperation::Ptr inOperation) {
                mEnded += {char(inName), char('0' + inOperation->GetOperationStatus()), ' '};
            },
            50);
        return mOperations.back();
    }

    HeldOperation::Ptr QueueNew(char16_t inName, QueueType inQueue) {
        const HeldOperation::Ptr operation = Make(inName);
        Queue(operation, inQueue);
        return operation;
    }

    /// Returns once the bodies of these, and of no others, run.
    void AwaitRunning(const std::string& inNames) {
        mMainLoop.PumpUntil([&] {
            std::string names;
            for (const HeldOperation::Ptr& operation : mOperations)
                if (operation->isHeld) names += char(operation->GetGeneralDescription()[0]);
            return names == inNames;
        });
    }

    void Finish(HeldOperation& ioOperation) {
        ioOperation.released = true;
        mMainLoop.PumpUntil([&] { return ioOperation.GetOperationStatus() > AsyncOperation::Processing; });
    }

    test::MainLoop mMainLoop;
    std::vector<HeldOperation::Ptr> mOperations;
    std::string mEnded;
};

vidavad::UTF16String GetPage(const char* inName) {
    vidavad::UTF16StringStream page;
    vidavad::debug::WriteDebugMonitorPage(inName, page);
    return page.str();
}

}  // namespace

TEST_F(AsyncQueueManagerThreads, FillEachPlaceWithTheNextOperationWhenOneHasEnded) {
    const auto a = QueueNew('A', General), b = QueueNew('B', General), c = QueueNew('C', General),
               d = QueueNew('D', General), e = QueueNew('E', General);
    AwaitRunning("AB");
    SetHighPriority(e);
    SetHighPriority(a);
    Finish(*a);
    AwaitRunning("BE");

    EXPECT_FALSE(Cancel(c));
    EXPECT_EQ(mEnded, "A2 C3 ");
    EXPECT_TRUE(Cancel(b));
    AwaitRunning("DE");
    EXPECT_EQ(mEnded, "A2 C3 B3 ");
}

TEST_F(AsyncQueueManagerThreads, LetANewPreviewReplaceAllOlderOnes) {
    const auto a = QueueNew('A', Preview);
    AwaitRunning("A");
    QueueNew('B', Preview);
    QueueNew('C', Preview);
    mMainLoop.PumpUntil([&] { return mEnded.size() >= 6; });
    AwaitRunning("C");
    EXPECT_EQ(mEnded, "B3 A3 ");
}

TEST_F(AsyncQueueManagerThreads, RunThePreviewThatSomebodyQueuesOnHearingTheEndOfAnother) {
    const auto a = Make('A');
    a->ConnectToProcessingFinishedSignal([this](const auto&) { QueueNew('B', Preview); }, -1);
    Queue(a, Preview);
    AwaitRunning("A");
    Finish(*a);
    AwaitRunning("B");
    EXPECT_EQ(mEnded, "A2 ");
}

TEST_F(AsyncQueueManagerThreads, GoOnWhileSomebodyTellsTheUserOfAnEnd) {
    const auto a = Make('A'), b = Make('B');
    a->ConnectToProcessingFinishedSignal([this](const auto&) { AwaitRunning("B"); }, -1);
    Queue(a, IOBound);
    Queue(b, IOBound);
    AwaitRunning("A");
    Finish(*a);
    EXPECT_EQ(mEnded, "A2 ");
}

TEST_F(AsyncQueueManagerThreads, LoseNoPlaceToOperationsThatWillNeverTellTheirEnd) {
    const auto a = QueueNew('A', IOBound);
    AwaitRunning("A");
    QueueNew('B', IOBound)->Cancel();  // ends while it waits
    Queue(a, IOBound);                 // waits for itself
    const auto c = QueueNew('C', IOBound);
    Finish(*a);
    AwaitRunning("C");

    c->EmergencyAbort();  // by its owner, who does not know of the queue
    QueueNew('D', IOBound);
    AwaitRunning("D");
}

TEST_F(AsyncQueueManagerThreads, GoOnWhateverTheListenersOfAnEndThrow) {
    const auto a = Make('A');
    a->ConnectToProcessingFinishedSignal([](const auto&) { throw std::runtime_error("a listener"); }, -1);
    Queue(a, IOBound);
    QueueNew('B', IOBound);
    Finish(*a);
    AwaitRunning("B");
    EXPECT_EQ(mEnded, "A2 ");
}

TEST_F(AsyncQueueManagerThreads, LeaveThePlaceOfAnAbortedOperationToTheNextEvent) {
    const auto a = QueueNew('A', Preview);
    const auto b = QueueNew('B', IOBound);
    AwaitRunning("AB");
    const auto c = QueueNew('C', IOBound);
    EXPECT_FALSE(EmergencyAbort(b));
    EXPECT_FALSE(b->isHeld);
    mMainLoop.Pump();
    EXPECT_EQ(c->GetOperationStatus(), AsyncOperation::NotStarted);
    Finish(*a);
    AwaitRunning("C");
    EXPECT_EQ(mEnded, "A2 ");
}

TEST_F(AsyncQueueManagerThreads, KeepOperationsThatComeWhileTheyStandStill) {
    const auto a = QueueNew('A', General);  // its worker waits for this thread to tell the start
    a->released = true;
    Terminate();
    mMainLoop.Pump();
    EXPECT_GT(a->GetOperationStatus(), AsyncOperation::Processing);
    Terminate();

    const auto b = QueueNew('B', General);
    QueueNew('C', General);
    QueueNew('D', General);
    mMainLoop.Pump();
    EXPECT_EQ(b->GetOperationStatus(), AsyncOperation::NotStarted);
    Initialize(0);
    EXPECT_EQ(GetCurrentThreadCount(), 1u);
    AwaitRunning("B");
    Initialize(3);
    AwaitRunning("BCD");
    Initialize(100000);
    EXPECT_EQ(GetCurrentThreadCount(), vidavad::utility::CPUCount());
}

TEST_F(AsyncQueueManagerThreads, CancelWhatRunsWhenTheyStop) {
    const HeldOperation::Ptr running[] = {QueueNew('A', General), QueueNew('B', General), QueueNew('C', IOBound),
                                          QueueNew('D', Preview)};
    AwaitRunning("ABCD");
    const auto waiting = QueueNew('E', General);
    Terminate();  // returns although nobody has released them
    mMainLoop.Pump();
    for (const HeldOperation::Ptr& operation : running)
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
    EXPECT_EQ(waiting->GetOperationStatus(), AsyncOperation::NotStarted);
}

/// Their drives sleep. Whoever has cancelled one after the other goes on, and ends the program without waiting.
TEST_F(AsyncQueueManagerThreads, LeaveBehindWhatIsCancelledAndDoesNotEnd) {
    test::ManualClock clock;
    vidavad::threads::Gate awake(false);
    std::vector<TestOperation::Ptr> asleep;
    int told = 0;
    for (int i = 0; i < 40; ++i) {
        std::atomic<bool> isRunning{false};
        const TestOperation::Ptr operation(new TestOperation([&](TestOperation& ioOperation) {
            isRunning = true;
            awake.PassThrough(-1);
            ioOperation.SetProgress(50);
        }));
        operation->ConnectToProgressChangedSignal([](auto...) { ADD_FAILURE() << "whoever listened may be gone"; });
        operation->ConnectToProcessingFinishedSignal([&](const auto&) { ++told; }, 0);
        Queue(operation, IOBound);
        mMainLoop.PumpUntil([&] { return isRunning.load(); });
        EXPECT_TRUE(Cancel(operation));
        mMainLoop.Pump();
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Processing);
        clock.Advance(vtb::afs::Patience::GetLastChance());
        mMainLoop.Pump();
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
        asleep.push_back(operation);
    }
    QueueNew('A', IOBound);
    AwaitRunning("A");
    Terminate();
    awake.Open();
    mMainLoop.PumpUntil([&] { return std::ranges::none_of(asleep, [](const auto& i) { return i->IsShared(); }); });
    EXPECT_EQ(told, 40);
}

TEST_F(AsyncQueueManagerThreads, RefuseWhatTheyCannotRun) {
    EXPECT_ANY_THROW(Queue(nullptr, General));
    EXPECT_ANY_THROW(Queue(Make('A'), QueueType(3)));
}

TEST_F(AsyncQueueManagerThreads, ShowTheirStateOnTheDebugPages) {
    const char* const page = "vtb.AsyncQueueManager (I/O Bound Thread Queue)";
    QueueNew('A', IOBound)->GetProgressRef() = 40.0f;
    AwaitRunning("A");
    for (const char16_t name : {'B', 'C', 'D', 'E'}) QueueNew(name, IOBound);
    vidavad::UTF16String text = GetPage(page);
    const std::size_t time = text.find(u"Remaining:  ") + 12;
    text.erase(time, text.find(u"s\r\n", time) - time);
    EXPECT_EQ(text,
              u"Thread Count:  1\r\nTerminated:  False\r\n"
              u"Running Operations:  1\r\n\t[0] A\r\n\tProgress:   40%\tRemaining:  s\r\n"
              u"Pending Operations:  4\r\n\t[0] B\r\n\t[1] C\r\n\t[2] D\r\n");
    for (const HeldOperation::Ptr& operation : mOperations) operation->released = true;
    Terminate();
    EXPECT_EQ(GetPage(page), u"");
}

namespace {

/// What may happen to an operation from the outside, and what became of it.
struct Fate {
    std::atomic<int> runs{0}, started{0}, finished{0};
    std::atomic<bool> isRunning{false}, mayRun{true};
    bool isSilenced = false;  // aborted, or a preview, whose end may go untold
};

class Storm {
public:
    static constexpr int kThreads = 4, kOperations = 1000;

    ~Storm() {
        for (std::thread& thread : mThreads) thread.join();
    }

    void Begin() {
        for (int thread = 0; thread < kThreads; ++thread) {
            mThreads.emplace_back([this, thread] {
                std::minstd_rand random(unsigned(thread + 1));
                for (int i = 0; i < kOperations; ++i) Stir(mFates[std::size_t(thread * kOperations + i)], random);
                ++mDone;
            });
        }
    }

    bool IsOver() const { return mDone == kThreads; }
    int CountLiving() const { return mLiving; }

    int CountEnded() const {
        return int(std::ranges::count_if(mFates, [](const Fate& fate) { return fate.finished > 0; }));
    }

    void Check(bool inAllEnded) const {
        EXPECT_EQ(mFaults, 0);
        for (const Fate& fate : mFates) {
            EXPECT_FALSE(fate.isRunning);
            EXPECT_LE(fate.runs, 1);
            EXPECT_LE(fate.started, 1);
            EXPECT_LE(fate.finished, 1);
            if (fate.isSilenced) continue;
            EXPECT_EQ(fate.started, fate.finished);
            EXPECT_TRUE(fate.finished == 1 || !inAllEnded);
        }
    }

private:
    TestOperation::Ptr Make(Fate& ioFate) {
        struct Counted : TestOperation {
            Counted(std::atomic<int>& ioLiving, Body inBody) : TestOperation(std::move(inBody)), living(ioLiving) {
                ++living;
            }
            ~Counted() override { --living; }
            std::atomic<int>& living;
        };
        const TestOperation::Ptr operation = new Counted(mLiving, [this, &ioFate](TestOperation& o) {
            ioFate.isRunning = true;
            ++ioFate.runs;
            for (int i = 0; i < 50 && !o.SetProgress(float(i)); ++i) mFaults += !ioFate.mayRun;
            ioFate.isRunning = false;
        });
        operation->ConnectToProcessingStartedSignal([&](AsyncOperation::Ptr) { Hear(ioFate.started); }, 0);
        operation->ConnectToProcessingFinishedSignal([&](AsyncOperation::Ptr) { Hear(ioFate.finished); }, 50);
        return operation;
    }

    void Hear(std::atomic<int>& ioCount) {
        mFaults += vtb::ThreadUtils::GetUIThreadExecutor() && !vtb::ThreadUtils::IsCallingThreadUIThread();
        ++ioCount;
    }

    void Stir(Fate& ioFate, std::minstd_rand& ioRandom) {
        const TestOperation::Ptr operation = Make(ioFate);
        const auto queue = QueueType(ioRandom() % 3);
        const unsigned deed = ioRandom() % 8;
        ioFate.isSilenced = queue == Preview || deed == 3 || deed == 4;
        if (deed == 0) operation->Cancel();
        Queue(operation, queue);
        for (unsigned pause = ioRandom() % 4; pause > 0; --pause) std::this_thread::yield();
        switch (deed) {
            case 1:
                operation->Cancel();
                break;
            case 2:
                Cancel(operation);
                break;
            case 3:
                operation->EmergencyAbort();
                break;
            case 4:
                EmergencyAbort(operation);
                break;
            case 5:
                SetHighPriority(operation);
                break;
            default:
                return;
        }
        if (deed == 3 || deed == 4) {
            ioFate.mayRun = false;  // what it worked on is taken down
            mFaults += ioFate.isRunning;
        }
    }

    std::array<Fate, kThreads * kOperations> mFates;
    std::atomic<int> mFaults{0}, mDone{0}, mLiving{0};
    std::vector<std::thread> mThreads;
};

class AsyncQueueManagerStormThreads : public AsyncQueueManagerThreads {
protected:
    /// Lets the queues work until nobody holds any of the operations.
    void FinishAll(const Storm& inStorm) {
        TestOperation::Ptr event;  // aborted operations leave their places to the next one
        mMainLoop.PumpUntil([&] {
            if (!event || event->GetOperationStatus() > AsyncOperation::Processing) {
                event = new TestOperation;
                Queue(event, General);
            }
            return inStorm.CountLiving() == 0;
        });
        Cancel(event);
    }
};

}  // namespace

TEST_F(AsyncQueueManagerStormThreads, LoseNoOperationAndTellNoneTwiceWhateverHappensToIt) {
    const auto storm = std::make_unique<Storm>();
    storm->Begin();
    mMainLoop.PumpUntil([&] { return storm->IsOver(); });
    FinishAll(*storm);
    storm->Check(true);
}

TEST_F(AsyncQueueManagerStormThreads, EndWhatHasStartedWhenTheyAreStoppedAtAnyMoment) {
    for (int moment = 0; moment < 6; ++moment) {
        const auto storm = std::make_unique<Storm>();
        storm->Begin();
        mMainLoop.PumpUntil([&] { return storm->CountEnded() > moment * 150; });
        const bool isWholeLibraryStopped = moment % 2 != 0;
        if (isWholeLibraryStopped) vtb::ThreadUtils::Terminate();
        Terminate();
        mMainLoop.PumpUntil([&] { return storm->IsOver(); });
        mMainLoop.Pump();
        storm->Check(false);

        if (isWholeLibraryStopped) vtb::ThreadUtils::Initialize();
        Initialize(2);  // and none is lost: those that waited run now
        FinishAll(*storm);
        storm->Check(true);
    }
}
