/*
 * Renders a region of a document's channels into a result that is kept apart until it is asked
 * for. The constructor notes the live document and channels; TakeSnapshot replaces the working
 * pair, mDocument and mChannels, by copies, and ReleaseSnapshot puts the live pair back. Process
 * runs the derived class's DoProcess, which can read with ReadChannels and write through
 * RenderBlocks or straight to the result. GetAudioData then places the result at the region's
 * start plus the start adjustment.
 */
#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

AudioSourceChannelGroup GetAllChannels(const AudioSourceSequence::Ptr& inDocument) {
    AudioSourceChannelGroup channels;
    for (std::uint64_t i = 0; inDocument && i < inDocument->GetChannelCount(); ++i)
        channels[i] = inDocument->GetAudioSourceChannel(i);
    return channels;
}

// Without a document the first channel gives the rate, so the group must hold no null channel; the
// constructor passes one that has gone through OmitAbsentChannels. With neither, the rate is 0.
std::int32_t GetSampleRate(const AudioSourceSequence::Ptr& inDocument, const AudioSourceChannelGroup& inChannels) {
    if (inDocument) return inDocument->GetSampleRate();
    return inChannels.empty() ? 0 : inChannels.begin()->second->GetSampleRate();
}

}  // namespace

// Members are initialized in the order of their declaration: the live pair, the working pair
// copied from it, and last the result, whose format is made from the working pair. That order in
// the class has to stay.
AsyncSequenceRenderOperation::AsyncSequenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                           const vidavad::UTF16String& inGeneralDescription,
                                                           AudioSourceSequence::Ptr inDocument,
                                                           const AudioSourceChannelGroup& inChannels,
                                                           std::int64_t inStart, std::int64_t inLength,
                                                           bool inIsSpectral)
    : RenderOperation(inProgressDescription, inGeneralDescription),
      mLiveDocument(std::move(inDocument)),
      mLiveChannels(OmitAbsentChannels(inChannels)),
      mDocument(mLiveDocument),
      mChannels(mLiveChannels),
      mStart(inStart),
      mLength(inLength),
      mFinalLength(inLength),
      mIsSpectral(inIsSpectral),
      mResult(zodedezezuriz::AudioFormat::CreateAudioFormat(GetChannelLayoutFromChannelGroup(mChannels),
                                                            GetSampleRate(mDocument, mChannels)),
              inStart) {}

// The document is copied and not moved on, as GetAllChannels reads it in the same argument list,
// where the order of evaluation is open.
AsyncSequenceRenderOperation::AsyncSequenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                           const vidavad::UTF16String& inGeneralDescription,
                                                           AudioSourceSequence::Ptr inDocument, std::int64_t inStart,
                                                           std::int64_t inLength)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, inDocument, GetAllChannels(inDocument),
                                   inStart, inLength) {}

AsyncSequenceRenderOperation::~AsyncSequenceRenderOperation() = default;

AudioSourceSequence::Ptr AsyncSequenceRenderOperation::GetAudioSourceSequence() const {
    return mLiveDocument;
}

void AsyncSequenceRenderOperation::GetChannelMask(std::vector<int>& outMask) const {
    outMask.assign(mDocument ? mDocument->GetChannelCount() : 0, 0);
    // In a document of three channels, a group with 0 and 2 gives the mask 1, 0, 1.
    for (const auto& [index, channel] : mChannels)
        if (index < outMask.size()) outMask[index] = 1;
}

void AsyncSequenceRenderOperation::TakeSnapshot() {
    if (!mLiveDocument) return;
    mDocument = AudioSourceSequence::CreateSnapshot(mLiveDocument);
    for (auto& [index, channel] : mChannels) {
        const AudioSourceChannel::Ptr copy = mDocument->GetAudioSourceChannel(index);
        channel = copy ? copy : AudioSourceChannel::CreateSnapshot(channel);  // it has been taken out meanwhile
    }
    // The document may have become shorter. With start 1000, length 500 and a duration of 1200
    // now, 200 frames are left; a start behind the end leaves 0.
    const std::int64_t rest = std::max<std::int64_t>(mDocument->GetDuration() - mStart, 0);
    if (mLength > rest && !BringsNewAudio()) SetRegion(mStart, rest);
}

void AsyncSequenceRenderOperation::ReleaseSnapshot() {
    mDocument = mLiveDocument;
    mChannels = mLiveChannels;
}

void AsyncSequenceRenderOperation::Process() {
    if (!mDocument) FailOperation();
    if (mChannels.empty()) return;
    mResult.CheckFile();
    RefuseOtherSampleRate(*mDocument, mResult.GetFormat());  // it has been converted meanwhile
    DoProcess();
    // DoProcess may write more or less than the region's length, so the frames in the result
    // count.
    mFinalLength = mResult.GetFrameCount();
    mResult.Flush();
}

void AsyncSequenceRenderOperation::SetRegion(std::int64_t inStart, std::int64_t inLength) {
    mStart = inStart;
    mLength = mFinalLength = inLength;
}

void AsyncSequenceRenderOperation::ClampStartAdjust() {
    // With start 5 and an adjustment of -7, the adjustment becomes -5 and the result begins at
    // frame 0.
    if (mStart + mStartAdjust < 0) mStartAdjust = -mStart;
}

void AsyncSequenceRenderOperation::GetAudioData(AudioSelection& outSelection) {
    ClampStartAdjust();
    mResult.SetStart(mStart + mStartAdjust);
    outSelection = mResult.GetSelection();
    MapSelectionToChannelGroup(mChannels, outSelection, false);
}

void AsyncSequenceRenderOperation::RenderBlocks(const RenderFunction& inRender, float inFromPercent) {
    ForEachBlock(
        mLength, perf::GetProcessingBlockSize(),
        [&](std::int64_t inDone, std::int64_t inCount) {
            // The result counts from 0, the document from its own beginning: with start 2000, the
            // block 1024 frames into the region is rendered at 3024 and written at 1024.
            mResult.Write(inDone, inCount, inRender(mStart + inDone, inCount));
        },
        inFromPercent);
}

dsp::AudioBuffer AsyncSequenceRenderOperation::CreateBlockBuffer() const {
    // A region of 300 frames with a block size of 1024 gets room for 300; a length or block size
    // of 0 still gets one frame.
    const std::int64_t block = std::min<std::int64_t>(mLength, std::max(perf::GetProcessingBlockSize(), 1u));
    return {static_cast<std::uint32_t>(mChannels.size()), static_cast<std::uint32_t>(std::max<std::int64_t>(block, 1))};
}

void AsyncSequenceRenderOperation::ReadChannels(std::int64_t inPosition, std::int64_t inCount, bool inIsSpectral,
                                                float* const* outSelected, float* const* outRest) const {
    std::size_t i = 0;
    // The buffers go by position in the group, not by channel index: channels 0 and 3 fill buffers
    // 0 and 1.
    for (const auto& [index, channel] : mChannels) {
        const bool isRead = inIsSpectral ? channel->GetSpectralAudioData(inPosition, inCount, outSelected[i],
                                                                         outRest ? outRest[i] : nullptr)
                                         : channel->GetAudioData(inPosition, inCount, outSelected[i], false);
        if (!isRead) throw AsyncOperationException(CreateAudioReadError());
        ++i;
    }
}

void AddChannels(float* const* inSource, float* const* ioTarget, std::size_t inChannelCount, std::int64_t inCount) {
    for (std::size_t i = 0; i < inChannelCount; ++i)
        vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(inCount), inSource[i], ioTarget[i]);
}

}  // namespace vtb
