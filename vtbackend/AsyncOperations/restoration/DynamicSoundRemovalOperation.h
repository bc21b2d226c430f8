#pragma once

#include "vtbackend/AsyncOperations/analysis/Array.h"
#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include <vector>

namespace vtb {

struct DynamicSoundRemovalSettings {
    int learnIterations = 100, separationIterations = 100;
    int soundComponents = 4, otherComponents = 60;  // shapes that explain the sound, and everything else
    // A power of two, and at most as much. 0: long enough to tell hum from a bass, at any sample rate, and half of it.
    int fftSize = 0, hopSize = 0;
    // How magnitudes are seen by the separation: raised to a power, and weighed up to this gain at the top.
    float magnitudeExponent = 1.0f, spectralTilt = 1.0f;
    float sparsity = 0.0f;  // how few components each moment has
    float beta = 1.0f;      // 1: quiet parts count as much as loud ones; 2: loud ones count most
    bool wienerScaling = true;
    float gateRatio = 0.0f;  // keeps only what is this many times louder than the sound; 0: all
    int gateTileSize = 0;    // drops tiles of so many bins and frames that are mostly empty; 0: none
};

/// Removes a sound from a region, which it knows from an example of it.
class DynamicSoundRemovalOperation : public AsyncSequenceRenderOperation {
public:
    /// One pointer a channel of the group, null where there is no example. The example is copied.
    DynamicSoundRemovalOperation(const vidavad::UTF16String& inProgressDescription,
                                 const vidavad::UTF16String& inGeneralDescription,
                                 boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                                 const float* const* inExample, std::int64_t inExampleLength,
                                 const DynamicSoundRemovalSettings& inSettings);

protected:
    void DoProcess() override;

private:
    class Spectra;

    std::uint64_t GetBinCount() const { return static_cast<std::uint64_t>(mSettings.fftSize) / 2 + 1; }
    /// How far before the region the first frame begins, so that each sample lies in as many frames as the others.
    std::int64_t GetLeadIn() const;
    float GetTilt(std::uint64_t inBin) const;
    void GetMagnitudes(const array& inSpectra, array& outMagnitudes) const;

    std::vector<array> LearnSound(Spectra& ioSpectra);
    std::vector<array> AnalyzeRegion(Spectra& ioSpectra);
    bool RemoveSound(const array& inSound, array& ioSpectra);
    void Gate(const array& inSound, array& ioRest) const;
    void DropSparseTiles(array& ioRest) const;
    void Synthesize(Spectra& ioSpectra, const std::vector<array>& inSpectra);

    const DynamicSoundRemovalSettings mSettings;
    dsp::AudioBuffer mExample;  // padded with silence to whole frames
};

}  // namespace vtb
