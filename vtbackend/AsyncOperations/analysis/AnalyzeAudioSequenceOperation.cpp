#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSequenceOperation.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace vtb {

AnalyzeAudioSequenceOperation::AnalyzeAudioSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                                             const vidavad::UTF16String& inGeneralDescription,
                                                             std::vector<std::uint64_t> inChannels,
                                                             AudioAnalyzer::Ptr inAnalyzer, std::int64_t inStart,
                                                             std::int64_t inLength)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mAnalyzer(std::move(inAnalyzer)),
      mChannels(std::move(inChannels)),
      mStart(inStart),
      mLength(inLength) {}

void AnalyzeAudioSequenceOperation::Process() {
    if (!mAnalyzer) return;
    SetProgress(0.0f);
    zodedezezuriz::AudioFormat format = mAnalyzer->GetFormat();
    std::vector<std::uint64_t> channels = mChannels;
    ValidateFormat(format, channels);
    mAnalyzer->Init(format, channels);
    const std::int64_t chunkSize = mAnalyzer->GetChunkSize(), end = mStart + mLength;
    const std::int64_t stepSize = std::max<std::int64_t>(1, mAnalyzer->GetStepSize());
    dsp::AudioBuffer chunk(static_cast<std::uint32_t>(format.GetChannelCount()), static_cast<std::uint32_t>(chunkSize));

    bool hasFailed = false;
    for (int pass = 0; pass < mAnalyzer->GetNumIterations(); ++pass) {
        mAnalyzer->InitIteration(pass);
        for (std::int64_t position = mStart; position < end && !mCancelRequested; position += stepSize) {
            const std::int64_t count = std::min(chunkSize, end - position);
            if (!GetAudioData(position, count, format, channels, chunk)) {
                hasFailed = true;
                break;
            }
            mAnalyzer->Analyze(position, chunk);
            const double share = static_cast<double>(std::min(stepSize, end - position)) / static_cast<double>(mLength);
            SetProgress(GetProgress() + static_cast<float>(share * 100 / mAnalyzer->GetNumIterations()));
        }
        mAnalyzer->FinalizeIteration(pass);
    }
    mAnalyzer->Finalize();
    if (!mCancelRequested && !hasFailed) SetProgress(100.0f);
}

void AnalyzeAudioSequenceOperation::CompleteFormat(const zodedezezuriz::AudioFormat& inSource,
                                                   zodedezezuriz::AudioFormat& ioFormat,
                                                   std::vector<std::uint64_t>& ioChannels) {
    if (ioFormat.GetChannelCount() == 0) ioFormat.SetChannelLayout(inSource.GetChannelLayout());
    if (ioChannels.size() != ioFormat.GetChannelCount()) {
        ioChannels.resize(ioFormat.GetChannelCount());
        std::iota(ioChannels.begin(), ioChannels.end(), 0);
    }
    ioFormat.SetSampleRate(inSource.GetSampleRate());
    ioFormat.SetSampleType(inSource.GetSampleType());
}

}  // namespace vtb
