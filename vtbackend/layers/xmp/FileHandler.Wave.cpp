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
constexpr std::uint64_t kFirstChunk = 20;  // where its contents begin; padding there is room for 64-bit sizes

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

/// A packet goes beside the one that is there: into a place that an earlier one gave up, filled up with blanks, or
/// behind the whole, whose sizes then count it. Each step is on the disk before the next, and the last gives up the old
/// packet: wherever a power failure ends this, the file is whole and has a whole packet.
class WaveFile : public FileHandler {
public:
    explicit WaveFile(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        wave::WaveFormatInfo format;
        std::vector<WaveChunk> chunks;
        wave::ReadWaveChunks(stream, chunks, format);
        for (const WaveChunk& chunk : chunks) {
            if (chunk.id == kPacketChunk) mPackets.push_back(chunk);
            if (chunk.id == kPaddingChunk && chunk.position > kFirstChunk) mPadding.push_back(chunk);
            if (chunk.id == kLargeSizesChunk) mLargeSizes = chunk.position;
        }
        mIsLarge = ReadNumber(stream, 0, 4) == kLargeFile && mLargeSizes;
        mLength = static_cast<std::uint64_t>(stream.Length());
        const std::uint64_t size = mIsLarge ? ReadNumber(stream, mLargeSizes, 8) : ReadNumber(stream, kSizeInHeader, 4);
        mEnd = size + kChunkHeader;
        ForgetInterruptedSave(stream);
        std::erase_if(mPadding, [this](const WaveChunk& inChunk) {
            return inChunk.isCut || inChunk.position + inChunk.size > mEnd;
        });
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
        return FitsInPlace(inPacketSize) || FindPadding(inPacketSize) || CanAppend(inPacketSize);
    }

    void Write(const FileChanges& inChanges) override {
        if (!inChanges.packet) return;
        const std::size_t size = inChanges.packet->Serialize().size();
        if (!CanWrite(size))
            throw XMP_Error(XMP_Error::kFileTrouble,
                            "The file is still being written, or has no room for the metadata");
        const WaveChunk* const place = FindPadding(size);
        if (!place && !CanAppend(size)) {
            const auto start = static_cast<std::int64_t>(mPackets.back().position);
            const std::string packet = inChanges.packet->Serialize(mPackets.back().size);
            return ReplaceRange(mFile, start, start + std::ssize(packet), packet);
        }
        OPlatformByteStream stream(mFile);
        if (mHasInterruptedSave) stream.SetLength(static_cast<std::int64_t>(mLength));
        if (place) {
            WriteAt(stream, place->position, inChanges.packet->Serialize(place->size));
            stream.BringToDisk();
            WriteAt(stream, place->position - kChunkHeader, ToBytes(kPacketChunk, 4));
        } else {
            Append(stream, inChanges.packet->Serialize((size + kSpareBytes + 1) / 2 * 2));
        }
        stream.BringToDisk();
        for (const WaveChunk& old : mPackets) WriteAt(stream, old.position - kChunkHeader, ToBytes(kPaddingChunk, 4));
        if (!mPackets.empty()) stream.BringToDisk();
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

    /// The smallest that is large enough.
    const WaveChunk* FindPadding(std::size_t inPacketSize) const {
        const WaveChunk* found = nullptr;
        for (const WaveChunk& chunk : mPadding)
            if (chunk.size >= inPacketSize && (!found || chunk.size < found->size)) found = &chunk;
        return found;
    }

    bool CanAppend(std::size_t inPacketSize) const {
        return IsFinished() && HasRoomFor(inPacketSize + kSpareBytes + kChunkHeader + 1);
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
        ioStream.BringToDisk();
        const std::uint64_t size = start + inPacket.size();  // the header of the whole is as long as this chunk's
        if (mIsLarge) {
            WriteAt(ioStream, mLargeSizes, ToBytes(size, 8));
        } else {
            WriteAt(ioStream, kSizeInHeader, ToBytes(size, 4));
        }
    }

    const File mFile;
    std::vector<WaveChunk> mPackets;
    std::vector<WaveChunk> mPadding;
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
