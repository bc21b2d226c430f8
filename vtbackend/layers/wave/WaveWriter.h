/// Writes WAVE files that turn into RF64 files when they outgrow 4 GiB.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/wave/WaveFormat.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace vidavad::filesupport {
class File;
class OPlatformByteStream;
}  // namespace vidavad::filesupport

namespace wave {

enum WaveWriteError : int {
    kWaveWrite_Success = 0,
    kWaveWrite_OutOfOrder = 4,  // not open, or not at the end of the data without random access
    kWaveWrite_UnknownEncoding = 7,
    kWaveWrite_CannotStart = 16,
    kWaveWrite_IOError = 17
};

enum WaveWriteOptions : std::uint32_t {
    kWaveWrite_AllowRF64 = 1,    // reserves room for the 64-bit sizes; without it data goes on in a second "data" chunk
    kWaveWrite_RandomAccess = 2  // data may come in any order, and other chunks only behind it
};

struct WaveWriteSettings {
    std::uint32_t sampleRate = 0;
    std::uint32_t channels = 0;
    std::uint32_t bytesPerSample = 0;
    std::uint32_t bitsPerSample = 0;
    zodedezezuriz::AudioChannelLayout channelLayout;
    WaveSampleEncoding encoding = kWaveEncoding_Integer;
    std::uint32_t options = 0;              // of WaveWriteOptions
    std::vector<std::uint8_t> formatChunk;  // when not empty, written unchanged as the "fmt " chunk
};

/// A WAVE file being written. Nothing throws. One thread at a time may call it; another handle may read the file.
class WaveWriter {
public:
    /// Replaces a file at the path, once the new one has its header. Null on failure, with the old file as it was; the
    /// reason is then what the system said, with the file's name.
    static std::unique_ptr<WaveWriter> Create(const vidavad::UTF16String& inPath, const WaveWriteSettings& inSettings,
                                              WaveWriteError& outError, vidavad::UTF8String* outReason = nullptr);
    ~WaveWriter();  // closes without finishing
    WaveWriter(const WaveWriter&) = delete;
    WaveWriter& operator=(const WaveWriter&) = delete;

    /// Writes sample bytes as they are to be stored; the offset counts from the first sample.
    bool WriteDataBytes(std::int64_t inOffset, std::uint32_t inCount, const void* inBytes, WaveWriteError& outError);

    /// Appends a chunk. In a file that may become RF64 no samples can follow it, since its 64-bit data size stands for
    /// all "data" chunks.
    bool WriteChunk(std::uint32_t inId, std::span<const std::uint8_t> inBytes, WaveWriteError& outError);

    /// Brings the sizes in the file up to what was written so far, so that another handle can read it all. The data
    /// goes on where it was.
    bool UpdateHeader(WaveWriteError& outError);

    /// Drops the samples from this offset on. Only while nothing but samples follows the format.
    void CutData(std::int64_t inOffset);

    /// Writes the last sizes and closes the file.
    bool Finish(WaveWriteError& outError);

    const vidavad::UTF8String& GetReason() const { return mReason; }  // of the last failure to write

private:
    struct DataChunk {
        std::int64_t position;     // of the chunk's header in the file
        std::int64_t firstOffset;  // of its first byte among all sample bytes
    };

    WaveWriter(const vidavad::UTF16String& inPath, const WaveWriteSettings& inSettings);
    void Begin(const vidavad::filesupport::File& inFile, const WaveWriteSettings& inSettings);
    bool Allows(WaveWriteOptions inOption) const { return (mOptions & inOption) != 0; }
    /// Takes a step that writes, unless it comes out of order.
    template <class Step>
    bool Write(WaveWriteError& outError, bool inIsInOrder, Step inStep);
    bool AcceptsData(std::int64_t inOffset, std::int64_t inEnd) const;
    bool FitsOpenChunk(std::int64_t inEnd) const;
    void OpenDataChunk();
    void CloseDataChunk();
    void WriteDataSize();
    void WriteSamples(std::int64_t inOffset, std::int64_t inCount, const void* inBytes);
    void SetDataEnd(std::int64_t inEnd);
    void AppendChunk(std::uint32_t inId, std::span<const std::uint8_t> inBytes);
    void WriteFileHeader();
    void WriteAt(std::int64_t inPosition, const void* inBytes, std::int64_t inCount);

    std::unique_ptr<vidavad::filesupport::OPlatformByteStream> mFile;  // null once finished
    const std::uint32_t mOptions;
    const std::uint32_t mFrameBytes;
    std::int64_t mFileEnd = 0;
    std::int64_t mDataEnd = 0;  // sample bytes in the file
    std::vector<DataChunk> mDataChunks;
    vidavad::UTF8String mReason;
    bool mDataOpen = false;  // the last data chunk ends the file and may grow
};

}  // namespace wave
