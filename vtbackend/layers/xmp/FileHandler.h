/// How one kind of media file keeps its metadata: where they stand in it, and how they are renewed there.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/xmp/Texts.h"
#include "vtbackend/layers/xmp/TXMPFiles.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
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
    virtual void Write(const FileChanges& inChanges) = 0;
};

/// Whoever replaces a file, saves its metadata or reads them, waits for another who does so with the same file.
/// A thread may take it once more.
class FileLock {
public:
    explicit FileLock(const File& inFile);

private:
    const std::shared_ptr<std::recursive_mutex> mMutex;  // as long as anybody has the file
    const std::lock_guard<std::recursive_mutex> mLock;
};

/// Bytes for a part of a file, which may have another length.
struct Replacement {
    std::uint64_t start, end;
    std::string bytes;
};
/// Parts follow each other as in the file. The old file stays until a whole new one takes its place.
void ReplaceParts(const File& inFile, const std::vector<Replacement>& inParts);

/// The room that a packet gets when it is written in a new place, so that the next changes fit into it.
inline constexpr std::size_t kSpareBytes = 2048;
inline constexpr std::size_t kMostBlanks = 1 << 20;  // in a place that was there before
/// What claims to be longer is not read into memory.
inline constexpr std::size_t kLongestTag = 64 << 20;

std::unique_ptr<FileHandler> OpenWaveFile(const File& inFile);
std::unique_ptr<FileHandler> OpenMP3File(const File& inFile);
std::unique_ptr<FileHandler> OpenOtherFile(const File& inFile);

}  // namespace xmp
