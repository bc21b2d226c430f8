/// How one kind of media file keeps its metadata: where they stand in it, and how they are renewed there.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/xmp/Texts.h"
#include "vtbackend/layers/xmp/TXMPFiles.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace xmp {

using vidavad::filesupport::File;

/// What is to be written into a file when it is closed. What is not set stays.
struct FileChanges {
    std::optional<TXMPMeta> packet;
    Texts texts;  // with the packet: those that stand outside of it, and no others
    std::optional<std::vector<TXMPAlbumArt>> images;
};

/// All may throw file_exception and XMP_Error. What a handler knows of its file is what it found when it was made.
class FileHandler {
public:
    virtual ~FileHandler() = default;
    virtual std::string ReadPacket() = 0;     // empty without one
    virtual Texts ReadTexts() { return {}; }  // outside the packet
    virtual std::vector<TXMPAlbumArt> ReadImages() { return {}; }
    virtual bool CanWrite(const FileChanges& inChanges) const = 0;
    using Step = std::function<void()>;
    using Change = std::function<void(const Step& inStep)>;
    /// inChange gets the step that changes the file itself, and calls it when nobody else has the file open.
    virtual void Write(const FileChanges& inChanges, const Change& inChange) = 0;
};

/// What threads of this program do with one file at a time. Each may take it once more, and who reads may go on to
/// change it, but not two of them.
class FileLock {
public:
    enum Use {
        kRead,     ///< beside others, also while a change is prepared
        kPrepare,  ///< a change: one at a time
        kChange    ///< the file itself, with nobody beside
    };
    FileLock(const File& inFile, Use inUse);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    struct Users;
    static std::shared_ptr<Users> GetUsers(const File& inFile);

    const std::shared_ptr<Users> mUsers;  // as long as anybody has the file
    const Use mUse;
};

/// Bytes for a part of a file, which may have another length.
struct Replacement {
    std::uint64_t start, end;
    std::string bytes;
};
/// Parts follow each other as in the file. The old file stays until a whole new one takes its place, which is the step.
void ReplaceParts(const File& inFile, const std::vector<Replacement>& inParts, const FileHandler::Change& inChange);

/// The room that a packet gets when it is written in a new place, so that the next changes fit into it.
inline constexpr std::size_t kSpareBytes = 2048;
inline constexpr std::size_t kMostBlanks = 1 << 20;  // in a place that was there before
/// What claims to be longer is not read into memory.
inline constexpr std::size_t kLongestTag = 64 << 20;

std::unique_ptr<FileHandler> OpenWaveFile(const File& inFile);
std::unique_ptr<FileHandler> OpenMP3File(const File& inFile);
std::unique_ptr<FileHandler> OpenOtherFile(const File& inFile);

}  // namespace xmp
