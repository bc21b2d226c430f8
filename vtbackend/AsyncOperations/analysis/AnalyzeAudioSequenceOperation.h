#pragma once

#include "vtbackend/AsyncOperations/analysis/AudioAnalyzer.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Takes an analyzer through a region of some audio. A class derived from it knows where the audio comes from.
class AnalyzeAudioSequenceOperation : public AsyncOperation {
public:
    const AudioAnalyzer::Ptr& GetAnalyzer() const { return mAnalyzer; }
    std::int64_t GetStart() const { return mStart; }
    std::int64_t GetLength() const { return mLength; }

protected:
    AnalyzeAudioSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                  const vidavad::UTF16String& inGeneralDescription,
                                  std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
                                  std::int64_t inStart, std::int64_t inLength);

    void Process() override;
    void SetLength(std::int64_t inLength) { mLength = inLength; }  // before Process

    /// Completes what the analyzer asks for, so that both describe what GetAudioData gives.
    virtual void ValidateFormat(zodedezezuriz::AudioFormat& ioFormat, std::vector<std::uint64_t>& ioChannels) = 0;
    /// False ends the pass.
    virtual bool GetAudioData(std::int64_t inPosition, std::int64_t inCount, const zodedezezuriz::AudioFormat& inFormat,
                              const std::vector<std::uint64_t>& inChannels, dsp::AudioBuffer& outChunk) = 0;

    static void CompleteFormat(const zodedezezuriz::AudioFormat& inSource, zodedezezuriz::AudioFormat& ioFormat,
                               std::vector<std::uint64_t>& ioChannels);

private:
    const AudioAnalyzer::Ptr mAnalyzer;
    const std::vector<std::uint64_t> mChannels;
    const std::int64_t mStart;
    std::int64_t mLength;
};

}  // namespace vtb
