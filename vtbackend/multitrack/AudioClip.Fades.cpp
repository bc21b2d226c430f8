// Fades: the clip's own, those that neighbours impose on it, and what happens to them when the clip is moved or
// trimmed.
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vtb {
namespace {

bool HasFade(const FadeParameters& inParameters) {
    return inParameters.start != inParameters.end;
}

}  // namespace

// ---- Own fades

FadeParameters AudioClip::GetFadeInParams() const {
    return mFadeInComponent ? mFadeInComponent->GetFadeParams() : FadeParameters();
}

FadeParameters AudioClip::GetFadeOutParams() const {
    return mFadeOutComponent ? mFadeOutComponent->GetFadeParams() : FadeParameters();
}

void AudioClip::SetFadeInParams(const FadeParameters& inParameters) {
    if (!mFadeInComponent) return;
    mFadeInComponent->SetFadeParams(inParameters);
    UpdateCrossfades();
    Raise(*this, mFadeInChanged);
    SetPreRenderDirty(true);
}

void AudioClip::SetFadeOutParams(const FadeParameters& inParameters) {
    if (!mFadeOutComponent) return;
    mFadeOutComponent->SetFadeParams(inParameters);
    UpdateCrossfades();
    Raise(*this, mFadeOutChanged);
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
    FadePtr& fade = ioFades[inNeighbour.get()];
    const bool isNew = !fade;
    if (isNew) fade = new AudioFadeComponent(GetAudioFormat());
    fade->SetFadeParams(inParameters);
    if (isNew) {
        UpdateLinkTo(inNeighbour.get());
        Raise(*this, mFadesChanged);
        SendClipChangedSignal(false);
    }
    SetPreRenderDirty(true);
}

bool AudioClip::GetStackFadeInParams(const Ptr& inNeighbour, FadeParameters& outParameters) const {
    return GetStackFade(mStackFadeIns, inNeighbour, outParameters);
}

bool AudioClip::GetStackFadeOutParams(const Ptr& inNeighbour, FadeParameters& outParameters) const {
    return GetStackFade(mStackFadeOuts, inNeighbour, outParameters);
}

bool AudioClip::GetStackFade(const StackFades& inFades, const Ptr& inNeighbour, FadeParameters& outParameters) {
    const auto found = inFades.find(inNeighbour.get());
    if (found == inFades.end()) return false;
    outParameters = found->second->GetFadeParams();
    return true;
}

void AudioClip::GetStackFadeInParams(std::vector<FadeParameters>& outParameters) const {
    for (const auto& [neighbour, fade] : mStackFadeIns) outParameters.push_back(fade->GetFadeParams());
    std::sort(outParameters.begin(), outParameters.end(),
              [](const FadeParameters& inLeft, const FadeParameters& inRight) { return inLeft.end > inRight.end; });
}

void AudioClip::GetStackFadeOutParams(std::vector<FadeParameters>& outParameters) const {
    for (const auto& [neighbour, fade] : mStackFadeOuts) outParameters.push_back(fade->GetFadeParams());
    std::sort(outParameters.begin(), outParameters.end(),
              [](const FadeParameters& inLeft, const FadeParameters& inRight) { return inLeft.start < inRight.start; });
}

void AudioClip::RemoveStackFadeInParams(const Ptr& inNeighbour) {
    RemoveStackFade(mStackFadeIns, inNeighbour);
}

void AudioClip::RemoveStackFadeOutParams(const Ptr& inNeighbour) {
    RemoveStackFade(mStackFadeOuts, inNeighbour);
}

void AudioClip::RemoveStackFade(StackFades& ioFades, const Ptr& inNeighbour) {
    if (inNeighbour && !ioFades.contains(inNeighbour.get())) return;
    StackFades removed;
    if (inNeighbour)
        removed.insert(ioFades.extract(inNeighbour.get()));
    else
        removed.swap(ioFades);
    for (const auto& [neighbour, fade] : removed) UpdateLinkTo(neighbour);
    Raise(*this, mFadesChanged);
    SendClipChangedSignal(false);
}

std::vector<AudioClip::Ptr> AudioClip::GetStackFadeNeighbours() const {
    std::set<Ptr> neighbours;
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) neighbours.insert(neighbour);
    return {neighbours.begin(), neighbours.end()};
}

void AudioClip::GetFadeComponents(std::vector<FadePtr>& outFades, std::int32_t inZOrderLimit) const {
    outFades.clear();
    if (mFadeInComponent) outFades.push_back(mFadeInComponent);
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) {
            const FadeParameters parameters = fade->GetFadeParams();
            const bool isOnClip = parameters.start < GetDuration() && parameters.end >= 0;
            const bool counts = inZOrderLimit < 0 || neighbour->GetZOrder() > inZOrderLimit;
            if (isOnClip && counts) outFades.push_back(fade);
        }
    if (mFadeOutComponent) outFades.push_back(mFadeOutComponent);
}

// ---- Links to other clips

void AudioClip::SetHeadCrossfadeClip(const Ptr& inClip) {
    UpdateLinkTo(std::exchange(mHeadCrossfadeClip, inClip.get()));
    UpdateLinkTo(mHeadCrossfadeClip);
    UpdateCrossfades();
}

void AudioClip::SetTailCrossfadeClip(const Ptr& inClip) {
    UpdateLinkTo(std::exchange(mTailCrossfadeClip, inClip.get()));
    UpdateLinkTo(mTailCrossfadeClip);
    UpdateCrossfades();
}

bool AudioClip::RefersTo(AudioClip* inClip) const {
    return mHeadCrossfadeClip == inClip || mTailCrossfadeClip == inClip || mStackFadeIns.contains(inClip) ||
           mStackFadeOuts.contains(inClip);
}

void AudioClip::UpdateLinkTo(AudioClip* ioClip) {
    if (!ioClip) return;
    if (RefersTo(ioClip))
        ioClip->mReferrers.insert(this);
    else
        ioClip->mReferrers.erase(this);
}

/// It ends, on whatever thread and with whatever locks held, so who hears the fades is told later.
void AudioClip::ForgetClip(AudioClip* inClip) {
    const std::size_t fades = mStackFadeIns.erase(inClip) + mStackFadeOuts.erase(inClip);
    if (fades > 0 && !mFadesChanged.empty())
        ThreadUtils::CallFunctionOnUIThread([clip = Ptr(this)] { clip->mFadesChanged(clip); }, true);
    if (mHeadCrossfadeClip == inClip) mHeadCrossfadeClip = nullptr;
    if (mTailCrossfadeClip == inClip) mTailCrossfadeClip = nullptr;
    UpdateCrossfades();
}

void AudioClip::OnPlaceChanged() {
    UpdateCrossfades();
    for (AudioClip* const clip : mReferrers) clip->UpdateCrossfades();
}

// Playback reads them, and must not touch the neighbour.
void AudioClip::UpdateCrossfades() {
    const FadeParameters fadeIn = GetFadeInParams(), fadeOut = GetFadeOutParams();
    std::int64_t headEnd = 0, tailStart = std::numeric_limits<std::int64_t>::max();
    if (mHeadCrossfadeClip && HasFade(fadeIn))
        headEnd = fadeIn.flag3 ? fadeIn.end : mHeadCrossfadeClip->GetEndTime() - GetStartTime();
    if (mTailCrossfadeClip && HasFade(fadeOut))
        tailStart = fadeOut.flag3 ? fadeOut.start : mTailCrossfadeClip->GetStartTime() - GetStartTime();
    mHeadCrossfadeEnd = headEnd;
    mTailCrossfadeStart = tailStart;
}

// ---- Moves and trims

void AudioClip::MoveTo(std::int64_t inStart) {
    const std::int64_t shift = GetStartTime() - inStart;
    Clip::MoveTo(inStart);
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) {
            FadeParameters parameters = fade->GetFadeParams();
            parameters.start += shift;
            parameters.end += shift;
            fade->SetFadeParams(parameters);
        }
}

void AudioClip::TrimStart(std::int64_t inAmount, bool inAdjustFades) {
    FadeParameters fadeIn = GetFadeInParams();
    fadeIn.end = HasFade(fadeIn) ? std::max<std::int64_t>(fadeIn.end - inAmount, 0) : 0;
    fadeIn.start = 0;
    FadeParameters fadeOut = GetFadeOutParams();
    fadeOut.end -= inAmount;
    fadeOut.start = std::max<std::int64_t>(fadeOut.start - inAmount, 0);

    // Kept with their components: a slot may change the maps.
    std::vector<std::pair<FadePtr, FadeParameters>> stackFades;
    for (const StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (const auto& [neighbour, fade] : *fades) {
            FadeParameters parameters = fade->GetFadeParams();
            parameters.start = std::max<std::int64_t>(parameters.start - inAmount, 0);
            parameters.end = std::max<std::int64_t>(parameters.end - inAmount, 0);
            stackFades.emplace_back(fade, parameters);
        }

    Clip::TrimStart(inAmount);
    if (inAdjustFades) {
        SetFadeInParams(fadeIn);
        SetFadeOutParams(fadeOut);
    }
    for (const auto& [fade, parameters] : stackFades) fade->SetFadeParams(parameters);
}

void AudioClip::TrimEnd(std::int64_t inAmount, bool inAdjustFades) {
    const std::int64_t duration = GetDuration() + inAmount;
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

}  // namespace vtb
