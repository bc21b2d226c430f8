/*
 * Reads and builds the bytes of chunks in either byte order. The reader gives none instead of a
 * partial value where the bytes can't be had. The writer starts with a code and an empty size,
 * grows as values are added, and stores the size in Finish.
 */
#include "vtbackend/metadata/ChunkBytes.h"

namespace vtb {

namespace {

constexpr std::int64_t kCodeLength = 4, kSizeOffset = 4, kHeader = 8;

// For 0x1234 in two bytes, big-endian order has 0x12 first with a shift of 8, little-endian order
// has 0x34 first with a shift of 0.
int GetShift(std::endian inOrder, int inByte, int inSize) {
    return 8 * (inOrder == std::endian::little ? inByte : inSize - 1 - inByte);
}

}  // namespace

std::optional<std::uint32_t> ChunkReader::GetNumber(std::int64_t inOffset, int inSize) const {
    // inSize must not exceed 4, for the sake of the buffer and the result.
    std::uint8_t bytes[4];
    if (!mChunk.ReadBytes(inOffset, inSize, bytes)) return {};
    std::uint32_t number = 0;
    for (int i = 0; i < inSize; ++i) number |= std::uint32_t(bytes[i]) << GetShift(mOrder, i, inSize);
    return number;
}

std::optional<std::string> ChunkReader::GetText(std::int64_t inOffset, std::int64_t inSize) const {
    // Holds at any offset, even behind the end of the chunk.
    if (inSize == 0) return std::string();
    // What a size says is no reason to set memory aside.
    if (inSize < 0 || static_cast<std::uint64_t>(inSize) > mChunk.GetSize()) return {};
    std::string text(static_cast<std::size_t>(inSize), '\0');
    if (!mChunk.ReadBytes(inOffset, inSize, text.data())) return {};
    return text;
}

ChunkWriter::ChunkWriter(const char* inCode, std::endian inOrder) : mOrder(inOrder) {
    Add(std::string(inCode));
    AddZeros(kHeader - kCodeLength);  // the size, when it is known
}

void ChunkWriter::Write(std::size_t inOffset, std::uint32_t inNumber, int inSize) {
    for (int i = 0; i < inSize; ++i)
        mBytes[inOffset + static_cast<std::size_t>(i)] =
            static_cast<std::uint8_t>(inNumber >> GetShift(mOrder, i, inSize));
}

void ChunkWriter::Add(std::uint32_t inNumber, int inSize) {
    mBytes.resize(mBytes.size() + static_cast<std::size_t>(inSize));
    Write(mBytes.size() - static_cast<std::size_t>(inSize), inNumber, inSize);
}

MetadataResourcePtr ChunkWriter::Finish(const vidavad::utility::Guid& inTypeID, const MetadataResourcePtr& inOld) {
    // The header doesn't count: a chunk of 30 bytes stores 22.
    Write(kSizeOffset, static_cast<std::uint32_t>(mBytes.size() - kHeader), 4);
    const boost::intrusive_ptr<MetadataResourceBuffer> chunk =
        new MetadataResourceBuffer(inTypeID, mBytes.data(), mBytes.size());
    if (inOld) chunk->SetLocationHint(inOld->GetLocationHint());
    return chunk;
}

std::string GetChunkCode(MetadataResource& inResource, const vidavad::utility::Guid& inTypeID, std::int64_t inOffset) {
    if (inResource.GetTypeID() != inTypeID) return {};
    return ChunkReader(inResource, std::endian::little).GetText(inOffset, kCodeLength).value_or("");
}

std::string ShortenText(const std::string& inText, std::size_t inMostBytes) {
    if (inText.size() <= inMostBytes) return inText;
    const auto isInsideCharacter = [](char inByte) { return (static_cast<unsigned char>(inByte) & 0xC0) == 0x80; };
    // inText[end] is the first byte to go. While it continues a character, the cut moves back: for
    // one letter and a three-byte character, a limit of 3 leaves 1 byte.
    std::size_t end = inMostBytes;
    while (end > 0 && isInsideCharacter(inText[end])) --end;
    return inText.substr(0, end);
}

}  // namespace vtb
