#include "vtbackend/AudioFileSubSystem/AudioWaveFileWriter.h"

#include "vtbackend/layers/vidavad/WorkMark.h"
#include "vtbackend/layers/wave/WaveWriter.h"

#include <algorithm>
#include <stdexcept>

namespace vtb {

AudioWaveFileWriter::AudioWaveFileWriter(const vidavad::UTF16String& inPath,
                                         const zodedezezuriz::AudioFormat& inFormat) {
    const auto type = inFormat.GetSampleType();
    wave::WaveWriteSettings settings;
    settings.sampleRate = static_cast<std::uint32_t>(inFormat.GetSampleRate());
    settings.channels = static_cast<std::uint32_t>(inFormat.GetChannelCount());
    settings.bytesPerSample = zodedezezuriz::GetBytesPerSample(type);
    settings.bitsPerSample = settings.bytesPerSample * 8;
    settings.channelLayout = inFormat.GetChannelLayout();
    settings.encoding = zodedezezuriz::IsFloat(type) ? wave::kWaveEncoding_Float : wave::kWaveEncoding_Integer;
    settings.options = wave::kWaveWrite_AllowRF64 | wave::kWaveWrite_RandomAccess;
    wave::WaveWriteError error;
    mWave = wave::WaveWriter::Create(inPath, settings, error);
    if (!mWave) throw std::runtime_error("a WAVE file could not be created");
    mMark = std::make_unique<vidavad::filesupport::WorkMark>(vidavad::filesupport::File(inPath));
}

AudioWaveFileWriter::~AudioWaveFileWriter() = default;

bool AudioWaveFileWriter::WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes) {
    if (!mWave || inPosition < 0) return false;
    if (mFinalLength > 0) {
        if (inPosition >= mFinalLength) return true;
        inCount = static_cast<std::uint32_t>(std::min<std::int64_t>(inCount, mFinalLength - inPosition));
    }
    wave::WaveWriteError error;
    return mWave->WriteDataBytes(inPosition, inCount, inBytes, error) && mWave->UpdateHeader(error);
}

void AudioWaveFileWriter::EndWrite() {
    if (!mWave) return;
    if (mFinalLength > 0) mWave->CutData(mFinalLength);
    wave::WaveWriteError error;
    const bool finished = mWave->Finish(error);
    mWave.reset();
    mMark.reset();
    if (!finished) throw std::runtime_error("a WAVE file could not be finished");
}

}  // namespace vtb
