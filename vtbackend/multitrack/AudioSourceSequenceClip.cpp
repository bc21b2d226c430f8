#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/Rescaling.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/DocumentSnapshots.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

AudioSourceSequenceClip::AudioSourceSequenceClip() = default;

AudioSourceSequenceClip::~AudioSourceSequenceClip() {
    mLink->Cut();
}

// The caller's reference comes first: connecting may change the format, and its signals carry references too.
AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::Create(std::int64_t inStart, std::int64_t inEnd,
                                                             std::int64_t inContentInPoint, const AudioFormat& inFormat,
                                                             const DocumentPtr& inDocument, Follow inFollow) {
    const Ptr clip(new AudioSourceSequenceClip);
    clip->mDocuments.trueOne = inDocument;
    clip->InitializePlace(inStart, inEnd, inContentInPoint);
    clip->SetAudioFormat(inFormat);
    clip->ConnectToSequence(inFollow);
    return clip;
}

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::CreateClip(std::int64_t inStart, std::int64_t inEnd,
                                                                 std::int64_t inContentInPoint,
                                                                 const AudioFormat& inFormat,
                                                                 const DocumentPtr& inDocument) {
    return CreateClip(inStart, inEnd, inContentInPoint, inFormat, inDocument, {});
}

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::CreateClip(std::int64_t inStart, std::int64_t inEnd,
                                                                 std::int64_t inContentInPoint,
                                                                 const AudioFormat& inFormat,
                                                                 const DocumentPtr& inDocument,
                                                                 const ChannelList& inPartialSourceChannels) {
    Ptr clip = Create(inStart, inEnd, inContentInPoint, inFormat, inDocument);
    if (!inPartialSourceChannels.empty()) clip->SetPartialSourceChannels(inPartialSourceChannels);
    return clip;
}

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::CreateOffline(std::int64_t inStart, std::int64_t inEnd,
                                                                    std::int64_t inContentInPoint,
                                                                    const AudioFormat& inFormat) {
    return CreateOffline(inStart, inEnd, inContentInPoint, inFormat, {});
}

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::CreateOffline(std::int64_t inStart, std::int64_t inEnd,
                                                                    std::int64_t inContentInPoint,
                                                                    const AudioFormat& inFormat,
                                                                    const ChannelList& inPartialSourceChannels) {
    Ptr clip = Create(inStart, inEnd, inContentInPoint, inFormat, nullptr);
    clip->SetOffline(true, true);
    if (!inPartialSourceChannels.empty()) clip->SetPartialSourceChannels(inPartialSourceChannels);
    return clip;
}

// ---- The documents

AudioSourceSequenceClip::Documents AudioSourceSequenceClip::GetDocuments() const {
    const vidavad::threads::RecursiveMutex::ScLocker lock(mDocumentLock);
    return mDocuments;
}

/// The references that were there end with the result, outside the lock: a document waits in its destructor.
AudioSourceSequenceClip::Documents AudioSourceSequenceClip::ExchangeDocuments(Documents inDocuments) {
    const vidavad::threads::RecursiveMutex::ScLocker lock(mDocumentLock);
    std::swap(mDocuments, inDocuments);
    return inDocuments;
}

AudioSourceSequenceClip::DocumentPtr AudioSourceSequenceClip::GetTrueAudioSourceSequence() const {
    return GetDocuments().trueOne;
}

AudioSourceSequenceClip::DocumentPtr AudioSourceSequenceClip::GetProxyAudioSourceSequence() const {
    return GetDocuments().GetProxy();
}

AudioSourceSequenceClip::DocumentPtr AudioSourceSequenceClip::GetActiveAudioSourceSequence() const {
    return GetDocuments().GetActive();
}

void AudioSourceSequenceClip::SetTrueAudioSourceSequence(const DocumentPtr& inDocument) {
    DisconnectFromSequence();
    const Documents old = ExchangeDocuments({.trueOne = inDocument, .proxy = nullptr, .active = nullptr});
    if (old.active) mActiveDirty = true;
    if (old.proxy) mProxyDirty = true;
    const bool canPlay = inDocument && inDocument->GetSampleRate() == GetAudioFormat().GetSampleRate();
    if (canPlay && std::exchange(mIsDueOnline, false)) AudioClip::SetOffline(false, true);
    if (canPlay && !IsOffline() && HasPartialSourceChannels()) UseAllChannelsOf(*inDocument);
    ConnectToSequence(Follow::kYes);
    SetPreRenderDirty(true);
    SendClipChangedSignal(false);
    if (mTrueSequenceChanged) mTrueSequenceChanged(this);
}

void AudioSourceSequenceClip::UseAllChannelsOf(const AudioSourceSequence& inDocument) {
    ClearPartialSourceChannels();
    const AudioFormat format = inDocument.GetAudioFormat();
    if (GetAudioFormat() == format) return;
    const bool channelCountChanges = GetAudioFormat().GetChannelCount() != format.GetChannelCount();
    SetAudioFormat(format);
    if (channelCountChanges) ResetOutput();
}

void AudioSourceSequenceClip::SetProxyAudioSourceSequence(const DocumentPtr& inDocument) {
    const DocumentPtr document = GetTrueAudioSourceSequence();
    const Documents old =
        ExchangeDocuments({.trueOne = document, .proxy = inDocument ? inDocument : document, .active = nullptr});
    mProxyDirty = !inDocument;
    mActiveDirty = true;
    SetPreRenderDirty(true);
    SendClipChangedSignal(false);
}

void AudioSourceSequenceClip::SetActiveAudioSourceSequence(const DocumentPtr& inDocument) {
    Documents documents = GetDocuments();
    if (inDocument != documents.active) {
        documents.active = inDocument;
        const Documents old = ExchangeDocuments(documents);
        SetPreRenderDirty(true);
        SendClipChangedSignal(false);
    }
    if (inDocument) mActiveDirty = false;
}

void AudioSourceSequenceClip::ConnectToSequence(Follow inFollow) {
    const DocumentPtr document = GetTrueAudioSourceSequence();
    if (!document) return;
    if (document->GetSampleRate() != GetAudioFormat().GetSampleRate()) {
        UsePlaceholder();
        return AudioClip::SetOffline(true, false);
    }
    if (document->GetChannelCount() != GetSourceAudioFormat().GetChannelCount())
        OnAudioSourceSequenceFormatChanged(document->GetAudioFormat());
    if (!DoesChannelMapFit()) SetChannelMap({});
    if (inFollow == Follow::kNo) return;

    // The document lives on while a copy of the clip ends on a worker.
    const auto getClip = [link = mLink] { return boost::static_pointer_cast<AudioSourceSequenceClip>(link->Get()); };
    mAudioChangedConnection = document->ConnectAudioChanged(
        [getClip](const auto&, std::int64_t inPosition, std::int64_t inRemoved, std::int64_t inInserted) {
            if (const Ptr clip = getClip()) clip->OnAudioSourceSequenceChanged(inPosition, inRemoved, inInserted);
        });
    mFormatChangedConnection =
        document->ConnectSequenceFormatChanged([getClip](const auto&, const AudioFormat&, const AudioFormat& inNew) {
            if (const Ptr clip = getClip()) clip->OnAudioSourceSequenceFormatChanged(inNew);
        });
    mOfflineStatusConnection = document->ConnectOfflineStatusChanged([getClip](const auto& inDocument, bool inOffline) {
        if (const Ptr clip = getClip()) clip->OnAudioSourceSequenceOfflineStatusChanged(inDocument, inOffline);
    });
}

void AudioSourceSequenceClip::DisconnectFromSequence() {
    mAudioChangedConnection.disconnect();
    mFormatChangedConnection.disconnect();
    mOfflineStatusConnection.disconnect();
}

// ---- Offline

void AudioSourceSequenceClip::SetOffline(bool inOffline, bool inNotify) {
    if (inOffline && !IsOffline()) UsePlaceholder();
    const DocumentPtr document = GetTrueAudioSourceSequence();
    mIsDueOnline = !inOffline && document && document->IsOffline();
    if (!mIsDueOnline) AudioClip::SetOffline(inOffline, inNotify);
}

void AudioSourceSequenceClip::UsePlaceholder() {
    DisconnectFromSequence();
    Documents documents = GetDocuments();
    std::int64_t duration = 0;
    if (documents.trueOne) {
        duration = documents.trueOne->GetDuration();
        SetOfflineContentID(documents.trueOne->GetID());
    }
    if (duration == 0) duration = GetDuration();
    documents.trueOne = AudioSourceSequence::CreateForOffline(GetName(), GetSourceAudioFormat());
    std::ignore = documents.trueOne->AddSilence(0, duration, true);  // an empty placeholder takes any length
    const Documents old = ExchangeDocuments(documents);
}

void AudioSourceSequenceClip::AwakeFromZombieState() {
    if (HasRack()) GetAudioFilterComponentRack()->AwakeFromZombieState();
}

// ---- What the document tells

void AudioSourceSequenceClip::OnAudioSourceSequenceChanged(std::int64_t inPosition, std::int64_t inRemoved,
                                                           std::int64_t inInserted) {
    const bool isArmed = IsArmedForRecord();
    if (!isArmed && inRemoved != inInserted) SetAlert(kClipAlert_SourceLengthChanged);
    SetPreRenderDirty(true);
    mActiveDirty = true;
    mProxyDirty = true;
    if (!isArmed) return SendClipChangedSignal(false);  // the clip lies where it lay
    const DocumentPtr document = GetActiveAudioSourceSequence();
    if (!document || !GrowTo(document->GetDuration())) SendRecordingDataAddedSignal(inPosition, inInserted);
}

void AudioSourceSequenceClip::OnAudioSourceSequenceRecordingDataAdded(boost::intrusive_ptr<AudioSequence>,
                                                                      std::int64_t inPosition, std::int64_t inCount) {
    if (!IsArmedForRecord()) return;
    const DocumentPtr document = GetTrueAudioSourceSequence();
    if (!document || !GrowTo(document->GetDuration())) SendRecordingDataAddedSignal(inPosition, inCount);
}

/// One that was punched out ends there.
bool AudioSourceSequenceClip::GrowTo(std::int64_t inDuration) {
    if (HasPunchOut() || GetPunchedOutManually()) return false;
    if (inDuration <= GetDuration()) return false;
    TrimTo(GetStartTime(), GetStartTime() + inDuration);
    return true;
}

void AudioSourceSequenceClip::OnAudioSourceSequenceFormatChanged(const AudioFormat& inFormat) {
    SetAudioFormat(inFormat);
    ResetOutput();
    SendFormatChangedSignal();
    SendClipChangedSignal(false);
}

void AudioSourceSequenceClip::OnAudioSourceSequenceOfflineStatusChanged(boost::intrusive_ptr<AudioSequence> inDocument,
                                                                        bool inOffline) {
    const DocumentPtr document = GetTrueAudioSourceSequence();
    if (inDocument == document && document->IsOffline()) SetOffline(inOffline, true);
}

// ---- Content

void AudioSourceSequenceClip::SetStretchParameters(dsp::stretch::StretchParameters inParameters) {
    dsp::stretch::StretchParameters old = GetStretchParameters();
    old.mode = inParameters.mode;  // a stretched document serves either mode
    if (inParameters != old) mActiveDirty = true;
    AudioClip::SetStretchParameters(inParameters);
}

std::int64_t AudioSourceSequenceClip::GetContentDuration() const {
    const Documents documents = GetDocuments();
    if (!documents.GetProxy()) return 0;
    const std::int64_t duration = IsOffline() ? GetDuration() : documents.GetProxy()->GetDuration();
    if (!IsStretchEnabled()) return duration;
    const bool isStretched = documents.active && documents.active != documents.GetProxy();
    if (isStretched && IsRenderedStretchEnabled()) return documents.active->GetDuration();
    const double ratio = GetStretchRatio();
    return ratio == 1.0 ? duration : static_cast<std::int64_t>(std::floor(static_cast<double>(duration) * ratio + 0.5));
}

bool AudioSourceSequenceClip::ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                                            std::size_t inBufferCount) {
    const bool isStretching = IsRealtimeStretchEnabled();
    if (inPosition < 0 || (inPosition >= GetDuration() && !isStretching)) return true;
    std::int64_t inPoint = GetContentInPoint();
    if (isStretching) inPoint = UpdateValueFromStretchRatioChange(inPoint, GetStretchRatio(), 1.0);
    return ReadContent(inPosition + inPoint, inCount, outBuffers, inBufferCount);
}

bool AudioSourceSequenceClip::ReadContent(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                                          std::size_t inBufferCount) {
    const Documents documents = GetDocuments();
    if (IsBusy() || IsOffline() || !documents.trueOne)
        return AudioClip::ReadContent(inPosition, inCount, outBuffers, inBufferCount);
    return ReadChannels(*documents.GetActive(), inPosition, inCount, outBuffers, inBufferCount);
}

/// The document is read once, with a buffer for each of its channels that the clip wants.
bool AudioSourceSequenceClip::ReadChannels(const AudioSourceSequence& inDocument, std::int64_t inPosition,
                                           std::int64_t inCount, float* const* outBuffers,
                                           std::size_t inBufferCount) const {
    const ChannelMap& map = GetChannelMap();
    const auto getSource = [&map](std::size_t inChannel) {
        if (map.empty()) return inChannel;
        const auto found = map.find(inChannel);
        return found == map.end() ? std::numeric_limits<std::size_t>::max() : static_cast<std::size_t>(found->second);
    };
    std::vector<float*> wanted(static_cast<std::size_t>(inDocument.GetChannelCount()));
    for (std::size_t channel = 0; channel < inBufferCount; ++channel)
        if (const std::size_t source = getSource(channel); source < wanted.size() && !wanted[source])
            wanted[source] = outBuffers[channel];
    const bool isRead = inDocument.GetAudioData(inPosition, inCount, wanted.size(), wanted.data(), IsLooped());

    for (std::size_t channel = 0; channel < inBufferCount; ++channel) {
        const std::size_t source = getSource(channel);
        const float* const samples = source < wanted.size() ? wanted[source] : nullptr;
        if (!samples)
            SilenceUtils::FillBufferWithNoise(outBuffers[channel], inCount, false);
        else if (samples != outBuffers[channel])
            std::copy_n(samples, inCount, outBuffers[channel]);
    }
    return isRead;
}

// ---- Copies

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::CloneForRendering(DocumentSnapshots& ioSnapshots) {
    return Copy(false, &ioSnapshots);
}

AudioSourceSequenceClip::Ptr AudioSourceSequenceClip::Copy(bool inProxies, DocumentSnapshots* ioSnapshots) {
    Documents documents = {GetTrueAudioSourceSequence(), GetProxyAudioSourceSequence(), GetActiveAudioSourceSequence()};
    if (ioSnapshots)
        for (DocumentPtr* const document : {&documents.trueOne, &documents.proxy, &documents.active})
            *document = ioSnapshots->Get(*document);
    const Ptr copy = Create(GetStartTime(), GetEndTime(), GetContentInPoint(), GetSourceAudioFormat(),
                            documents.trueOne, ioSnapshots ? Follow::kNo : Follow::kYes);
    copy->SetOutputAudioFormat(GetOutputAudioFormat());
    if (ioSnapshots) copy->SetBusy(IsBusy());  // a mixdown must know; nobody works on other copies
    copy->SetName(GetName());
    copy->SetOffline(IsOffline(), true);
    copy->SetOfflineContentID(GetOfflineContentID());
    copy->SetHue(GetHue());
    copy->CopyRackFrom(*this, inProxies);
    copy->CopyEditParametersFrom(*this);
    copy->SetZOrder(GetZOrder());
    copy->SetAlert(GetAlert());
    copy->SetMutedByTrack(IsMutedByTrack());
    copy->SetMuted(IsMuted(true));
    copy->SetLockedInTime(IsLockedInTime());
    copy->Select(IsSelected());
    copy->CopyChannelsFrom(*this);
    copy->CopyComponentsFrom(*this);
    copy->SetAutoCrossfadeAllowed(IsAutoCrossfadeAllowed());
    copy->SetLooped(IsLooped());
    copy->SetProxyAudioSourceSequence(documents.proxy);
    copy->SetActiveAudioSourceSequence(documents.active);
    copy->CopyStretchFrom(*this);
    copy->SetProperties(GetProperties());
    PostClipCloned(this, copy);
    return copy;
}

void AudioSourceSequenceClip::CopyStretchFrom(const AudioSourceSequenceClip& inSource) {
    SetStretchParameters(inSource.GetStretchParameters());
    SetInteractiveStretchRatio(inSource.GetInteractiveStretchRatio());
    SetScaledAudioDataStretchRatio(inSource.GetScaledAudioDataStretchRatio());
    mStretchedStartTime = inSource.mStretchedStartTime;
    mStretchedEndTime = inSource.mStretchedEndTime;
    mActiveDirty = inSource.mActiveDirty.load();
    mProxyDirty = inSource.mProxyDirty.load();
    mTrueSequenceChanged = inSource.mTrueSequenceChanged;
}

}  // namespace vtb
