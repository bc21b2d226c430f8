#pragma once

#include "vtbackend/PlayerSupport/AudioSequencePlaybackStream.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioClipTrack;
class AudioSourceSequenceClip;
class AudioSourceSequenceClipPlaybackStream;
class MultitrackSequence;
class MultitrackSequencePrefetchStream;
class MultitrackSequenceRenderer;

/// Plays a session, and records into its armed clips, each through a stream of its own.
///
/// The control thread drives it and edits the document; the device thread pulls blocks through the renderer, which
/// writes them to the device itself. What a recording changes in the render graph travels in the queues of this stream
/// and of the renderer, so that it takes effect between two blocks.
///
/// The source is split by topic: .cpp plays, .Recording.cpp records and monitors the input.
class MultitrackSequencePlaybackStream final : public AudioSequencePlaybackStream {
public:
    using DocumentPtr = boost::intrusive_ptr<MultitrackSequence>;
    using AudioClipTrackPtr = boost::intrusive_ptr<AudioClipTrack>;
    using ClipPtr = boost::intrusive_ptr<AudioSourceSequenceClip>;

    MultitrackSequencePlaybackStream(DocumentPtr inDocument,
                                     boost::intrusive_ptr<MultitrackSequencePrefetchStream> inPrefetchStream,
                                     std::int64_t inBlockSize);

    boost::intrusive_ptr<MultitrackSequenceRenderer> GetMultitrackSequenceRenderer() const;

    // Playing
    void Start() override;
    void Pause() override;
    void Unpause() override;
    void Stop(bool inNotify) override;
    void StopScrubbing() override;
    void PreRollMedia() override;
    void StopSynchronous() override;
    void Flush() override;
    /// While the content is looped, its length; else the document's.
    std::int64_t GetDuration() const override;

    virtual bool GetTrackMeterValues(std::int32_t inTrackID, std::int64_t inPosition, float* outValues,
                                     std::int32_t inCount);

    // Recording. Of two armed clips on a track the later one records.
    bool CanRecord() const override;
    bool IsArmedForRecord() const override;
    bool WantsAllAvailableInputs() const override { return true; }
    void RecordPending() override;
    void Record() override;
    void StopRecord() override;
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateRecordMessage() override;
    bool HasRoomForRecording(std::int64_t inCount) const override;
    void PassThroughRecordingFinishedGate(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue) override;
    void SetInputMonitoring(bool inMonitoring) override;
    /// Nothing happens unless the session records, the track is armed, and the clip doesn't record yet.
    void PunchInRecordingStreamForClip(const AudioClipTrackPtr& inTrack, const ClipPtr& inClip);
    void PunchOutRecordingStreamForClip(const ClipPtr& inClip);

protected:
    bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;
    bool HonorLoopOnContentDuration() const override;
    void FollowOrder(const zedevirav::PlayOrder& inOrder) override;

private:
    using RecordingStreamPtr = boost::intrusive_ptr<AudioSourceSequenceClipPlaybackStream>;

    void ConnectDocument();
    void OnDurationChanged();

    std::vector<AudioClipTrackPtr> GetArmedTracks() const;
    void PrepareForRecord();
    RecordingStreamPtr PrepareTrackForRecord(const AudioClipTrackPtr& inTrack);
    void PlaceTake(AudioSourceSequenceClipPlaybackStream& ioStream, const AudioSourceSequenceClip& inClip) const;
    RecordingStreamPtr PrepareClipForRecord(const AudioClipTrack& inTrack, const ClipPtr& inClip);
    void PlayClips();
    static void TrimRecordedClip(const AudioSourceSequenceClipPlaybackStream& inStream, std::int64_t inRecordedEnd,
                                 std::int64_t inLengthBefore);

    const DocumentPtr mDocument;
    const boost::intrusive_ptr<MultitrackSequencePrefetchStream> mSessionPrefetchStream;
    boost::intrusive_ptr<MultitrackSequenceRenderer> mRenderer;
    std::vector<boost::signals2::scoped_connection> mConnections;
    bool mJoinsPlayback = false;                        // the recording begins while playback is under way
    boost::signals2::scoped_connection mPunchIn;        // tells hosts of it
    std::vector<RecordingStreamPtr> mRecordingStreams;  ///< by track; a new recording or a stop lets go of them
    std::vector<boost::signals2::scoped_connection> mTakeReady;  ///< of each
};

}  // namespace vtb
