/// Streams that play pictures beside a player's sound.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace zedevirav {
class RealtimeMessageQueueControlInterface;
}

namespace vtb {

class MultitrackSequence;
class VideoClipTrack;
class VideoPlaybackStream;
class VideoPrefetchController;

/// Null without a track or controller. The offset is in the controller's units. For the override rate see
/// VideoPlaybackStream::SetOverridePlaybackSampleRate.
namespace NewVideoPlaybackStreamFactory {

using StreamPtr = boost::intrusive_ptr<VideoPlaybackStream>;
using QueuePtr = boost::intrusive_ptr<zedevirav::RealtimeMessageQueueControlInterface>;

StreamPtr Create(const boost::intrusive_ptr<MultitrackSequence>& inDocument,
                 const boost::intrusive_ptr<VideoClipTrack>& inTrack, std::int32_t inOverrideSampleRate,
                 std::int64_t inPositionOffset, const QueuePtr& inOuterQueue);
StreamPtr Create(const boost::intrusive_ptr<VideoPrefetchController>& inController, std::int32_t inOverrideSampleRate,
                 std::int64_t inPositionOffset, const QueuePtr& inOuterQueue);

}  // namespace NewVideoPlaybackStreamFactory

}  // namespace vtb
