/// Messages that carry changes from the control side to the render side and back, and their queue.
#pragma once

#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace zedevirav {

/// One change of a render graph, in up to three phases: on the posting thread, which builds what the render side
/// needs; on the render side, which only takes it over; and back on the control side, which frees what was replaced.
/// kGoOn sends it on to the next phase, and from the control phase back to the render side; kFinished ends it.
/// No phase waits, for phases of different threads would wait for each other.
class RealtimeMessage : public vidavad::utility::RefCountedObject {
public:
    enum Result : std::int32_t { kGoOn = 0, kFinished = 1 };
    ~RealtimeMessage() override;
    virtual Result ExecuteOnPost() { return kGoOn; }
    virtual Result ExecuteOnRealtimeThread() { return kGoOn; }
    virtual Result ExecuteOnControlThread() { return kFinished; }
    /// Asked when the post phase has thrown: whether it had already exchanged something on the control side. The
    /// message then takes its way all the same, so that both sides agree and what the render side uses lives on.
    virtual bool IsPostedInPart() const { return false; }

protected:
    RealtimeMessage();

private:
    friend class RealtimeMessageQueue;
    std::atomic<RealtimeMessage*> mNext{nullptr};  // link of the one queue it waits in
    bool mFinished = false;                        // on its way back only to be released
};

/// Several messages that take effect in the same render cycle. A member that has finished never runs again. When the
/// post phase of one throws, those in front of it take effect without the others.
class RealtimeMultiMessage : public RealtimeMessage {
public:
    explicit RealtimeMultiMessage(std::size_t inExpected = 0);         // only reserves
    void AddMessage(boost::intrusive_ptr<RealtimeMessage> inMessage);  // null is ignored
    bool Empty() const { return mMembers.empty(); }
    Result ExecuteOnPost() override;
    Result ExecuteOnRealtimeThread() override;
    Result ExecuteOnControlThread() override;
    bool IsPostedInPart() const override;

private:
    struct Member {
        boost::intrusive_ptr<RealtimeMessage> message;
        bool finished = false;
    };
    Result ExecuteMembers(Result (*inPhase)(RealtimeMessage&));
    std::vector<Member> mMembers;
};

class RealtimeMessageQueueControlInterface : public virtual vidavad::utility::RefCountedInterface {
public:
    virtual void Post(boost::intrusive_ptr<RealtimeMessage> inMessage) = 0;  // serves both forms, copy and move
    virtual void Enqueue(
        boost::intrusive_ptr<RealtimeMessage> inMessage) = 0;  // post phase has run; any thread, never waits
    virtual void Clear() = 0;
    /// Runs what was enqueued when the queue had been cleared already, and nobody came for it any more. Control side.
    virtual void PumpIfCleared() = 0;
};

/// Carries messages to the render side and back, each phase in posting order. It has no bound, so no change is ever
/// lost.
///
/// Any thread posts. One render side pumps; it never waits, locks or allocates, and no message is released there.
/// Control sides pump one after the other. While processing is off, their pump also runs the waiting render phases, so
/// that a graph is complete before its first block. No lock is held while a message is posted.
class RealtimeMessageQueue : public RealtimeMessageQueueControlInterface, public vidavad::utility::RefCountedObject {
public:
    explicit RealtimeMessageQueue(std::size_t inCapacity);  // a hint
    ~RealtimeMessageQueue() override;
    void Post(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
    void Enqueue(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
    static void PostOrExecuteIfNull(const boost::intrusive_ptr<RealtimeMessageQueue>& inQueue,
                                    boost::intrusive_ptr<RealtimeMessage> inMessage,
                                    bool inFlag);  // the flag is unused
    void PumpFromControlThread();                  // each waiting control phase once; then releases what is finished
    void PumpFromRealtimeThread();                 // the render phases that wait now, each once
    /// Returns when no control pump runs render phases any more, so that the first block finds the graph at rest. Not
    /// for the render side.
    void SetProcessing(bool);
    bool GetProcessing() const;  // false at first
    /// Drops what waits, without running it. Until processing is on or the render side pumps again, a posted message
    /// runs all its phases at once: components may hold the queue of a renderer that is gone. Not from a render phase.
    void Clear() override;
    void PumpIfCleared() override;
    void SetControlThreadID(std::uint32_t);  // stored only
    std::uint32_t GetControlThreadID() const;
    void SetDescription(const vidavad::UTF16String&);  // for debug pages
    vidavad::UTF16String GetDescription() const;
    std::size_t GetSize() const;               // all waiting messages
    std::size_t GetRealtimeQueueSize() const;  // those that wait for the render side
    std::size_t GetRealtimeQueueCapacity() const;

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

/// Calls a function on the render side.
class DeferredFunctionMessage : public RealtimeMessage {
public:
    explicit DeferredFunctionMessage(boost::function<void()> inFunction);
    Result ExecuteOnRealtimeThread() override;

private:
    boost::function<void()> mFunction;
};

/// Takes a message through one queue into another, behind everything that the first got before. The message's render
/// and control phases run where those of the target run, or with the release of this message if that has been cleared.
class PostMessageToQueueMessage : public RealtimeMessage {
public:
    PostMessageToQueueMessage(boost::intrusive_ptr<RealtimeMessage> inMessage,
                              boost::intrusive_ptr<RealtimeMessageQueueControlInterface> inTarget);
    ~PostMessageToQueueMessage() override;
    Result ExecuteOnPost() override { return mMessage->ExecuteOnPost(); }  // the wrapped post phase
    Result ExecuteOnRealtimeThread() override;                             // Enqueue on the target
    bool IsPostedInPart() const override { return mMessage->IsPostedInPart(); }

private:
    boost::intrusive_ptr<RealtimeMessage> mMessage;
    boost::intrusive_ptr<RealtimeMessageQueueControlInterface> mTarget;
};

/// Work that the player hands to the main thread.
struct MainThread {
    /// Runs the function at once on the main thread, or when there is no main loop; else posts it. Never waits.
    static void CallFunction(boost::function<void()> inFunction);
    /// Waits until the gate is open. On the main thread it meanwhile runs the functions given to CallFunction, and
    /// nothing else: the thread that will open the gate may wait for one of them.
    static void PassThrough(vidavad::threads::Gate& inGate);
};

}  // namespace zedevirav
namespace lumplayer = zedevirav;
