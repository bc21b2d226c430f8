#include "vtbackend/layers/vidavad/Config.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <sys/mman.h>

#include <thread>

using namespace vidavad;

TEST(Config, TextsComeFromTheDictionaryOrTheirDefault) {
    const char* const kTurn = "$$$/Test/Turn=Turn by @0#{U+00B0}=@1";
    EXPECT_EQ(ZString(kTurn, u"90", u"@0"), u"Turn by 90\u00B0=@0");
    config::Localizer::Get().SetDictionary({{"/Test/Turn", u"Um @0#{U+00B0} drehen"}});
    EXPECT_EQ(ZString(kTurn, u"90"), u"Um 90\u00B0 drehen");
    config::Localizer::Get().SetDictionary({});
    EXPECT_EQ(ZString("plain = text"), u"plain = text");
    EXPECT_EQ(ZString("$$$/Test/Odd=#{U+12} #{U+00zz} #{U+0041"), u"#{U+12} #{U+00zz} #{U+0041");
}

TEST(Config, ABrokenContractIsReportedAndThrown) {
    std::vector<UTF8String> conditions;
    debug::SetAssertHandler([&](const debug::AssertReport& report) {
        conditions.push_back(report.condition);
        return false;
    });
    EXPECT_THROW(VIDAVAD_INPUT_CONTRACT(1 > 2), utility::contract_violation);
    VIDAVAD_INPUT_CONTRACT(2 > 1);
    debug::SetAssertHandler({});
    EXPECT_EQ(conditions, std::vector<UTF8String>{"1 > 2"});
}

namespace {

void ReadForbiddenMemory(void* inPage) {
    *static_cast<volatile int*>(inPage);
}
void RunIllegalInstruction(void*) {
    __builtin_trap();
}
void Throw(void*) {
    throw 5;
}
/// Ends only when it finds a zero, and there is none.
int CallItselfForEver(const volatile char* inBytes) {
    volatile char bytes[1024];
    bytes[0] = inBytes[0];
    return bytes[0] == 0 ? 0 : CallItselfForEver(bytes) + bytes[0];
}
void OverflowTheStack(void*) {
    CallItselfForEver("x");
}

void FaultInsideAndGoOn(void* inPage) {
    std::int32_t code = 0;
    EXPECT_FALSE(utility::exceptions::CallGuardingMachineFaults(ReadForbiddenMemory, inPage, code));
    EXPECT_EQ(code, -1073741819);
}

}  // namespace

TEST(Config, AFaultInAPlugInEndsOnlyTheCall) {
    using utility::exceptions::CallGuardingMachineFaults;
    void* const page = mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    std::int32_t code = 0;
    for (int i = 0; i < 2; ++i) {  // the second time shows that the signal is not blocked for good
        EXPECT_TRUE(CallGuardingMachineFaults(FaultInsideAndGoOn, page, code));
        EXPECT_EQ(code, 0);
        EXPECT_THROW(CallGuardingMachineFaults(Throw, nullptr, code), int);
        EXPECT_FALSE(CallGuardingMachineFaults(RunIllegalInstruction, nullptr, code));
        EXPECT_EQ(code, -1073741795);
        std::thread([&] { EXPECT_FALSE(CallGuardingMachineFaults(OverflowTheStack, nullptr, code)); }).join();
        EXPECT_EQ(code, -1073741819);
        code = 0;
    }
    munmap(page, 4096);
}
