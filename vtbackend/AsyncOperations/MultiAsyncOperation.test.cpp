#include "vtbackend/AsyncOperations/MultiAsyncOperation.h"

#include "support/MainLoop.h"
#include "support/TestOperation.h"
#include "vtbackend/core/ThreadUtils.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

using test::HeldOperation;
using test::TestOperation;
using vtb::AsyncOperation;
using vtb::MultiAsyncOperation;
using Multi = boost::intrusive_ptr<MultiAsyncOperation>;

namespace {

AsyncOperation::Ptr MakePart(std::string& outRan, char inName) {
    return new TestOperation([&outRan, inName](TestOperation&) { outRan += inName; });
}

TEST(MultiAsyncOperation, AddsUpTheWeightedProgressOfItsParts) {
    std::vector<float> heard;
    Multi multi;
    const AsyncOperation::Ptr second(new TestOperation(
        [&](TestOperation& ioPart) {
            ioPart.SetProgress(50.0f);
            heard.push_back(multi->GetProgress());
            EXPECT_EQ(multi->GetProgressDescription(), u"second");
            multi->UseOwnDescription(true);
            EXPECT_EQ(multi->GetProgressDescription(), u"all");
        },
        u"second"));
    const AsyncOperation::Ptr first(new TestOperation), third(new TestOperation);
    multi = new MultiAsyncOperation(
        u"all", u"", std::vector<MultiAsyncOperation::WeightedOperation>{{first, 1.0f}, {second, 1.0f}, {third, 2.0f}});
    multi->ConnectToProgressChangedSignal([&](float inPercent, bool) { heard.push_back(inPercent); });
    multi->ProcessStart(true);
    EXPECT_EQ(heard, (std::vector<float>{37.5f, 37.5f}));
    EXPECT_EQ(multi->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(multi->GetProgress(), 100.0f);
}

TEST(MultiAsyncOperation, RunsUpToAnEmptyPlaceAFailureOrACancelledPart) {
    using Status = AsyncOperation::AsyncOperationStatus;
    const AsyncOperation::Ptr failing(new TestOperation([](TestOperation&) {
        throw vtb::AsyncOperationException({7, u"broken"});
    }));
    const AsyncOperation::Ptr cancelled(new TestOperation([](TestOperation& ioPart) { ioPart.Cancel(); }));
    const struct {
        AsyncOperation::Ptr second;
        Status status;
        int code;
    } kRows[] = {{nullptr, AsyncOperation::Completed, 0},
                 {failing, AsyncOperation::Failed, 7},
                 {cancelled, AsyncOperation::Completed, 0}};
    for (const auto& row : kRows) {
        std::string ran;
        const Multi multi(new MultiAsyncOperation(
            u"", u"", std::vector<AsyncOperation::Ptr>{MakePart(ran, 'a'), row.second, MakePart(ran, 'c')}));
        std::uint32_t index = 9;
        EXPECT_EQ(multi->GetIndexOfFirstNullOperation(index), !row.second);
        EXPECT_EQ(index, row.second ? 0u : 1u);
        multi->ProcessStart(true);
        EXPECT_EQ(ran, "a");
        EXPECT_EQ(multi->GetOperationStatus(), row.status);
        EXPECT_EQ(multi->GetOperationError().GetErrorCode(), row.code);
    }
}

// Somebody cancels while a title is being written, which then is finished all the same.
TEST(MultiAsyncOperation, IsCancelledWhenSomethingOfItWasNotDone) {
    struct Saving : TestOperation {
        using TestOperation::IgnoreCancel;
        using TestOperation::TestOperation;
    };
    for (const bool isLast : {true, false}) {
        Multi multi;
        const AsyncOperation::Ptr saving(new Saving([&](TestOperation& ioPart) {
            multi->Cancel();
            static_cast<Saving&>(ioPart).IgnoreCancel();
        }));
        std::vector<AsyncOperation::Ptr> parts{new TestOperation, saving};
        if (!isLast) parts.push_back(new TestOperation);
        multi = new MultiAsyncOperation(u"", u"", parts);
        multi->ProcessStart(true);
        EXPECT_EQ(saving->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(multi->GetOperationStatus(), isLast ? AsyncOperation::Completed : AsyncOperation::Canceled);
    }
}

TEST(MultiAsyncOperation, HasTheWarningsOfAllParts) {
    const auto makeWarning = [](const char16_t* inText) {
        return AsyncOperation::Ptr(new TestOperation([=](TestOperation&) {
            vtb::AsyncOperationError warning;
            warning.AddWarning(inText);
            throw vtb::AsyncOperationException(warning);
        }));
    };
    const Multi multi(new MultiAsyncOperation(
        u"", u"", std::vector<AsyncOperation::Ptr>{makeWarning(u"one"), new TestOperation, makeWarning(u"two")}));
    multi->ProcessStart(true);
    EXPECT_EQ(multi->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(multi->GetOperationError().GetWarningText(0), u"one");
    EXPECT_EQ(multi->GetOperationError().GetWarningText(1), u"two");
}

TEST(MultiAsyncOperation, PlacesAreFilledUntilTheirTurn) {
    std::string ran;
    Multi multi;
    const AsyncOperation::Ptr first(new TestOperation([&](TestOperation&) {
        ran += 'a';
        multi->ReplaceSpecificOperation(0, MakePart(ran, 'x'));
        multi->ReplaceSpecificOperation(1, MakePart(ran, 'b'));
        multi->ReplaceSpecificOperation(2, MakePart(ran, 'x'));
    }));
    multi = new MultiAsyncOperation(u"", u"", std::vector<AsyncOperation::Ptr>{first, nullptr});
    multi->ProcessStart(true);
    EXPECT_EQ(ran, "ab");
}

// A host that hears of a part wants to close the application.
TEST(MultiAsyncOperationThreads, IsAbortedByWhoeverHearsOfItsParts) {
    test::MainLoop mainLoop;
    vtb::ThreadUtils::Initialize();
    for (const bool atStart : {true, false}) {
        std::string ran;
        Multi multi;
        const AsyncOperation::Ptr first = MakePart(ran, 'a');
        const auto abort = [&](AsyncOperation::Ptr) { multi->EmergencyAbort(); };
        atStart ? first->ConnectToProcessingStartedSignal(abort, 0)
                : first->ConnectToProcessingFinishedSignal(abort, 0);
        multi = new MultiAsyncOperation(u"", u"", std::vector<AsyncOperation::Ptr>{first, MakePart(ran, 'b')});
        std::atomic<bool> isDone{false};
        std::thread worker([&] {
            multi->ProcessStart(true);
            isDone = true;
        });
        while (!isDone) {
            mainLoop.Pump();
            std::this_thread::yield();
        }
        worker.join();
        EXPECT_EQ(ran, atStart ? "" : "a");
        EXPECT_EQ(multi->GetOperationStatus(), AsyncOperation::Canceled);
    }
    vtb::ThreadUtils::Terminate();
}

// Parts end by themselves while the user cancels.
TEST(MultiAsyncOperationThreads, NothingRunsInFullAfterACancel) {
    test::MainLoop mainLoop;
    vtb::ThreadUtils::Initialize();
    for (int run = 0; run < 100; ++run) {
        const bool isAborted = run % 2 == 1;
        std::vector<AsyncOperation::Ptr> parts;
        const HeldOperation::Ptr held(new HeldOperation(u"held"));
        std::atomic<bool> isCancelled{false};
        std::atomic<int> ranInFull{0};
        parts.push_back(held);
        for (int i = 0; i < 3; ++i)
            parts.push_back(new TestOperation([&](TestOperation& ioPart) {
                if (isCancelled && !ioPart.IsCancelRequested()) ++ranInFull;
            }));
        const Multi multi(new MultiAsyncOperation(u"", u"", parts));
        std::atomic<bool> isDone{false};
        std::thread worker([&] {
            multi->ProcessStart(true);
            isDone = true;
        });
        while (!held->isHeld) {
            mainLoop.Pump();
            std::this_thread::yield();
        }
        held->released = true;
        isAborted ? multi->EmergencyAbort() : multi->Cancel();
        isCancelled = true;
        while (!isDone) {
            mainLoop.Pump();
            std::this_thread::yield();
        }
        worker.join();
        EXPECT_EQ(ranInFull, 0);
        EXPECT_EQ(multi->GetOperationStatus(), AsyncOperation::Canceled);
        EXPECT_EQ(multi->GetProgress(), 100.0f);
    }
    vtb::ThreadUtils::Terminate();
}

}  // namespace
