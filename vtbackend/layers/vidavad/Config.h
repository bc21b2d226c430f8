/// Localised texts, the client's names, contract checks and the guard around plug-in calls.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <exception>
#include <map>
#include <utility>

namespace vidavad::config {

class lum_exception : public std::exception {
public:
    explicit lum_exception(UTF8String inText) : mText(std::move(inText)) {}
    const char* what() const noexcept override { return mText.c_str(); }

private:
    UTF8String mText;
};

/// Texts of the form "$$$/Module/Area/Key=Default text". The dictionary is looked up under what stands between "$$$"
/// and the first "="; without an entry the default is used. "#{U+00B0}" stands for a character.
/// Set the dictionary before anything else: several callers keep a text for the life of the process.
class Localizer {
public:
    static Localizer& Get();
    static UTF16String Get(const char* inZString);  // same as Get().Resolve
    UTF16String Resolve(const char* inZString) const;
    void SetDictionary(std::map<UTF8String, UTF16String> inTexts);  // key without "$$$", text
};

UTF16String GetClientName();         // also the HTTP agent
UTF16String GetClientBuildNumber();  // also marks recovery files
UTF16String GetClientPlatform();     // also the XMP application name
UTF16String GetSuiteClientFamily();  // full application name
struct ClientInfo {
    UTF16String name, buildNumber, platform, suiteFamily;
};
void SetClientInfo(ClientInfo);  // until then u"Velto", u"0", u"Linux", u"Suite"

}  // namespace vidavad::config

namespace vidavad {
template <class... A>
UTF16String ZString(const char* inZString, const A&... inArgs)  // first argument fills @0
{
    return utility::ReplaceInString(config::Localizer::Get(inZString), inArgs...);
}
}  // namespace vidavad

namespace vidavad::utility {
/// Thrown when a caller broke a function's contract; going on could run over memory that does not exist.
class contract_violation : public config::lum_exception {
    using lum_exception::lum_exception;
};
[[noreturn]] void ThrowError(int inLevel, const char* inZString);
void ReportContractViolation(const char* inCondition, const char* inFile, const char* inFunction, int inLine);
}  // namespace vidavad::utility
namespace vidavad::utility::exceptions {
/// For calls into plug-ins. False when a machine fault ended the call; thrown exceptions pass through.
/// After a fault no destructor between the fault and this call has run, so inFunction holds no locks and no objects of
/// ours. outCode names the fault: -1073741819 for an access violation.
bool CallGuardingMachineFaults(void (*inFunction)(void*), void* inContext, std::int32_t& outCode);
}  // namespace vidavad::utility::exceptions
#define VIDAVAD_INPUT_CONTRACT(cond)                                                                   \
    do {                                                                                               \
        if (!(cond)) ::vidavad::utility::ReportContractViolation(#cond, __FILE__, __func__, __LINE__); \
    } while (0)
