/// Reports events from threads that may neither lock nor allocate.
#pragma once

#include "vtbackend/core/SingleReaderSingleWriterQueue.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <map>
#include <memory>

namespace vtb {

/// The device thread logs; an ordinary thread calls ProcessEvents, which hands the events to the trace and to the usage
/// logger. One thread each.
class LockFreeLogger {
public:
    static constexpr std::int32_t kCapacity = 500;
    static constexpr std::size_t kMaxTextLength = 128;

    struct Event {
        char category[kMaxTextLength + 1] = {};
        char subject[kMaxTextLength + 1] = {};
        char message[kMaxTextLength + 1] = {};
    };

    /// The logger of the process. Set replaces it, and an empty pointer switches logging off; only while nobody logs.
    static const std::shared_ptr<LockFreeLogger>& Get();
    static void Set(std::shared_ptr<LockFreeLogger> inLogger);

    LockFreeLogger() : mEvents(kCapacity) {}
    virtual ~LockFreeLogger() = default;
    LockFreeLogger(const LockFreeLogger&) = delete;
    LockFreeLogger& operator=(const LockFreeLogger&) = delete;

    /// Texts end at kMaxTextLength bytes. False, and the event is lost, while the queue is full.
    bool LogEvent(const char* inCategory, const char* inSubject, const char* inMessage);
    void ProcessEvents();

protected:
    virtual void ProcessEvent(const Event& inEvent);

private:
    bool IsTraceEnabled(const vidavad::UTF8String& inCategory);

    SingleReaderSingleWriterQueue<Event> mEvents;
    // The reader's: answers that hold until the trace's change count moves.
    std::map<vidavad::UTF8String, bool> mEnabledCategories;
    std::uint32_t mTraceChangeCount = 0;
};

}  // namespace vtb
