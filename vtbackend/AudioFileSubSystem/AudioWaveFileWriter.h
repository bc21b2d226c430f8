#pragma once

#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <memory>

namespace vidavad::filesupport {
class WorkMark;
}
namespace wave {
class WaveWriter;
}

namespace vtb {

/// Writes the samples of a new WAVE file, in any order. After every write the file on disk is whole: its sizes cover
/// all that was written, so that it can be read meanwhile and survives a crash.
class AudioWaveFileWriter : public FileWriter {
public:
    /// Replaces a file at the path; throws when it cannot.
    AudioWaveFileWriter(const vidavad::UTF16String& inPath, const zodedezezuriz::AudioFormat& inFormat);
    ~AudioWaveFileWriter() override;

    /// What lies past the final length is not written and counts as accepted.
    bool WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) override;
    void SetFinalLength(std::int64_t inLength) override { mFinalLength = inLength; }
    /// Cuts the file to the final length and closes it. Throws when the disk does not take its last sizes.
    void EndWrite() override;

private:
    std::unique_ptr<vidavad::filesupport::WorkMark> mMark;  // both null once ended
    std::unique_ptr<wave::WaveWriter> mWave;
    std::int64_t mFinalLength = 0;  // 0: not known yet
};

}  // namespace vtb
