/*
 * Lets outsiders subscribe to the document's signals without reaching the signals themselves: a
 * call adds the slot to one of them and hands back the connection. The slots run inside the edit
 * that raises the signal and before it returns. They may therefore meet a document in the middle
 * of a larger edit, and what they change themselves is seen by the rest of that edit.
 */
#include "vtbackend/multitrack/MultitrackSequence.h"

namespace vtb {

using Connection = MultitrackSequence::Connection;

Connection MultitrackSequence::ConnectAudioClipTrackAdded(const AudioClipTrackSignal::slot_type& inSlot) {
    return mAudioClipTrackAdded.connect(inSlot);
}

// The number is a track ID, or kNoTrack for no output. An output dropped because a port was chosen
// is not told here but through the port's signal.
Connection MultitrackSequence::ConnectAudioOutputAssigned(const RouteSignal::slot_type& inSlot) {
    return mAudioOutputAssigned.connect(inSlot);
}

// Shares its slot type with the signal for outputs, but here the number is a port ID. Giving an
// output track to a track that had a port raises this with kNoPort.
Connection MultitrackSequence::ConnectAudioOutputPortAssigned(const RouteSignal::slot_type& inSlot) {
    return mAudioOutputPortAssigned.connect(inSlot);
}

// Comes again for an unchanged destination when the side chain of the receiving effect changes, so
// a slot must cope with repeats.
Connection MultitrackSequence::ConnectAudioSendAssigned(const AudioSendAssignedSignal::slot_type& inSlot) {
    return mAudioSendAssigned.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioSendPreFaderChanged(
    const AudioSendPreFaderChangedSignal::slot_type& inSlot) {
    return mAudioSendPreFaderChanged.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioSourceSequenceClipAdded(
    const AudioSourceSequenceClipSignal::slot_type& inSlot) {
    return mAudioSourceSequenceClipAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioSourceSequenceClipRemoved(
    const AudioSourceSequenceClipSignal::slot_type& inSlot) {
    return mAudioSourceSequenceClipRemoved.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioSourceSequenceClipsAdded(const PlacedClipsSignal::slot_type& inSlot) {
    return mAudioSourceSequenceClipsAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioSourceSequenceClipsRemoved(const PlacedClipsSignal::slot_type& inSlot) {
    return mAudioSourceSequenceClipsRemoved.connect(inSlot);
}

Connection MultitrackSequence::ConnectAudioTrackMoved(const AudioTrackSignal::slot_type& inSlot) {
    return mAudioTrackMoved.connect(inSlot);
}

// By then the track has left the group, the length is up to date and RouteAwayFrom has dealt with
// the routes into it.
Connection MultitrackSequence::ConnectAudioTrackRemoved(const AudioTrackSignal::slot_type& inSlot) {
    return mAudioTrackRemoved.connect(inSlot);
}

Connection MultitrackSequence::ConnectBusTrackAdded(const BusTrackSignal::slot_type& inSlot) {
    return mBusTrackAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectClipAdded(const ClipSignal::slot_type& inSlot) {
    return mClipAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectClipRemoved(const ClipSignal::slot_type& inSlot) {
    return mClipRemoved.connect(inSlot);
}

Connection MultitrackSequence::ConnectClipZOrderChanged(const ClipZOrderChangedSignal::slot_type& inSlot) {
    return mClipZOrderChanged.connect(inSlot);
}

Connection MultitrackSequence::ConnectClipsMoved(const ClipsMovedSignal::slot_type& inSlot) {
    return mClipsMoved.connect(inSlot);
}

// Slots get the old and the new length of the content in samples. In one update this comes before
// the signal for the duration.
Connection MultitrackSequence::ConnectContentDurationChanged(const DurationSignal::slot_type& inSlot) {
    return mContentDurationChanged.connect(inSlot);
}

Connection MultitrackSequence::ConnectCreateVideoPlaybackStream(const VideoClipSignal::slot_type& inSlot) {
    return mCreateVideoPlaybackStream.connect(inSlot);
}

// Raised when content outgrows the session and also by SetDuration, so the new value can be the
// smaller one.
Connection MultitrackSequence::ConnectDurationChanged(const DurationSignal::slot_type& inSlot) {
    return mDurationChanged.connect(inSlot);
}

Connection MultitrackSequence::ConnectPreRenderedFileAdded(const AudioClipTrackSignal::slot_type& inSlot) {
    return mPreRenderedFileAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectRecordedClipExtended(const ClipSignal::slot_type& inSlot) {
    return mRecordedClipExtended.connect(inSlot);
}

Connection MultitrackSequence::ConnectRemoveVideoPlaybackStream(const VideoClipSignal::slot_type& inSlot) {
    return mRemoveVideoPlaybackStream.connect(inSlot);
}

Connection MultitrackSequence::ConnectTrackVisibleStateChanged(const TrackSignal::slot_type& inSlot) {
    return mTrackVisibleStateChanged.connect(inSlot);
}

Connection MultitrackSequence::ConnectVideoClipAdded(const VideoClipSignal::slot_type& inSlot) {
    return mVideoClipAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectVideoClipRemoved(const VideoClipSignal::slot_type& inSlot) {
    return mVideoClipRemoved.connect(inSlot);
}

// Comes before the signals for the clips that the track brings along, so a slot can prepare for
// them here.
Connection MultitrackSequence::ConnectVideoClipTrackAdded(const VideoClipTrackSignal::slot_type& inSlot) {
    return mVideoClipTrackAdded.connect(inSlot);
}

Connection MultitrackSequence::ConnectVideoClipTrackRemoved(const VideoClipTrackSignal::slot_type& inSlot) {
    return mVideoClipTrackRemoved.connect(inSlot);
}

Connection MultitrackSequence::ConnectVideoClipUpdated(const VideoClipSignal::slot_type& inSlot) {
    return mVideoClipUpdated.connect(inSlot);
}

}  // namespace vtb
