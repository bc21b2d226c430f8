/*
 * Turns sample bytes and extra chunks into a WAVE file whose size fields lag behind until they are
 * brought up to date. Create runs the constructor, which puts the file in place and has Begin
 * write header and format; samples then go through WriteDataBytes, which opens data chunks as
 * needed. Two ends tie the steps together: mDataEnd counts sample bytes, mFileEnd is where the
 * next chunk goes, and a write moves them only once its bytes are through. Public steps that write
 * pass through Write, which checks the order and turns exceptions into error codes. Finish comes
 * last.
 */
#include "vtbackend/layers/wave/WaveWriter.h"

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/LittleEndian.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string_view>

namespace wave {

namespace {

using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;
using vidavad::filesupport::OPlatformByteStream;

constexpr std::int64_t k4GiB = std::int64_t{1} << 32;

// Becomes the "ds64" chunk when the file outgrows 32-bit sizes.
constexpr std::string_view kReservation = "reserved for RF64 ds64 chunk";

/// What a 32-bit size field holds: all bits set when the size does not fit.
std::uint32_t ShortSize(std::int64_t inSize) {
    // 4294967295 and 4294967296 both give 0xFFFFFFFF; a plain cast would turn the second into 0.
    return static_cast<std::uint32_t>(std::min(inSize, k4GiB - 1));
}

// A format chunk in the settings wins over the other format fields here. The channel count and
// bytes per sample still matter then, since the constructor derives the frame size from them.
std::vector<std::uint8_t> MakeFormatChunk(const WaveWriteSettings& inSettings) {
    if (!inSettings.formatChunk.empty()) return inSettings.formatChunk;
    const auto& layout = inSettings.channelLayout;
    const bool ambisonic = !layout.empty() && layout.front() == zodedezezuriz::kAudioChannelLabel_Ambisonic;
    WaveFormatInfo format;
    format.sampleRate = inSettings.sampleRate;
    format.channels = static_cast<std::int32_t>(inSettings.channels);
    format.bytesPerSample = inSettings.bytesPerSample;
    format.bitsPerSample = format.validBits = inSettings.bitsPerSample;
    format.kind = ambisonic ? kWaveFormat_AmbisonicPCM : kWaveFormat_PCM;
    if (inSettings.encoding == kWaveEncoding_Float)
        format.kind = ambisonic ? kWaveFormat_AmbisonicFloat : kWaveFormat_Float;
    if (inSettings.encoding == kWaveEncoding_FloatIn16BitRange) format.extraBytes = {1, 0};
    if (inSettings.encoding == kWaveEncoding_FloatIn24BitRange) {
        format.bytesPerSample = 4;
        format.bitsPerSample = format.validBits = 24;
    }
    for (const auto& channel : layout) format.channelLabels.push_back(channel.label);
    return WriteWaveFormatHeader(format);
}

// An enum can carry a number cast from elsewhere, so the range is checked before a file is
// touched.
bool IsKnownEncoding(WaveSampleEncoding inEncoding) {
    return inEncoding >= kWaveEncoding_Integer && inEncoding <= kWaveEncoding_FloatIn24BitRange;
}

/// Runs a step that writes; anything thrown means that the disk did not take it.
template <class Step>
bool Try(WaveWriteError& outError, WaveWriteError inFailure, vidavad::UTF8String& outReason, Step inStep) {
    try {
        inStep();
        outError = kWaveWrite_Success;
    } catch (const std::exception& trouble) {
        // The reason is written on failure only, so a later success leaves the last one readable.
        outError = inFailure;
        outReason = trouble.what();
    }
    return outError == kWaveWrite_Success;
}

}  // namespace

std::unique_ptr<WaveWriter> WaveWriter::Create(const vidavad::UTF16String& inPath, const WaveWriteSettings& inSettings,
                                               WaveWriteError& outError, vidavad::UTF8String* outReason) {
    std::unique_ptr<WaveWriter> writer;
    vidavad::UTF8String reason;
    if (!IsKnownEncoding(inSettings.encoding)) {
        outError = kWaveWrite_UnknownEncoding;
        return writer;
    }
    // A constructor that throws leaves the pointer null, which is how the caller sees the failure.
    Try(outError, kWaveWrite_CannotStart, reason, [&] { writer.reset(new WaveWriter(inPath, inSettings)); });
    if (outReason) *outReason = reason;
    return writer;
}

WaveWriter::WaveWriter(const vidavad::UTF16String& inPath, const WaveWriteSettings& inSettings)
    : mOptions(inSettings.options), mFrameBytes(inSettings.channels * inSettings.bytesPerSample) {
    File file(inPath);
    // A pipe or a device is no file of which a new one could take the place.
    if (file.Exists() && !std::filesystem::is_regular_file(vidavad::filesupport::ToNativePath(inPath)))
        throw file_exception("not a file that can be replaced", EINVAL);
    vidavad::filesupport::DeleteLink(file);  // or the file would be lost that it leads to
    if (file.Exists()) {
        // The old one stays until the disk has taken the first bytes. Whoever reads it keeps it.
        vidavad::filesupport::ReplaceFile(file, [&](const File& inNew) { Begin(inNew, inSettings); });
        // Begin had its stream on the new file, before that took over the path. The ends and
        // chunks it recorded still hold, and WriteAt seeks before each write, so a fresh stream
        // can go straight on.
        mFile = std::make_unique<OPlatformByteStream>(file);
        return;
    }
    file.Create();
    try {
        Begin(file, inSettings);
    } catch (const file_exception&) {
        // Nothing stood at this path before, so a failed start must not leave a stump behind.
        file.Delete();
        throw;
    }
}

void WaveWriter::Begin(const File& inFile, const WaveWriteSettings& inSettings) {
    mFile = std::make_unique<OPlatformByteStream>(inFile);
    WriteFileHeader();
    // The header takes 12 bytes, or 48 with the reservation (12 + 8 + 28). The format chunk goes
    // right behind it.
    mFileEnd = mFile->CurPos();
    AppendChunk(MakeChunkId("fmt "), MakeFormatChunk(inSettings));
    if (Allows(kWaveWrite_RandomAccess)) OpenDataChunk();  // a recording: the disk may be full when it ends
}

WaveWriter::~WaveWriter() = default;

template <class Step>
bool WaveWriter::Write(WaveWriteError& outError, bool inIsInOrder, Step inStep) {
    // A null stream means that Finish has run, and the call then counts as out of order.
    if (mFile && inIsInOrder) return Try(outError, kWaveWrite_IOError, mReason, inStep);
    outError = kWaveWrite_OutOfOrder;
    return false;
}

bool WaveWriter::WriteDataBytes(std::int64_t inOffset, std::uint32_t inCount, const void* inBytes,
                                WaveWriteError& outError) {
    const auto end = inOffset + inCount;
    return Write(outError, AcceptsData(inOffset, end), [&] {
        // Bytes that only replace older ones never open a chunk, and neither does an empty write
        // at the end.
        if (end > mDataEnd && !FitsOpenChunk(end)) OpenDataChunk();
        WriteSamples(inOffset, inCount, inBytes);
        // Moved last: if a write throws, the end stays where it was and the same call can be
        // repeated.
        if (end > mDataEnd) SetDataEnd(end);
    });
}

bool WaveWriter::AcceptsData(std::int64_t inOffset, std::int64_t inEnd) const {
    if (inOffset < 0) return false;
    if (inOffset != mDataEnd && !Allows(kWaveWrite_RandomAccess)) return false;
    if (inEnd <= mDataEnd) return true;
    // Growth needs the open chunk, or none at all so far. Replacing samples was already let
    // through above, even when other chunks follow.
    if (Allows(kWaveWrite_AllowRF64)) return mDataOpen || mDataChunks.empty();
    // A new chunk would start at mDataEnd. With 100 bytes stored, an end of 100 + 4294967295 still
    // passes and one byte more does not.
    return inEnd - mDataEnd < k4GiB;  // also a gap must lie within one chunk
}

bool WaveWriter::FitsOpenChunk(std::int64_t inEnd) const {
    return mDataOpen && (Allows(kWaveWrite_AllowRF64) || inEnd - mDataChunks.back().firstOffset < k4GiB);
}

void WaveWriter::OpenDataChunk() {
    CloseDataChunk();
    std::vector<std::uint8_t> header;
    AppendNumber(header, MakeChunkId("data"));
    AppendNumber(header, std::uint32_t{0});
    WriteAt(mFileEnd, header.data(), kChunkHeaderSize);
    // Recorded after its header is written, so a failed write leaves no chunk in the list that the
    // file lacks.
    mDataChunks.push_back({mFileEnd, mDataEnd});
    mDataOpen = true;
    // The data end stays the same; the call moves mFileEnd behind the new 8-byte header.
    SetDataEnd(mDataEnd);
}

void WaveWriter::CloseDataChunk() {
    if (!mDataOpen) return;
    WriteDataSize();
    // Chunks start at even positions. Three sample bytes get a size of 3 and one pad byte, which
    // counts in mFileEnd but not in the size.
    if ((mDataEnd - mDataChunks.back().firstOffset) % 2 != 0) {
        WriteAt(mFileEnd, "", 1);
        ++mFileEnd;
    }
    // Cleared last, so that a close that threw can be tried again.
    mDataOpen = false;
}

void WaveWriter::WriteDataSize() {
    const auto& chunk = mDataChunks.back();
    std::vector<std::uint8_t> size;
    AppendNumber(size, ShortSize(mDataEnd - chunk.firstOffset));
    WriteAt(chunk.position + 4, size.data(), 4);
}

// Splits a block where it crosses from one data chunk to the next. If the second chunk starts at
// offset 1000, 8 bytes at 996 go half into each. At least one chunk must exist, or nothing is
// written.
void WaveWriter::WriteSamples(std::int64_t inOffset, std::int64_t inCount, const void* inBytes) {
    const auto* bytes = static_cast<const std::uint8_t*>(inBytes);
    for (std::size_t i = 0; i < mDataChunks.size() && inCount > 0; ++i) {
        const auto& chunk = mDataChunks[i];
        const bool isLast = i + 1 == mDataChunks.size();
        const auto count = isLast ? inCount : std::min(inCount, mDataChunks[i + 1].firstOffset - inOffset);
        // Zero or negative means that this chunk ends before the block begins.
        if (count <= 0) continue;
        WriteAt(chunk.position + kChunkHeaderSize + inOffset - chunk.firstOffset, bytes, count);
        bytes += count;
        inOffset += count;
        inCount -= count;
    }
}

void WaveWriter::SetDataEnd(std::int64_t inEnd) {
    const auto& chunk = mDataChunks.back();
    mDataEnd = inEnd;
    // A chunk at position 72 with first offset 0 and 60000 bytes of data puts the file end at 72 +
    // 8 + 60000 = 60080.
    mFileEnd = chunk.position + kChunkHeaderSize + inEnd - chunk.firstOffset;
}

bool WaveWriter::WriteChunk(std::uint32_t inId, std::span<const std::uint8_t> inBytes, WaveWriteError& outError) {
    return Write(outError, inBytes.size() < static_cast<std::size_t>(k4GiB), [&] {
        CloseDataChunk();
        AppendChunk(inId, inBytes);
    });
}

void WaveWriter::AppendChunk(std::uint32_t inId, std::span<const std::uint8_t> inBytes) {
    std::vector<std::uint8_t> chunk;
    AppendNumber(chunk, inId);
    AppendNumber(chunk, static_cast<std::uint32_t>(inBytes.size()));
    chunk.insert(chunk.end(), inBytes.begin(), inBytes.end());
    // The size field above leaves out the pad byte: 3 bytes of content take 8 + 3 + 1 = 12 in the
    // file.
    if (inBytes.size() % 2 != 0) chunk.push_back(0);
    const auto size = static_cast<std::int64_t>(chunk.size());
    WriteAt(mFileEnd, chunk.data(), size);
    mFileEnd += size;
}

bool WaveWriter::UpdateHeader(WaveWriteError& outError) {
    return Write(outError, true, [&] {
        // The chunk stays open and gets no pad byte, so the next samples follow directly.
        if (mDataOpen) WriteDataSize();
        WriteFileHeader();
    });
}

// Changes only what the writer remembers. The old bytes stay in the file until they are
// overwritten or Finish shortens it. The first chunk is kept even for a cut at 0, since SetDataEnd
// needs one.
void WaveWriter::CutData(std::int64_t inOffset) {
    if (!mDataOpen || inOffset < 0 || inOffset >= mDataEnd) return;
    while (mDataChunks.size() > 1 && mDataChunks.back().firstOffset >= inOffset) mDataChunks.pop_back();
    SetDataEnd(inOffset);
}

bool WaveWriter::Finish(WaveWriteError& outError) {
    const bool finished = Write(outError, true, [&] {
        if (mDataChunks.empty()) OpenDataChunk();  // other programs refuse a file without one
        // Must precede the file header, because a pad byte still moves mFileEnd.
        CloseDataChunk();
        WriteFileHeader();
        mFile->SetLength(mFileEnd);  // behind it lie cut samples, or those of a write that failed
        mFile->Close();
    });
    // Dropped after a failure too, so Finish cannot be tried twice.
    mFile.reset();
    return finished;
}

/// The first bytes of the file. What follows the form type is only there when the file may outgrow 32-bit sizes.
///
///    0  "RIFF"  u32 file size - 8    "WAVE"    "JUNK"  u32 28  the text of the reservation
///    0  "RF64"  u32 all bits set     "WAVE"    "ds64"  u32 28  u64 file size - 8, u64 data size, u64 sample count,
///                                                              u32 table length 0
void WaveWriter::WriteFileHeader() {
    const auto riffSize = std::max<std::int64_t>(mFileEnd - kChunkHeaderSize, 0);
    // Chosen anew on each call. Both forms are 48 bytes long, so a file can change between them
    // without moving what follows.
    const bool isLong = Allows(kWaveWrite_AllowRF64) && std::max(riffSize, mDataEnd) >= k4GiB;
    std::vector<std::uint8_t> header;
    AppendNumber(header, isLong ? MakeChunkId("RF64") : MakeChunkId("RIFF"));
    AppendNumber(header, isLong ? 0xFFFFFFFFu : ShortSize(riffSize));
    AppendNumber(header, MakeChunkId("WAVE"));
    if (Allows(kWaveWrite_AllowRF64)) {
        AppendNumber(header, isLong ? MakeChunkId("ds64") : MakeChunkId("JUNK"));
        AppendNumber(header, static_cast<std::uint32_t>(kReservation.size()));
        if (isLong) {
            AppendNumber(header, static_cast<std::uint64_t>(riffSize));
            AppendNumber(header, static_cast<std::uint64_t>(mDataEnd));
            // The lower bound of 1 avoids a division by zero when the settings name no channels or
            // no bytes per sample.
            AppendNumber(header, static_cast<std::uint64_t>(mDataEnd / std::max<std::int64_t>(mFrameBytes, 1)));
            AppendNumber(header, std::uint32_t{0});
        } else {
            header.insert(header.end(), kReservation.begin(), kReservation.end());
        }
    }
    WriteAt(0, header.data(), static_cast<std::int64_t>(header.size()));
}

void WaveWriter::WriteAt(std::int64_t inPosition, const void* inBytes, std::int64_t inCount) {
    mFile->CurPos(inPosition);
    mFile->WriteBlock(inBytes, static_cast<std::uint64_t>(inCount));
}

}  // namespace wave
