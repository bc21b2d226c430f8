/// How one kind of media file keeps its metadata.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/xmp/TXMPFiles.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace xmp {

using vidavad::filesupport::File;

/// What is to be written into a file when it is closed. What is not set stays.
struct FileChanges {
    std::optional<TXMPMeta> packet;
    std::optional<std::vector<TXMPAlbumArt>> images;
};

/// All may throw file_exception and XMP_Error.
class FileHandler {
public:
    virtual ~FileHandler() = default;
    virtual std::string ReadPacket() = 0;  // empty without one
    virtual std::vector<TXMPAlbumArt> ReadImages() { return {}; }
    virtual bool CanWrite(std::size_t inPacketSize) const = 0;
    virtual void Write(const FileChanges& inChanges) = 0;
};

/// Puts bytes in the place of a part of the file. The old file stays until a whole new one takes its place.
void ReplaceRange(const File& inFile, std::int64_t inStart, std::int64_t inEnd, const std::string& inBytes);

/// The room that a packet gets when it is written in a new place, so that the next changes fit into it.
inline constexpr std::size_t kSpareBytes = 2048;

std::unique_ptr<FileHandler> OpenWaveFile(const File& inFile);
std::unique_ptr<FileHandler> OpenMP3File(const File& inFile);
std::unique_ptr<FileHandler> OpenOtherFile(const File& inFile);

}  // namespace xmp
