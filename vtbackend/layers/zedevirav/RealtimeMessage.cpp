#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include "vtbackend/layers/vidavad/Failures.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <utility>

namespace zedevirav {

using MessagePtr = boost::intrusive_ptr<RealtimeMessage>;

namespace {

/// An exception must not leave the render cycle, nor is it a place to report one: the message has done what it could.
RealtimeMessage::Result ExecuteRenderPhase(RealtimeMessage& ioMessage) noexcept {
    try {
        return ioMessage.ExecuteOnRealtimeThread();
    } catch (...) {
        return RealtimeMessage::kFinished;
    }
}

/// What one message throws, or a listener that it tells, keeps no other one from its turn.
RealtimeMessage::Result ExecuteControlPhase(RealtimeMessage& ioMessage) {
    try {
        return ioMessage.ExecuteOnControlThread();
    } catch (...) {
        vidavad::debug::TraceFailure("What is played was changed only in part");
        return RealtimeMessage::kFinished;
    }
}

}  // namespace

RealtimeMessage::RealtimeMessage() = default;
RealtimeMessage::~RealtimeMessage() = default;

RealtimeMultiMessage::RealtimeMultiMessage(std::size_t inExpected) {
    mMembers.reserve(inExpected);
}

void RealtimeMultiMessage::AddMessage(MessagePtr inMessage) {
    if (inMessage) mMembers.push_back({std::move(inMessage)});
}

RealtimeMessage::Result RealtimeMultiMessage::ExecuteOnPost() {
    std::size_t posted = 0;
    try {
        for (; posted < mMembers.size(); ++posted)
            mMembers[posted].finished = mMembers[posted].message->ExecuteOnPost() == kFinished;
    } catch (...) {
        for (std::size_t i = posted; i < mMembers.size(); ++i)
            mMembers[i].finished = i != posted || !mMembers[i].message->IsPostedInPart();
        throw;
    }
    return IsPostedInPart() ? kGoOn : kFinished;
}

bool RealtimeMultiMessage::IsPostedInPart() const {
    return std::any_of(mMembers.begin(), mMembers.end(), [](const Member& inMember) { return !inMember.finished; });
}

RealtimeMessage::Result RealtimeMultiMessage::ExecuteOnRealtimeThread() {
    return ExecuteMembers(ExecuteRenderPhase);
}

RealtimeMessage::Result RealtimeMultiMessage::ExecuteOnControlThread() {
    return ExecuteMembers(ExecuteControlPhase);
}

RealtimeMessage::Result RealtimeMultiMessage::ExecuteMembers(Result (*inPhase)(RealtimeMessage&)) {
    Result result = kFinished;
    for (Member& member : mMembers) {
        if (!member.finished) member.finished = inPhase(*member.message) == kFinished;
        if (!member.finished) result = kGoOn;
    }
    return result;
}

DeferredFunctionMessage::DeferredFunctionMessage(boost::function<void()> inFunction)
    : mFunction(std::move(inFunction)) {}

RealtimeMessage::Result DeferredFunctionMessage::ExecuteOnRealtimeThread() {
    if (mFunction) mFunction();
    return kFinished;
}

PostMessageToQueueMessage::PostMessageToQueueMessage(
    MessagePtr inMessage, boost::intrusive_ptr<RealtimeMessageQueueControlInterface> inTarget)
    : mMessage(std::move(inMessage)), mTarget(std::move(inTarget)) {}

PostMessageToQueueMessage::~PostMessageToQueueMessage() {
    try {
        mTarget->PumpIfCleared();
    } catch (...) {  // the phases of others; who posted them is not here
    }
}

RealtimeMessage::Result PostMessageToQueueMessage::ExecuteOnRealtimeThread() {
    mTarget->Enqueue(mMessage);
    return kFinished;
}

struct RealtimeMessageQueue::Impl {
    /// References to messages, linked through the messages themselves. Used by one thread.
    class Batch {
    public:
        Batch() = default;
        Batch(Batch&& ioOther) noexcept : mFirst(std::exchange(ioOther.mFirst, nullptr)) {}
        Batch& operator=(Batch&& ioOther) noexcept {
            std::swap(mFirst, ioOther.mFirst);
            return *this;
        }
        ~Batch() {
            while (PopFront()) {
            }
        }

        void PushFront(MessagePtr inMessage) {
            inMessage->mNext.store(mFirst, std::memory_order_relaxed);
            mFirst = inMessage.detach();
        }

        MessagePtr PopFront() {
            MessagePtr first(mFirst, false);
            if (first) mFirst = first->mNext.load(std::memory_order_relaxed);
            return first;
        }

    private:
        RealtimeMessage* mFirst = nullptr;
    };

    /// One direction of the queue: any thread pushes, one at a time takes all that is there, and nobody waits.
    /// Pushing and taking have one order with all changes of mCleared: either Clear finds the message, or who posted it
    /// finds the queue cleared.
    class Lane {
    public:
        ~Lane() { TakeAll(); }

        void Push(MessagePtr inMessage) {
            mPushed.fetch_add(1, std::memory_order_relaxed);
            RealtimeMessage* const message = inMessage.detach();
            RealtimeMessage* newest = mNewest.load(std::memory_order_relaxed);
            do {
                message->mNext.store(newest, std::memory_order_relaxed);
            } while (
                !mNewest.compare_exchange_weak(newest, message, std::memory_order_seq_cst, std::memory_order_relaxed));
        }

        /// The oldest message comes first.
        Batch TakeAll() {
            Batch batch;
            if (!mNewest.load(std::memory_order_seq_cst)) return batch;
            std::size_t count = 0;
            for (RealtimeMessage* next = mNewest.exchange(nullptr, std::memory_order_acquire); next; ++count) {
                MessagePtr message(next, false);
                next = message->mNext.load(std::memory_order_relaxed);
                batch.PushFront(std::move(message));
            }
            mTaken.store(mTaken.load(std::memory_order_relaxed) + count, std::memory_order_release);
            return batch;
        }

        std::size_t GetSize() const {
            const std::size_t taken = mTaken.load(std::memory_order_acquire);  // first, so that it is never the larger
            return mPushed.load(std::memory_order_relaxed) - taken;
        }

    private:
        std::atomic<RealtimeMessage*> mNewest{nullptr};
        std::atomic<std::size_t> mPushed{0}, mTaken{0};
    };

    /// The right to run render phases, for one thread at a time.
    class RenderTurn {
    public:
        enum Busy { kSkip, kWait };

        RenderTurn(Impl& ioImpl, Busy inWhenBusy) : mOwner(ioImpl.mRenderTurnOwner), mTaken(Take(inWhenBusy)) {}
        ~RenderTurn() {
            if (mTaken) mOwner.store(std::thread::id(), std::memory_order_release);
        }
        RenderTurn(const RenderTurn&) = delete;
        RenderTurn& operator=(const RenderTurn&) = delete;
        explicit operator bool() const { return mTaken; }

    private:
        bool Take(Busy inWhenBusy) {
            const std::thread::id self = std::this_thread::get_id();
            for (;;) {
                std::thread::id owner;
                if (mOwner.compare_exchange_strong(owner, self, std::memory_order_acquire)) return true;
                if (owner == self || inWhenBusy == kSkip) return false;
                std::this_thread::yield();
            }
        }

        std::atomic<std::thread::id>& mOwner;
        const bool mTaken;
    };

    explicit Impl(std::size_t inCapacity) : mCapacity(inCapacity) {}

    void RunRenderPhases();
    void RunControlPhases(Batch& outFinished);
    bool HasNoRenderSide() const { return !mProcessing || mCleared; }

    const std::size_t mCapacity;
    Lane mToRenderSide;
    Lane mToControlSide;
    std::atomic<std::thread::id> mRenderTurnOwner{};
    std::atomic<bool> mProcessing{false};
    std::atomic<bool> mCleared{false};  // and no render side since; changes with the render turn
    std::atomic<std::uint32_t> mControlThreadID{0};

    std::recursive_mutex mControlMutex;  // one control pump at a time; taken before the render turn
    Batch mControlBatch;                 // what the running control pump has taken and not yet run

    mutable std::mutex mDescriptionMutex;
    vidavad::UTF16String mDescription;
};

/// Needs the render turn. What the phases themselves post waits for the next turn, unless the queue is cleared: then
/// nobody else will come for it.
void RealtimeMessageQueue::Impl::RunRenderPhases() {
    do {
        Batch batch = mToRenderSide.TakeAll();
        while (MessagePtr message = batch.PopFront()) {
            message->mFinished = ExecuteRenderPhase(*message) == RealtimeMessage::kFinished;
            mToControlSide.Push(std::move(message));
        }
    } while (mCleared && mToRenderSide.GetSize() > 0);
}

/// Needs the control mutex. The finished messages are released by the caller without it.
void RealtimeMessageQueue::Impl::RunControlPhases(Batch& outFinished) {
    while (MessagePtr message = mControlBatch.PopFront()) {
        const bool finished = message->mFinished || ExecuteControlPhase(*message) == RealtimeMessage::kFinished;
        if (finished || mCleared)
            outFinished.PushFront(std::move(message));
        else
            mToRenderSide.Push(std::move(message));
    }
}

RealtimeMessageQueue::RealtimeMessageQueue(std::size_t inCapacity) : mImpl(std::make_unique<Impl>(inCapacity)) {}
RealtimeMessageQueue::~RealtimeMessageQueue() = default;

void RealtimeMessageQueue::Post(MessagePtr inMessage) {
    if (!inMessage) return;
    const auto send = [&] {
        mImpl->mToRenderSide.Push(std::move(inMessage));
        if (mImpl->mCleared) PumpFromControlThread();  // nobody else will come for it
    };
    try {
        if (inMessage->ExecuteOnPost() == RealtimeMessage::kFinished) return;
    } catch (...) {
        if (inMessage->IsPostedInPart()) send();
        throw;
    }
    send();
}

void RealtimeMessageQueue::Enqueue(MessagePtr inMessage) {
    if (inMessage) mImpl->mToRenderSide.Push(std::move(inMessage));
}

void RealtimeMessageQueue::PostOrExecuteIfNull(const boost::intrusive_ptr<RealtimeMessageQueue>& inQueue,
                                               MessagePtr inMessage, bool) {
    if (inQueue) {
        inQueue->Post(std::move(inMessage));
        return;
    }
    if (!inMessage || inMessage->ExecuteOnPost() == RealtimeMessage::kFinished) return;
    if (ExecuteRenderPhase(*inMessage) == RealtimeMessage::kGoOn) inMessage->ExecuteOnControlThread();
}

void RealtimeMessageQueue::PumpFromControlThread() {
    if (mImpl->HasNoRenderSide()) {
        Impl::RenderTurn turn(*mImpl, Impl::RenderTurn::kWait);
        if (!turn) return;  // called from a render phase
        if (mImpl->HasNoRenderSide()) mImpl->RunRenderPhases();
    }
    Impl::Batch finished;
    std::lock_guard lock(mImpl->mControlMutex);
    mImpl->RunControlPhases(finished);  // first what a pump further out on this thread has left
    mImpl->mControlBatch = mImpl->mToControlSide.TakeAll();
    mImpl->RunControlPhases(finished);
}

void RealtimeMessageQueue::PumpFromRealtimeThread() {
    Impl::RenderTurn turn(*mImpl, Impl::RenderTurn::kSkip);
    if (!turn) return;
    if (mImpl->mCleared) mImpl->mCleared = false;
    mImpl->RunRenderPhases();
}

void RealtimeMessageQueue::SetProcessing(bool inProcessing) {
    Impl::RenderTurn turn(*mImpl, Impl::RenderTurn::kWait);
    mImpl->mProcessing = inProcessing;
    if (inProcessing) mImpl->mCleared = false;
}

bool RealtimeMessageQueue::GetProcessing() const {
    return mImpl->mProcessing;
}

void RealtimeMessageQueue::Clear() {
    Impl::Batch toRenderSide, toControlSide, left;  // released after the locks
    std::lock_guard lock(mImpl->mControlMutex);
    Impl::RenderTurn turn(*mImpl, Impl::RenderTurn::kWait);
    mImpl->mCleared = true;
    toRenderSide = mImpl->mToRenderSide.TakeAll();
    toControlSide = mImpl->mToControlSide.TakeAll();
    left = std::move(mImpl->mControlBatch);
}

void RealtimeMessageQueue::PumpIfCleared() {
    if (mImpl->mCleared && GetSize() > 0) PumpFromControlThread();
}

void RealtimeMessageQueue::SetControlThreadID(std::uint32_t inID) {
    mImpl->mControlThreadID = inID;
}

std::uint32_t RealtimeMessageQueue::GetControlThreadID() const {
    return mImpl->mControlThreadID;
}

void RealtimeMessageQueue::SetDescription(const vidavad::UTF16String& inDescription) {
    std::lock_guard lock(mImpl->mDescriptionMutex);
    mImpl->mDescription = inDescription;
}

vidavad::UTF16String RealtimeMessageQueue::GetDescription() const {
    std::lock_guard lock(mImpl->mDescriptionMutex);
    return mImpl->mDescription;
}

std::size_t RealtimeMessageQueue::GetSize() const {
    return mImpl->mToRenderSide.GetSize() + mImpl->mToControlSide.GetSize();
}

std::size_t RealtimeMessageQueue::GetRealtimeQueueSize() const {
    return mImpl->mToRenderSide.GetSize();
}

std::size_t RealtimeMessageQueue::GetRealtimeQueueCapacity() const {
    return mImpl->mCapacity;
}

}  // namespace zedevirav
