#include "vtbackend/multitrack/AudioClipTrack.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <boost/thread/lock_guard.hpp>

#include <algorithm>

namespace vtb {
namespace {

using Lock = boost::lock_guard<boost::recursive_mutex>;

AudioClip* AsAudioClip(const ClipContainer::ClipPtr& inClip) {
    return dynamic_cast<AudioClip*>(inClip.get());
}

}  // namespace

AudioClipTrack::Ptr AudioClipTrack::Create(const zodedezezuriz::AudioFormat& inFormat,
                                           const vidavad::UTF16String& inName) {
    return new AudioClipTrack(inFormat, inName);
}

AudioClipTrack::AudioClipTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName)
    : AudioTrack(inFormat), mRecordingFormat(inFormat), mPreRenderState(new PreRenderState) {
    mRequestConnection =
        mPreRenderState->ConnectRequestModeChange([this](bool inOn) { OnRequestPreRenderModeChanged(inOn); });
    mDirtyConnection =
        GetPreRenderDirtyState()->ConnectChanged([this](bool inDirty) { OnPreRenderDirtyChanged(inDirty); });
    SetName(inName);
    AudioTrack::SetInputPortID(kFirstPort);
}

AudioClipTrack::~AudioClipTrack() {
    mContainerLink->Cut();
}

// ---- Clips

template <class ClipType>
void AudioClipTrack::GetClipsOfType(std::vector<boost::intrusive_ptr<ClipType>>& outClips) const {
    const Lock lock(GetClipLock());
    outClips.clear();
    for (auto entry = ClipBegin(); entry != ClipEnd(); ++entry)
        if (auto* const clip = dynamic_cast<ClipType*>(entry->second.get())) outClips.emplace_back(clip);
}

void AudioClipTrack::GetAudioSourceSequenceClips(
    std::vector<boost::intrusive_ptr<AudioSourceSequenceClip>>& outClips) const {
    GetClipsOfType(outClips);
}

void AudioClipTrack::GetAudioClips(std::vector<boost::intrusive_ptr<AudioClip>>& outClips) const {
    GetClipsOfType(outClips);
}

std::int64_t AudioClipTrack::GetDurationWithoutMuteClips() const {
    const Lock lock(GetClipLock());
    std::int64_t end = 0;
    for (auto entry = ClipBegin(); entry != ClipEnd(); ++entry) {
        const AudioClip* const clip = AsAudioClip(entry->second);
        if (!clip || !clip->IsMuted(false)) end = std::max(end, entry->second->GetEndTime());
    }
    return end;
}

void AudioClipTrack::UpdateContentMuteState(bool inContentMuted) {
    ClipVector clips;  // a slot may edit the track
    GetClips(clips);
    for (const ClipPtr& clip : clips) clip->SetMutedByTrack(inContentMuted);
}

void AudioClipTrack::AdoptClips(const ClipVector& inClips) const {
    for (const ClipPtr& clip : inClips) {
        if (!FindClip(clip)) continue;
        if (AudioClip* const audioClip = AsAudioClip(clip)) audioClip->SetOutputAudioFormat(GetAudioFormat());
        clip->SetMutedByTrack(IsSilenced());
    }
}

void AudioClipTrack::OnClipAdded(ClipPtr inClip) {
    if (AudioClip* const clip = AsAudioClip(inClip)) clip->SetOutputAudioFormat(GetAudioFormat());
    SetPreRenderDirty(true);
    mClipDirtyConnections[inClip] =
        inClip->GetPreRenderDirtyState()->ConnectChanged([link = mContainerLink](bool inDirty) {
            const auto container = inDirty ? link->Get() : nullptr;
            if (container) static_cast<AudioClipTrack&>(*container).SetPreRenderDirty(true);
        });
}

void AudioClipTrack::OnClipRemoved(ClipPtr inClip) {
    if (!FindClip(inClip)) mClipDirtyConnections.erase(inClip);
    SetPreRenderDirty(true);
}

// ---- Recording

void AudioClipTrack::ArmForRecord(bool inArmed) {
    mArmedForRecord = inArmed;
    ThreadUtils::CallFunctionOnUIThread([track = Ptr(this)] { track->mRecordArmedStateChanged(track); });
}

void AudioClipTrack::SetInputMonitoringMode(InputMonitoringMode inMode) {
    mInputMonitoringMode = inMode;
    ThreadUtils::CallFunctionOnUIThread([track = Ptr(this)] { track->mInputMonitoringModeChanged(track); });
}

void AudioClipTrack::SetInputPortID(std::int32_t inID) {
    AudioTrack::SetInputPortID(inID);
    if (inID == kNoPort && mArmedForRecord) ArmForRecord(false);
}

// ---- Pre-rendering

boost::intrusive_ptr<PreRenderState> AudioClipTrack::GetPreRenderState() const {
    return mPreRenderState;
}

void AudioClipTrack::OnRequestPreRenderModeChanged(bool inOn) {
    if (!inOn || !mArmedForRecord) mPreRenderState->SetMode(inOn);
}

/// A new rendering holds the clips as they are now.
void AudioClipTrack::OnPreRenderDirtyChanged(bool inDirty) {
    if (inDirty) return;
    ClipVector clips;
    GetClips(clips);
    for (const ClipPtr& clip : clips) clip->SetPreRenderDirty(false);
}

AudioClipTrack::FilePtr AudioClipTrack::GetPreRenderedFile() const {
    const Lock lock(GetClipLock());
    return mPreRenderedFile;
}

void AudioClipTrack::SetPreRenderedFile(const FilePtr& inFile) {
    FilePtr file = mPreRenderState->GetMode() ? inFile : nullptr;
    const Lock lock(GetClipLock());
    mPreRenderedFile.swap(file);
}

void AudioClipTrack::ClosePreRenderedFile() {
    SetPreRenderedFile(nullptr);
}

bool AudioClipTrack::ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                                   std::size_t inBufferCount) const {
    FilePtr file;
    std::int64_t fileStart = 0;
    {
        const Lock lock(GetClipLock());
        if (ClipBegin() != ClipEnd()) {
            file = mPreRenderedFile;
            fileStart = ClipBegin()->first;
        }
    }
    const std::int64_t lead = file ? std::clamp<std::int64_t>(fileStart - inPosition, 0, inCount) : inCount;
    SilenceUtils::FillBuffersWithNoise(outBuffers, inBufferCount, lead, 0, false);
    if (lead == inCount) return true;
    std::vector<float*> buffers(outBuffers, outBuffers + inBufferCount);
    for (float*& buffer : buffers)
        if (buffer) buffer += lead;
    return file->ReadChannels(inPosition + lead - fileStart, inCount - lead, buffers, 0, 0);
}

// ---- Copies

AudioTrack::Ptr AudioClipTrack::Clone() {
    ClipVector clips;
    GetClips(clips);
    return CloneWithClips(clips, [](Clip& inClip) { return inClip.CloneClip(false); });
}

AudioClipTrack::Ptr AudioClipTrack::CloneForRendering(DocumentSnapshots& ioSnapshots) {
    ClipVector clips;
    GetClips(clips);
    return CloneForRendering(clips, ioSnapshots);
}

AudioClipTrack::Ptr AudioClipTrack::CloneForRendering(const ClipVector& inClips, DocumentSnapshots& ioSnapshots) {
    return CloneWithClips(inClips, [&](Clip& inClip) {
        auto* const documentClip = dynamic_cast<AudioSourceSequenceClip*>(&inClip);
        return documentClip ? documentClip->CloneForRendering(ioSnapshots) : inClip.CloneClip(false);
    });
}

AudioClipTrack::Ptr AudioClipTrack::CloneWithClips(const ClipVector& inClips, const CopyClip& inCopyClip) {
    const Ptr clone(new AudioClipTrack(GetAudioFormat(), GetName()));
    clone->Copy(this);
    CopyClips(inClips, inCopyClip, *clone);
    clone->SetPrefetchSourceID(GetPrefetchSourceID());
    clone->ArmForRecord(IsArmedForRecord());
    clone->SetInputMonitoringMode(GetInputMonitoringMode());
    clone->mPreRenderState->RequestSetMode(mPreRenderState->GetMode());
    return clone;
}

void AudioClipTrack::CopyClips(const ClipVector& inClips, const CopyClip& inCopyClip, AudioClipTrack& ioClone) {
    std::map<AudioClip::Ptr, AudioClip::Ptr> copies;
    for (const ClipPtr& clip : inClips) {
        const ClipPtr copy = inCopyClip(*clip);
        ioClone.AddClip(copy);
        if (AsAudioClip(clip)) copies.emplace(AsAudioClip(clip), AsAudioClip(copy));
    }
    const auto getCopy = [&copies](const AudioClip::Ptr& inClip) {
        const auto found = copies.find(inClip);
        return found == copies.end() ? nullptr : found->second;
    };
    for (const auto& [clip, copy] : copies) copy->CopyFadesFrom(*clip, getCopy);
}

}  // namespace vtb
