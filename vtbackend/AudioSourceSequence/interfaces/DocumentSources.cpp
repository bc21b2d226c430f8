/*
 * Reads audio from a whole document or from a group of its channels, and can split it into the
 * spectrally selected part and the rest. DocumentChannels hides which of the two sources is in
 * use; the two interfaces add a start offset, so that their position 0 can lie anywhere in the
 * document. SpectralAudioInterface also works in the other direction: GetAudio hands out the
 * selected part, and PutAudio_Optimized adds the rest back before it writes to the destination.
 * The rest of the last block is kept between those calls, so a put that follows the get of the
 * same block needs no second read.
 */
#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <utility>

namespace vtb {

DocumentChannels::DocumentChannels() = default;

DocumentChannels::DocumentChannels(AudioSourceSequence::Ptr inDocument) : mDocument(std::move(inDocument)) {}

// The reading methods call every entry without testing it, so absent channels have to be gone from
// the group by then.
DocumentChannels::DocumentChannels(const AudioSourceChannelGroup& inChannels)
    : mGroup(OmitAbsentChannels(inChannels)) {}

DocumentChannels::DocumentChannels(const DocumentChannels&) = default;

DocumentChannels::~DocumentChannels() = default;

// A document takes precedence over the group. With neither, the count is 0.
std::uint64_t DocumentChannels::GetCount() const {
    return mDocument ? mDocument->GetChannelCount() : mGroup.size();
}

std::int32_t DocumentChannels::GetSampleRate() const {
    constexpr std::int32_t kWithoutChannels = 44100;
    if (mDocument) return mDocument->GetSampleRate();
    return mGroup.empty() ? kWithoutChannels : mGroup.begin()->second->GetSampleRate();
}

// Replaces both sources, of which the constructors set at most one. Later reads go to the
// snapshots.
void DocumentChannels::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
    mGroup = CreateSnapshot(std::move(mGroup));
}

bool DocumentChannels::Read(std::int64_t inStart, std::int64_t inLength, std::uint64_t inCount,
                            float* const* outBuffers) const {
    if (mDocument) return mDocument->GetAudioData(inStart, inLength, inCount, outBuffers, false);
    bool isRead = true;
    // Buffers are matched to channels in the group's order, not by index: if the group holds
    // channels 0 and 2, the second buffer gets channel 2. inCount is not looked at here, so the
    // caller must bring GetCount() buffers. One failed channel does not stop the others.
    for (const auto& [index, channel] : mGroup)
        isRead = channel->GetAudioData(inStart, inLength, *outBuffers++, false) && isRead;
    return isRead;
}

bool DocumentChannels::ReadSpectral(std::int64_t inStart, std::int64_t inLength, std::uint64_t inCount,
                                    float* const* outSelected, float* const* outRest) const {
    if (mDocument) return mDocument->GetSpectralAudioData(inStart, inLength, inCount, outSelected, outRest);
    bool isRead = true;
    for (const auto& [index, channel] : mGroup) {
        // Either array may be null when that part is not wanted; each channel then gets null for
        // it.
        float *const selected = outSelected ? *outSelected++ : nullptr, *const rest = outRest ? *outRest++ : nullptr;
        isRead = channel->GetSpectralAudioData(inStart, inLength, selected, rest) && isRead;
    }
    return isRead;
}

DocumentInput::DocumentInput(const DocumentChannels& inChannels, std::int64_t inStartOffset)
    : mChannels(inChannels), mStartOffset(inStartOffset) {}

bool DocumentInput::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                             std::int64_t inLength) {
    // The count is compared first because reading a group does not check it.
    return inChannelCount == GetChannelCount() &&
           mChannels.Read(mStartOffset + inPosition, inLength, inChannelCount, outBuffers);
}

SpectralAudioInterface::SpectralAudioInterface(const DocumentChannels& inChannels, std::int64_t inStartOffset,
                                               bool inCacheOutside)
    : mChannels(inChannels), mStartOffset(inStartOffset), mCacheOutside(inCacheOutside) {}

// Until a destination is set, PutAudio_Optimized returns false. inStart is separate from the
// offset for reading: with a start offset of 44100 and an inStart of 0, a put at 10 takes the rest
// from 44110 and writes to 10.
void SpectralAudioInterface::SetFinalAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination,
                                                      std::int64_t inStart) {
    mDestination = std::move(inDestination);
    mDestinationStart = inStart;
}

bool SpectralAudioInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                      std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    float** const rest = mCacheOutside ? PrepareOutsideBuffer(inChannelCount, inPosition, inLength) : nullptr;
    const bool isRead = mChannels.ReadSpectral(mStartOffset + inPosition, inLength, inChannelCount, outBuffers, rest);
    // PrepareOutsideBuffer has already marked the block as cached, so a failed read must take that
    // back, or a later put would mix in incomplete audio.
    if (!isRead) mCachedLength = 0;
    return isRead;
}

// Marks the buffer as holding this block before anything is read into it. The callers reset
// mCachedLength when their read fails.
float** SpectralAudioInterface::PrepareOutsideBuffer(std::uint64_t inChannelCount, std::int64_t inPosition,
                                                     std::int64_t inLength) {
    if (inChannelCount > 0 && inLength > 0)
        mOutside.Init(static_cast<std::uint32_t>(inChannelCount), static_cast<std::uint32_t>(inLength));
    mCachedPosition = inPosition;
    mCachedLength = inLength;
    return mOutside.GetBuffersAsFloats();
}

// The kept audio serves a block with the same position and at most the same length. With 512
// frames kept from 0, a put of 256 at 0 uses them, while one at 256 reads again and replaces them.
// It is called with lengths above 0, so a cached length of 0 never matches.
float** SpectralAudioInterface::GetOutsideAudio(std::uint64_t inChannelCount, std::int64_t inPosition,
                                                std::int64_t inLength) {
    if (mCachedPosition == inPosition && mCachedLength >= inLength) return mOutside.GetBuffersAsFloats();
    float** const rest = PrepareOutsideBuffer(inChannelCount, inPosition, inLength);
    // Null for the selected part, which the caller already holds in its processed form.
    if (mChannels.ReadSpectral(mStartOffset + inPosition, inLength, inChannelCount, nullptr, rest)) return rest;
    mCachedLength = 0;
    return nullptr;
}

bool SpectralAudioInterface::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                std::int64_t inPosition, std::int64_t inLength) {
    if (!mDestination || inChannelCount != GetChannelCount()) return false;
    if (inLength > 0) {
        float** const outside = GetOutsideAudio(inChannelCount, inPosition, inLength);
        // Without the rest, the write would lose everything outside the selection, so nothing is
        // written.
        if (!outside) return false;
        for (std::uint64_t i = 0; i < inChannelCount; ++i) {
            vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(inLength), outside[i], ioBuffers[i]);
        }
    }
    // By now ioBuffers holds the full sum and no longer the caller's processed part alone.
    return mDestination->PutAudio_Optimized(ioBuffers, inChannelCount, mDestinationStart + inPosition, inLength);
}

}  // namespace vtb
