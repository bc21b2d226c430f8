#include "vtbackend/layers/vidavad/Debug.h"

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <cstdio>
#include <deque>
#include <fstream>
#include <map>
#include <mutex>

namespace vidavad::debug {

using utility::Replaceable;
using utility::TheOne;

namespace {

/// Grows with every change. Readers start with the largest value, "never read", so it is left out.
class ChangeCount {
public:
    std::uint32_t Get() const { return mCount.load(std::memory_order_acquire); }
    /// Called under the lock of what changed.
    void Increase() {
        const std::uint32_t next = Get() + 1;
        mCount.store(next == ~0u ? 0 : next, std::memory_order_release);
    }

private:
    std::atomic<std::uint32_t> mCount{0};
};

struct TraceLevels {
    std::mutex lock;
    std::map<UTF8String, int> levels;
};
struct TraceSink : Replaceable<std::shared_ptr<const boost::function<void(const UTF8String&)>>> {};
constinit ChangeCount sTraceChanges;

}  // namespace

void Trace(const UTF8String& inText) {
    if (const auto sink = TheOne<TraceSink>().Get()) {
        (*sink)(inText);
    } else {
        std::fwrite(inText.data(), 1, inText.size(), stderr);
    }
}

bool TraceEnabled(const char* inCategory, int inLevel, bool inUseDefault) {
    std::lock_guard lock(TheOne<TraceLevels>().lock);
    const auto& levels = TheOne<TraceLevels>().levels;
    auto found = levels.find(inCategory);
    if (found == levels.end() && inUseDefault) found = levels.find({});
    return found != levels.end() && inLevel <= found->second;
}

std::uint32_t TraceChangeCount() {
    return sTraceChanges.Get();
}

void SetTraceLevel(const UTF8String& inCategory, int inLevel) {
    std::lock_guard lock(TheOne<TraceLevels>().lock);
    TheOne<TraceLevels>().levels[inCategory] = inLevel;
    sTraceChanges.Increase();
}

void SetTraceSink(boost::function<void(const UTF8String&)> inSink) {
    TheOne<TraceSink>().Set(inSink ? std::make_shared<const boost::function<void(const UTF8String&)>>(std::move(inSink))
                                   : nullptr);
}

bool TraceSite::Enabled() {
    const std::uint32_t count = TraceChangeCount();
    const std::uint64_t cache = mCache.load(std::memory_order_relaxed);
    if (cache >> 32 == count) return cache & 1;
    const bool enabled = TraceEnabled(mCategory, mLevel);
    mCache.store(std::uint64_t(count) << 32 | enabled, std::memory_order_relaxed);
    return enabled;
}

void TraceSite::Write(const UTF8String& inMessage) {
    Trace("<" + std::to_string(threads::GetCurrentThreadID()) + "> <" + mCategory + "> <" + std::to_string(mLevel) +
          "> " + inMessage + "\r\n");
}

namespace {

struct Entries {
    std::mutex lock;
    std::map<UTF8String, UTF8String> texts;
};
constinit ChangeCount sEntryChanges;

}  // namespace

DebugDatabase& DebugDatabase::Instance() {
    static DebugDatabase sInstance;
    return sInstance;
}

UTF8String DebugDatabase::GetEntry(const UTF8String& inKey, const UTF8String& inDefault) const {
    std::lock_guard lock(TheOne<Entries>().lock);
    const auto& texts = TheOne<Entries>().texts;
    const auto found = texts.find(inKey);
    return found == texts.end() ? inDefault : found->second;
}

std::uint32_t DebugDatabase::GetChangeCount() const {
    return sEntryChanges.Get();
}

void DebugDatabase::SetEntry(const UTF8String& inKey, const UTF8String& inValue) {
    std::lock_guard lock(TheOne<Entries>().lock);
    TheOne<Entries>().texts[inKey] = inValue;
    sEntryChanges.Increase();
}

void DebugDatabase::RemoveEntry(const UTF8String& inKey) {
    std::lock_guard lock(TheOne<Entries>().lock);
    TheOne<Entries>().texts.erase(inKey);
    sEntryChanges.Increase();
}

namespace {

struct MonitorPage {
    std::mutex lock;  // held while the writer runs
    DebugMonitorWriter writer;
    boost::function<void(bool)> enabled;
    bool wasShown = false;
};

struct MonitorPages {
    std::mutex lock;  // never held while a page's lock is taken
    std::map<UTF8String, std::shared_ptr<MonitorPage>> pages;
};

void Close(MonitorPage& ioPage) {
    std::lock_guard lock(ioPage.lock);
    ioPage.writer.clear();
    if (ioPage.wasShown && ioPage.enabled) ioPage.enabled(false);
}

}  // namespace

void RegisterDebugMonitorCallback(const UTF8String& inName, DebugMonitorWriter inWriter,
                                  boost::function<void(bool)> inEnabled) {
    auto page = std::make_shared<MonitorPage>();
    page->writer = std::move(inWriter);
    page->enabled = std::move(inEnabled);
    std::unique_lock lock(TheOne<MonitorPages>().lock);
    TheOne<MonitorPages>().pages[inName].swap(page);
    lock.unlock();
    if (page) Close(*page);
}

void UnregisterDebugMonitorCallback(const UTF8String& inName) {
    std::unique_lock lock(TheOne<MonitorPages>().lock);
    const auto node = TheOne<MonitorPages>().pages.extract(inName);
    lock.unlock();
    if (node) Close(*node.mapped());
}

std::vector<UTF8String> GetDebugMonitorNames() {
    std::lock_guard lock(TheOne<MonitorPages>().lock);
    std::vector<UTF8String> names;
    for (const auto& [name, page] : TheOne<MonitorPages>().pages) names.push_back(name);
    return names;
}

bool WriteDebugMonitorPage(const UTF8String& inName, UTF16StringStream& ioStream) {
    std::unique_lock lock(TheOne<MonitorPages>().lock);
    const auto found = TheOne<MonitorPages>().pages.find(inName);
    if (found == TheOne<MonitorPages>().pages.end()) return false;
    const auto page = found->second;
    lock.unlock();

    std::lock_guard pageLock(page->lock);
    if (!page->writer) return false;
    if (!page->wasShown && page->enabled) page->enabled(true);
    page->wasShown = true;
    page->writer(ioStream);
    return true;
}

namespace {

struct AssertHandler : Replaceable<boost::function<bool(const AssertReport&)>> {};

bool Report(const AssertReport& inReport) {
    if (const auto handler = TheOne<AssertHandler>().Get()) return handler(inReport);
    Trace(inReport.file + ":" + std::to_string(inReport.line) + ": " + inReport.function + ": " + inReport.message +
          " (" + inReport.condition + ")\r\n");
    return false;
}

}  // namespace

bool BreakAfterAssertDialog(bool& ioQuiet, const char* inCondition, const UTF8String& inMessage, const char* inFile,
                            int inLine, const char* inFunction) {
    return !ioQuiet && Report({inCondition, inMessage, inFile, inFunction, inLine, ioQuiet});
}

bool BreakAfterContractDialog(const char* inCondition, const char* inFile, const char* inFunction, int inLine) {
    bool quiet = false;  // a broken contract is always reported
    return Report({inCondition, "Input contract violation", inFile, inFunction, inLine, quiet});
}

bool IsDebuggerAttached() {
    constexpr std::string_view kTracer = "TracerPid:\t";
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with(kTracer)) return line.substr(kTracer.size()) != "0";
    }
    return false;
}

void SetAssertHandler(boost::function<bool(const AssertReport&)> inHandler) {
    TheOne<AssertHandler>().Set(std::move(inHandler));
}

namespace {

struct CurrentUsageLogger : Replaceable<std::shared_ptr<UsageLogger>> {};

}  // namespace

std::shared_ptr<UsageLogger> UsageLogger::Get() {
    return TheOne<CurrentUsageLogger>().Get();
}

void UsageLogger::Set(std::shared_ptr<UsageLogger> inLogger) {
    TheOne<CurrentUsageLogger>().Set(std::move(inLogger));
}

class ProfileDataLog {
public:
    explicit ProfileDataLog(const char* inName) : mName(inName) {}
    void Add(std::uint64_t inNanoseconds) {
        mRuns.fetch_add(1, std::memory_order_relaxed);
        mNanoseconds.fetch_add(inNanoseconds, std::memory_order_relaxed);
    }
    void Write(UTF16StringStream& ioStream) const {
        ioStream << mName << ": " << mRuns.load() << " runs, " << static_cast<double>(mNanoseconds.load()) / 1e6
                 << " ms\r\n";
    }

private:
    const UTF8String mName;
    std::atomic<std::uint64_t> mRuns{0}, mNanoseconds{0};
};

namespace {

constinit std::atomic<bool> sConditionalProfiling{false};
constinit std::atomic<std::uint32_t> sProfilingVolume{0};

struct ProfileLogs {
    std::recursive_mutex lock;  // also held while a scope decides whether it needs a new log
    std::deque<ProfileDataLog> logs;
};

void WriteProfilePage(UTF16StringStream& ioStream) {
    std::lock_guard lock(TheOne<ProfileLogs>().lock);
    for (const ProfileDataLog& log : TheOne<ProfileLogs>().logs) log.Write(ioStream);
}

}  // namespace

ProfileDataLog* CodeProfilerManager::CreateNewProfileDataLog(const char* inName, std::uint32_t inVolume) {
    std::lock_guard lock(TheOne<ProfileLogs>().lock);
    return &TheOne<ProfileLogs>().logs.emplace_back(inName);
}

bool CodeProfilerManager::IsConditionalProfiling() {
    return sConditionalProfiling.load(std::memory_order_relaxed);
}
std::uint32_t CodeProfilerManager::GetProfilingVolume() {
    return sProfilingVolume.load(std::memory_order_relaxed);
}

void CodeProfilerManager::SetProfiling(bool inConditional, std::uint32_t inVolume) {
    if (inConditional) RegisterDebugMonitorCallback("CodeProfiler", WriteProfilePage);
    sProfilingVolume = inVolume;
    sConditionalProfiling = inConditional;
}

CodeProfilerScope::CodeProfilerScope(std::atomic<ProfileDataLog*>& ioLog, const char* inName)
    : mLog(nullptr), mStart(0) {
    if (!CodeProfilerManager::IsConditionalProfiling() ||
        CodeProfilerManager::GetProfilingVolume() < CodeProfilerManager::kDefaultVolume)
        return;
    mLog = ioLog.load(std::memory_order_acquire);
    if (!mLog) {
        std::lock_guard lock(TheOne<ProfileLogs>().lock);  // two threads that come first share one log
        mLog = ioLog.load(std::memory_order_relaxed);
        if (!mLog) mLog = CodeProfilerManager::CreateNewProfileDataLog(inName);
        ioLog.store(mLog, std::memory_order_release);
    }
    mStart = threads::Clock::Now();
}

CodeProfilerScope::~CodeProfilerScope() {
    if (mLog) mLog->Add(threads::Clock::Now() - mStart);
}

}  // namespace vidavad::debug
