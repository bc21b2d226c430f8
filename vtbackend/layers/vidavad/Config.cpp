/*
 * Keeps the localised texts and the client's names under one lock, turns broken contracts into
 * exceptions and guards calls against machine faults. Errors pass through the Localizer, so their
 * messages can be translated. For a guarded call the signal handlers are installed once in the
 * process, an alternative signal stack is arranged for the thread and a Guard is linked into the
 * thread's list; a fault then jumps back to the innermost Guard, and the call returns false with a
 * code.
 */
#include "vtbackend/layers/vidavad/Config.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>

namespace vidavad::config {

namespace {

struct Texts {
    std::mutex lock;
    std::map<UTF8String, UTF16String> dictionary;
    ClientInfo client{u"Velto", u"0", u"Linux", u"Suite"};
};

// Returns a copy made under the lock, so a later SetClientInfo cannot change a text in use.
UTF16String ClientText(UTF16String ClientInfo::*inField) {
    std::lock_guard lock(utility::TheOne<Texts>().lock);
    return utility::TheOne<Texts>().client.*inField;
}

/// Replaces every "#{U+hhhh}" by the character that it names.
UTF16String ResolveEscapes(UTF16String inText) {
    static const UTF16String kOpening = u"#{U+";
    constexpr std::size_t kDigits = 4;
    std::size_t at = 0;
    while ((at = inText.find(kOpening, at)) != UTF16String::npos) {
        const std::size_t digits = at + kOpening.size();
        const UTF8String hex = utility::UTF16to8(inText.substr(digits, kDigits));
        // An escape needs four hex digits and a closing brace. Anything else that starts like one
        // stays in the text as it is.
        const bool complete = digits + kDigits < inText.size() && inText[digits + kDigits] == u'}' &&
                              hex.find_first_not_of("0123456789abcdefABCDEF") == UTF8String::npos;
        if (complete) {
            const auto unit = static_cast<char16_t>(std::strtoul(hex.c_str(), nullptr, 16));
            // Nine units become one: "#{U+00B0}" turns into the single unit 0x00B0. A character
            // outside the basic plane therefore takes two escapes, one for each surrogate.
            inText.replace(at, kOpening.size() + kDigits + 1, 1, unit);
        }
        // Steps past the new character or the incomplete opening; without it an incomplete one
        // would be found again for ever.
        ++at;
    }
    return inText;
}

}  // namespace

Localizer& Localizer::Get() {
    static Localizer sLocalizer;
    return sLocalizer;
}

UTF16String Localizer::Get(const char* inZString) {
    return Get().Resolve(inZString);
}

UTF16String Localizer::Resolve(const char* inZString) const {
    const UTF8String text = inZString;
    // A text without the prefix is returned with its escapes unresolved.
    if (!text.starts_with("$$$/")) return utility::UTF8to16(text);

    // Without "=" the whole rest is the key and the default is empty. "$$$/A/B=Text" is looked up
    // as "/A/B", with the slash, and falls back to "Text".
    const std::size_t separator = std::min(text.find('='), text.size());
    std::unique_lock lock(utility::TheOne<Texts>().lock);
    const auto& dictionary = utility::TheOne<Texts>().dictionary;
    const auto entry = dictionary.find(text.substr(3, separator - 3));
    // Resolved while the lock is held, because the entry belongs to the dictionary that
    // SetDictionary replaces.
    if (entry != dictionary.end()) return ResolveEscapes(entry->second);
    lock.unlock();
    return separator == text.size() ? UTF16String() : ResolveEscapes(utility::UTF8to16(text.substr(separator + 1)));
}

void Localizer::SetDictionary(std::map<UTF8String, UTF16String> inTexts) {
    std::lock_guard lock(utility::TheOne<Texts>().lock);
    utility::TheOne<Texts>().dictionary = std::move(inTexts);
}

UTF16String GetClientName() {
    return ClientText(&ClientInfo::name);
}
UTF16String GetClientBuildNumber() {
    return ClientText(&ClientInfo::buildNumber);
}
UTF16String GetClientPlatform() {
    return ClientText(&ClientInfo::platform);
}
UTF16String GetSuiteClientFamily() {
    return ClientText(&ClientInfo::suiteFamily);
}

void SetClientInfo(ClientInfo inInfo) {
    std::lock_guard lock(utility::TheOne<Texts>().lock);
    utility::TheOne<Texts>().client = std::move(inInfo);
}

}  // namespace vidavad::config

namespace vidavad::utility {

void ThrowError(int inLevel, const char* inZString) {
    throw contract_violation(UTF16to8(config::Localizer::Get(inZString)));
}

void ReportContractViolation(const char* inCondition, const char* inFile, const char* inFunction, int inLine) {
    // The trap is raised only with a debugger attached. If the debugger lets the program go on,
    // the exception still follows.
    if (debug::BreakAfterContractDialog(inCondition, inFile, inFunction, inLine) && debug::IsDebuggerAttached())
        std::raise(SIGTRAP);
    ThrowError(0,
               "$$$/vidavad/utility/Error/Contract/InputContractViolation="
               "An input contract violation has occurred!");
}

}  // namespace vidavad::utility

namespace vidavad::utility::exceptions {

namespace {

struct Fault {
    int signal;
    std::int32_t code;
};
// The position in this table links everything below: sPreviousActions uses the same index, and the
// jump carries it plus one.
constexpr Fault kFaults[] = {{SIGSEGV, -1073741819},
                             {SIGBUS, -1073741818},
                             {SIGFPE, -1073741676},
                             {SIGILL, -1073741795},
                             {SIGTRAP, -2147483645}};  // a compiler's trap on some processors

/// The way back out of a guarded call. One list a thread, the innermost call first.
struct Guard {
    // Links itself in front of the thread's list. The destructor unlinks it on a normal return,
    // after a fault and when an exception passes through, so nested calls each come back to their
    // own Guard.
    Guard() : outer(sInnermost) { sInnermost = this; }
    ~Guard() { sInnermost = outer; }

    sigjmp_buf wayBack;
    Guard* const outer;
    static thread_local Guard* sInnermost;
};
// The signal handler reads it: this model never allocates on first use.
__attribute__((tls_model("initial-exec"))) thread_local Guard* Guard::sInnermost = nullptr;

struct sigaction sPreviousActions[std::size(kFaults)];

/// Hands a fault outside guarded calls to whoever watched for it before us.
void PassOn(std::size_t inFault, siginfo_t* inInfo, void* inContext) {
    const struct sigaction& previous = sPreviousActions[inFault];
    // The flag tells which of the two handler members is the valid one.
    if (previous.sa_flags & SA_SIGINFO) {
        previous.sa_sigaction(kFaults[inFault].signal, inInfo, inContext);
    } else if (previous.sa_handler != SIG_DFL && previous.sa_handler != SIG_IGN) {
        previous.sa_handler(kFaults[inFault].signal);
    } else {
        // The instruction faults again, or the signal is sent again, and ends the process. What follows a trap would
        // run.
        const int signal = kFaults[inFault].signal;
        sigaction(signal, &previous, nullptr);
        if (inInfo->si_code <= 0 || signal == SIGTRAP) raise(signal);
    }
}

void OnFault(int inSignal, siginfo_t* inInfo, void* inContext) {
    // Ends without a bounds check because OnFault is installed only for signals in the table.
    std::size_t fault = 0;
    while (kFaults[fault].signal != inSignal) ++fault;
    const bool sentBySomebody = inInfo->si_code <= 0;
    if (sentBySomebody || !Guard::sInnermost) return PassOn(fault, inInfo, inContext);
    // Plus one, since sigsetjmp returns 0 when it is first called: SIGSEGV, at index 0, arrives as
    // 1.
    siglongjmp(Guard::sInnermost->wayBack, static_cast<int>(fault) + 1);
}

/// Room for the handler when the thread's own stack is full. A stack that somebody else provided is left in place.
class SignalStack {
public:
    SignalStack() {
        stack_t present{};
        sigaltstack(nullptr, &present);
        // mMemory stays empty here, which tells the destructor that the stack is not ours to
        // remove.
        if (!(present.ss_flags & SS_DISABLE)) return;
        mMemory = std::make_unique<char[]>(kSize);
        const stack_t own{mMemory.get(), 0, kSize};
        sigaltstack(&own, nullptr);
    }
    ~SignalStack() {
        const stack_t none{nullptr, SS_DISABLE, 0};
        // The stack is disabled before mMemory is freed, or the kernel would keep pointing at
        // released memory.
        if (mMemory) sigaltstack(&none, nullptr);
    }

private:
    static constexpr std::size_t kSize = 65536;
    std::unique_ptr<char[]> mMemory;
};

void InstallHandlers() {
    struct sigaction action {};
    action.sa_sigaction = OnFault;
    // The jump out of the handler does not restore the signal mask, so the signal must not be blocked inside it.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (std::size_t i = 0; i < std::size(kFaults); ++i) sigaction(kFaults[i].signal, &action, &sPreviousActions[i]);
}

}  // namespace

bool CallGuardingMachineFaults(void (*inFunction)(void*), void* inContext, std::int32_t& outCode) {
    static std::once_flag sInstalled;
    std::call_once(sInstalled, InstallHandlers);
    // Signal stacks belong to threads, so each thread sets up its own on its first guarded call
    // and keeps it until it ends.
    static thread_local SignalStack sSignalStack;

    Guard guard;
    // Returns twice: 0 at first, which goes on to the call, and the fault's index plus one after a
    // jump. The 0 argument saves no signal mask, which fits handlers installed with SA_NODEFER.
    if (const int fault = sigsetjmp(guard.wayBack, 0)) {
        outCode = kFaults[fault - 1].code;
        return false;
    }
    inFunction(inContext);
    return true;
}

}  // namespace vidavad::utility::exceptions
