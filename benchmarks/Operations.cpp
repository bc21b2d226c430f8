/*
 * Measures the overhead of operations and messages that do no work. Application sets up the
 * threads and the main loop; the thread that runs a benchmark turns this loop until a counter has
 * come down to zero. Operations go through the queue manager, and their baseline hops to a worker
 * and back. The messages stay on one thread and are compared with a push and a pop.
 */
#include "Harness.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <boost/lockfree/queue.hpp>

#include <poll.h>

#include <memory>

namespace {

constexpr int kOperations = 10'000;
constexpr int kMessages = 100'000;

// With nothing to process, what remains is the cost of creating, queueing and finishing an
// operation.
class EmptyOperation : public vtb::AsyncOperation {
public:
    EmptyOperation() : AsyncOperation(u"", u"") {}

protected:
    void Process() override {}
};

/// The application: it turns the main loop, and its operations have one thread.
class Application {
public:
    Application() {
        // The main thread's executor comes first and the queue manager after it; the destructor
        // takes them down in the opposite order.
        vtb::ThreadUtils::Initialize();
        vtb::AsyncQueueManager::Initialize(1);
        mWorker = vidavad::threads::CreateSubExecutor(vidavad::threads::CreateIOBoundExecutor(), 1);
    }
    ~Application() {
        vtb::AsyncQueueManager::Terminate();
        vtb::ThreadUtils::Terminate();
    }
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    void RunOperations() {
        int left = kOperations;
        for (int i = 0; i < kOperations; ++i) {
            const boost::intrusive_ptr<vtb::AsyncOperation> operation = new EmptyOperation;
            // The counter is a plain int on the stack, held by reference. It relies on the signal
            // arriving on the thread that turns the loop, and this method must not return before
            // the last one has come.
            operation->ConnectToProcessingFinishedSignal([&](vtb::AsyncOperation::Ptr) { --left; }, 0);
            vtb::AsyncQueueManager::Queue(operation, vtb::AsyncQueueManager::General);
        }
        TurnLoopUntilNone(left);
    }

    void MakeRoundTrips() {
        int left = kOperations;
        Send(left);
        TurnLoopUntilNone(left);
    }

private:
    // The next trip starts only when the last one is back on the main thread, so one is under way
    // at a time. With 10,000 left, the 10,000th return brings the counter to 0 and sends nothing
    // more.
    void Send(int& ioLeft) {
        mWorker->CallAsynchronously([this, &ioLeft] {
            vtb::ThreadUtils::CallFunctionOnUIThread([this, &ioLeft] {
                if (--ioLeft > 0) Send(ioLeft);
            });
        });
    }

    static void TurnLoopUntilNone(const int& inLeft) {
        vidavad::threads::EventLoopAdaptor& loop = *vtb::ThreadUtils::GetUIThreadExecutor();
        while (inLeft > 0) {
            // Sleeps without a time limit until the loop has something to run, so that waiting
            // takes no processor time. The counter changes inside RunPending, which is why it is
            // passed by reference and read again each time.
            pollfd wake{loop.GetWakeDescriptor(), POLLIN, 0};
            ::poll(&wake, 1, -1);
            loop.RunPending();
        }
    }

    std::shared_ptr<vidavad::threads::AsyncExecutor> mWorker;
};

const benchmarks::Comparison kOperationRate("Operations: 10,000 empty ones to 10,000 round trips", 4.0, [] {
    const auto application = std::make_shared<Application>();
    return benchmarks::Pair{.subject = [=] { application->RunOperations(); },
                            .baseline = [=] { application->MakeRoundTrips(); }};
});

class ThreePhases : public zedevirav::RealtimeMessage {};

const benchmarks::Comparison kMessageRate("Real-time messages: three phases to boost::lockfree::queue", 3.0, [] {
    // Both queues get the same capacity of 16,384.
    const boost::intrusive_ptr queue(new zedevirav::RealtimeMessageQueue(16384));
    queue->SetProcessing(true);
    const auto baseline = std::make_shared<boost::lockfree::queue<zedevirav::RealtimeMessage*>>(16384);
    return benchmarks::Pair{.subject =
                                [=] {
                                    for (int i = 0; i < kMessages; ++i) {
                                        // Each message goes all the way through before the next is
                                        // posted: to the real-time side, and from there back to
                                        // the control side. So 100,000 messages fit through a
                                        // queue that is much smaller.
                                        queue->Post(new ThreePhases);
                                        queue->PumpFromRealtimeThread();
                                        queue->PumpFromControlThread();
                                    }
                                },
                            .baseline =
                                [=] {
                                    // The pointer stays null. The baseline moves it in and out and
                                    // allocates no message.
                                    zedevirav::RealtimeMessage* message = nullptr;
                                    for (int i = 0; i < kMessages; ++i) {
                                        baseline->push(message);
                                        baseline->pop(message);
                                        benchmarks::Keep(message);
                                    }
                                }};
});

}  // namespace
