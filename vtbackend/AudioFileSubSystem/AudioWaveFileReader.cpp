#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include <stdexcept>

namespace vtb {

AudioWaveFileReader::AudioWaveFileReader(const vidavad::UTF16String& inPath) : mPath(inPath) {}

AudioWaveFileReader::~AudioWaveFileReader() = default;

std::int64_t AudioWaveFileReader::GetLength() {
    if (!mWave && !DoOpenWaveFile()) return 0;
    return mWave->GetSampleCount() * mWave->GetChannelCount() * mWave->GetBytesPerSample();
}

bool AudioWaveFileReader::HasPlainSamples() {
    return (mWave || DoOpenWaveFile()) && mWave->HasPlainSamples();
}

bool AudioWaveFileReader::ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) {
    if (!mWave) ReOpenWaveFileForRead();
    return mWave->ReadDataBytes(inPosition, inCount, outBytes);
}

void AudioWaveFileReader::HoldFile() {
    using namespace vidavad::filesupport;
    mHeld = std::make_unique<IPlatformByteStream>(File(mPath));
}

void AudioWaveFileReader::LetGoOfFile() {
    mHeld.reset();
}

afs::FileMark AudioWaveFileReader::GetMarkOfHeldFile() const {
    return mHeld ? afs::FileMark::Of(mHeld->GetFile().FullPath()) : afs::FileMark();
}

void AudioWaveFileReader::Quiet() {
    mWave.reset();
    LetGoOfFile();
}

void AudioWaveFileReader::ReOpenWaveFileForRead() {
    mWave.reset();
    if (!DoOpenWaveFile()) throw std::runtime_error("not a readable WAVE file");
}

bool AudioWaveFileReader::DoOpenWaveFile() {
    wave::WaveOpenResult result;
    std::uint16_t formatTag;
    mWave = wave::WaveReader::Open(mHeld ? mHeld->GetFile().FullPath() : mPath, result, formatTag);
    return mWave != nullptr;
}

}  // namespace vtb
