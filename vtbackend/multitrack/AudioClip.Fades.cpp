// Fades: the clip's own, those that neighbours impose on it, and what happens to them when the clip is moved or
// trimmed.
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace vtb {
namespace {

bool HasFade(const FadeParameters& inParameters) {
    return inParameters.start != inParameters.end;
}

/// A fade that is cut goes on from where it was; one that lies in front of the clip has ended.
FadeParameters CutHead(FadeParameters inFade, std::int64_t inAmount) {
    inFade.start -= inAmount;
    inFade.end -= inAmount;
    if (inFade.end <= 0) inFade.start = inFade.end = 0;
    return inFade;
}

}  // namespace

// ---- Own fades

void AudioClip::SetOwnFade(OwnFade& ioFade, const FadeParameters& inParameters, AudioClipSignal& ioChanged,
                           std::int64_t inMissing) {
    if (!mComponentFormat) return;
    ioFade.parameters = inParameters;
    ioFade.missing = inMissing;
    if (ioFade.component) ioFade.component->SetFadeParams(inParameters);
    UpdateCrossfades();
    Raise(*this, ioChanged);
    Raise(*this, mFadeParametersChanged);
    SetPreRenderDirty(true);
}

bool AudioClip::HasFadeIn() const {
    return HasFade(GetFadeInParams());
}

bool AudioClip::HasFadeOut() const {
    return HasFade(GetFadeOutParams());
}

// ---- Stacked fades

void AudioClip::SetStackFadeInParams(const Ptr& inNeighbour, const FadeParameters& inParameters) {
    SetStackFade(mStackFadeIns, inNeighbour, inParameters);
}

void AudioClip::SetStackFadeOutParams(const Ptr& inNeighbour, const FadeParameters& inParameters) {
    SetStackFade(mStackFadeOuts, inNeighbour, inParameters);
}

void AudioClip::SetStackFade(StackFades& ioFades, const Ptr& inNeighbour, const FadeParameters& inParameters) {
    FadePtr& fade = ioFades[inNeighbour->mLink].component;
    const bool isNew = !fade;
    if (isNew) fade = new AudioFadeComponent(GetAudioFormat());
    fade->SetFadeParams(inParameters);
    if (isNew) {
        UpdateLinkTo(inNeighbour);
        Raise(*this, mFadesChanged);
        SendClipChangedSignal(false);
    }
    Raise(*this, mFadeParametersChanged);
    SetPreRenderDirty(true);
}

bool AudioClip::GetStackFadeInParams(const Ptr& inNeighbour, FadeParameters& outParameters) const {
    return GetStackFade(mStackFadeIns, inNeighbour, outParameters);
}

bool AudioClip::GetStackFadeOutParams(const Ptr& inNeighbour, FadeParameters& outParameters) const {
    return GetStackFade(mStackFadeOuts, inNeighbour, outParameters);
}

bool AudioClip::GetStackFade(const StackFades& inFades, const Ptr& inNeighbour, FadeParameters& outParameters) {
    const auto found = inFades.find(inNeighbour->mLink);
    if (found == inFades.end()) return false;
    outParameters = found->second.component->GetFadeParams();
    return true;
}

void AudioClip::GetStackFadeInParams(std::vector<FadeParameters>& outParameters) const {
    for (const auto& [neighbour, fade] : mStackFadeIns) outParameters.push_back(fade.component->GetFadeParams());
    std::sort(outParameters.begin(), outParameters.end(),
              [](const FadeParameters& inLeft, const FadeParameters& inRight) { return inLeft.end > inRight.end; });
}

void AudioClip::GetStackFadeOutParams(std::vector<FadeParameters>& outParameters) const {
    for (const auto& [neighbour, fade] : mStackFadeOuts) outParameters.push_back(fade.component->GetFadeParams());
    std::sort(outParameters.begin(), outParameters.end(),
              [](const FadeParameters& inLeft, const FadeParameters& inRight) { return inLeft.start < inRight.start; });
}

void AudioClip::RemoveStackFade(StackFades& ioFades, const Ptr& inNeighbour) {
    if (inNeighbour && !ioFades.contains(inNeighbour->mLink)) return;
    StackFades removed;
    if (inNeighbour)
        removed.insert(ioFades.extract(inNeighbour->mLink));
    else
        removed.swap(ioFades);
    for (const auto& [neighbour, fade] : removed) UpdateLinkTo(neighbour->Get());
    Raise(*this, mFadesChanged);
    Raise(*this, mFadeParametersChanged);
    SendClipChangedSignal(false);
}

std::vector<AudioClip::Ptr> AudioClip::GetStackFadeNeighbours() const {
    std::set<Ptr> neighbours;
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) neighbours.insert(neighbour->Get());
    neighbours.erase(nullptr);
    return {neighbours.begin(), neighbours.end()};
}

void AudioClip::GetFadeComponents(std::vector<FadePtr>& outFades, std::int32_t inZOrderLimit) const {
    outFades.clear();
    if (mComponentFormat) outFades.push_back(GetFadeComponent(mFadeIn));
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) {
            const FadeParameters parameters = fade.component->GetFadeParams();
            const bool isOnClip = parameters.start < GetDuration() && parameters.end >= 0;
            const Ptr clip = neighbour->Get();
            const std::int32_t zOrder = clip ? clip->GetZOrder() : fade.zOrder;
            if (isOnClip && (inZOrderLimit < 0 || zOrder > inZOrderLimit)) outFades.push_back(fade.component);
        }
    if (mComponentFormat) outFades.push_back(GetFadeComponent(mFadeOut));
}

const AudioClip::FadePtr& AudioClip::GetFadeComponent(OwnFade& ioFade) const {
    if (!ioFade.component) {
        ioFade.component = new AudioFadeComponent(*mComponentFormat);
        ioFade.component->SetFadeParams(ioFade.parameters);
    }
    return ioFade.component;
}

// ---- Links to other clips

void AudioClip::SetCrossfade(Crossfade& ioCrossfade, const Ptr& inClip) {
    const Ptr old = ioCrossfade.GetClip();
    ioCrossfade.other = inClip ? inClip->mLink : nullptr;
    UpdateLinkTo(old);
    UpdateLinkTo(inClip);
    UpdateCrossfades();
}

bool AudioClip::RefersTo(const Link& inClip) const {
    return mHeadCrossfade.other == inClip || mTailCrossfade.other == inClip || mStackFadeIns.contains(inClip) ||
           mStackFadeOuts.contains(inClip);
}

void AudioClip::UpdateLinkTo(const Ptr& inClip) {
    if (!inClip) return;
    if (RefersTo(inClip->mLink))
        inClip->mReferrers.insert(mLink);
    else
        inClip->mReferrers.erase(mLink);
}

/// For a clip that ends, on whatever thread lets go of it last. The others belong to the main thread, and one of them
/// may be going through its neighbours just now. So they hear of it in the next turn of the main loop, where there is
/// one.
void AudioClip::LeaveLinkedClips() {
    std::set<Link> others{mHeadCrossfade.other, mTailCrossfade.other};
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) others.insert(neighbour);
    others.merge(mReferrers);
    others.erase(nullptr);
    if (others.empty()) return;
    const auto leave = [others, ended = mLink] {
        for (const Link& other : others)
            if (const Ptr clip = other->Get()) clip->ForgetClip(ended);
    };
    ThreadUtils::CallFunctionOnUIThread(leave, ThreadUtils::GetUIThreadExecutor() != nullptr);
}

/// It may end with any locks held, so who hears the fades is told later.
void AudioClip::ForgetClip(const Link& inClip) {
    mReferrers.erase(inClip);
    const std::size_t fades = mStackFadeIns.erase(inClip) + mStackFadeOuts.erase(inClip);
    if (fades > 0 && !(mFadesChanged.empty() && mFadeParametersChanged.empty()))
        ThreadUtils::CallFunctionOnUIThread(
            [clip = Ptr(this)] {
                clip->mFadesChanged(clip);
                clip->mFadeParametersChanged(clip);
            },
            true);
    for (Crossfade* const crossfade : {&mHeadCrossfade, &mTailCrossfade})
        if (crossfade->other == inClip) *crossfade = {};
    UpdateCrossfades();
}

void AudioClip::OnPlaceChanged() {
    UpdateCrossfades();
    for (const Link& referrer : mReferrers)
        if (const Ptr clip = referrer->Get()) clip->UpdateCrossfades();
}

// Playback reads them, and must not touch the neighbour.
void AudioClip::UpdateCrossfades() {
    if (const Ptr clip = GetHeadCrossfadeClip()) mHeadCrossfade.edge = clip->GetEndTime();
    if (const Ptr clip = GetTailCrossfadeClip()) mTailCrossfade.edge = clip->GetStartTime();
    const FadeParameters fadeIn = GetFadeInParams(), fadeOut = GetFadeOutParams();
    std::int64_t headEnd = 0, tailStart = std::numeric_limits<std::int64_t>::max();
    if (mHeadCrossfade.other && HasFade(fadeIn))
        headEnd = fadeIn.flag3 ? fadeIn.end : mHeadCrossfade.edge - GetStartTime();
    if (mTailCrossfade.other && HasFade(fadeOut))
        tailStart = fadeOut.flag3 ? fadeOut.start : mTailCrossfade.edge - GetStartTime();
    mHeadCrossfadeEnd = headEnd;
    mTailCrossfadeStart = tailStart;
}

void AudioClip::CopyFadesFrom(const AudioClip& inSource, const boost::function<Ptr(const Ptr&)>& inGetCopy) {
    const auto copyLink = [&](const Link& inOther) {
        const Ptr other = inOther->Get(), copy = other ? inGetCopy(other) : nullptr;
        if (!copy) return std::make_shared<WeakLink<AudioClip>>();
        copy->mReferrers.insert(mLink);
        return copy->mLink;
    };
    // The source forgets a clip that has ended in the next turn of the main loop only.
    const auto copyCrossfade = [&](const Crossfade& inCrossfade) {
        const bool isThere = inCrossfade.other && !inCrossfade.other->IsCut();
        return isThere ? Crossfade{copyLink(inCrossfade.other), inCrossfade.edge} : Crossfade();
    };
    const auto copyStackFades = [&](const StackFades& inFades) {
        StackFades copies;
        for (const auto& [neighbour, fade] : inFades) {
            if (neighbour->IsCut()) continue;
            const Ptr clip = neighbour->Get();
            const FadePtr component(new AudioFadeComponent(GetAudioFormat()));
            component->SetFadeParams(fade.component->GetFadeParams());
            copies.emplace(copyLink(neighbour), StackFade{component, clip ? clip->GetZOrder() : fade.zOrder});
        }
        return copies;
    };
    mHeadCrossfade = copyCrossfade(inSource.mHeadCrossfade);
    mTailCrossfade = copyCrossfade(inSource.mTailCrossfade);
    mStackFadeIns = copyStackFades(inSource.mStackFadeIns);
    mStackFadeOuts = copyStackFades(inSource.mStackFadeOuts);
    SetFadeInParams(inSource.GetFadeInParams());
    SetFadeOutParams(inSource.GetFadeOutParams());
}

// ---- Moves and trims

void AudioClip::MoveTo(std::int64_t inStart) {
    const std::int64_t shift = GetStartTime() - inStart;
    Clip::MoveTo(inStart);
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) {
            FadeParameters parameters = fade.component->GetFadeParams();
            parameters.start += shift;
            parameters.end += shift;
            fade.component->SetFadeParams(parameters);
        }
}

void AudioClip::TrimStart(std::int64_t inAmount, bool inAdjustFades) {
    FadeParameters fadeIn = CutHead(GetFadeInParams(), inAmount);
    fadeIn.start = std::min<std::int64_t>(fadeIn.start, 0);  // it begins with the clip
    if (!HasFadeIn()) fadeIn.start = fadeIn.end = 0;
    const FadeParameters fadeOut = CutHead(GetFadeOutParams(), inAmount);

    // Kept with their components: a slot may change the maps.
    std::vector<std::pair<FadePtr, FadeParameters>> stackFades;
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades)
            stackFades.emplace_back(fade.component, CutHead(fade.component->GetFadeParams(), inAmount));

    Clip::TrimStart(inAmount);
    if (inAdjustFades) {
        SetFadeInParams(fadeIn);
        SetFadeOutParams(fadeOut);
    }
    for (const auto& [fade, parameters] : stackFades) fade->SetFadeParams(parameters);
}

void AudioClip::TrimEnd(std::int64_t inAmount, bool inAdjustFades) {
    const std::int64_t duration = std::max<std::int64_t>(GetDuration() + inAmount, 0);
    FadeParameters fadeIn = GetFadeInParams();
    fadeIn.end = std::min(fadeIn.end, duration);
    FadeParameters fadeOut = GetFadeOutParams();
    fadeOut.start = HasFade(fadeOut) ? std::min(fadeOut.start, duration) : duration;
    fadeOut.end = duration;

    Clip::TrimEnd(inAmount);
    if (!inAdjustFades) return;
    SetFadeInParams(fadeIn);
    SetFadeOutParams(fadeOut);
}

void AudioClip::TrimTo(std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t shift = GetStartTime() - inStart, oldLength = GetDuration();
    if (shift != 0) TrimStart(-shift, false);
    TrimEnd(inEnd - GetEndTime(), false);

    FadeParameters fadeIn = GetFadeInParams(), fadeOut = GetFadeOutParams();
    const bool isAtStart = fadeIn.start == 0, isAtEnd = !HasFade(fadeOut) || fadeOut.end == oldLength;
    const std::int64_t length = GetDuration(), wholeIn = isAtStart ? fadeIn.end + mFadeIn.missing : 0,
                       wholeOut = isAtEnd ? fadeOut.end - fadeOut.start + mFadeOut.missing : 0;
    std::int64_t in = wholeIn, out = wholeOut;
    if (in + out > length) {
        in = std::llround(static_cast<double>(length) * static_cast<double>(in) / static_cast<double>(in + out));
        out = length - in;
    }
    fadeIn.start = isAtStart ? 0 : fadeIn.start + shift;
    fadeIn.end = isAtStart ? in : fadeIn.end + shift;
    fadeOut.start = isAtEnd ? length - out : fadeOut.start + shift;
    fadeOut.end = isAtEnd ? length : fadeOut.end + shift;
    if (fadeIn != GetFadeInParams()) SetOwnFade(mFadeIn, fadeIn, mFadeInChanged, wholeIn - in);
    if (fadeOut != GetFadeOutParams()) SetOwnFade(mFadeOut, fadeOut, mFadeOutChanged, wholeOut - out);
}

}  // namespace vtb
