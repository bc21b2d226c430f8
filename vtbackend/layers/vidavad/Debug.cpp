#include "vtbackend/layers/vidavad/Debug.h"

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <cstdio>
#include <deque>
#include <fstream>
#include <map>
#include <mutex>

// Everything here is used while the program loads and until it is gone, so none of the tables is ever destroyed.
namespace vidavad::debug {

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

struct TraceState {
    std::mutex lock;
    std::map<UTF8String, int> levels;
    std::shared_ptr<const boost::function<void(const UTF8String&)>> sink;

    static TraceState& Get() {
        static TraceState& sState = *new TraceState;
        return sState;
    }
};
constinit ChangeCount sTraceChanges;

}  // namespace

void Trace(const UTF8String& inText) {
    std::unique_lock lock(TraceState::Get().lock);
    const auto sink = TraceState::Get().sink;
    lock.unlock();
    if (sink) {
        (*sink)(inText);
    } else {
        std::fwrite(inText.data(), 1, inText.size(), stderr);
    }
}

bool TraceEnabled(const char* inCategory, int inLevel, bool inUseDefault) {
    std::lock_guard lock(TraceState::Get().lock);
    const auto& levels = TraceState::Get().levels;
    auto found = levels.find(inCategory);
    if (found == levels.end() && inUseDefault) found = levels.find({});
    return found != levels.end() && inLevel <= found->second;
}

std::uint32_t TraceChangeCount() {
    return sTraceChanges.Get();
}

void SetTraceLevel(const UTF8String& inCategory, int inLevel) {
    std::lock_guard lock(TraceState::Get().lock);
    TraceState::Get().levels[inCategory] = inLevel;
    sTraceChanges.Increase();
}

void SetTraceSink(boost::function<void(const UTF8String&)> inSink) {
    auto sink = inSink ? std::make_shared<const boost::function<void(const UTF8String&)>>(std::move(inSink)) : nullptr;
    std::lock_guard lock(TraceState::Get().lock);
    TraceState::Get().sink.swap(sink);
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

    static Entries& Get() {
        static Entries& sEntries = *new Entries;
        return sEntries;
    }
};
constinit ChangeCount sEntryChanges;

}  // namespace

DebugDatabase& DebugDatabase::Instance() {
    static DebugDatabase sInstance;
    return sInstance;
}

UTF8String DebugDatabase::GetEntry(const UTF8String& inKey, const UTF8String& inDefault) const {
    std::lock_guard lock(Entries::Get().lock);
    const auto& texts = Entries::Get().texts;
    const auto found = texts.find(inKey);
    return found == texts.end() ? inDefault : found->second;
}

std::uint32_t DebugDatabase::GetChangeCount() const {
    return sEntryChanges.Get();
}

void DebugDatabase::SetEntry(const UTF8String& inKey, const UTF8String& inValue) {
    std::lock_guard lock(Entries::Get().lock);
    Entries::Get().texts[inKey] = inValue;
    sEntryChanges.Increase();
}

void DebugDatabase::RemoveEntry(const UTF8String& inKey) {
    std::lock_guard lock(Entries::Get().lock);
    Entries::Get().texts.erase(inKey);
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

    static MonitorPages& Get() {
        static MonitorPages& sPages = *new MonitorPages;
        return sPages;
    }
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
    std::unique_lock lock(MonitorPages::Get().lock);
    MonitorPages::Get().pages[inName].swap(page);
    lock.unlock();
    if (page) Close(*page);
}

void UnregisterDebugMonitorCallback(const UTF8String& inName) {
    std::unique_lock lock(MonitorPages::Get().lock);
    const auto node = MonitorPages::Get().pages.extract(inName);
    lock.unlock();
    if (node) Close(*node.mapped());
}

std::vector<UTF8String> GetDebugMonitorNames() {
    std::lock_guard lock(MonitorPages::Get().lock);
    std::vector<UTF8String> names;
    for (const auto& [name, page] : MonitorPages::Get().pages) names.push_back(name);
    return names;
}

bool WriteDebugMonitorPage(const UTF8String& inName, UTF16StringStream& ioStream) {
    std::unique_lock lock(MonitorPages::Get().lock);
    const auto found = MonitorPages::Get().pages.find(inName);
    if (found == MonitorPages::Get().pages.end()) return false;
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

struct AssertState {
    std::mutex lock;
    boost::function<bool(const AssertReport&)> handler;

    static AssertState& Get() {
        static AssertState& sState = *new AssertState;
        return sState;
    }
};

bool Report(const AssertReport& inReport) {
    std::unique_lock lock(AssertState::Get().lock);
    const auto handler = AssertState::Get().handler;
    lock.unlock();
    if (handler) return handler(inReport);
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
    std::lock_guard lock(AssertState::Get().lock);
    AssertState::Get().handler.swap(inHandler);
}

namespace {

struct UsageState {
    std::mutex lock;
    std::shared_ptr<UsageLogger> logger;

    static UsageState& Get() {
        static UsageState& sState = *new UsageState;
        return sState;
    }
};

}  // namespace

std::shared_ptr<UsageLogger> UsageLogger::Get() {
    std::lock_guard lock(UsageState::Get().lock);
    return UsageState::Get().logger;
}

void UsageLogger::Set(std::shared_ptr<UsageLogger> inLogger) {
    std::lock_guard lock(UsageState::Get().lock);
    UsageState::Get().logger.swap(inLogger);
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

    static ProfileLogs& Get() {
        static ProfileLogs& sLogs = *new ProfileLogs;
        return sLogs;
    }
};

void WriteProfilePage(UTF16StringStream& ioStream) {
    std::lock_guard lock(ProfileLogs::Get().lock);
    for (const ProfileDataLog& log : ProfileLogs::Get().logs) log.Write(ioStream);
}

}  // namespace

ProfileDataLog* CodeProfilerManager::CreateNewProfileDataLog(const char* inName, std::uint32_t inVolume) {
    std::lock_guard lock(ProfileLogs::Get().lock);
    return &ProfileLogs::Get().logs.emplace_back(inName);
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
        std::lock_guard lock(ProfileLogs::Get().lock);  // two threads that come first share one log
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
