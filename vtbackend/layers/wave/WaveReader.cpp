#include "vtbackend/layers/wave/WaveReader.h"

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/LittleEndian.h"
#include "vtbackend/layers/wave/RestingStream.h"

#include <algorithm>
#include <array>
#include <map>

namespace wave {

namespace {

using vidavad::filesupport::File;
using vidavad::filesupport::IPlatformByteStream;

constexpr std::uint64_t kFileHeaderSize = 12;  // "RIFF", size, "WAVE"
constexpr std::uint64_t kChunkHeaderSize = 8;  // id, size
constexpr std::uint64_t kLargestHeaderChunk = 65536;
constexpr std::uint64_t kMostBytesPerRead = 0x80000000;

struct ChunkHeader {
    std::uint32_t id;
    std::uint64_t size;
};

/// Finds the chunks of a file. Damage can make it step through sample data a few bytes at a time, so it reads ahead.
class ChunkIndexer {
public:
    explicit ChunkIndexer(IPlatformByteStream& inFile)
        : mFile(inFile), mLength(static_cast<std::uint64_t>(inFile.Length())) {}

    bool IsWave() {
        if (mLength < kFileHeaderSize) return false;
        const auto* header = Peek(0, kFileHeaderSize);
        const auto id = ReadNumber<std::uint32_t>(header);
        return (id == MakeChunkId("RIFF") || id == MakeChunkId("RF64")) &&
               ReadNumber<std::uint32_t>(header + 8) == MakeChunkId("WAVE");
    }

    std::vector<WaveChunk> List() {
        ReadLongSizes();
        std::vector<WaveChunk> chunks;
        std::uint64_t position = kFileHeaderSize;
        while (position + kChunkHeaderSize < mLength) {
            // The byte that fills up an odd chunk; some writers leave it out.
            if (position % 2 == 1 && *Peek(position, 1) == 0) ++position;
            const auto header = ReadHeader(position);
            position += kChunkHeaderSize;
            const auto size = std::min(header.size, mLength - position);
            if (header.id != 0 && size != 0) chunks.push_back({header.id, size, position});
            position += size;
        }
        return chunks;
    }

private:
    ChunkHeader ReadHeader(std::uint64_t inPosition) {
        const auto* bytes = Peek(inPosition, kChunkHeaderSize);
        const auto id = ReadNumber<std::uint32_t>(bytes);
        const auto longSize = mLongSizes.find(id);
        return {id, longSize != mLongSizes.end() ? longSize->second : ReadNumber<std::uint32_t>(bytes + 4)};
    }

    /// The "ds64" chunk of an RF64 file holds the sizes that need more than 32 bits.
    ///
    ///    0  u64  RIFF size      16  u64  sample count      28 + 12 x i  u32  chunk id
    ///    8  u64  data size      24  u32  table length      32 + 12 x i  u64  chunk size
    void ReadLongSizes() {
        constexpr std::uint64_t kFixedSize = 28, kEntrySize = 12;
        const auto position = kFileHeaderSize + kChunkHeaderSize;
        if (mLength < position + kFixedSize) return;
        const auto header = ReadHeader(kFileHeaderSize);
        if (header.id != MakeChunkId("ds64") || header.size < kFixedSize || header.size > kLargestHeaderChunk) return;

        std::vector<std::uint8_t> body(std::min(header.size, mLength - position));
        mFile.CurPos(static_cast<std::int64_t>(position));
        mFile.ReadBlock(body.data(), body.size());
        mLongSizes[MakeChunkId("data")] = ReadNumber<std::uint64_t>(&body[8]);
        const std::uint64_t count = ReadNumber<std::uint32_t>(&body[24]);
        if (kFixedSize + kEntrySize * count > body.size()) return;
        for (std::uint64_t i = 0; i < count; ++i) {
            const auto* entry = &body[kFixedSize + kEntrySize * i];
            mLongSizes[ReadNumber<std::uint32_t>(entry)] = ReadNumber<std::uint64_t>(entry + 4);
        }
    }

    /// The bytes stay until the next call.
    const std::uint8_t* Peek(std::uint64_t inPosition, std::uint64_t inCount) {
        if (inPosition < mAheadStart || inPosition + inCount > mAheadStart + mAheadCount) {
            mAheadCount = 0;  // should reading fail
            const auto count = std::min<std::uint64_t>(mAhead.size(), mLength - inPosition);
            mFile.CurPos(static_cast<std::int64_t>(inPosition));
            mFile.ReadBlock(mAhead.data(), count);
            mAheadStart = inPosition;
            mAheadCount = count;
        }
        return &mAhead[inPosition - mAheadStart];
    }

    IPlatformByteStream& mFile;
    const std::uint64_t mLength;
    std::map<std::uint32_t, std::uint64_t> mLongSizes;
    std::array<std::uint8_t, 4096> mAhead;
    std::uint64_t mAheadStart = 0, mAheadCount = 0;
};

WaveOpenResult ReadFormat(IPlatformByteStream& inFile, const std::vector<WaveChunk>& inChunks,
                          WaveFormatInfo& outFormat) {
    const auto chunk = std::find_if(inChunks.begin(), inChunks.end(),
                                    [](const WaveChunk& inChunk) { return inChunk.id == MakeChunkId("fmt "); });
    if (chunk == inChunks.end()) return kWaveOpen_FormatMissing;
    if (chunk->size > kLargestHeaderChunk) return kWaveOpen_FormatTooLarge;
    std::vector<std::uint8_t> bytes(chunk->size);
    inFile.CurPos(static_cast<std::int64_t>(chunk->position));
    inFile.ReadBlock(bytes.data(), bytes.size());
    return ParseWaveFormat(bytes, outFormat) ? kWaveOpen_Success : kWaveOpen_FormatUnreadable;
}

WaveOpenResult ResultOfKind(WaveFormatKind inKind) {
    switch (inKind) {
        case kWaveFormat_PCM:
        case kWaveFormat_Float:
        case kWaveFormat_AmbisonicPCM:
        case kWaveFormat_AmbisonicFloat:
            return kWaveOpen_Success;
        case kWaveFormat_ADPCM:
            return kWaveOpen_ADPCM;
        case kWaveFormat_IMAADPCM:
            return kWaveOpen_IMAADPCM;
        case kWaveFormat_ALaw:
            return kWaveOpen_ALaw;
        case kWaveFormat_MuLaw:
            return kWaveOpen_MuLaw;
        case kWaveFormat_GSM610:
            return kWaveOpen_GSM610;
        case kWaveFormat_Other:
            break;
    }
    return kWaveOpen_UnsupportedTag;
}

}  // namespace

WaveOpenResult ReadWaveChunks(IPlatformByteStream& inFile, std::vector<WaveChunk>& outChunks,
                              WaveFormatInfo& outFormat) {
    outChunks.clear();
    try {
        ChunkIndexer indexer(inFile);
        if (!indexer.IsWave()) return kWaveOpen_NotWave;
        outChunks = indexer.List();
    } catch (const std::exception&) {
        return kWaveOpen_ReadError;
    }
    try {
        return ReadFormat(inFile, outChunks, outFormat);
    } catch (const std::exception&) {
        return kWaveOpen_FormatUnreadable;
    }
}

const char* DescribeWaveOpenResult(WaveOpenResult inResult) {
    switch (inResult) {
        case kWaveOpen_Success:
            return "";
        case kWaveOpen_FileMissing:
            return "The file does not exist.";
        case kWaveOpen_NotWave:
            return "The file is not a WAVE or RF64 file.";
        case kWaveOpen_ReadError:
            return "The file could not be read.";
        case kWaveOpen_FormatMissing:
            return "The file is damaged: it does not say which audio format it has.";
        case kWaveOpen_FormatTooLarge:
        case kWaveOpen_FormatUnreadable:
            return "The file is damaged: its audio format cannot be read.";
        case kWaveOpen_ADPCM:
        case kWaveOpen_IMAADPCM:
            return "The file is compressed as ADPCM, which is not supported.";
        case kWaveOpen_ALaw:
            return "The file is compressed as A-law, which is not supported.";
        case kWaveOpen_MuLaw:
            return "The file is compressed as mu-law, which is not supported.";
        case kWaveOpen_GSM610:
            return "The file is compressed as GSM 6.10, which is not supported.";
        case kWaveOpen_UnsupportedTag:
            break;
    }
    return "The audio format of the file is not supported.";
}

WaveReader::WaveReader() = default;
WaveReader::~WaveReader() = default;

std::unique_ptr<WaveReader> WaveReader::Open(const vidavad::UTF16String& inPath, WaveOpenResult& outResult,
                                             std::uint16_t& outFormatTag) {
    std::unique_ptr<WaveReader> reader(new WaveReader);
    outResult = reader->Load(inPath);
    outFormatTag = reader->mFormat.formatTag;
    if (outResult != kWaveOpen_Success) reader.reset();
    return reader;
}

WaveOpenResult WaveReader::Load(const vidavad::UTF16String& inPath) {
    const File file(inPath);
    if (!file.Exists()) return kWaveOpen_FileMissing;
    std::unique_ptr<IPlatformByteStream> stream;
    try {
        stream = std::make_unique<IPlatformByteStream>(file);
    } catch (const std::exception&) {
        return kWaveOpen_ReadError;
    }
    std::vector<WaveChunk> chunks;
    if (const auto result = ReadWaveChunks(*stream, chunks, mFormat); result != kWaveOpen_Success) return result;
    mStream = std::make_unique<RestingStream>(file, std::move(stream));
    SortChunks(chunks);
    ChooseEncoding();
    return ResultOfKind(mFormat.kind);
}

void WaveReader::SortChunks(const std::vector<WaveChunk>& inChunks) {
    constexpr std::array kWithoutMeaning{MakeChunkId("fmt "), MakeChunkId("ds64"), MakeChunkId("JUNK"),
                                         MakeChunkId("JUNQ"), MakeChunkId("FLLR")};
    for (const auto& chunk : inChunks) {
        if (chunk.id == MakeChunkId("data")) {
            mDataChunks.push_back(chunk);
            mDataBytes += chunk.size;
        } else if (std::find(kWithoutMeaning.begin(), kWithoutMeaning.end(), chunk.id) == kWithoutMeaning.end()) {
            mChunks.push_back(chunk);
        }
    }
}

void WaveReader::ChooseEncoding() {
    const bool isFloat = mFormat.kind == kWaveFormat_Float || mFormat.kind == kWaveFormat_AmbisonicFloat;
    mEncoding = isFloat ? kWaveEncoding_Float : kWaveEncoding_Integer;
    if (mFormat.kind == kWaveFormat_PCM) {
        if (mFormat.bytesPerSample == 4 && mFormat.bitsPerSample == 24) {
            mEncoding = kWaveEncoding_FloatIn24BitRange;
            mFormat.bitsPerSample = 32;
        } else if (mFormat.bitsPerSample == 32 && mFormat.extraBytes == std::vector<std::uint8_t>{1, 0}) {
            mEncoding = kWaveEncoding_FloatIn16BitRange;
        }
    }
    if (mFormat.bytesPerSample == 0) mFormat.bytesPerSample = mFormat.bitsPerSample / 8;
}

std::uint64_t WaveReader::GetDataPosition() const {
    return mDataChunks.empty() ? 0 : mDataChunks.front().position;
}

std::int64_t WaveReader::GetSampleCount() const {
    if (mFormat.channels == 0 || mFormat.bytesPerSample == 0) return 0;
    return static_cast<std::int64_t>(mDataBytes / GetChannelCount() / mFormat.bytesPerSample);
}

bool WaveReader::ReadChunkBytes(const WaveChunk& inChunk, std::uint64_t inOffset, std::uint64_t inCount,
                                void* outBytes) {
    const bool isInside = inOffset <= inChunk.size && inCount <= inChunk.size - inOffset;
    return isInside && ReadAt(inChunk.position + inOffset, outBytes, inCount);
}

bool WaveReader::ReadDataBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) {
    if (inOffset < 0 || inCount < 0 || !outBytes) return false;
    auto* bytes = static_cast<std::uint8_t*>(outBytes);
    auto offset = static_cast<std::uint64_t>(inOffset);
    auto remaining = static_cast<std::uint64_t>(inCount);
    for (const auto& chunk : mDataChunks) {
        if (offset >= chunk.size) {
            offset -= chunk.size;
            continue;
        }
        while (remaining > 0 && offset < chunk.size) {
            const auto count = std::min({remaining, chunk.size - offset, kMostBytesPerRead});
            if (!ReadAt(chunk.position + offset, bytes, count)) return false;
            bytes += count;
            offset += count;
            remaining -= count;
        }
        offset = 0;
        if (remaining == 0) return true;
    }
    return remaining == 0;
}

bool WaveReader::ReadFloats(std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& outChannels,
                            std::int64_t& outRead) {
    constexpr std::int64_t kFramesPerStep = 4096;
    outRead = 0;
    const WaveSampleConverter convert = SelectConverter();
    if (!convert || inStart < 0) return false;
    const std::int64_t frameSize = std::int64_t{GetBytesPerSample()} * GetChannelCount();
    const std::int64_t end =
        std::clamp<std::int64_t>(GetSampleCount() - inStart, 0, std::max<std::int64_t>(inCount, 0));
    const std::size_t channels = std::min<std::size_t>(outChannels.size(), GetChannelCount());
    mFrames.resize(static_cast<std::size_t>(std::min(end, kFramesPerStep) * frameSize));
    while (outRead < end) {
        const std::int64_t count = std::min(kFramesPerStep, end - outRead);
        if (!ReadDataBytes((inStart + outRead) * frameSize, count * frameSize, mFrames.data())) return false;
        for (std::size_t channel = 0; channel < channels; ++channel)
            if (outChannels[channel])
                convert(mFrames.data() + channel * GetBytesPerSample(), GetChannelCount(),
                        static_cast<std::uint64_t>(count), outChannels[channel] + outRead);
        outRead += count;
    }
    return true;
}

bool WaveReader::ReadAt(std::uint64_t inPosition, void* outBytes, std::uint64_t inCount) {
    try {
        mStream->Read(static_cast<std::int64_t>(inPosition), outBytes, inCount);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

}  // namespace wave
