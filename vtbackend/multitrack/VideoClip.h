#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/multitrack/Clip.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class MediaReader;

/// A clip that shows the pictures of a media file. Its times are counted in units of its position time scale. It is
/// offline while it has no reader.
class VideoClip : public Clip {
public:
    using Ptr = boost::intrusive_ptr<VideoClip>;
    using ReaderPtr = boost::intrusive_ptr<MediaReader>;

    /// inPositionTimeScale: units a second.
    VideoClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint, const VideoFormat& inFormat,
              std::int64_t inPositionTimeScale, const ReaderPtr& inReader);
    static Ptr CreateClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                          const VideoFormat& inFormat, std::int64_t inPositionTimeScale, const ReaderPtr& inReader);
    ~VideoClip() override;

    /// Place, format, reader and whether it is locked in time; nothing else.
    Clip::Ptr CloneClip(bool inProxies) override;
    std::int64_t GetContentDuration() const override { return GetDuration(); }
    bool HasVideo() const override { return true; }
    /// Going offline lets go of the reader. Who brings the clip back sets one.
    void SetOffline(bool inOffline, bool inNotify) override;

    ReaderPtr GetReader() const;  ///< may be null
    void SetMediaReader(const ReaderPtr& inReader);
    VideoFormat GetVideoFormat() const { return mFormat; }
    void SetVideoFormat(const VideoFormat& inFormat) { mFormat = inFormat; }
    std::int64_t GetPositionTimeScale() const { return mPositionTimeScale; }

private:
    VideoFormat mFormat;
    ReaderPtr mReader;
    const std::int64_t mPositionTimeScale;
};

}  // namespace vtb
