#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>

namespace vtb {

AudioSourceSequence::AudioSourceSequence()
    : mPitchProgressText(
          vidavad::ZString("$$$/app/asset/ScanningFileProgressDescription=Scanning for pitch display...")),
      mSpectralCache(spectral::SpectralDataCache::Create()) {}

AudioSourceSequence::AudioSourceSequence(const vidavad::UTF16String& inName, const zodedezezuriz::AudioFormat& inFormat,
                                         bool inCreateComponents)
    : AudioSourceSequence() {
    SetName(inName);
    SetFormat(inFormat);
    if (inCreateComponents) CreateComponents(inFormat);
    mChannels = CreateEmptyChannels(inFormat);
}

AudioSourceSequence::~AudioSourceSequence() {
    pk::PeakThreadQueue::Leave(this);  // a scan that runs holds its document
    pitch::PitchThreadQueue::Leave(this);
    ThreadUtils::ReleaseOnUIThread(mAmplifyComponent, mFadeComponent, mSpectralMuteComponent, mPreviewComponent,
                                   mPreviewProcessComponent, mEffectsRack, mAudioComponent);
}

void AudioSourceSequence::SetFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mSampleRate = inFormat.GetSampleRate();
    mSampleType = inFormat.GetSampleType();
    StoreChannelLayout(inFormat.GetChannelLayout());
}

AudioSourceSequence::ChannelMap AudioSourceSequence::CreateEmptyChannels(const zodedezezuriz::AudioFormat& inFormat) {
    ChannelMap channels;
    for (std::uint64_t i = 0; i < inFormat.GetChannelCount(); ++i)
        channels[i] = AudioSourceChannel::Create(i, inFormat.GetChannelLayout()[i].label, inFormat.GetSampleRate());
    return channels;
}

bool AudioSourceSequence::AddAudioSourceChannel(const AudioSourceChannel::Ptr& inChannel) {
    AudioSourceChannel::Ptr replaced = inChannel;  // released after the lock
    const EditLock lock(mChannelMapLock);
    if (!inChannel) return false;
    std::swap(mChannels[inChannel->GetChannelIndex()], replaced);
    inChannel->SetSpecEditSampleRate(mSampleRate);
    UpdateDuration();
    MeasureNewChannels();
    return true;
}

bool AudioSourceSequence::RemoveAudioSourceChannel(int inIndex) {
    ChannelMap::node_type removed;  // released after the lock
    const EditLock lock(mChannelMapLock);
    removed = mChannels.extract(static_cast<std::uint64_t>(std::int64_t{inIndex}));
    if (!removed) return false;
    UpdateDuration();
    MeasureNewChannels();
    return true;
}

/// With the lock held, when the document has other channels than before, or in other places.
void AudioSourceSequence::MeasureNewChannels() {
    PurgeSpectralCache();
    MeasureEditedAudio();
}

AudioSourceChannel::Ptr AudioSourceSequence::GetAudioSourceChannel(std::uint64_t inIndex) const {
    const ReadLock lock(mChannelMapLock);
    return FindChannel(inIndex);
}

AudioSourceChannel::Ptr AudioSourceSequence::FindChannel(std::uint64_t inIndex) const {
    const auto found = mChannels.find(inIndex);
    return found == mChannels.end() ? nullptr : found->second;
}

AudioSourceChannel::Ptr AudioSourceSequence::GetAudioSourceChannel(zodedezezuriz::AudioChannelLabel inLabel) const {
    const zodedezezuriz::AudioChannelLayout& layout = GetChannelLayout();
    const auto found = std::find(layout.begin(), layout.end(), inLabel);
    return GetAudioSourceChannel(static_cast<std::uint64_t>(found - layout.begin()));
}

void AudioSourceSequence::GetAudioSourceChannelGroup(const std::vector<std::uint64_t>& inIndices,
                                                     AudioSourceChannelGroup& outGroup) const {
    outGroup.clear();
    const ReadLock lock(mChannelMapLock);
    for (const std::uint64_t index : inIndices)
        if (index < GetChannelCount()) outGroup[index] = FindChannel(index);
}

void AudioSourceSequence::GetAudioSourceChannelGroup(const std::vector<bool>& inMask,
                                                     AudioSourceChannelGroup& outGroup) const {
    outGroup.clear();
    const ReadLock lock(mChannelMapLock);
    for (std::uint64_t i = 0; i < inMask.size(); ++i)
        if (inMask[i]) outGroup[i] = FindChannel(i);
}

std::int64_t AudioSourceSequence::GetLongestChannel() const {
    std::int64_t duration = 0;
    for (const auto& [index, channel] : mChannels) duration = std::max(duration, channel->GetDuration());
    return duration;
}

void AudioSourceSequence::UpdateDuration() {
    if (!mChannels.empty()) mDuration = GetLongestChannel();
    std::int64_t roomEnd = 0;
    for (const auto& [index, channel] : mChannels)
        for (const RunningTake& take : channel->GetTakes())
            if (take.room > 0) roomEnd = std::max(roomEnd, take.end + take.room);
    mRoomEnd = roomEnd;
}

void AudioSourceSequence::SetName(const vidavad::UTF16String& inName) {
    const EditLock lock(mChannelMapLock);
    StoreName(inName);
    if (!inName.empty()) mRecordingPath = inName;
}

bool AudioSourceSequence::SetSampleRate(int inRate) {
    const bool isChanged = ChangeFormat([&] {
        mSampleRate = inRate;
        for (const auto& [index, channel] : mChannels) channel->SetSpecEditSampleRate(inRate);
    });
    if (!isChanged) return false;
    if (mEffectsRack) mEffectsRack->SetSampleRate(inRate);
    return true;
}

void AudioSourceSequence::SetOffline() {
    mOffline = true;
    mOfflineStatusChanged(this, true);
}

/// From a scan, to the main thread.
void AudioSourceSequence::PostNotice(void (*inNotify)(const Ptr& inDocument)) {
    constexpr bool kAlwaysPost = true;  // while the engine stops, nobody listens
    ThreadUtils::CallFunctionOnUIThread([document = Ptr(this), inNotify] { inNotify(document); }, kAlwaysPost);
}

void AudioSourceSequence::TellAudioChanges() {
    ThreadUtils::CallFunctionOnUIThread([document = Ptr(this)] { document->mAudioChanges.Tell(document); });
}

void AudioSourceSequence::NotifyFormatChanged(const zodedezezuriz::AudioFormat& inOld,
                                              const zodedezezuriz::AudioFormat& inNew) {
    ThreadUtils::CallFunctionOnUIThread(
        [document = Ptr(this), inOld, inNew] { document->mFormatChanged(document, inOld, inNew); });
}

}  // namespace vtb
