/// Tracing, the debug database, monitor pages, assertions and the profiler.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace vidavad::debug {

void Trace(const UTF8String& inText);  // written as it stands; any thread
bool TraceEnabled(const char* inCategory, int inLevel, bool inUseDefault = true);
std::uint32_t TraceChangeCount();  // atomic read, no lock
/// Enables a category up to this level. The empty category sets the default, which serves those without their own.
void SetTraceLevel(const UTF8String& inCategory, int inLevel);
void SetTraceSink(boost::function<void(const UTF8String&)>);  // else standard error

class TraceSite {  // the cached question and the line
public:
    constexpr TraceSite(const char* inCategory, int inLevel) : mCategory(inCategory), mLevel(inLevel) {}
    bool Enabled();                           // asks again only when the count moved
    void Write(const UTF8String& inMessage);  // "<tid> <category> <level> message\r\n"
private:
    const char* mCategory;
    int mLevel;
    std::atomic<std::uint64_t> mCache{~std::uint64_t(0)};  // count and answer in one word
};

class DebugDatabase {
public:
    static DebugDatabase& Instance();
    UTF8String GetEntry(const UTF8String& inKey, const UTF8String& inDefault) const;  // may lock
    std::uint32_t GetChangeCount() const;                                             // atomic read, no lock
    void SetEntry(const UTF8String& inKey, const UTF8String& inValue);
    void RemoveEntry(const UTF8String& inKey);
};

/// Pages of text about the engine's inner state, written when somebody looks. inEnabled hears true when the page is
/// first looked at, and false when it goes away after that. A writer may take its owner's lock, so unregister without
/// holding it.
using DebugMonitorWriter = boost::function<void(UTF16StringStream&)>;
void RegisterDebugMonitorCallback(const UTF8String& inName, DebugMonitorWriter inWriter,
                                  boost::function<void(bool)> inEnabled = {});
void UnregisterDebugMonitorCallback(const UTF8String& inName);  // returns when the writer no longer runs
std::vector<UTF8String> GetDebugMonitorNames();
bool WriteDebugMonitorPage(const UTF8String& inName, UTF16StringStream&);  // what shows a page

// true: break into the debugger (when one is attached)
bool BreakAfterAssertDialog(bool& ioQuiet, const char* inCondition, const UTF8String& inMessage, const char* inFile,
                            int inLine, const char* inFunction);
bool BreakAfterContractDialog(const char* inCondition, const char* inFile, const char* inFunction, int inLine);
bool IsDebuggerAttached();
struct AssertReport {
    UTF8String condition, message, file, function;
    int line;
    bool& quiet;  // set by a handler that wants to hear no more of this check
};
void SetAssertHandler(boost::function<bool(const AssertReport&)>);  // for tests and the host; else a trace line

class UsageLogger {
public:
    virtual ~UsageLogger() = default;
    virtual void LogEvent(const char* inCategory, const char* inSubject, const char* inMessage) = 0;
    static std::shared_ptr<UsageLogger> Get();  // may be empty, and is until Set
    static void Set(std::shared_ptr<UsageLogger>);
};

class ProfileDataLog;  // run times under one name, shown on the debug page "CodeProfiler"; lives as long as the process
struct CodeProfilerManager {
    static constexpr std::uint32_t kDefaultVolume = 1;
    static ProfileDataLog* CreateNewProfileDataLog(const char* inName, std::uint32_t inVolume = kDefaultVolume);
    static bool IsConditionalProfiling();  // false until switched on
    static std::uint32_t GetProfilingVolume();
    static void SetProfiling(bool inConditional, std::uint32_t inVolume = kDefaultVolume);
};
class CodeProfilerScope {  // log made on first recorded use
public:
    CodeProfilerScope(std::atomic<ProfileDataLog*>& ioLog, const char* inName);
    ~CodeProfilerScope();
    CodeProfilerScope(const CodeProfilerScope&) = delete;
    CodeProfilerScope& operator=(const CodeProfilerScope&) = delete;

private:
    ProfileDataLog* mLog;
    std::uint64_t mStart;
};

}  // namespace vidavad::debug

/// Records the run time of the rest of the block under a name. Once a block.
#define VIDAVAD_PROFILE_SCOPE(name)                                     \
    static std::atomic<::vidavad::debug::ProfileDataLog*> profileLog{}; \
    const ::vidavad::debug::CodeProfilerScope profileScope(profileLog, name)
