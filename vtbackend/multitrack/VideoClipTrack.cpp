#include "vtbackend/multitrack/VideoClipTrack.h"

#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"

namespace vtb {

namespace {

constexpr std::int32_t kMaxHeight = 70;

}  // namespace

VideoClipTrack::VideoClipTrack(const VideoFormat& inFormat, std::int64_t inPositionTimeScale,
                               const vidavad::UTF16String& inName)
    : mController(new VideoPrefetchController(inFormat, inPositionTimeScale)) {
    SetName(inName);
    SetHeight(GetHeight());  // not above this track's maximum
}

VideoClipTrack::Ptr VideoClipTrack::Create(const VideoFormat& inFormat, std::int64_t inPositionTimeScale,
                                           const vidavad::UTF16String& inName) {
    return new VideoClipTrack(inFormat, inPositionTimeScale, inName);
}

VideoClipTrack::~VideoClipTrack() = default;

VideoClipTrack::Ptr VideoClipTrack::Clone() const {
    const Ptr clone = Create(mController->GetVideoFormat(), GetPositionTimeScale(), GetName());
    ClipVector clips;
    GetClips(clips);
    for (const auto& clip : clips) {
        if (dynamic_cast<const VideoClip*>(clip.get())) clone->AddClip(clip->CloneClip(false));
    }
    return clone;
}

std::int32_t VideoClipTrack::GetMaxHeight() const {
    return kMaxHeight;
}

std::int64_t VideoClipTrack::GetPositionTimeScale() const {
    return mController->GetPositionTimeScale();
}

void VideoClipTrack::SetRequestedVideoFormat(const VideoFormat& inFormat, std::int32_t inFlags) {
    mController->SetRequestedVideoFormat(inFormat, inFlags);
}

void VideoClipTrack::OnClipAdded(ClipPtr inClip) {
    mClipChanged.Connect(inClip, inClip->GetClipContentChangedSignal(),
                         [this](const ClipPtr&, bool) { OnClipsChanged(); });
    OnClipsChanged();
}

void VideoClipTrack::OnClipRemoved(ClipPtr inClip) {
    mClipChanged.Disconnect(inClip);
    OnClipsChanged();
}

void VideoClipTrack::OnClipsChanged() {
    for (auto clip = ClipBegin(); clip != ClipEnd(); ++clip) {
        const auto* const first = dynamic_cast<const VideoClip*>(clip->second.get());
        if (!first) continue;
        mController->SetSource(first->GetReader(), first->GetVideoFormat(), first->GetStartTime(), first->GetEndTime(),
                               first->GetContentInPoint());
        return;
    }
    mController->SetMediaReader(nullptr);
}

}  // namespace vtb
