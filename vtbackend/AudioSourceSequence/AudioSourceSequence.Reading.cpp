#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/core/SampleConversion.h"

#include <algorithm>

namespace vtb {

namespace {

/// Calls inRead(excerpt, i, position) for one piece after the other, of all channels that have a buffer. A file
/// delivers all of them together, and that is not kept for longer than a piece takes.
template <class HasBuffer, class Read>
bool ReadByPieces(const std::vector<AudioExcerpt>& inExcerpts, std::int64_t inCount, const HasBuffer& inHasBuffer,
                  const Read& inRead) {
    constexpr std::int64_t kPiece = 65536;
    bool isRead = true;
    for (std::int64_t done = 0; done < inCount; done += kPiece) {
        const std::int64_t count = std::min(kPiece, inCount - done);
        for (std::size_t i = 0; i < inExcerpts.size(); ++i) {
            if (!inHasBuffer(i)) continue;
            const AudioExcerpt& whole = inExcerpts[i];
            isRead = inRead(count == inCount ? whole : whole.GetPart(done, count), i, done) && isRead;
        }
    }
    return isRead;
}

}  // namespace

/// What the channels hold at one moment, one for each buffer; inGetPeriod(channel) says where its audio starts again,
/// or 0. A channel that was taken out of the document while the layout still counts it is silent.
///
/// Only this holds the document's lock: an edit or a recording never waits for a reader whose disk is slow.
template <class GetPeriod>
std::vector<AudioExcerpt> AudioSourceSequence::GetExcerpts(std::int64_t inStart, std::int64_t inCount,
                                                           std::uint64_t inBufferCount,
                                                           const GetPeriod& inGetPeriod) const {
    std::vector<AudioExcerpt> excerpts;
    const ReadLock lock(mChannelMapLock);
    excerpts.reserve(std::min<std::uint64_t>(inBufferCount, std::max(mChannels.size(), GetChannelCount())));
    for (auto channel = mChannels.begin(); channel != mChannels.end() && excerpts.size() < inBufferCount; ++channel)
        excerpts.push_back(channel->second->GetExcerpt(inStart, inCount, inGetPeriod(*channel->second)));
    while (excerpts.size() < std::min(inBufferCount, GetChannelCount()))
        excerpts.emplace_back(PieceTable(), inStart, inCount, 0, 0);
    return excerpts;
}

bool AudioSourceSequence::GetAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                       float* const* outBuffers, bool inLoop) const {
    if (!outBuffers) return true;
    const auto excerpts = GetExcerpts(inStart, inCount, inBufferCount, [inLoop](const AudioSourceChannel& inChannel) {
        return inLoop ? inChannel.GetDuration() : 0;
    });
    return ReadByPieces(
        excerpts, inCount, [&](std::size_t i) { return outBuffers[i] != nullptr; },
        [&](const AudioExcerpt& inPiece, std::size_t i, std::int64_t inStart) {
            return inPiece.Read(outBuffers[i] + inStart);
        });
}

bool AudioSourceSequence::GetAudioDataAsync(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                            float* const* outBuffers, bool inLoop) const {
    GetAudioData(inStart, inCount, inBufferCount, outBuffers, inLoop);
    return true;
}

bool AudioSourceSequence::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                              void* const* outBuffers, zodedezezuriz::AudioSampleType inType,
                                              bool inLoop) const {
    const auto excerpts = GetExcerpts(inStart, inCount, inBufferCount, [this, inLoop](const AudioSourceChannel&) {
        return inLoop ? mDuration.load() : 0;
    });
    const auto width = static_cast<std::int64_t>(zodedezezuriz::GetBytesPerSample(inType));
    return ReadByPieces(
        excerpts, inCount, [&](std::size_t i) { return outBuffers[i] != nullptr; },
        [&](const AudioExcerpt& inPiece, std::size_t i, std::int64_t inStart) {
            return inPiece.ReadNative(static_cast<char*>(outBuffers[i]) + inStart * width, inType);
        });
}

/// One for each buffer, in their order; null where a channel was taken out of the document while the layout still
/// counts it.
std::vector<AudioSourceChannel::Ptr> AudioSourceSequence::GetChannels(std::uint64_t inBufferCount) const {
    std::vector<AudioSourceChannel::Ptr> channels;
    const ReadLock lock(mChannelMapLock);
    for (const auto& [index, channel] : mChannels) channels.push_back(channel);
    channels.resize(std::min(inBufferCount, std::max(channels.size(), GetChannelCount())));
    return channels;
}

bool AudioSourceSequence::GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                               float* const* outSelected, float* const* outRest) {
    const auto get = [](float* const* inBuffers, std::uint64_t i) { return inBuffers ? inBuffers[i] : nullptr; };
    if (!HasValidSpectralSelection()) {  // all of it is selected, and nobody waits for who plays it from a slow disk
        for (std::uint64_t i = 0; i < inBufferCount; ++i)
            if (float* const rest = get(outRest, i)) std::fill_n(rest, inCount, 0.0f);
        return GetAudioData(inStart, inCount, inBufferCount, outSelected, false);
    }
    bool isRead = true;
    const std::vector<AudioSourceChannel::Ptr> channels = GetChannels(inBufferCount);
    for (std::size_t i = 0; i < channels.size(); ++i) {
        float *const selected = get(outSelected, i), *const rest = get(outRest, i);
        if (channels[i]) {
            isRead = channels[i]->GetSpectralAudioData(inStart, inCount, selected, rest) && isRead;
            continue;
        }
        for (float* const samples : {selected, rest})
            if (samples) FillWithSilence(samples, inCount, zodedezezuriz::kAudioSampleType_Float32);
    }
    return isRead;
}

bool AudioSourceSequence::GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount,
                                                      std::uint64_t inBufferCount, void* const* outSelected,
                                                      zodedezezuriz::AudioSampleType inType) const {
    bool isRead = true;
    const std::vector<AudioSourceChannel::Ptr> channels = GetChannels(inBufferCount);
    for (std::size_t i = 0; i < channels.size(); ++i) {
        if (!outSelected[i]) continue;
        if (channels[i])
            isRead = channels[i]->GetSpectralAudioData_Native(inStart, inCount, outSelected[i], inType) && isRead;
        else
            FillWithSilence(outSelected[i], inCount, inType);
    }
    return isRead;
}

}  // namespace vtb
