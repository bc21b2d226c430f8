/// Messages that carry changes from the control side to the render side and back, and their queue.
#pragma once

#include "vidavad/Executors.h"
#include "vidavad/Locks.h"
#include "vidavad/RefCounting.h"
#include "vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace zedevirav {

class RealtimeMessage : public vidavad::utility::RefCountedObject {
public:
    enum Result : std::int32_t { kGoOn = 0, kFinished = 1 };
    ~RealtimeMessage() override;
    virtual Result ExecuteOnPost();            // kGoOn
    virtual Result ExecuteOnRealtimeThread();  // kGoOn
    virtual Result ExecuteOnControlThread();   // kFinished
protected:
    RealtimeMessage();

private:
    friend class RealtimeMessageQueue;
    std::atomic<RealtimeMessage*> mNext{nullptr};  // link of the one queue it waits in
};

class RealtimeMultiMessage : public RealtimeMessage {
public:
    explicit RealtimeMultiMessage(std::size_t inExpected = 0);         // only reserves
    void AddMessage(boost::intrusive_ptr<RealtimeMessage> inMessage);  // null is ignored
    bool Empty() const;
    Result ExecuteOnPost() override;
    Result ExecuteOnRealtimeThread() override;
    Result ExecuteOnControlThread() override;

private:
    struct Member {
        boost::intrusive_ptr<RealtimeMessage> message;
        bool finished = false;
    };
    std::vector<Member> mMembers;
};

class RealtimeMessageQueueControlInterface : public virtual vidavad::utility::RefCountedInterface {
public:
    virtual void Post(boost::intrusive_ptr<RealtimeMessage> inMessage) = 0;  // serves both forms, copy and move
    virtual void Enqueue(
        boost::intrusive_ptr<RealtimeMessage> inMessage) = 0;  // post phase has run; any thread, never waits
    virtual void Clear() = 0;
};

class RealtimeMessageQueue : public RealtimeMessageQueueControlInterface, public vidavad::utility::RefCountedObject {
public:
    explicit RealtimeMessageQueue(std::size_t inCapacity);  // a hint
    ~RealtimeMessageQueue() override;
    void Post(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
    void Enqueue(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
    static void PostOrExecuteIfNull(const boost::intrusive_ptr<RealtimeMessageQueue>& inQueue,
                                    boost::intrusive_ptr<RealtimeMessage> inMessage,
                                    bool inFlag);  // the flag is unused
    void PumpFromControlThread();
    void PumpFromRealtimeThread();
    void SetProcessing(bool);
    bool GetProcessing() const;  // false at first
    void Clear() override;
    void SetControlThreadID(std::uint32_t);  // stored only
    std::uint32_t GetControlThreadID() const;
    void SetDescription(const vidavad::UTF16String&);  // for debug pages
    std::size_t GetSize() const;                       // all waiting messages
    std::size_t GetRealtimeQueueSize() const;          // those that wait for the render side
    std::size_t GetRealtimeQueueCapacity() const;

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

class DeferredFunctionMessage : public RealtimeMessage {  // the render phase calls the function
public:
    explicit DeferredFunctionMessage(boost::function<void()> inFunction);
    Result ExecuteOnRealtimeThread() override;

private:
    boost::function<void()> mFunction;
};

class PostMessageToQueueMessage : public RealtimeMessage {
public:
    PostMessageToQueueMessage(boost::intrusive_ptr<RealtimeMessage> inMessage,
                              boost::intrusive_ptr<RealtimeMessageQueueControlInterface> inTarget);
    Result ExecuteOnPost() override;            // the wrapped post phase
    Result ExecuteOnRealtimeThread() override;  // Enqueue on the target
private:
    boost::intrusive_ptr<RealtimeMessage> mMessage;
    boost::intrusive_ptr<RealtimeMessageQueueControlInterface> mTarget;
};

struct MainThread {
    static void CallFunction(boost::function<void()> inFunction);
    static void PassThrough(
        vidavad::threads::Gate& inGate);  // waits, and runs functions given to CallFunction meanwhile
};

}  // namespace zedevirav
namespace lumplayer = zedevirav;
