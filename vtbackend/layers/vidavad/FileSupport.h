/// Files, folders, byte streams and volumes.
#pragma once

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/date_time/posix_time/posix_time_types.hpp>

#include <cstdint>
#include <functional>
#include <vector>

namespace vidavad::filesupport {

class file_exception : public config::lum_exception {  // every trouble with files and paths
public:
    file_exception(UTF8String inText, int inErrno) : lum_exception(std::move(inText)), mErrno(inErrno) {}
    int GetErrno() const { return mErrno; }

private:
    int mErrno;
};

class Dir;

class File {  // a path; no handle
public:
    File() = default;  // FullPath() empty, Exists() false
    explicit File(const UTF16String& inPath, int inStorageType = 0);
    File(const Dir& inFolder, const UTF16String& inName);
    /// One that nobody but this user may read when it is made. What already has its name must be a file of this user's,
    /// and no link.
    static File Private(const UTF16String& inPath);
    bool Exists() const;                        // an existing file, not a folder
    void Create(bool inEmptyExisting = false);  // makes it when missing
    void Delete();
    void Rename(const UTF16String& inNewName);  // within its folder; this object follows
    /// Takes the target's place in one step, once it is on the disk; this object follows. The target keeps its
    /// permissions and, where the system allows it, its owner; a private one is private from then on. Of a link, the
    /// file that it leads to is replaced, unless the target is private.
    void Replace(const File& inTarget);
    void BringToDisk() const;      // returns when all that was written into it so far is there
    void BringNameToDisk() const;  // the same for the names in its folder, also where these may not be listed
    /// The disk gets the room of these bytes back; they are zeros from then on. False where disks can't.
    bool MakeHole(std::int64_t inPosition, std::int64_t inCount) const;
    std::int64_t Size() const;
    std::int64_t SizeOnDisk() const;            // without its holes
    boost::posix_time::ptime Modified() const;  // UTC, microseconds
    bool IsReadOnly() const;                    // no write bit set
    bool IsFreeToWrite() const;                 // neither protected nor open in a stream; asking disturbs nobody
    bool IsOwn() const;                         // a regular file of the user who new files there belong to, and no link
    struct Identity {                           // of the file itself, whatever its name
        std::uint64_t device = 0, number = 0;
        auto operator<=>(const Identity&) const = default;
    };
    Identity GetIdentity() const;  // zeros when there is none
    UTF16String FullPath() const;
    UTF16String GetName() const;       // with extension
    UTF16String GetTitle() const;      // without
    UTF16String GetExtension() const;  // with its dot, empty when none
    Dir Parent() const;
    bool operator==(const File& inOther) const { return mPath == inOther.mPath; }

private:
    friend class SafeSave;

    UTF16String mPath;
    bool mIsPrivate = false;
};

class Dir {
public:
    Dir() = default;
    explicit Dir(const UTF16String& inPath, int inStorageType = 0);
    Dir(const Dir& inParent, const UTF16String& inName);
    static Dir AppDir();  // folder of the program
    bool Exists() const;
    void Create();                 // the parent must exist
    void Delete();                 // must be empty
    UTF16String FullPath() const;  // no separator at its end, but "/" for the root
    UTF16String GetName() const;
    Dir Parent() const;
    bool IsTopLevel() const;
    std::vector<File> GetFiles() const;  // iteration, sorted by name
    std::vector<Dir> GetDirs() const;
    bool operator==(const Dir&) const = default;

private:
    UTF16String mPath;
};

/// A folder that is missing beside the program is looked for in the folder "vtbackend" beside the library.
namespace commondirs {
Dir UserCacheDir();  // $XDG_CACHE_HOME or ~/.cache
Dir PluginsDir();    // AppDir/Plug-Ins
Dir ResourcesDir();  // AppDir/Resources
enum Kind { kAppDir, kUserCacheDir, kPluginsDir, kResourcesDir };
Dir Get(Kind);
void Set(Kind, const Dir&);  // for the host and the tests; an empty one takes it back
}  // namespace commondirs

enum : std::uint32_t {
    kOpen_Exclusive = 1,
    kOpen_Shared = 2,
    kOpen_Regardless = 4  // reads beside its own exclusive stream
};

class PlatformByteStream {  // an open file
public:
    PlatformByteStream(const PlatformByteStream&) = delete;
    PlatformByteStream& operator=(const PlatformByteStream&) = delete;
    std::int64_t Length() const;
    std::int64_t CurPos() const { return mPosition; }  // its own: moving it costs no call of the system
    void CurPos(std::int64_t inPosition);              // may lie past the end
    void Close();                                      // reports what close reports

protected:
    PlatformByteStream(const File& inFile, int inMode, std::uint32_t inFlags);
    ~PlatformByteStream();  // closes, never throws

    const File mFile;
    int mDescriptor;
    std::int64_t mPosition = 0;
};

class IPlatformByteStream : public PlatformByteStream {  // I for input
public:
    explicit IPlatformByteStream(const File&, std::uint32_t inFlags = kOpen_Shared);
    void ReadBlock(void* outBytes, std::uint64_t inCount);  // all of them or file_exception
    /// At a position, and only what the system has in memory: it waits for no disk. False unless that is all of them.
    bool ReadFromMemory(std::int64_t inPosition, void* outBytes, std::size_t inCount) const;
    /// The open file as it is called now, for somebody may have renamed or moved it. One without a name can be opened
    /// by this as long as the stream is open.
    File GetFile() const;
};

class OPlatformByteStream : public PlatformByteStream {  // O for output
public:
    explicit OPlatformByteStream(const File&, std::uint32_t inFlags = kOpen_Shared);
    void WriteBlock(const void* inBytes, std::uint64_t inCount);
    void SetLength(std::int64_t inLength);  // cuts the file, or lengthens it with zeros
    void BringToDisk();                     // returns when all that was written is there
};

/// Gathers small writes, and hands them on in whole blocks of the file. Doesn't own the stream.
class BufferedByteStream {
public:
    BufferedByteStream(OPlatformByteStream&, std::size_t inBufferSize, std::size_t inBlockSize);
    ~BufferedByteStream();  // flushes, never throws
    void WriteBlock(const void* inBytes, std::uint64_t inCount);
    std::int64_t CurPos() const;
    void CurPos(std::int64_t inPosition);
    void Flush();

private:
    std::size_t WholeBlocks() const;
    void WriteOut(std::size_t inCount);

    OPlatformByteStream& mStream;
    const std::size_t mBlockSize;
    std::vector<char> mBuffer;
    std::size_t mFilled = 0;
    std::int64_t mStart;  // position in the file of the first byte held
};

/// Writes a file beside its target and puts it in place as a whole, so that the target always holds what one save
/// wrote, however many there are at a time. Every program knows of it until it goes or its own program dies: then the
/// next save of the same target deletes what it left.
class SafeSave {
public:
    explicit SafeSave(const File& inTarget);
    SafeSave(const SafeSave&) = delete;
    SafeSave& operator=(const SafeSave&) = delete;
    ~SafeSave();                               // not committed: removes the temporary file
    const File& GetTempFile() const;           // in the target's folder, free name, not yet made, private
    void Commit();                             // puts it in place of the target
    void LeaveTempFile() { mIsOurs = false; }  // it stays, and is the caller's

private:
    const File mTarget, mTemporary;
    const int mMarkedFolder;
    bool mIsOurs = true;
};

/// Paths are bytes to the system. Those that are not UTF-8 become lone surrogates and back, so every name survives;
/// everything that hands a path to the system goes through these two.
UTF8String ToNativePath(const UTF16String&);
UTF16String FromNativePath(const UTF8String&);

}  // namespace vidavad::filesupport

namespace vidavad::utility {
struct FileUtils {
    static constexpr char16_t kFilePathSeparator_WIN = u'\\';
    static constexpr char16_t kFilePathSeparator = u'/';  // what paths are built with
    static UTF16String UniqueFileName(const UTF16String& inPath);
    static std::uint64_t GetVolumeFreeSpace(const UTF16String& inPath);  // bytes; throws file_exception
    static std::uint64_t GetVolumeSize(const UTF16String& inPath);
    /// Phones and some clouds don't tell their size: they count as huge, and refuse when they are full.
    struct Volume {
        UTF16String root;
        std::uint64_t size, free;
        bool isRemote;
        bool hasLongFiles = true;  // of 4 GiB and more
    };
    static Volume GetVolume(const UTF16String& inPath);                     // root with a separator at its end
    static Volume GetRealVolume(const UTF16String& inPath);                 // what the system says
    static void SetVolumeQuery(std::function<Volume(const UTF16String&)>);  // stands in for the system; empty: none
};
}  // namespace vidavad::utility
