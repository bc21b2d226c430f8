#pragma once

#include "vtbackend/AudioFileSubSystem/FileMark.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <memory>

namespace vidavad::filesupport {
class IPlatformByteStream;
}
namespace wave {
class WaveReader;
}

namespace vtb {

/// Reads the samples of a WAVE or RF64 file. The file is opened on first use, and again for its new sizes while
/// somebody writes it.
class AudioWaveFileReader : public FileReader {
public:
    explicit AudioWaveFileReader(const vidavad::UTF16String& inPath);
    ~AudioWaveFileReader() override;

    /// Bytes of audio in whole frames; 0 when the file cannot be opened.
    std::int64_t GetLength();
    /// Whether the bytes are samples as the engine holds them. False when the file cannot be opened.
    bool HasPlainSamples();
    /// The file that is there now is the one to read, whatever becomes of its name, until it is let go. It must exist.
    void HoldFile();
    void LetGoOfFile();
    afs::FileMark GetMarkOfHeldFile() const;  // also when its drive is gone; empty without one

    bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) override;
    void Quiet() override;
    /// Throws when the file is missing or no WAVE file.
    void ReOpenWaveFileForRead() override;

private:
    bool DoOpenWaveFile();

    const vidavad::UTF16String mPath;
    std::unique_ptr<wave::WaveReader> mWave;  // null while closed
    std::unique_ptr<vidavad::filesupport::IPlatformByteStream> mHeld;
};

}  // namespace vtb
