/// Numbers and texts in the marker chunks of media files.
#pragma once

#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <bit>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <vector>

namespace vtb {

using MetadataResourcePtr = boost::intrusive_ptr<MetadataResource>;
using MetadataResourceList = std::list<MetadataResourcePtr>;

/// Reads a chunk that may end anywhere and say anything.
class ChunkReader {
public:
    ChunkReader(const MetadataResource& inChunk, std::endian inOrder) : mChunk(inChunk), mOrder(inOrder) {}

    // None when the chunk ends before.
    std::optional<std::uint32_t> GetNumber(std::int64_t inOffset, int inSize) const;
    std::optional<std::string> GetText(std::int64_t inOffset, std::int64_t inSize) const;  // also an empty one

private:
    const MetadataResource& mChunk;
    const std::endian mOrder;
};

/// Builds a chunk: four characters, the size of what follows, and that.
class ChunkWriter {
public:
    ChunkWriter(const char* inCode, std::endian inOrder);

    void Add(std::uint32_t inNumber, int inSize);
    void Add(const std::string& inBytes) { mBytes.insert(mBytes.end(), inBytes.begin(), inBytes.end()); }
    void AddZeros(std::size_t inCount) { mBytes.resize(mBytes.size() + inCount); }
    /// Takes the place in the file that inOld had, which may be null.
    MetadataResourcePtr Finish(const vidavad::utility::Guid& inTypeID, const MetadataResourcePtr& inOld);

private:
    void Write(std::size_t inOffset, std::uint32_t inNumber, int inSize);

    const std::endian mOrder;
    std::vector<std::uint8_t> mBytes;
};

/// The four characters at an offset of a chunk of this type, or nothing.
std::string GetChunkCode(MetadataResource& inResource, const vidavad::utility::Guid& inTypeID,
                         std::int64_t inOffset = 0);

/// At most so many bytes of a UTF-8 text, cut between characters.
std::string ShortenText(const std::string& inText, std::size_t inMostBytes);

}  // namespace vtb
