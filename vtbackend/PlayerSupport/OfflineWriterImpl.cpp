#include "vtbackend/PlayerSupport/OfflineWriterImpl.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

OfflineWriterImpl::OfflineWriterImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument, bool inSpectral,
                                     std::int64_t inStart, std::int64_t inLoopStart, std::int64_t inLoopEnd)
    : mDocument(std::move(inDocument)),
      mIsSpectral(inSpectral && mDocument),
      mLoopStart(inLoopStart),
      mLoopEnd(inLoopEnd),
      mPosition(inStart) {}

void OfflineWriterImpl::Initialize(std::uint64_t inChannels, int inCapacity) {
    DefaultOfflineWriter::Initialize(inChannels, inCapacity);
    if (mIsSpectral)
        mRest = std::make_unique<AudioBuffer>(
            inCapacity, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels, mDocument->GetSampleRate()));
}

/// The next frames of what the effect does not change, which go on at the loop's start. Reading takes its time, so the
/// ring is not touched meanwhile.
void OfflineWriterImpl::ReadRest(int inCount) {
    for (int done = 0; done < inCount;) {
        const std::int64_t untilEnd = mPosition < mLoopEnd ? mLoopEnd - mPosition : inCount;
        const int piece = static_cast<int>(std::min<std::int64_t>(inCount - done, untilEnd));
        mRest->SetOffset(done);
        mDocument->GetSpectralAudioData(mPosition, piece, mRest->GetChannelCount(), nullptr, mRest->GetBufferPtr());
        done += piece;
        mPosition += piece;
        if (mPosition == mLoopEnd && mLoopEnd > mLoopStart) mPosition = mLoopStart;
    }
    mRest->SetOffset(0);
}

int OfflineWriterImpl::PutAudio(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                                int inCount) {
    const int count = std::min(inCount, WaitForRoom());
    if (count <= 0) return 0;
    if (mIsSpectral) {
        ReadRest(count);
        float* const* const rest = mRest->GetBufferPtr();
        const std::uint64_t channels = std::min(inChannelCount, mRest->GetChannelCount());
        for (std::uint64_t c = 0; c < channels; ++c)
            vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(count), inChannels[c] + inOffset, rest[c]);
        Append(rest, channels, 0, count);
    } else {
        Append(inChannels, inChannelCount, inOffset, count);
    }
    constexpr int kPartNeededToBegin = 6;
    if (GetFill() > GetCapacity() / kPartNeededToBegin) TellReady();
    return count;
}

/// There may be less in all than playback wants to begin with.

void OfflineWriterImpl::TellReady() {
    if (mMustTellReady.exchange(false)) GetMediaReadySignal()();
}

}  // namespace vtb
