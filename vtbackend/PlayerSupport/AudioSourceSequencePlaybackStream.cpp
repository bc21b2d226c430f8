#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/PlayerSupport/AudioSourceSequencePrefetchSpectralSource.h"
#include "vtbackend/PlayerSupport/Take.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace vtb {

using vidavad::threads::RecursiveMutex;

AudioSourceSequencePlaybackStream::AudioSourceSequencePlaybackStream(DocumentPtr inDocument, StreamPtr inPrefetchStream,
                                                                     std::int64_t inSampleRate,
                                                                     std::int64_t inBlockSize, int)
    : AudioSequencePlaybackStream(std::move(inPrefetchStream)), mDocument(std::move(inDocument)) {
    SetTimeScale(inSampleRate);
    SetSampleSize(inBlockSize);
    Build();
    ConnectDocument();
    SetCanPunchIn(true);
}

AudioSourceSequencePlaybackStream::~AudioSourceSequencePlaybackStream() = default;

/// All that depends on the document's format and components.
void AudioSourceSequencePlaybackStream::Build() {
    SetAudioFormat(mDocument->GetAudioFormat());
    Init(GetTimeScale(), GetSampleSize(), {}, mDocument->GetDuration());
    mRack = mDocument->GetAudioFilterComponentRack();
    mComponentsChanged =
        mRack->ConnectAudioComponentsChanged([this](const GroupPtr&, const GroupPtr& inNew, std::int64_t inAddedDelay) {
            OnAudioComponentsChanged(inNew, inAddedDelay);
        });
    mRenderer = AudioSourceSequenceRenderer::Create(mDocument, GetPrefetchStream(), this, kRenderingContext_Playback,
                                                    mRenderer);
    SetAudioSequenceRenderer(mRenderer);
    if (TakesRecordingInput()) CreateInputSource();
}

/// A conversion gives the document new components, and perhaps other channels or another rate.
bool AudioSourceSequencePlaybackStream::IsBuiltForDocument() const {
    return mDocument->GetAudioFormat() == GetAudioFormat() && mDocument->GetAudioFilterComponentRack() == mRack;
}

void AudioSourceSequencePlaybackStream::FollowMedia() {
    if (IsBuiltForDocument()) return;
    if (mRenderer->IsRunning()) mRenderer->Stop();
    const std::int32_t inputPort = GetMasterInputPortID();
    const auto before = mRenderer;  // ends when cycles run again
    {
        const lumaudiodevice::CyclePause pause;  // a player at rest may be listening to the input
        if (const StreamPtr& prefetch = GetPrefetchStream())
            AudioSourceSequencePrefetchSpectralSource::SetSource(*prefetch, mDocument);
        SetTimeScale(mDocument->GetSampleRate());
        Build();
    }
    mRenderer->SetMasterInputPortID(inputPort);
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    mRenderer->SetPunchInTime(GetPunchInTime());
    mRenderer->SetPunchOutTime(GetPunchOutTime());
    if (GetSelectionStart() < GetSelectionEnd())
        mRenderer->SetComponentsProcessingRegion(GetSelectionStart(), GetSelectionEnd());
}

/// The document was converted: all times stay, and are counted at its new rate.
void AudioSourceSequencePlaybackStream::FollowRate(std::int64_t inOld, std::int64_t inNew) {
    if (inOld == inNew) return;
    const auto convert = [=](std::int64_t inTime) { return zedevirav::ToTimeScale(inTime, inOld, inNew); };
    const auto convertEnd = [=](std::int64_t inTime) { return zedevirav::ToTimeScaleOfEnd(inTime, inOld, inNew); };
    const std::int64_t position = convert(GetPosition());  // first: a loop that is half converted may lose it
    SetTimeScale(inNew);
    SetStartTime(convert(GetStartTime()));
    SetLoopBackTime(convert(GetLoopBackTime()));
    if (HasEndTime()) SetEndTime(convertEnd(GetEndTime()));
    SetSelection(convert(GetSelectionStart()), convertEnd(GetSelectionEnd()));
    SetPunchInTime(convert(GetPunchInTime()));
    SetPunchOutTime(convertEnd(GetPunchOutTime()));
    SetPosition(position);
}

void AudioSourceSequencePlaybackStream::ConnectDocument() {
    mFormatChanged = mDocument->ConnectSequenceFormatChanged(
        [this](const auto&, const zodedezezuriz::AudioFormat& inOld, const zodedezezuriz::AudioFormat& inNew) {
            FollowRate(inOld.GetSampleRate(), inNew.GetSampleRate());
            if (IsUnderWay()) NotifyMediaChanged();
        });
    mAudioChanged =
        mDocument->ConnectAudioChanged([this](const auto&, std::int64_t, std::int64_t inReplaced,
                                              std::int64_t inAdded) { OnAudioChanged(inReplaced, inAdded); });
    mSpecEditRangeChanged = mDocument->ConnectSpecEditRangeChanged([this] { OnSpecEditRangeChanged(); });
    mComponentChanged = mDocument->ConnectAudioComponentChanged(
        [this](const ComponentPtr& inNew, const ComponentPtr& inOld) { OnSingleAudioComponentChanged(inNew, inOld); });
}

// ---- Transport

void AudioSourceSequencePlaybackStream::Start() {
    AudioSequencePlaybackStream::Start();
    UpdateInputChannelMap();
    AudioPlaybackStream::Start();
}

/// The renderer's map is read on the device thread: this one is a copy.
void AudioSourceSequencePlaybackStream::UpdateInputChannelMap() {
    const std::uint64_t channels = GetNumChannels();
    const boost::shared_array<int> ports =
        mRenderer->GetInputChannelMap(static_cast<std::uint32_t>(GetMasterInputPortID()));
    mInputChannelMap.reset(new int[std::max<std::uint64_t>(channels, 1)]);
    for (std::uint64_t c = 0; c < channels; ++c) {
        const bool isEnabled = mEnabledChannels.size() != channels || mEnabledChannels[c];
        mInputChannelMap[static_cast<std::ptrdiff_t>(c)] =
            ports && isEnabled ? ports[static_cast<std::ptrdiff_t>(c)] : -1;
    }
}

void AudioSourceSequencePlaybackStream::Unpause() {
    const std::lock_guard lock(mTransportMutex);
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    AudioSequencePlaybackStream::Unpause();
}

void AudioSourceSequencePlaybackStream::Stop(bool inNotify) {
    const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::AudioSourceSequencePlaybackStream::Stop");
    AudioSequencePlaybackStream::Stop(inNotify);
    mRenderer->SetInputMonitoring(false);
    mRenderer->SetRecording(false);
}

/// Playback does not start anew while somebody scrubs.
void AudioSourceSequencePlaybackStream::StopScrubbing() {
    AudioSequencePlaybackStream::StopScrubbing();
    if (IsUnderWay() && !IsStopPending() && !IsBuiltForDocument()) NotifyMediaChanged();
}

void AudioSourceSequencePlaybackStream::SetInputMonitoring(bool inMonitoring) {
    AudioSequencePlaybackStream::SetInputMonitoring(inMonitoring);
    mRenderer->SetInputMonitoring(inMonitoring);
}

void AudioSourceSequencePlaybackStream::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    Playable::SetSelection(inStart, inEnd);
    mRenderer->SetComponentsProcessingRegion(inStart, inEnd);
}

std::int64_t AudioSourceSequencePlaybackStream::GetDuration() const {
    return mDocument->GetDuration();
}

// ---- The device thread

bool AudioSourceSequencePlaybackStream::GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                                         float*** outBuffers) {
    if (!mStreamLock.TryLock("vtb::AudioSourceSequencePlaybackStream::GetAudioDataImpl")) return false;
    const vidavad::threads::ScLock lock(mStreamLock, std::adopt_lock);
    AudioSequencePlaybackStream::GetAudioDataImpl(inSource, inPosition, inCount, outBuffers);
    if (!IsStreamReady()) return false;
    Render(inPosition, inCount);
    return true;
}

// ---- What happens to the document

void AudioSourceSequencePlaybackStream::OnAudioChanged(std::int64_t inReplaced, std::int64_t inAdded) {
    const std::int64_t duration = mDocument->GetDuration();
    SetDuration(duration);
    if (GetPrefetchStream()) GetPrefetchStream()->SetDuration(duration);
    if (IsRecording()) {
        if (HasEndTime() && !IsLooping() && inAdded > inReplaced && duration > GetEndTime() && !GetStopAtEndTime())
            SetEndTime(duration);
    } else if (GetPrefetchStream()) {
        GetPrefetchStream()->Flush();
    }
}

void AudioSourceSequencePlaybackStream::OnSpecEditRangeChanged() {
    AudioFilterComponentRack::ComponentList components;
    mDocument->GetAudioFilterComponentRack()->GetComponents(components);
    if (!components.empty() || mDocument->GetPlayOnlySelectedFrequencies())
        NotifyMediaChanged();
    else if (GetPrefetchStream())
        GetPrefetchStream()->Flush();  // the same sum, in other parts
}

/// The group has its new latency already.
void AudioSourceSequencePlaybackStream::OnAudioComponentsChanged(const GroupPtr& inGroup, std::int64_t inAddedDelay) {
    if (inAddedDelay == 0 || !inGroup || !IsUnderWay()) return;
    const std::int64_t delay = inGroup->GetInitialDelay();
    if (IsSignificantDelay(delay) || IsSignificantDelay(delay - inAddedDelay)) NotifyMediaChanged();
}

void AudioSourceSequencePlaybackStream::OnSingleAudioComponentChanged(const ComponentPtr& inNew,
                                                                      const ComponentPtr& inOld) {
    if (!IsUnderWay()) return;
    for (const ComponentPtr& component : {inNew, inOld}) {
        if (!component || !IsSignificantDelay(component->GetInitialDelay())) continue;
        NotifyMediaChanged();
        return;
    }
}

}  // namespace vtb
