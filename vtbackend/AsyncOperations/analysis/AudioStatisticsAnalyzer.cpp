#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"

#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <boost/make_shared.hpp>

#include <atomic>

namespace vtb {

namespace {

/// By speaker, counted from 1 on; 0 for one outside 5.1.
std::uint32_t GetLoudnessKind(const zodedezezuriz::AudioChannelLayout& inLayout, std::size_t inChannel) {
    for (std::uint32_t speaker = kLeftSpeaker; speaker < kSpeakerCount; ++speaker)
        if (FindSpeaker(inLayout, GetSpeakerLabelByIndex(static_cast<int>(speaker))) == inChannel) return speaker + 1;
    return 0;
}

}  // namespace

AudioStatisticsAnalyzer::AudioStatisticsAnalyzer(double inRMSWindowWidth, bool inSquareWaveReference,
                                                 bool inDCPassFirst, bool inLoudness, bool inWithLastWindow)
    : mRMSWindowWidth(inRMSWindowWidth),
      mSquareWaveReference(inSquareWaveReference),
      mDCPassFirst(inDCPassFirst),
      mLoudness(inLoudness),
      mWithLastWindow(inWithLastWindow) {}

void AudioStatisticsAnalyzer::Init(const zodedezezuriz::AudioFormat& inFormat,
                                   const std::vector<std::uint64_t>& inChannels) {
    AudioAnalyzer::Init(inFormat, inChannels);
    mResults.Clear();
    mEngines.clear();
    const auto sampleRate = static_cast<std::uint32_t>(inFormat.GetSampleRate());
    std::vector<std::uint32_t> kinds;
    if (inChannels.size() == inFormat.GetChannelCount()) {
        for (std::size_t i = 0; i < inChannels.size(); ++i) {
            const auto engine = boost::make_shared<dsp::Stats>();
            engine->SetSampleRate(sampleRate);
            engine->SetRMSHasSquareWaveAsReference(mSquareWaveReference);
            engine->SetRMSWindowWidth(mRMSWindowWidth);
            engine->SetDC(0.0);
            engine->SetBitsPerSample(32);
            engine->SetCalculateDCOnly(mDCPassFirst);
            engine->Initialize();
            mEngines.push_back(engine);
            mResults.channels[static_cast<std::uint32_t>(inChannels[i])] = {};
            kinds.push_back(GetLoudnessKind(inFormat.GetChannelLayout(), i));
        }
    }
    if (mLoudness) mLoudnessMeter.Init(static_cast<std::uint32_t>(GetStepSize()), sampleRate, kinds);
}

void AudioStatisticsAnalyzer::InitIteration(int inPass) {
    AudioAnalyzer::InitIteration(inPass);
    if (inPass != 1) return;
    for (const auto& engine : mEngines) {
        dsp::StatData data;
        engine->GetData(data, true);
        engine->SetDC(data.dcOffset);
        engine->SetCalculateDCOnly(false);
        engine->Initialize();
    }
}

bool AudioStatisticsAnalyzer::Analyze(std::int64_t, dsp::AudioBuffer& ioChunk) {
    const float* const* const channels = ioChunk.GetBuffersAsFloats();
    const std::uint32_t frames = ioChunk.GetFrameCount();
    if (GetIteration() == 0) {
        for (std::size_t i = 0; i < mEngines.size(); ++i) mEngines[i]->Process(channels[i], frames);
        if (mLoudness) mLoudnessMeter.Process(channels, frames);
        return true;
    }
    std::atomic<std::size_t> next{0};
    vidavad::threads::ExecuteCPUBoundTaskOnAllProcessors(
        [&] {
            const std::size_t channel = next++;
            mEngines[channel]->Process(channels[channel], frames);
        },
        static_cast<std::uint32_t>(mEngines.size()));
    return true;
}

void AudioStatisticsAnalyzer::Finalize() {
    for (std::size_t i = 0; i < mEngines.size(); ++i) {
        const auto channel = static_cast<std::uint32_t>(GetProvidedAudioChannelIndices()[i]);
        mEngines[i]->GetData(mResults.channels[channel], mWithLastWindow);
    }
    if (!mLoudness) return;
    mResults.loudness = mLoudnessMeter.GetLKFS();
    mResults.loudnessValid = mLoudnessMeter.IsValid();
}

}  // namespace vtb
