/// Reads WAVE and RF64 files.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/wave/WaveFormat.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace vidavad::filesupport {
class IPlatformByteStream;
}

namespace wave {

class RestingStream;

enum WaveOpenResult : int {
    kWaveOpen_Success = 0,
    kWaveOpen_FileMissing = 1,
    kWaveOpen_NotWave = 2,  // neither RIFF nor RF64, or another form type
    kWaveOpen_ReadError = 3,
    kWaveOpen_FormatMissing = 5,
    kWaveOpen_FormatTooLarge = 6,
    kWaveOpen_FormatUnreadable = 7,
    kWaveOpen_UnsupportedTag = 8,
    kWaveOpen_SamplesMissing = 9,  // no "data" chunk
    kWaveOpen_ADPCM = 10,
    kWaveOpen_IMAADPCM = 11,
    kWaveOpen_ALaw = 12,
    kWaveOpen_MuLaw = 13,
    kWaveOpen_GSM610 = 14
};

/// Why a file was refused, as a sentence in English.
const char* DescribeWaveOpenResult(WaveOpenResult inResult);

/// What the user is told about an open file that ends early.
inline constexpr const char16_t* kWaveWarning_EndsEarly =
    u"The file ends earlier than its header says: some of its audio is missing.";

struct WaveChunk {
    std::uint32_t id = 0;
    std::uint64_t size = 0;      // never more than the file holds
    std::uint64_t position = 0;  // of the chunk's data in the file
    bool isCut = false;          // the header tells of more
    std::uint64_t end = 0;       // where the next one begins, behind the byte that fills up an odd one
};

/// Lists the chunks of a WAVE or RF64 file and fills the record from its format chunk. The chunks are also there when
/// the format is missing or refused. outReason gets what the system said when the file could not be read.
WaveOpenResult ReadWaveChunks(vidavad::filesupport::IPlatformByteStream& inFile, std::vector<WaveChunk>& outChunks,
                              WaveFormatInfo& outFormat, vidavad::UTF8String* outReason = nullptr);

/// An open WAVE or RF64 file. Several "data" chunks read as one run of samples.
/// Nothing throws: every failure is a result. One thread at a time may call it.
class WaveReader {
public:
    /// Null unless the result is success. outFormatTag gets the tag of a format that is not supported, outReason what
    /// the system said, with the file's name, when the file could not be read.
    static std::unique_ptr<WaveReader> Open(const vidavad::UTF16String& inPath, WaveOpenResult& outResult,
                                            std::uint16_t& outFormatTag, vidavad::UTF8String* outReason = nullptr);
    ~WaveReader();
    WaveReader(const WaveReader&) = delete;
    WaveReader& operator=(const WaveReader&) = delete;

    std::uint32_t GetSampleRate() const { return mFormat.sampleRate; }
    std::uint32_t GetChannelCount() const { return static_cast<std::uint32_t>(mFormat.channels); }
    std::uint32_t GetBytesPerSample() const { return mFormat.bytesPerSample; }  // of one channel
    WaveSampleEncoding GetSampleEncoding() const { return mEncoding; }
    std::int64_t GetSampleCount() const;  // whole frames
    bool EndsEarly() const { return mEndsEarly; }
    /// Whether the samples lie in the file as the engine holds them: integers of up to 3 bytes, or floats of 4.
    bool HasPlainSamples() const;
    const WaveFormatInfo& GetFormat() const { return mFormat; }

    /// The chunks that carry neither format nor samples nor padding, in file order.
    const std::vector<WaveChunk>& GetChunks() const { return mChunks; }
    std::uint64_t GetDataPosition() const;  // of the first sample in the file; 0 without samples
    bool ReadChunkBytes(const WaveChunk& inChunk, std::uint64_t inOffset, std::uint64_t inCount, void* outBytes);

    /// Reads sample bytes as stored; the offset counts from the first sample. False when the range is not all there.
    bool ReadDataBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes);

    /// Reads frames as floats into one buffer a channel; a null buffer is not wanted. At the end of the file it reads
    /// fewer. False when reading fails, or the samples are of a kind without a conversion.
    bool ReadFloats(std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& outChannels,
                    std::int64_t& outRead);
    bool CanReadFloats() const { return SelectConverter() != nullptr; }

private:
    WaveReader();
    WaveOpenResult Load(const vidavad::UTF16String& inPath, vidavad::UTF8String* outReason);
    void SortChunks(const std::vector<WaveChunk>& inChunks);
    void ChooseEncoding();
    enum class WideSamples { kLowerBytes, kUpperBytes, kFloats };  // of 4 bytes; integers but for the last
    WideSamples ExamineWideSamples();
    WaveSampleConverter SelectConverter() const {
        return SelectWaveSampleConverter(mFormat.bytesPerSample, mFormat.bitsPerSample, mEncoding);
    }
    bool ReadAt(std::uint64_t inPosition, void* outBytes, std::uint64_t inCount);

    std::unique_ptr<RestingStream> mStream;
    WaveFormatInfo mFormat;
    WaveSampleEncoding mEncoding = kWaveEncoding_Integer;
    std::vector<WaveChunk> mDataChunks;
    std::vector<WaveChunk> mChunks;
    std::uint64_t mDataBytes = 0;
    bool mEndsEarly = false;
    std::vector<std::uint8_t> mFrames;  // read to be converted
};

}  // namespace wave
