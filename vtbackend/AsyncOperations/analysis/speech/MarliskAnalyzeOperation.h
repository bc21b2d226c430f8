#pragma once

#include "vtbackend/AsyncOperations/analysis/speech/SpeechFeatures.h"
#include "vtbackend/queues/AsyncOperation.h"

namespace dsp::stretch::radius {
class RadiusStream;
}

namespace vtb {

/// Stretches a studio recording so that its words come when they come in the reference recording of the same words.
/// What it finds out on the way goes to the standard output.
class MarliskAnalyzeOperation : public AsyncOperation {
public:
    /// Lengths in frames. Both have one sample rate. Each recording is compared by one of its channels. Presets: 0
    /// usual, 1 faster, 2 for slow speech. With learned bases voices that sound different are compared better, and much
    /// slower.
    MarliskAnalyzeOperation(boost::intrusive_ptr<BasicIAudioInterface> inReference,
                            boost::intrusive_ptr<BasicIAudioInterface> inStudio,
                            boost::intrusive_ptr<BasicOAudioInterface> inOutput, std::int64_t inReferenceLength,
                            std::int64_t inStudioLength, std::int32_t inReferenceChannel, std::int32_t inStudioChannel,
                            std::int32_t inPreset, bool inUseLearnedBases);

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;

private:
    struct Settings;
    static Settings ReadSettings(std::int32_t inPreset, float inSampleRate);
    void PrintSettings(const Settings& inSettings) const;

    SpeechAnalysisSettings PrepareAnalysis(const Settings& inSettings) const;
    bool ComputeSpeechWarp(const Settings& inSettings, array& outWarp, std::int32_t& outOffset);
    void AddStretchPoints(const Settings& inSettings, const array& inWarp, std::int32_t inOffset,
                          dsp::stretch::radius::RadiusStream& ioStream) const;
    /// Takes the rest of the studio recording through the stream.
    void Stretch(dsp::stretch::radius::RadiusStream& ioStream, std::int64_t inPieceSize, std::int64_t inReadPosition);
    void WriteNoise(std::int64_t inCount);
    void Write(std::int64_t inCount);

    boost::intrusive_ptr<BasicIAudioInterface> mReference, mStudio;
    boost::intrusive_ptr<BasicOAudioInterface> mOutput;
    const std::int64_t mReferenceLength, mStudioLength;
    const std::int32_t mReferenceChannel, mStudioChannel, mPreset;
    const bool mUseLearnedBases;

    dsp::AudioBuffer mResult;  // the next frames of the output
    std::int64_t mWritePosition = 0;
};

}  // namespace vtb
