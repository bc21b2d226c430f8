#include "vtbackend/MixingEngine/metronome/MetronomeSoundClip.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <exception>

namespace vtb {

namespace {

zodedezezuriz::AudioFormat MakeClipFormat() {
    return zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, MetronomeSoundClip::kSampleRate);
}

boost::intrusive_ptr<afs::VirtualAudioFile> OpenClipFile(const vidavad::filesupport::File& inFile) {
    zodedezezuriz::AudioFormat format = MakeClipFormat();
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    return inFile.Exists() ? afs::AudioFileSystem::AudioFileOpenWave(inFile.FullPath(), format, true) : nullptr;
}

}  // namespace

MetronomeSoundClip::MetronomeSoundClip(const float* inSamples, std::int64_t inCount)
    : mFormat(MakeClipFormat()), mSamples(inSamples, inSamples + std::max<std::int64_t>(inCount, 0)) {}

MetronomeSoundClip::MetronomeSoundClip(vidavad::filesupport::File inFile) : mFormat(MakeClipFormat()) {
    try {
        const auto file = OpenClipFile(inFile);
        if (!file) return;
        mSamples.resize(static_cast<std::size_t>(file->GetLength()) / sizeof(std::int16_t));
        const std::int64_t duration = GetDuration(), piece = std::max<std::int64_t>(perf::GetConformBlockSize(), 1);
        for (std::int64_t start = 0; start < duration; start += piece)
            file->ReadChannels(start, std::min(piece, duration - start), {mSamples.data() + start}, 0, 0);
    } catch (const std::exception&) {
        // The metronome goes on with what could be read.
    }
}

std::int64_t MetronomeSoundClip::GetCountFrom(std::int64_t inOffset, std::int64_t inCount) const {
    return inOffset < 0 ? 0 : std::clamp<std::int64_t>(GetDuration() - inOffset, 0, inCount);
}

std::int64_t MetronomeSoundClip::CopyAudio(float* const* outChannels, std::uint64_t inChannelCount,
                                           std::int64_t inOffset, std::int64_t inCount, std::int64_t inOutputOffset,
                                           float inGain) const {
    if (inCount <= 0) return 0;
    const std::int64_t count = GetCountFrom(inOffset, inCount);
    for (std::uint64_t channel = 0; count > 0 && channel < inChannelCount; ++channel)
        vuridevideraz::utility::MulConstant(static_cast<std::size_t>(count), mSamples.data() + inOffset, inGain,
                                            outChannels[channel] + inOutputOffset);
    SilenceUtils::FillBuffersWithSilence(outChannels, inChannelCount, inCount - count, inOutputOffset + count);
    return inCount;
}

std::int64_t MetronomeSoundClip::AddAudio(float* const* ioChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                                          std::int64_t inCount, std::int64_t inOutputOffset) const {
    if (inCount <= 0) return 0;
    const std::int64_t count = GetCountFrom(inOffset, inCount);
    for (std::uint64_t channel = 0; count > 0 && channel < inChannelCount; ++channel)
        vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(count), mSamples.data() + inOffset,
                                            ioChannels[channel] + inOutputOffset);
    return inCount;
}

}  // namespace vtb
