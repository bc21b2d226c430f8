/// What the source files of FileSupport.h share: paths taken apart, and calls of the system whose trouble becomes a
/// file_exception.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <sys/stat.h>

namespace vidavad::filesupport {

[[noreturn]] void Fail(const UTF8String& inWhat, int inErrno);
[[noreturn]] void Fail(const char* inAction, const UTF16String& inPath, int inErrno);

/// The path as the system calls take it. A zero inside would cut it short and name another file.
UTF8String SystemPath(const char* inAction, const UTF16String& inPath);
/// 0 or the error; never throws.
int QueryStatus(const UTF16String& inPath, struct stat& outStatus);
struct stat StatusOf(const char* inAction, const UTF16String& inPath);

bool HasNoWriteBit(const struct stat& inStatus);
/// The system lets a file without write permission be deleted, replaced and, for some users, written. People who
/// protect a file expect that nothing here does.
void RefuseReadOnly(const char* inAction, const UTF16String& inPath);

constexpr mode_t kPrivateRights = 0600;

/// As the system's own open, but the numbers of the standard streams stay free. A program may have been started without
/// these, and what it tells there would land in the file.
int OpenDescriptor(const char* inPath, int inFlags, mode_t inRights = 0);

/// 0 or the error. File systems that cannot do it are used without.
int SyncDescriptor(int inDescriptor);
/// A file's contents, or the names in a folder.
void BringToDisk(const UTF16String& inPath, int (*inSync)(int inDescriptor) = SyncDescriptor);

UTF16String ParentPath(const UTF16String& inPath);
UTF16String LastName(const UTF16String& inPath);
UTF16String Join(const UTF16String& inFolder, const UTF16String& inName);
/// Where the links lead that the path ends in, also when nothing is there yet. Links to its folders stay.
UTF16String FollowLinks(const UTF16String& inPath);

}  // namespace vidavad::filesupport
