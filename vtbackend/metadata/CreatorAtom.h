#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <exception>

struct __XMPMeta__;

/// Which application made a file, and how to start it again on that file. Read from a file, it names any kind of
/// program: for ".jar" or ".exe", what is registered for these runs the file that it is launched on. Files come from
/// others, so a host asks the user first, and launches no such kinds.
class CreatorAtom {
public:
    class launch_failed_exception : public std::exception {};
    class invalid_creator_atom_exception : public std::exception {};
    class app_not_installed_exception : public std::exception {};

    /// The extension, with its dot, is the one that the application is registered for. Codes have four characters, the
    /// first one highest.
    CreatorAtom(const char* inExtension, const char* inInvocationFlags, std::uint32_t inApplicationCode,
                std::uint32_t inInvocationAppleEvent);
    virtual ~CreatorAtom() = default;

    /// True when all is there; else what stands before the first missing item is taken.
    bool Read(__XMPMeta__* inMeta);
    void Write(__XMPMeta__* ioMeta) const;

    vidavad::filesupport::File GetCreatorApplication() const;  // an empty one when none is registered
    bool IsCreatorInstalled() const { return GetCreatorApplication().Exists(); }
    /// Returns when the application has been started, with the flags and the path as its arguments. Flags that a file
    /// named are not among them: they could make the application do anything.
    void LaunchCreator(const vidavad::UTF16String& inPath) const;

    const vidavad::UTF8String& GetExtension() const { return mExtension; }
    const vidavad::UTF8String& GetInvocationFlags() const { return mInvocationFlags; }
    std::uint32_t GetApplicationCode() const { return mApplicationCode; }
    std::uint32_t GetInvocationAppleEvent() const { return mInvocationAppleEvent; }
    const vidavad::UTF8String& GetCreatorTool() const { return mCreatorTool; }

private:
    vidavad::UTF8String mExtension, mInvocationFlags;
    bool mAreFlagsForeign = false;
    std::uint32_t mApplicationCode, mInvocationAppleEvent;
    vidavad::UTF8String mCreatorTool;
};

namespace vtb::EditOriginal {

bool EmbedVeltoCreatorAtom(__XMPMeta__* ioMeta);
bool IsCineraInstalled();
bool LaunchCinera(const vidavad::UTF16String& inProjectPath);

}  // namespace vtb::EditOriginal
