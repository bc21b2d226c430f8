#include "vtbackend/multitrack/VideoClip.h"

#include "vtbackend/FerroHost/MediaReader.h"

namespace vtb {

VideoClip::VideoClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                     const VideoFormat& inFormat, std::int64_t inPositionTimeScale, const ReaderPtr& inReader)
    : mFormat(inFormat), mReader(inReader), mPositionTimeScale(inPositionTimeScale) {
    InitializePlace(inStart, inEnd, inContentInPoint);
    if (!mReader) Clip::SetOffline(true, false);
}

VideoClip::Ptr VideoClip::CreateClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                                     const VideoFormat& inFormat, std::int64_t inPositionTimeScale,
                                     const ReaderPtr& inReader) {
    return new VideoClip(inStart, inEnd, inContentInPoint, inFormat, inPositionTimeScale, inReader);
}

VideoClip::~VideoClip() = default;

Clip::Ptr VideoClip::CloneClip(bool) {
    const Ptr clone =
        CreateClip(GetStartTime(), GetEndTime(), GetContentInPoint(), mFormat, mPositionTimeScale, mReader);
    clone->SetLockedInTime(IsLockedInTime());
    return clone;
}

void VideoClip::SetOffline(bool inOffline, bool inNotify) {
    if (inOffline) mReader.reset();
    Clip::SetOffline(inOffline, inNotify);
}

VideoClip::ReaderPtr VideoClip::GetReader() const {
    return mReader;
}

void VideoClip::SetMediaReader(const ReaderPtr& inReader) {
    mReader = inReader;
}

}  // namespace vtb
