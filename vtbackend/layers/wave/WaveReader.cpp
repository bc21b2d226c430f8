#include "vtbackend/layers/wave/WaveReader.h"

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/LittleEndian.h"
#include "vtbackend/layers/wave/RestingStream.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

namespace wave {

namespace {

using vidavad::filesupport::File;
using vidavad::filesupport::IPlatformByteStream;

constexpr std::uint64_t kFileHeaderSize = 12;  // "RIFF", size, "WAVE"
constexpr std::uint64_t kLargestHeaderChunk = 65536;
constexpr std::uint64_t kMostBytesPerRead = 0x80000000;

constexpr std::uint32_t kUnknownSize = 0xFFFFFFFF;
/// Others who write into a pipe tell as many whole frames as fit in this.
constexpr std::uint32_t kSizeOfPipe = 0x7FFFF000, kLargestFrame = 0xFFFF;

constexpr std::uint32_t kDataChunk = MakeChunkId("data"), kLongSizesChunk = MakeChunkId("ds64");
constexpr std::array kCommonChunks{
    kDataChunk,          kLongSizesChunk,     MakeChunkId("fmt "), MakeChunkId("fact"), MakeChunkId("LIST"),
    MakeChunkId("JUNK"), MakeChunkId("bext"), MakeChunkId("cue "), MakeChunkId("_PMX"), MakeChunkId("iXML"),
    MakeChunkId("id3 "), MakeChunkId("ID3 "), MakeChunkId("smpl"), MakeChunkId("inst"), MakeChunkId("plst"),
    MakeChunkId("cart"), MakeChunkId("axml"), MakeChunkId("bxml"), MakeChunkId("sxml"), MakeChunkId("chna"),
    MakeChunkId("acid"), MakeChunkId("strc"), MakeChunkId("DISP"), MakeChunkId("levl"), MakeChunkId("PEAK"),
    MakeChunkId("MD5 "), MakeChunkId("umid"), MakeChunkId("minf"), MakeChunkId("regn"), MakeChunkId("elm1")};

bool IsText(std::uint32_t inId) {
    for (int i = 0; i < 4; ++i, inId >>= 8)
        if ((inId & 0xFF) < 0x20 || (inId & 0xFF) > 0x7E) return false;
    return true;
}

bool IsCommon(std::uint32_t inId) {
    return std::find(kCommonChunks.begin(), kCommonChunks.end(), inId) != kCommonChunks.end();
}

/// How surely four bytes of a file are a chunk's id.
int RateId(std::uint32_t inId) {
    if (IsCommon(inId)) return 2;
    return IsText(inId) ? 1 : 0;
}

/// Finds the chunks of a file. Pipes, recorders that died and careless programs leave sizes that cannot be right; the
/// ids that follow, and the length of the file, then tell.
class ChunkIndexer {
public:
    explicit ChunkIndexer(IPlatformByteStream& inFile)
        : mFile(inFile), mLength(static_cast<std::uint64_t>(inFile.Length())) {}

    bool IsWave() {
        if (mLength < kFileHeaderSize) return false;
        const auto* header = Peek(0, kFileHeaderSize);
        const auto id = ReadNumber<std::uint32_t>(header);
        mToldSize = ReadNumber<std::uint32_t>(header + 4);
        return (id == MakeChunkId("RIFF") || id == MakeChunkId("RF64")) &&
               ReadNumber<std::uint32_t>(header + 8) == MakeChunkId("WAVE");
    }

    std::vector<WaveChunk> List() {
        std::vector<WaveChunk> chunks;
        bool hasSamples = false;
        std::uint64_t position = kFileHeaderSize;
        while (const auto header = EnterChunk(position)) {
            const bool isBehindEnd = position >= GetEnd() + kChunkHeaderSize;
            // What else lies behind the samples is no chunk, and would be stepped through a few bytes at a time.
            if (hasSamples && header->id != 0 && !IsText(header->id)) break;
            const std::uint64_t rest = mLength - position;
            std::uint64_t size = GetSize(*header, rest);
            if (header->id == kDataChunk) size = RestoreSize(position, size);
            const bool isOfPipe = size > rest && size <= kSizeOfPipe && size > kSizeOfPipe - kLargestFrame;
            if (header->id == kDataChunk && (size == 0 || size == kUnknownSize || isOfPipe))
                size = AreChunksBehind(position, 0) ? 0 : rest;
            const bool isCut = size > rest;
            size = std::min(size, rest);
            if (header->id == kLongSizesChunk) ReadLongSizes(position, size);
            // Behind the end that the file tells lie log lines and tags of other kinds, but also chunks of writers that
            // left the header as it was.
            const bool isChunk = header->id != 0 && size != 0 && (!isBehindEnd || IsCommon(header->id));
            const std::uint64_t end = SkipPadding(position + size, size);
            if (header->id == kDataChunk || isChunk) chunks.push_back({header->id, size, position, isCut, end});
            hasSamples |= header->id == kDataChunk;
            position = end;
        }
        return chunks;
    }

private:
    struct ChunkHeader {
        std::uint32_t id;
        std::uint32_t size;
    };

    /// Reads the header of the chunk at the position, which moves on to the chunk's data.
    std::optional<ChunkHeader> EnterChunk(std::uint64_t& ioPosition) {
        if (ioPosition + kChunkHeaderSize > mLength) return {};
        const auto* bytes = Peek(ioPosition, kChunkHeaderSize);
        ioPosition += kChunkHeaderSize;
        return ChunkHeader{ReadNumber<std::uint32_t>(bytes), ReadNumber<std::uint32_t>(bytes + 4)};
    }

    /// A byte fills up an odd chunk. Some writers leave it out, and some put another than 0 there. Behind one that was
    /// left out, some go by the size of a chunk, and some by its place.
    std::uint64_t SkipPadding(std::uint64_t inEnd, std::uint64_t inSize) {
        const bool mayBePadded = inEnd % 2 == 1 || (inSize % 2 == 1 && inEnd < mLength);
        return mayBePadded && IsPadding(inEnd) ? inEnd + 1 : inEnd;
    }

    bool IsPadding(std::uint64_t inPosition) {
        if (inPosition + kChunkHeaderSize > mLength) return true;  // no chunk fits there anyway
        const auto* bytes = Peek(inPosition, kChunkHeaderSize);
        return bytes[0] == 0 || RateId(ReadNumber<std::uint32_t>(bytes + 1)) > RateId(ReadNumber<std::uint32_t>(bytes));
    }

    /// Whether chunks lie one behind the other from the end of this one to that of the file.
    bool AreChunksBehind(std::uint64_t inPosition, std::uint64_t inSize) {
        if (mAreChunks) return true;
        bool isFirst = true;
        std::uint64_t position = SkipPadding(inPosition + inSize, inSize);
        for (; const auto header = EnterChunk(position); isFirst = false) {
            const std::uint64_t size = GetSize(*header, mLength - position);
            if (!IsText(header->id) || size > mLength - position) return false;
            position = SkipPadding(position + size, size);
        }
        return mAreChunks = !isFirst;
    }

    /// Recorders that go on beyond 4 GiB often tell only the lower 32 bits of the size. The others are found where a
    /// chunk or the end of the file follows with them, and not without. One that died there left an old size: so much
    /// that is no chunk can only be its samples.
    std::uint64_t RestoreSize(std::uint64_t inPosition, std::uint64_t inSize) {
        if (inSize > mLength - inPosition || IsBoundaryBehind(inPosition, inSize)) return inSize;
        const std::uint64_t missing = (mLength - inPosition - inSize) >> 32 << 32;
        if (missing == 0 || IsBoundaryBehind(inPosition, inSize + missing)) return inSize + missing;
        return AreChunksBehind(inPosition, inSize) ? inSize : mLength - inPosition;
    }

    bool IsBoundaryBehind(std::uint64_t inPosition, std::uint64_t inSize) {
        if (mLength - inPosition - inSize <= 1) return true;  // with or without padding
        std::uint64_t position = SkipPadding(inPosition + inSize, inSize);
        const auto header = EnterChunk(position);
        return header && IsCommon(header->id);
    }

    /// Of the file, as its header tells. A recorder that died or writes into a pipe tells nothing.
    std::uint64_t GetEnd() const {
        const bool isTold = mToldSize != 0 && mToldSize != kUnknownSize && mToldSize < mLength;
        return isTold ? kChunkHeaderSize + mToldSize : mLength;
    }

    /// The long one counts where the chunk's own can't be right: it should have all bits set, but some writers leave it
    /// as it was.
    std::uint64_t GetSize(const ChunkHeader& inHeader, std::uint64_t inRest) const {
        const auto longSize = mLongSizes.find(inHeader.id);
        const bool isKnown = longSize != mLongSizes.end() && longSize->second != 0;
        const bool isPossible = inHeader.size != 0 && inHeader.size != kUnknownSize && inHeader.size <= inRest;
        return isKnown && !isPossible ? longSize->second : inHeader.size;
    }

    /// The "ds64" chunk of an RF64 file holds the sizes that need more than 32 bits. Some end before the table.
    ///
    ///    0  u64  RIFF size      16  u64  sample count      28 + 12 x i  u32  chunk id
    ///    8  u64  data size      24  u32  table length      32 + 12 x i  u64  chunk size
    void ReadLongSizes(std::uint64_t inPosition, std::uint64_t inSize) {
        constexpr std::uint64_t kSizeWithoutTable = 24, kFixedSize = 28, kEntrySize = 12;
        if (inSize < kSizeWithoutTable || inSize > kLargestHeaderChunk) return;
        std::vector<std::uint8_t> body(inSize);
        mFile.CurPos(static_cast<std::int64_t>(inPosition));
        mFile.ReadBlock(body.data(), body.size());
        if (mToldSize == kUnknownSize) mToldSize = ReadNumber<std::uint64_t>(&body[0]);
        mLongSizes[kDataChunk] = ReadNumber<std::uint64_t>(&body[8]);
        if (inSize < kFixedSize) return;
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
    std::uint64_t mToldSize = 0;  // of what follows the first id and this size
    bool mAreChunks = false;      // that only chunks follow was true, and so is from there to the end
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
    if (inKind == kWaveFormat_Other) return kWaveOpen_UnsupportedTag;
    if (inKind < kWaveFormat_ADPCM || inKind > kWaveFormat_GSM610) return kWaveOpen_Success;
    return static_cast<WaveOpenResult>(kWaveOpen_ADPCM + (inKind - kWaveFormat_ADPCM));  // in the same order
}

}  // namespace

WaveOpenResult ReadWaveChunks(IPlatformByteStream& inFile, std::vector<WaveChunk>& outChunks, WaveFormatInfo& outFormat,
                              vidavad::UTF8String* outReason) {
    outChunks.clear();
    try {
        ChunkIndexer indexer(inFile);
        if (!indexer.IsWave()) return kWaveOpen_NotWave;
        outChunks = indexer.List();
    } catch (const std::exception& trouble) {
        if (outReason) *outReason = trouble.what();
        return kWaveOpen_ReadError;
    }
    try {
        return ReadFormat(inFile, outChunks, outFormat);
    } catch (const std::exception&) {
        return kWaveOpen_FormatUnreadable;
    }
}

const char* DescribeWaveOpenResult(WaveOpenResult inResult) {
    constexpr std::pair<WaveOpenResult, const char*> kTexts[] = {
        {kWaveOpen_Success, ""},
        {kWaveOpen_FileMissing, "The file does not exist."},
        {kWaveOpen_NotWave, "The file is not a WAVE or RF64 file."},
        {kWaveOpen_ReadError, "The file could not be read."},
        {kWaveOpen_FormatMissing, "The file is damaged: it does not say which audio format it has."},
        {kWaveOpen_FormatTooLarge, "The file is damaged: its audio format cannot be read."},
        {kWaveOpen_FormatUnreadable, "The file is damaged: its audio format cannot be read."},
        {kWaveOpen_SamplesMissing, "The file is damaged: it has no audio."},
        {kWaveOpen_ADPCM, "The file is compressed as ADPCM, which is not supported."},
        {kWaveOpen_IMAADPCM, "The file is compressed as ADPCM, which is not supported."},
        {kWaveOpen_ALaw, "The file is compressed as A-law, which is not supported."},
        {kWaveOpen_MuLaw, "The file is compressed as mu-law, which is not supported."},
        {kWaveOpen_GSM610, "The file is compressed as GSM 6.10, which is not supported."}};
    for (const auto& [result, text] : kTexts)
        if (result == inResult) return text;
    return "The audio format of the file is not supported.";
}

WaveReader::WaveReader() = default;
WaveReader::~WaveReader() = default;

std::unique_ptr<WaveReader> WaveReader::Open(const vidavad::UTF16String& inPath, WaveOpenResult& outResult,
                                             std::uint16_t& outFormatTag, vidavad::UTF8String* outReason) {
    std::unique_ptr<WaveReader> reader(new WaveReader);
    outResult = reader->Load(inPath, outReason);
    outFormatTag = reader->mFormat.formatTag;
    if (outResult != kWaveOpen_Success) reader.reset();
    return reader;
}

WaveOpenResult WaveReader::Load(const vidavad::UTF16String& inPath, vidavad::UTF8String* outReason) {
    const File file(inPath);
    if (!file.Exists() && !vidavad::filesupport::Dir(inPath).Exists()) return kWaveOpen_FileMissing;
    std::unique_ptr<IPlatformByteStream> stream;
    try {
        stream = std::make_unique<IPlatformByteStream>(file);
    } catch (const std::exception& trouble) {
        if (outReason) *outReason = trouble.what();
        return kWaveOpen_ReadError;
    }
    std::vector<WaveChunk> chunks;
    const auto indexed = ReadWaveChunks(*stream, chunks, mFormat, outReason);
    if (indexed != kWaveOpen_Success) return indexed;
    mStream = std::make_unique<RestingStream>(std::move(stream));
    SortChunks(chunks);
    if (const auto result = ResultOfKind(mFormat.kind); result != kWaveOpen_Success) return result;
    if (mFormat.channels == 0) return kWaveOpen_FormatUnreadable;
    if (mDataChunks.empty()) return kWaveOpen_SamplesMissing;
    ChooseEncoding();
    return kWaveOpen_Success;
}

void WaveReader::SortChunks(const std::vector<WaveChunk>& inChunks) {
    constexpr std::array kWithoutMeaning{MakeChunkId("fmt "), MakeChunkId("ds64"), MakeChunkId("JUNK"),
                                         MakeChunkId("JUNQ"), MakeChunkId("FLLR")};
    for (const auto& chunk : inChunks) {
        if (chunk.id == kDataChunk) {
            mDataChunks.push_back(chunk);
            mDataBytes += chunk.size;
            mEndsEarly |= chunk.isCut;
        } else if (std::find(kWithoutMeaning.begin(), kWithoutMeaning.end(), chunk.id) == kWithoutMeaning.end()) {
            mChunks.push_back(chunk);
        }
    }
}

void WaveReader::ChooseEncoding() {
    if (mFormat.bitsPerSample == 0) mFormat.bitsPerSample = mFormat.bytesPerSample * 8;
    // Samples fill whole bytes, or the next container that a processor knows. Another block size is a mistake.
    if (mFormat.kind == kWaveFormat_Float || mFormat.kind == kWaveFormat_AmbisonicFloat) {
        mEncoding = kWaveEncoding_Float;
        const bool isFloat = mFormat.bitsPerSample == 32 || mFormat.bitsPerSample == 64;
        if (isFloat) mFormat.bytesPerSample = mFormat.bitsPerSample / 8;
        return;
    }
    mEncoding = kWaveEncoding_Integer;
    const std::uint32_t bytes = (mFormat.bitsPerSample + 7) / 8;
    if (mFormat.bytesPerSample != std::bit_ceil(bytes)) mFormat.bytesPerSample = bytes;
    if (mFormat.bytesPerSample == 4 && mFormat.bitsPerSample == 24) {
        const WideSamples samples = ExamineWideSamples();
        if (samples == WideSamples::kLowerBytes) return;
        if (mFormat.kind == kWaveFormat_PCM && samples == WideSamples::kFloats)
            mEncoding = kWaveEncoding_FloatIn24BitRange;
    } else if (mFormat.kind == kWaveFormat_PCM && mFormat.bitsPerSample == 32 &&
               mFormat.extraBytes == std::vector<std::uint8_t>{1, 0}) {
        mEncoding = kWaveEncoding_FloatIn16BitRange;
    }
    mFormat.bitsPerSample = mFormat.bytesPerSample * 8;  // fewer lie in the upper ones
}

/// What 24 bits in 4 bytes are. The samples tell. As long as they are quiet, integers look the same in the lower and in
/// the upper three bytes, except that the lowest byte of the upper ones is always 0. Looks at places all over the file,
/// until there was enough sound: it may begin with an hour of silence, or hold nothing else.
///
/// It is also 0 in the lower ones when they were made from 16 bits. Then music mostly is just as loud as these allow,
/// where hardly a quiet recording ends. What is less loud counts as quiet, which does no harm to ears.
WaveReader::WideSamples WaveReader::ExamineWideSamples() {
    constexpr std::uint64_t kStep = 65536, kMostSteps = 64, kSampleSize = 4;
    constexpr int kEnough = 1000;                  // samples that don't look the same
    constexpr float kLoudestFloat = 0x1p23f * 16;  // integers in the upper bytes seem louder, or are no number
    constexpr std::int32_t kFullScale = 0x7FFF;    // of 16 bits in the lower bytes; negative samples have one more
    std::int32_t loudest = 0;
    bool isSignOnTop = true, isBottomEmpty = true, areFloats = true;
    mFrames.resize(kStep);
    int told = 0;
    const std::uint64_t end = mDataBytes / kSampleSize * kSampleSize;
    const std::uint64_t distance = std::max(kStep, end / kMostSteps / kSampleSize * kSampleSize);
    for (std::uint64_t offset = 0; offset < end && told < kEnough; offset += distance) {
        const std::uint64_t count = std::min(kStep, end - offset);
        if (!ReadDataBytes(static_cast<std::int64_t>(offset), static_cast<std::int64_t>(count), mFrames.data())) break;
        for (std::uint64_t i = 0; i < count; i += kSampleSize) {
            const auto sample = ReadNumber<std::uint32_t>(&mFrames[i]);
            const std::uint32_t top = sample >> 24, bottom = sample & 0xFF;
            const bool hasSign = top == 0 || top == 0xFF;
            isSignOnTop &= hasSign;
            isBottomEmpty &= bottom == 0;
            loudest = std::max(loudest, std::abs(static_cast<std::int32_t>(sample) / 256));
            areFloats &= std::abs(std::bit_cast<float>(sample)) <= kLoudestFloat;
            if (!hasSign || bottom != 0) ++told;
        }
    }
    const bool isAtFullScale = loudest == kFullScale || loudest == kFullScale + 1;
    if (isSignOnTop) return isBottomEmpty && !isAtFullScale ? WideSamples::kUpperBytes : WideSamples::kLowerBytes;
    return areFloats ? WideSamples::kFloats : WideSamples::kUpperBytes;
}

std::uint64_t WaveReader::GetDataPosition() const {
    return mDataChunks.empty() ? 0 : mDataChunks.front().position;
}

std::int64_t WaveReader::GetSampleCount() const {
    if (mFormat.channels == 0 || mFormat.bytesPerSample == 0) return 0;
    return static_cast<std::int64_t>(mDataBytes / GetChannelCount() / mFormat.bytesPerSample);
}

bool WaveReader::HasPlainSamples() const {
    constexpr std::uint32_t kMostIntegerBytes = 3, kFloatBytes = 4;
    return mEncoding == kWaveEncoding_Float ? GetBytesPerSample() == kFloatBytes
                                            : GetBytesPerSample() <= kMostIntegerBytes && CanReadFloats();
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
