#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/wave/LittleEndian.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include <algorithm>
#include <cstdint>
#include <limits>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;
using wave::WaveChunk;

constexpr std::uint32_t kPacketChunk = wave::MakeChunkId("_PMX"), kPaddingChunk = wave::MakeChunkId("JUNK"),
                        kLargeSizesChunk = wave::MakeChunkId("ds64"), kLargeFile = wave::MakeChunkId("RF64");
constexpr std::uint64_t kChunkHeader = 8, kSizeInHeader = 4;

std::string ToBytes(std::uint64_t inNumber, int inSize) {
    std::string bytes;
    for (int i = 0; i < inSize; ++i) bytes += static_cast<char>(inNumber >> 8 * i);
    return bytes;
}

std::uint64_t ReadNumber(IPlatformByteStream& ioFile, std::uint64_t inPosition, int inSize) {
    std::uint8_t bytes[8] = {};
    ioFile.CurPos(static_cast<std::int64_t>(inPosition));
    ioFile.ReadBlock(bytes, static_cast<std::uint64_t>(inSize));
    return wave::ReadNumber<std::uint64_t>(bytes);
}

/// A packet that fits goes into the place of the old one, filled up with blanks. Another is appended, and only then do
/// the file's sizes count it, and only then is the old one given up: whenever this ends, the file is whole, and its
/// newest packet comes last.
class WaveFile : public FileHandler {
public:
    explicit WaveFile(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        wave::WaveFormatInfo format;
        std::vector<WaveChunk> chunks;
        wave::ReadWaveChunks(stream, chunks, format);
        for (const WaveChunk& chunk : chunks) {
            if (chunk.id == kPacketChunk) mPackets.push_back(chunk);
            if (chunk.id == kLargeSizesChunk) mLargeSizes = chunk.position;
        }
        mIsLarge = ReadNumber(stream, 0, 4) == kLargeFile && mLargeSizes;
        mLength = static_cast<std::uint64_t>(stream.Length());
        const std::uint64_t size = mIsLarge ? ReadNumber(stream, mLargeSizes, 8) : ReadNumber(stream, kSizeInHeader, 4);
        mEnd = size + kChunkHeader;
        ForgetInterruptedSave(stream);
    }

    std::string ReadPacket() override {
        if (mPackets.empty()) return {};
        const WaveChunk& chunk = mPackets.back();
        std::string packet(chunk.size, '\0');
        IPlatformByteStream stream(mFile);
        stream.CurPos(static_cast<std::int64_t>(chunk.position));
        stream.ReadBlock(packet.data(), packet.size());
        return packet;
    }

    bool CanWrite(std::size_t inPacketSize) const override {
        return FitsInPlace(inPacketSize) || (IsFinished() && HasRoomFor(inPacketSize + kSpareBytes + kChunkHeader + 1));
    }

    void Write(const FileChanges& inChanges) override {
        if (!inChanges.packet) return;
        const std::size_t size = inChanges.packet->Serialize().size();
        OPlatformByteStream stream(mFile);
        if (mHasInterruptedSave) stream.SetLength(static_cast<std::int64_t>(mLength));
        if (FitsInPlace(size)) {
            WriteAt(stream, mPackets.back().position, inChanges.packet->Serialize(mPackets.back().size));
            stream.Close();
            return;
        }
        if (!CanWrite(size))
            throw XMP_Error(XMP_Error::kFileTrouble,
                            "The file is still being written, or has no room for the metadata");
        const std::size_t padded = (size + kSpareBytes + 1) / 2 * 2;
        Append(stream, inChanges.packet->Serialize(padded));
        stream.Close();
    }

private:
    /// A save that ended before the sizes counted its packet left it, perhaps in part, behind the end of the whole.
    void ForgetInterruptedSave(IPlatformByteStream& ioStream) {
        const std::uint64_t start = mEnd + mEnd % 2;
        if (start >= mLength || mLength - start < kChunkHeader || ReadNumber(ioStream, start, 4) != kPacketChunk)
            return;
        const std::uint64_t size = ReadNumber(ioStream, start + 4, 4);
        if (start + kChunkHeader + size < mLength) return;
        mHasInterruptedSave = true;
        mLength = mEnd;
        std::erase_if(mPackets, [&](const WaveChunk& inChunk) { return inChunk.position > mEnd; });
    }

    bool FitsInPlace(std::size_t inPacketSize) const {
        return !mPackets.empty() && mPackets.back().size >= inPacketSize;
    }

    /// Some programs leave out the last byte that fills up an odd chunk, or count it.
    bool IsFinished() const { return mEnd == mLength || mEnd + mEnd % 2 == mLength || mEnd == mLength + mLength % 2; }

    bool HasRoomFor(std::uint64_t inBytes) const {
        return mIsLarge || mLength + 1 + inBytes <= std::numeric_limits<std::uint32_t>::max();
    }

    static void WriteAt(OPlatformByteStream& ioStream, std::uint64_t inPosition, const std::string& inBytes) {
        ioStream.CurPos(static_cast<std::int64_t>(inPosition));
        ioStream.WriteBlock(inBytes.data(), inBytes.size());
    }

    void Append(OPlatformByteStream& ioStream, const std::string& inPacket) {
        const std::uint64_t start = mLength + mLength % 2;
        try {
            WriteAt(ioStream, start, ToBytes(kPacketChunk, 4) + ToBytes(inPacket.size(), 4) + inPacket);
        } catch (...) {
            ioStream.SetLength(static_cast<std::int64_t>(mLength));
            throw;
        }
        const std::uint64_t size = start + inPacket.size();  // the header of the whole is as long as this chunk's
        if (mIsLarge) {
            WriteAt(ioStream, mLargeSizes, ToBytes(size, 8));
        } else {
            WriteAt(ioStream, kSizeInHeader, ToBytes(size, 4));
        }
        for (const WaveChunk& old : mPackets) WriteAt(ioStream, old.position - kChunkHeader, ToBytes(kPaddingChunk, 4));
    }

    const File mFile;
    std::vector<WaveChunk> mPackets;
    std::uint64_t mLargeSizes = 0;  // where the 64-bit sizes lie
    bool mIsLarge = false;
    std::uint64_t mLength = 0;  // of the file
    std::uint64_t mEnd = 0;     // as its header says
    bool mHasInterruptedSave = false;
};

}  // namespace

std::unique_ptr<FileHandler> OpenWaveFile(const File& inFile) {
    return std::make_unique<WaveFile>(inFile);
}

}  // namespace xmp
