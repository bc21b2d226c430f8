#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class AsyncOperation;

/// The three queues on which the engine's operations run. Any thread may call them.
///
/// A queue holds an operation until it has ended, which the main thread tells it before all others; then the next one
/// takes its place. Before Initialize and after Terminate operations are accepted and wait.
namespace AsyncQueueManager {

enum QueueType {
    General = 0,  // processing, on as many threads as Initialize allows
    IOBound = 1,  // one thread
    Preview = 2,  // one thread; a new preview replaces all older ones
};

/// The application calls it, after Initializer::Initialize: until then no operation starts.
void Initialize(unsigned inMaxThreadCount);
/// Starts no more operations, and cancels those that run.
void Stop();
/// Stops, and waits until the operations that ran have ended; but only a few seconds for one whose drive sleeps.
void Terminate();

unsigned GetRecommendedMaxThreadCount();
unsigned GetCurrentThreadCount();

void Queue(boost::intrusive_ptr<AsyncOperation> inOperation, QueueType inQueue);
/// Withdraws an operation that waits, and asks one that runs to end: it keeps its place for a few seconds at most. True
/// when it was running.
bool Cancel(boost::intrusive_ptr<AsyncOperation> inOperation);
/// Ends the operation now, and its listeners do not hear of it. Its place stays free until the next operation is queued
/// or ends.
bool EmergencyAbort(boost::intrusive_ptr<AsyncOperation> inOperation);  // always false
/// Lets a waiting operation start next.
void SetHighPriority(boost::intrusive_ptr<AsyncOperation> inOperation);

}  // namespace AsyncQueueManager
}  // namespace vtb
