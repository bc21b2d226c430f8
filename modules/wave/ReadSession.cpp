/*
 * Opens a WAVE file for the host and answers its questions about it. Open checks the file and
 * hands a session over to the host, and the later commands work on that session. Samples go out in
 * one of two ways, settled at construction by mLayout: straight from the file, or through two
 * scratch buffers as 32-bit floats. Chunks of metadata are announced by their index in the
 * reader's list, and ReadMetadata finds them again by it.
 */
#include "ReadSession.h"

#include "MetadataChunk.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string>

using namespace ferro;

namespace wave_format {

namespace {

// Each byte becomes one UTF-16 unit, which is right for ASCII text only.
std::u16string Widen(const char* inText) {
    return {inText, inText + std::strlen(inText)};
}

std::int32_t GetBitRate(const wave::WaveReader& inFile) {
    // The 64-bit eight comes first, so that the whole product is formed in 64 bits: 24-bit stereo
    // at 48000 Hz gives 8 * 3 * 2 * 48000 = 2304000. What the host's signed 32 bits can't hold is
    // capped at their maximum and doesn't wrap.
    const std::uint64_t bits =
        std::uint64_t{8} * inFile.GetBytesPerSample() * inFile.GetChannelCount() * inFile.GetSampleRate();
    return static_cast<std::int32_t>(std::min<std::uint64_t>(bits, std::numeric_limits<std::int32_t>::max()));
}

void WriteHeader(const wave::WaveChunk& inChunk, std::uint8_t (&outHeader)[wave::kChunkHeaderSize]) {
    for (std::uint32_t i = 0; i < 4; ++i) {
        // Lowest byte first, as RIFF stores numbers: a size of 0x0102 becomes 02 01 00 00.
        outHeader[i] = static_cast<std::uint8_t>(inChunk.id >> 8 * i);
        outHeader[4 + i] = static_cast<std::uint8_t>(inChunk.size >> 8 * i);
    }
}

}  // namespace

// mFile is declared before mLayout and so is set first; the layout is looked up through it.
ReadSession::ReadSession(std::unique_ptr<wave::WaveReader> inFile)
    : mFile(std::move(inFile)), mLayout(FindSampleLayout(*mFile)) {}

std::int32_t ReadSession::Open(FerroOpenInterface& ioFile) {
    wave::WaveOpenResult result;
    std::uint16_t tag = 0;
    vidavad::UTF8String reason;
    auto file = wave::WaveReader::Open(ioFile.GetFilePath(), result, tag, &reason);
    if (!file || !file->CanReadFloats()) {
        // The file did open, but its samples can't be read as floats, so the result of the opening
        // must not reach the text below.
        if (file) result = wave::kWaveOpen_UnsupportedTag;
        std::u16string text = Widen(wave::DescribeWaveOpenResult(result));
        if (!reason.empty()) text = u"The file could not be read: " + vidavad::utility::UTF8to16(reason);
        ioFile.GetErrorInterface()->SetErrorText(text.c_str());
        return kFerroInterfaceReturnCode_CorruptOrUnsupported;
    }
    if (file->EndsEarly()) ioFile.GetErrorInterface()->AddWarning(wave::kWaveWarning_EndsEarly);
    const std::int32_t bitRate = GetBitRate(*file);
    std::unique_ptr<ReadSession> session(new ReadSession(std::move(file)));
    ioFile.SetFormatFlags(kFormatFlag_RawSamples | kFormatFlag_RawSamplesInRealTime);
    ioFile.SetFormatDescription(session->DescribeSamples());
    ioFile.SetBitRate(bitRate);
    ioFile.SetSessionData(session.release());  // last: the host closes only what was opened
    return kFerroInterfaceReturnCode_Success;
}

const char16_t* ReadSession::DescribeSamples() const {
    if (mLayout) return mLayout->name;
    return HasWideIntegers(*mFile) ? kWideIntegers.name : u"Converted to 32-bit floating point";
}

std::int32_t ReadSession::DescribeFormat(FerroFormatInterface& outFormat) {
    outFormat.SetFormatID(u"WAVE");
    outFormat.SetSampleRate(static_cast<std::int32_t>(mFile->GetSampleRate()));
    outFormat.SetSampleType(mLayout ? mLayout->type : kAudioSampleType_Float32);
    outFormat.SetChannelCount(mFile->GetChannelCount());
    std::uint64_t channel = 0;
    for (const auto label : mFile->GetFormat().channelLabels) outFormat.SetChannelDescription(channel++, label);
    outFormat.SetSampleCount(mFile->GetSampleCount());
    if (HasWideIntegers(*mFile)) outFormat.SetPrivateSettings(kWideIntegerSettings);
    AnnounceMetadata(outFormat);
    return kFerroInterfaceReturnCode_Success;
}

/// The host takes all of it into memory. A small file with a hole in it can claim any size.
void ReadSession::AnnounceMetadata(FerroFormatInterface& outFormat) {
    std::uint64_t cookie = 0, room = 256 << 20;
    for (const wave::WaveChunk& chunk : mFile->GetChunks()) {
        // Only what fits lowers the room, so a small chunk behind an oversized one is still
        // announced.
        if (chunk.size > room) {
            outFormat.GetErrorInterface()->AddWarning(
                u"The file holds more metadata than can be kept. A part will be missing when it is saved.");
            // A skipped chunk uses up its cookie too, since ReadMetadata takes the cookie as an
            // index into GetChunks().
            ++cookie;
            continue;
        }
        room -= chunk.size;
        const bool isXmp = chunk.id == kXmpChunk;
        outFormat.AddMetadataResource(cookie++, isXmp ? kMetadataType_Xmp : kMetadataType_GenericWave,
                                      isXmp ? chunk.size : chunk.size + wave::kChunkHeaderSize,
                                      chunk.position < mFile->GetDataPosition() ? kBeforeSamples : kBehindSamples);
    }
}

std::int32_t ReadSession::ReadSamplesRaw(FerroReadSamplesRawInterface& ioRead) {
    const std::int64_t offset = ioRead.GetByteOffset(), count = ioRead.GetByteCount();
    const bool isRead = mLayout ? mFile->ReadDataBytes(offset, count, ioRead.GetBuffer())
                                : ReadConverted(offset, count, ioRead.GetBuffer());
    return isRead ? kFerroInterfaceReturnCode_Success : kFerroInterfaceReturnCode_GeneralError;
}

/// As if the file held floats. The range may begin and end within one.
bool ReadSession::ReadConverted(std::int64_t inOffset, std::int64_t inCount, void* outBytes) {
    constexpr std::int64_t kFloatSize = sizeof(float);
    const std::int64_t length = mFile->GetSampleCount() * mFile->GetChannelCount() * kFloatSize;
    // Comparing with length - inCount avoids adding two numbers from the host, whose sum could
    // overflow.
    if (inOffset < 0 || inCount < 0 || inCount > length || inOffset > length - inCount) return false;

    // Whole samples that cover the range, with the end rounded up. Offset 6 and count 4 give first
    // 1 and end 3: two floats are converted, and the copy below starts 6 % 4 = 2 bytes into them.
    const std::int64_t first = inOffset / kFloatSize, end = (inOffset + inCount + kFloatSize - 1) / kFloatSize;
    const std::int64_t sampleSize = mFile->GetBytesPerSample();
    mStored.resize(static_cast<std::size_t>((end - first) * sampleSize));
    mConverted.resize(static_cast<std::size_t>(end - first));
    if (!mFile->ReadDataBytes(first * sampleSize, (end - first) * sampleSize, mStored.data())) return false;
    constexpr std::uint64_t kEverySample = 1;
    SelectWaveSampleConverter(mFile->GetBytesPerSample(), mFile->GetFormat().bitsPerSample, mFile->GetSampleEncoding())(
        mStored.data(), kEverySample, mConverted.size(), mConverted.data());
    std::memcpy(outBytes, reinterpret_cast<const std::uint8_t*>(mConverted.data()) + inOffset % kFloatSize,
                static_cast<std::size_t>(inCount));
    return true;
}

std::int32_t ReadSession::ReadMetadata(FerroReadMetadataInterface& ioRead) {
    const std::uint64_t cookie = ioRead.GetResourceCookie();
    if (cookie >= mFile->GetChunks().size()) return kFerroInterfaceReturnCode_NoSuchItem;
    if (ioRead.GetOffset() < 0 || ioRead.GetSize() < 0) return kFerroInterfaceReturnCode_ParameterOutOfRange;

    const wave::WaveChunk& chunk = mFile->GetChunks()[cookie];
    auto offset = static_cast<std::uint64_t>(ioRead.GetOffset()), count = static_cast<std::uint64_t>(ioRead.GetSize());
    auto* bytes = static_cast<std::uint8_t*>(ioRead.GetBuffer());
    if (chunk.id != kXmpChunk) {
        std::uint8_t header[wave::kChunkHeaderSize];
        WriteHeader(chunk, header);
        // The header is built again from the chunk's id and size, and a request may begin within
        // it. Offset 6 and count 10 take header bytes 6 and 7, which leaves 8 bytes from offset 0
        // of the content. When the request ends within the header, the subtraction below wraps
        // around, but count is then 0 and the offset goes unused.
        for (; count > 0 && offset < wave::kChunkHeaderSize; --count) *bytes++ = header[offset++];
        offset -= wave::kChunkHeaderSize;
    }
    return count == 0 || mFile->ReadChunkBytes(chunk, offset, count, bytes)
               ? kFerroInterfaceReturnCode_Success
               : kFerroInterfaceReturnCode_ParameterOutOfRange;
}

}  // namespace wave_format
