/*
 * Loads real system libraries to check which functions are found, what a failed load leaves behind
 * and when a library goes. The second test needs a library that nothing else in the process has
 * loaded.
 */
#include "vtbackend/core/ModuleWrapper.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

using vtb::ModuleWrapper;

TEST(ModuleWrapper, AFailedLoadKeepsTheModuleHeldBefore) {
    boost::intrusive_ptr<ModuleWrapper> module;
    ASSERT_TRUE(ModuleWrapper::Load(u"libm.so.6", module));
    const auto cosine = reinterpret_cast<double (*)(double)>(module->GetProcAddress("cos"));
    ASSERT_NE(cosine, nullptr);
    EXPECT_EQ(cosine(0), 1.0);
    EXPECT_EQ(module->GetProcAddress("no such function"), nullptr);
    EXPECT_EQ(module->GetProcAddress("malloc"), nullptr);  // of a library that this one links
    const auto before = module;
    // The system would stop at the zero and load the math library after all.
    const vidavad::UTF16String cutShort = vidavad::UTF16String(u"libm.so.6") + u'\0' + u"x";
    for (const vidavad::UTF16String& path : {vidavad::UTF16String(), vidavad::UTF16String(u"/no/such.so"), cutShort}) {
        EXPECT_FALSE(ModuleWrapper::Load(path, module));
        EXPECT_EQ(module, before);
    }
}

TEST(ModuleWrapper, TheLastReferenceUnloadsTheLibrary) {
    constexpr const char* kLibrary = "libresolv.so.2";  // part of every system, and not used by the engine
    // This flag loads nothing and gives a handle only if the library is there already. That handle
    // counts as a reference, so it is closed again.
    if (void* loaded = ::dlopen(kLibrary, RTLD_NOLOAD | RTLD_LAZY)) {
        ::dlclose(loaded);
        GTEST_SKIP() << "the library is in use already";
    }
    boost::intrusive_ptr<ModuleWrapper> module;
    ASSERT_TRUE(ModuleWrapper::Load(u"libresolv.so.2", module));
    auto second = module;
    module.reset();
    EXPECT_NE(second->GetProcAddress("__dn_count_labels"), nullptr);
    second.reset();
    // Null proves that the second pointer was the last to hold the library.
    EXPECT_EQ(::dlopen(kLibrary, RTLD_NOLOAD | RTLD_LAZY), nullptr);
}
