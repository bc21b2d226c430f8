#pragma once

#include "vtbackend/multitrack/ClipContainer.h"
#include "vtbackend/multitrack/ObjectConnectionMap.h"
#include "vtbackend/multitrack/Track.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class VideoFormat;
class VideoPrefetchController;

/// A track of video clips. Only the earliest one is played: its prefetch controller always reads from that clip.
class VideoClipTrack : public Track, public ClipContainer {
public:
    using Ptr = boost::intrusive_ptr<VideoClipTrack>;
    using ControllerPtr = boost::intrusive_ptr<VideoPrefetchController>;

    /// inPositionTimeScale: units a second of all positions on the track.
    VideoClipTrack(const VideoFormat& inFormat, std::int64_t inPositionTimeScale, const vidavad::UTF16String& inName);
    static Ptr Create(const VideoFormat& inFormat, std::int64_t inPositionTimeScale,
                      const vidavad::UTF16String& inName);
    ~VideoClipTrack() override;

    /// With copies of the video clips.
    Ptr Clone() const;
    std::int32_t GetMaxHeight() const override;
    std::int64_t GetPositionTimeScale() const;
    const ControllerPtr& GetPrefetchController() const { return mController; }
    bool HasAsyncSource() const { return true; }
    /// What the reader is asked to deliver; see VideoPrefetchController.
    void SetRequestedVideoFormat(const VideoFormat& inFormat, std::int32_t inFlags);
    /// One of the clips has another format or another reader now. All else the track sees by itself.
    void SetVideoClipUpdated() { OnClipsChanged(); }

protected:
    void OnClipAdded(ClipPtr inClip) override;
    void OnClipRemoved(ClipPtr inClip) override;

private:
    void OnClipsChanged();

    const ControllerPtr mController;
    ObjectConnectionMap<Clip> mClipChanged;
};

}  // namespace vtb
