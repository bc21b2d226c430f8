/*
 * Checks in which order, on which side and how often the phases of a message run, and where it is
 * released. Most single-threaded tests post messages that append to one log string, pump the queue
 * by hand from either side and compare the log, in which "ar" is the render phase of message a and
 * "a~" its release. The threaded tests at the end let posting, pumping, clearing and switching of
 * processing race, and count what arrives instead.
 */
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include "support/RenderSide.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

using namespace zedevirav;
using MessagePtr = boost::intrusive_ptr<RealtimeMessage>;
using QueuePtr = boost::intrusive_ptr<RealtimeMessageQueue>;

namespace {

/// Writes its name and phase into a log; ends where it is told to.
class LoggedMessage : public RealtimeMessage {
public:
    // The phase that returns kFinished. With kSecondControl the first control phase sends the
    // message back to the render side, so it makes the round twice.
    enum Last { kPost, kRender, kControl, kSecondControl };

    LoggedMessage(std::string& ioLog, char inName, Last inLast = kControl)
        : mLog(ioLog), mName(inName), mLast(inLast) {}
    // Logs the moment when the last reference goes, which tells the call that released the
    // message.
    ~LoggedMessage() override { Write('~'); }

    Result ExecuteOnPost() override {
        Write('p');
        return mLast == kPost ? kFinished : kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        Write('r');
        return mLast == kRender ? kFinished : kGoOn;
    }
    Result ExecuteOnControlThread() override {
        Write('c');
        // The counter is 1 after the first control phase, which gives kGoOn, and 2 after the
        // second, which ends it. For the other values it isn't touched.
        return mLast == kSecondControl && ++mControlPhases < 2 ? kGoOn : kFinished;
    }

private:
    void Write(char inPhase) { mLog += {mName, inPhase, ' '}; }

    std::string& mLog;
    const char mName;
    const Last mLast;
    int mControlPhases = 0;
};

class RealtimeMessages : public testing::Test {
protected:
    MessagePtr Message(char inName, LoggedMessage::Last inLast = LoggedMessage::kControl) {
        return new LoggedMessage(mLog, inName, inLast);
    }
    // Leaves the log empty, so that the next expectation sees just what happened since this one.
    std::string TakeLog() { return std::exchange(mLog, {}); }

    // Declared before the queue and so destroyed after it: messages that still wait when a test
    // ends write their release into this string.
    std::string mLog;
    QueuePtr mQueue = new RealtimeMessageQueue(16384);
};

}  // namespace

TEST_F(RealtimeMessages, RunEachPhaseOnItsSideAndAreReleasedOnTheControlSide) {
    mQueue->SetProcessing(true);
    mQueue->Post(Message('a', LoggedMessage::kPost));
    mQueue->Post(Message('b', LoggedMessage::kRender));
    mQueue->Post(Message('c', LoggedMessage::kSecondControl));
    // a finishes in its post phase, so Post returns without queueing it and drops the reference at
    // once.
    EXPECT_EQ(TakeLog(), "ap a~ bp cp ");
    // While processing is on, the control pump leaves the render phases alone, and nothing has
    // come back yet.
    mQueue->PumpFromControlThread();
    EXPECT_EQ(TakeLog(), "");

    mQueue->PumpFromRealtimeThread();
    EXPECT_EQ(TakeLog(), "br cr ");
    mQueue->PumpFromControlThread();
    // b finished on the render side and comes back without a control phase. It is released after c
    // has run, because the pump gathers finished messages and lets go of them at its end.
    EXPECT_EQ(TakeLog(), "cc b~ ");

    mQueue->PumpFromRealtimeThread();
    mQueue->PumpFromControlThread();
    EXPECT_EQ(TakeLog(), "cr cc c~ ");
    EXPECT_EQ(mQueue->GetSize(), 0u);
}

TEST_F(RealtimeMessages, TakeEffectBeforeTheFirstBlockWhileProcessingIsOff) {
    mQueue->Post(Message('a', LoggedMessage::kSecondControl));
    TakeLog();
    mQueue->PumpFromControlThread();
    EXPECT_EQ(TakeLog(), "ar ac ");  // one pass: a fade that waits for its end must not keep the pump
    mQueue->PumpFromControlThread();
    EXPECT_EQ(TakeLog(), "ar ac a~ ");
}

TEST_F(RealtimeMessages, AreNeverLostHoweverManyWait) {
    int effects = 0;
    for (int i = 0; i < 50000; ++i) {
        // Counts only if the messages run in turn: number 3 adds one when effects is 3. A lost or
        // swapped message would keep the sum below 50000.
        mQueue->Post(new DeferredFunctionMessage([&effects, i] { effects += effects == i; }));
    }
    EXPECT_EQ(mQueue->GetRealtimeQueueSize(), 50000u);
    {
        const test::RenderSide guard;
        mQueue->PumpFromRealtimeThread();
    }
    EXPECT_EQ(effects, 50000);
}

TEST_F(RealtimeMessages, OfOneMultiMessageRunTogetherAndAFinishedOneNeverAgain) {
    boost::intrusive_ptr<RealtimeMultiMessage> multi = new RealtimeMultiMessage;
    multi->AddMessage(nullptr);
    EXPECT_TRUE(multi->Empty());
    // With no unfinished member there is nothing to send on, so a queue would not take the
    // message.
    EXPECT_EQ(multi->ExecuteOnPost(), RealtimeMessage::kFinished);

    multi->AddMessage(Message('a', LoggedMessage::kPost));
    multi->AddMessage(Message('b', LoggedMessage::kRender));
    multi->AddMessage(Message('c', LoggedMessage::kSecondControl));
    // Moved, so that the queue has the last reference and the releases show in the log.
    mQueue->Post(std::move(multi));
    mQueue->PumpFromControlThread();
    mQueue->PumpFromControlThread();
    // a is done after its post phase and b after its render phase, yet both live until c has made
    // its second round, for the members go with the multi message.
    EXPECT_EQ(TakeLog(), "ap bp cp br cr cc cr cc a~ b~ c~ ");
}

TEST_F(RealtimeMessages, RunAtOnceWithoutAQueueAndAfterTheRendererIsGone) {
    RealtimeMessageQueue::PostOrExecuteIfNull(nullptr, Message('a', LoggedMessage::kSecondControl), true);
    // Without a queue nobody could bring a second round, so the kGoOn of the control phase is
    // ignored and a runs once.
    EXPECT_EQ(TakeLog(), "ap ar ac a~ ");

    mQueue->Post(Message('b'));
    mQueue->Clear();
    EXPECT_EQ(TakeLog(), "bp b~ ");
    RealtimeMessageQueue::PostOrExecuteIfNull(mQueue, Message('c', LoggedMessage::kSecondControl), true);
    // The control phase asks for another round here too, but a cleared queue releases the message
    // instead of sending it back.
    EXPECT_EQ(TakeLog(), "cp cr cc c~ ");
    // The inner Post finds the render turn taken by its own thread and returns without pumping.
    // The render loop that is running then takes e, because it goes on until a cleared queue is
    // empty.
    mQueue->Post(new DeferredFunctionMessage([&] { mQueue->Post(Message('e')); }));
    EXPECT_EQ(TakeLog(), "ep er ec e~ ");

    mQueue->SetProcessing(true);  // the stream starts again
    mQueue->Post(Message('d'));
    EXPECT_EQ(TakeLog(), "dp ");
}

TEST_F(RealtimeMessages, ReachAnotherQueueBehindWhatTheFirstOneGotBefore) {
    const QueuePtr target = new RealtimeMessageQueue(16);
    mQueue->Post(Message('a', LoggedMessage::kRender));
    mQueue->Post(new PostMessageToQueueMessage(Message('b'), target));
    EXPECT_EQ(TakeLog(), "ap bp ");
    mQueue->PumpFromRealtimeThread();
    target->PumpFromRealtimeThread();
    target->PumpFromControlThread();
    // b has finished in the target but isn't released there: the message that carried it still has
    // a reference and waits in the first queue.
    EXPECT_EQ(TakeLog(), "ar br bc ");
    mQueue->PumpFromControlThread();
    // Finished messages are gathered at the front of a list, so the one that finished last is
    // released first.
    EXPECT_EQ(TakeLog(), "b~ a~ ");
}

TEST_F(RealtimeMessages, RunWhenTheyReachAQueueThatHasBeenCleared) {
    const QueuePtr target = new RealtimeMessageQueue(16);
    mQueue->Post(new PostMessageToQueueMessage(Message('a'), target));
    target->Clear();
    mQueue->PumpFromRealtimeThread();
    EXPECT_EQ(TakeLog(), "ap ") << "not on this render side";
    // Drops the carrier unrun, and its destructor pumps the cleared target. That is what runs the
    // phases of a.
    mQueue->Clear();
    EXPECT_EQ(TakeLog(), "ar ac a~ ");
    EXPECT_EQ(target->GetSize(), 0u);
}

TEST_F(RealtimeMessages, InFrontOfOneThatFailsToPostTakeEffect) {
    class Failing : public RealtimeMessage {
        Result ExecuteOnPost() override { throw std::bad_alloc(); }
    };
    const boost::intrusive_ptr<RealtimeMultiMessage> inner(new RealtimeMultiMessage), outer(new RealtimeMultiMessage);
    // a has posted when the second member throws. The failing one and b behind it are marked as
    // finished, and so is c in the outer message, whose first member still has a to deliver.
    for (const MessagePtr& message : {Message('a'), MessagePtr(new Failing), Message('b')}) inner->AddMessage(message);
    for (const MessagePtr& message : {MessagePtr(inner), Message('c')}) outer->AddMessage(message);
    EXPECT_THROW(mQueue->Post(outer), std::bad_alloc);
    EXPECT_THROW(mQueue->Post(new Failing), std::bad_alloc);
    mQueue->PumpFromControlThread();
    // No release of a is logged, as the test itself still holds both multi messages.
    EXPECT_EQ(TakeLog(), "ap ar ac ");
}

TEST_F(RealtimeMessages, MayPostPumpAndClearInTheirControlPhase) {
    class Nested : public RealtimeMessage {
    public:
        explicit Nested(boost::function<void()> inStep) : mStep(std::move(inStep)) {}
        Result ExecuteOnControlThread() override {
            mStep();
            // Goes back to the render side each time, so the step would run again with the next
            // round. The Clear further down ends that.
            return kGoOn;
        }

    private:
        boost::function<void()> mStep;
    };
    mQueue->Post(new Nested([&] {
        mQueue->Post(Message('b'));
        mQueue->PumpFromControlThread();
    }));
    mQueue->Post(Message('a'));
    TakeLog();
    mQueue->PumpFromControlThread();
    // The inner pump first runs a, left over from the outer batch, and then b, which keeps the
    // posting order.
    EXPECT_EQ(TakeLog(), "ar bp br ac bc b~ a~ ");

    mQueue->Clear();
    // A pump from the render side ends the cleared state. Without it, the next Post would run its
    // phases at once.
    mQueue->PumpFromRealtimeThread();
    mQueue->Post(new Nested([&] { mQueue->Clear(); }));
    mQueue->Post(Message('c'));
    mQueue->PumpFromControlThread();
    // Clear also takes what the running pump has not yet reached, so c loses its control phase.
    // The nested message is released instead of going back.
    EXPECT_EQ(TakeLog(), "cp cr c~ ");
    EXPECT_EQ(mQueue->GetSize(), 0u);
}

/// Without a word: where reports go, somebody may have to wait.
TEST_F(RealtimeMessages, ThatThrowOnTheRenderSideEndThere) {
    const MessagePtr failing(new DeferredFunctionMessage([] { throw std::runtime_error("no"); }));
    const boost::intrusive_ptr<RealtimeMultiMessage> bundle(new RealtimeMultiMessage);
    bundle->AddMessage(failing);
    // The same message may wait by itself and inside the bundle, since a bundle keeps its members
    // in a vector and the link in the message serves the queue alone.
    mQueue->Post(failing);
    mQueue->Post(bundle);
    mQueue->Post(Message('a'));
    int reports = 0;
    vidavad::debug::SetTraceLevel("VtLog.Error", 5);
    vidavad::debug::SetTraceSink([&](const std::string&) { ++reports; });
    mQueue->PumpFromRealtimeThread();
    // The sink refers to a local variable, so it has to go before the test returns.
    vidavad::debug::SetTraceSink({});
    vidavad::debug::SetTraceLevel("VtLog.Error", 0);
    mQueue->PumpFromControlThread();
    EXPECT_EQ(TakeLog(), "ap ar ac a~ ");
    EXPECT_EQ(reports, 0);
}

/// Some listener does.
TEST_F(RealtimeMessages, ThatThrowOnTheControlSideKeepNoOthersFromTheirTurn) {
    class Failing : public RealtimeMessage {
        Result ExecuteOnControlThread() override { throw std::runtime_error("no"); }
    };
    const boost::intrusive_ptr<RealtimeMultiMessage> bundle(new RealtimeMultiMessage);
    for (const MessagePtr& message : {MessagePtr(new Failing), Message('a', LoggedMessage::kSecondControl)})
        bundle->AddMessage(message);
    mQueue->Post(new Failing);
    mQueue->Post(bundle);
    for (int i = 0; i < 2; ++i) EXPECT_NO_THROW(mQueue->PumpFromControlThread());
    // In the bundle the failing member counts as finished after its throw, while a goes through
    // both of its rounds.
    EXPECT_EQ(TakeLog(), "ap ar ac ar ac ");
}

TEST(RealtimeMessagesThreads, RenderingStartsAfterThePhasesThatAControlPumpStillRuns) {
    const QueuePtr queue = new RealtimeMessageQueue(16);
    for (int round = 0; round < 200; ++round) {
        int graph = 0;  // changed by render phases and read by the renderer, without locks
        std::atomic<bool> started{false};
        for (int i = 0; i < 100; ++i) {
            queue->Post(new DeferredFunctionMessage([&] {
                started = true;
                ++graph;
            }));
        }
        std::thread control([&] { queue->PumpFromControlThread(); });
        while (!started) std::this_thread::yield();
        // Waits for the render turn that the control pump holds for its whole batch. Taking it
        // over also makes the plain int readable here without a race.
        queue->SetProcessing(true);
        EXPECT_EQ(graph, 100);
        control.join();
        queue->SetProcessing(false);
    }
}

/// An effect is turned while the renderer that it belonged to goes away. A message that stayed behind would keep the
/// effect for good.
TEST(RealtimeMessagesThreads, PostedWhileTheQueueIsClearedDoNotStayBehind) {
    // Clear leaves a queue in its cleared state, so each attempt at the race needs a fresh one.
    std::vector<QueuePtr> queues;
    for (int i = 0; i < 300; ++i) queues.push_back(new RealtimeMessageQueue(16));
    std::atomic<std::size_t> used{0}, cleared{0};
    std::thread user([&] {
        for (const QueuePtr& queue : queues) {
            ++used;
            // used is one ahead of cleared while this queue is being worked on. The posts go on
            // until Clear has returned, so they can fall before, into or after it.
            for (int i = 0; i < 1000 && cleared < used; ++i) queue->Post(new DeferredFunctionMessage([] {}));
            while (cleared < used) std::this_thread::yield();
        }
    });
    for (const QueuePtr& queue : queues) {
        while (used == cleared) std::this_thread::yield();
        queue->Clear();
        ++cleared;
    }
    user.join();
    for (const QueuePtr& queue : queues) EXPECT_EQ(queue->GetSize(), 0u);
}

/// Four threads post while one renders and two pump: what a user does during playback, with an operation beside it.
TEST(RealtimeMessagesThreads, KeepEachPostersOrderAndAreNeverReleasedOnTheRenderSide) {
    constexpr int kPosters = 4, kMessages = 5000;
    struct Story {
        int rendered[kPosters] = {}, controlled[kPosters] = {};  // one render side, one control side at a time
        std::atomic<int> released{0}, faults{0};
        std::thread::id renderThread;
    };
    class Numbered : public RealtimeMessage {
    public:
        Numbered(Story& ioStory, int inPoster, int inNumber) : mStory(ioStory), mPoster(inPoster), mNumber(inNumber) {}
        ~Numbered() override {
            // Adds one if the release happens on the render thread.
            mStory.faults += std::this_thread::get_id() == mStory.renderThread;
            ++mStory.released;
        }
        Result ExecuteOnRealtimeThread() override {
            // The counter is the number expected next from this poster: after 0, 1 and 2 it is 3,
            // and anything but message 3 is a fault.
            mStory.faults += mStory.rendered[mPoster]++ != mNumber;
            return kGoOn;
        }
        Result ExecuteOnControlThread() override {
            mStory.faults += mStory.controlled[mPoster]++ != mNumber;
            return kFinished;
        }

    private:
        Story& mStory;
        const int mPoster, mNumber;
    };

    Story story;
    const QueuePtr queue = new RealtimeMessageQueue(16);
    queue->SetProcessing(true);
    std::atomic<bool> started{false};
    const auto allReleased = [&] { return story.released == kPosters * kMessages; };
    std::vector<std::thread> threads;
    threads.emplace_back([&] {
        story.renderThread = std::this_thread::get_id();
        // Set after the thread's id is stored, and no message is posted before it is seen, so
        // destructors can read the id without a lock.
        started = true;
        while (!allReleased()) queue->PumpFromRealtimeThread();
    });
    while (!started) std::this_thread::yield();
    for (int pump = 0; pump < 2; ++pump) {
        threads.emplace_back([&] {
            while (!allReleased()) queue->PumpFromControlThread();
        });
    }
    for (int poster = 0; poster < kPosters; ++poster) {
        threads.emplace_back([&, poster] {
            for (int i = 0; i < kMessages; ++i) {
                // On at 0, off at 100, on at 200 and so on. While it is off, the control pumps
                // compete with the render thread for the render phases.
                if (poster == 0 && i % 100 == 0) queue->SetProcessing(i % 200 == 0);
                queue->Post(new Numbered(story, poster, i));
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(story.faults, 0);
}
