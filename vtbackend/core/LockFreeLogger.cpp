/*
 * Carries events from a thread that must not block to one that may. LogEvent copies the texts into
 * a slot of the ring, so the caller's strings may go at once. ProcessEvents later drains the ring
 * and passes each event to the trace, if its category is on, and to the usage logger in either
 * case.
 */
#include "vtbackend/core/LockFreeLogger.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <cstring>
#include <utility>

namespace vtb {

using namespace vidavad::debug;

namespace {

constexpr int kTraceLevel = 6;

std::shared_ptr<LockFreeLogger>& ProcessLogger() {
    // Never deleted, so a thread that still logs while the process exits finds a live pointer.
    static auto& sLogger = *new std::shared_ptr<LockFreeLogger>(std::make_shared<LockFreeLogger>());
    return sLogger;
}
// The device thread may be the first to ask, and must not be the one that allocates.
[[maybe_unused]] const auto& sMadeAtLoad = ProcessLogger();

void CopyText(const char* inText, char* outText) {
    // Counts bytes, not characters: 200 bytes become 128, and the zero goes into the last place of
    // the array.
    const std::size_t length = strnlen(inText, LockFreeLogger::kMaxTextLength);
    std::memcpy(outText, inText, length);
    outText[length] = '\0';
}

}  // namespace

const std::shared_ptr<LockFreeLogger>& LockFreeLogger::Get() {
    return ProcessLogger();
}
void LockFreeLogger::Set(std::shared_ptr<LockFreeLogger> inLogger) {
    ProcessLogger() = std::move(inLogger);
}

bool LockFreeLogger::LogEvent(const char* inCategory, const char* inSubject, const char* inMessage) {
    return mEvents.PushInPlace([&](Event& outEvent) {
        CopyText(inCategory, outEvent.category);
        CopyText(inSubject, outEvent.subject);
        CopyText(inMessage, outEvent.message);
    });
}

void LockFreeLogger::ProcessEvents() {
    for (Event event; mEvents.Pop(event);) ProcessEvent(event);
}

void LockFreeLogger::ProcessEvent(const Event& inEvent) {
    if (IsTraceEnabled(inEvent.category))
        TraceSite(inEvent.category, kTraceLevel).Write(vidavad::UTF8String(inEvent.subject) + ": " + inEvent.message);
    if (const auto logger = UsageLogger::Get()) logger->LogEvent(inEvent.category, inEvent.subject, inEvent.message);
}

bool LockFreeLogger::IsTraceEnabled(const vidavad::UTF8String& inCategory) {
    const std::uint32_t changes = TraceChangeCount();
    // The count is read before the trace is asked, so a change in between clears the answers at
    // the next event.
    if (changes != mTraceChangeCount) mEnabledCategories.clear();
    mTraceChangeCount = changes;
    const auto [known, isNew] = mEnabledCategories.try_emplace(inCategory);
    if (isNew) known->second = TraceEnabled(inCategory.c_str(), kTraceLevel);
    return known->second;
}

}  // namespace vtb
