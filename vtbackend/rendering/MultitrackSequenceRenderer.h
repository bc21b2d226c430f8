#pragma once

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"
#include "vtbackend/rendering/AudioClipRenderer.h"
#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

namespace vtb {

class AudioClip;
class AudioClipTrack;
class AudioComponentGroup;
class AudioOutputComponent;
class AudioRenderContentTrack;
class AudioSendComponent;
class AudioTrack;
class Clip;
class ClipMove;
class MasterTrack;
class MultitrackSequence;
struct PlacedClip;
class RecordingStream;
class Track;

/// Renders a multitrack document.
///
/// Every audio track of the document has a render track, every clip that is played a clip renderer in it. The renderer
/// builds them when it is made, and from then on follows the document's signals: each edit becomes one message, with
/// all that it changes in the graph, so that no block hears half of it.
///
/// It runs the document's own components, so a document has one renderer at a time. What renders in the background gets
/// a copy.
///
/// The document's signals and all edits belong to the control side.
///
/// Sources: building, runs and meters in MultitrackSequenceRenderer.cpp, tracks, routes and racks in .Tracks.cpp, clips
/// and frozen tracks in .Clips.cpp, recording in .Recording.cpp.
class MultitrackSequenceRenderer : public AudioSequenceRenderer {
public:
    using Ptr = boost::intrusive_ptr<MultitrackSequenceRenderer>;
    using DocumentPtr = boost::intrusive_ptr<MultitrackSequence>;
    using AudioTrackPtr = boost::intrusive_ptr<AudioTrack>;
    using AudioClipTrackPtr = boost::intrusive_ptr<AudioClipTrack>;
    using AudioClipPtr = boost::intrusive_ptr<AudioClip>;
    using ClipMoves = std::vector<boost::intrusive_ptr<ClipMove>>;
    using PlacedClips = std::vector<PlacedClip>;
    using RecordingStreamPtr = boost::intrusive_ptr<RecordingStream>;
    using RecordingStreams = std::vector<RecordingStreamPtr>;

    /// For playback, from a stream that reads ahead.
    static Ptr Create(DocumentPtr inDocument, StreamPtr inPrefetchStream, RenderingContextID inID);
    static Ptr Create(DocumentPtr inDocument, RenderingContextID inID);
    /// Delivers another format than the master track's.
    static Ptr Create(DocumentPtr inDocument, RenderingContextID inID,
                      const zodedezezuriz::AudioFormat& inOutputFormat);
    ~MultitrackSequenceRenderer() override;

    /// Builds the graph anew. Not while it renders. Offline there are no meters and no metronome.
    void Reset(bool inOffline);

    boost::intrusive_ptr<AudioSequence> GetSequence() const override;
    /// Tells the clips by how much the graph reads their audio ahead.
    void UpdateTrackInitialDelayForClips();
    void PrepareJump(std::int64_t inPosition) override;

    // Render side
    void UpdateAutomation(std::int64_t inPosition) override { GetTrackGroupRenderer()->UpdateAutomation(inPosition); }
    void ResetMeter(float inSpeed) override;

    // Recording
    void SetRecording(bool inRecording) override;
    /// Each stream gets the input of the track that holds its clip, and no other track records.
    void SetRecordingStreams(const RecordingStreams& inStreams);
    /// The same for a single track.
    void SetTrackRecordingStream(const AudioClipTrackPtr& inTrack, const RecordingStreamPtr& inStream);
    void PunchOutRecordingStream(const RecordingStreamPtr& inStream);
    /// Clips that were armed when they came to the session are heard from now on, but for these.
    void PlayAllClipsBut(const std::set<AudioClipPtr>& inClips);
    void ClearContentWriters();
    void MonitorInputOnly(bool inOnly) { GetTrackGroupRenderer()->MonitorInputOnly(inOnly); }
    /// Reads the input also while nothing records.
    void PumpInput(bool inOn) { GetTrackGroupRenderer()->SetPumpInput(inOn); }

protected:
    void InitializeRendering(std::int64_t inStart, const zedevirav::PlayOrder& inOrder, std::int32_t inBlockSize,
                             bool inRenderAutomation, bool inOnlyWhenReading) override;
    void TerminateRendering() override;

private:
    using Change = zedevirav::RealtimeMultiMessage;
    using ChangePtr = boost::intrusive_ptr<Change>;
    using GroupPtr = boost::intrusive_ptr<AudioComponentGroup>;
    using ContentTrackPtr = boost::intrusive_ptr<AudioRenderContentTrack>;
    using Connection = boost::signals2::scoped_connection;

    using StreamsByTrack = std::map<boost::intrusive_ptr<const AudioTrack>, RecordingStreamPtr>;
    class SetWritersMessage;

    struct TrackNode {
        AudioTrackPtr track;
        AudioRenderTrack::Ptr node;
        boost::intrusive_ptr<AudioOutputComponent> output;  ///< in the node; another player may give the track another
        Connection effects, preFader, monitoring, armed, input;
    };
    struct ClipNode {
        AudioClipRenderer::Ptr renderer;  ///< keeps the clip
        ContentTrackPtr track;
        Connection format, fades, outputFormat, effects, latency, rackMade;
    };

    MultitrackSequenceRenderer(DocumentPtr inDocument, StreamPtr inPrefetchStream, RenderingContextID inID,
                               std::optional<zodedezezuriz::AudioFormat> inOutputFormat);

    void ConnectDocument();
    /// Makes a slot that keeps the renderer while it is called: a worker may let go of it meanwhile.
    template <class Function>
    auto Hold(Function inFunction) const {
        return [link = mLink, function = std::move(inFunction)](const auto&... inArguments) {
            if (const Ptr self = link->Get()) function(inArguments...);
        };
    }
    bool IsMasterFed() const;
    void AddMaster(Change& ioChange);
    void ReinitMeters();
    void UpdateArmStatesAndPorts();
    /// Tracks that write automation go over to touch mode where playback jumps, as their parameters have done.
    void FollowPass();
    /// Posts a change of the graph with what follows from it: the order of the tracks and their timing.
    void PostChange(const ChangePtr& inChange);

    // Tracks. The change gets the messages; a track that has no render track is left out.
    AudioRenderTrack* FindNode(const AudioTrack* inTrack) const;
    AudioRenderTrack* FindNode(std::int32_t inTrackID) const;
    AudioRenderTrack::Ptr CreateNode(Change& ioChange, const AudioTrackPtr& inTrack);
    void FollowTrack(TrackNode& ioNode);
    void AddContent(Change& ioChange, const AudioClipTrackPtr& inTrack, AudioRenderContentTrack& ioNode);
    void AddRoutes(Change& ioChange, const AudioTrack& inTrack);
    void AddRouteMessage(Change& ioChange, AudioComponent& inComponent, const MessagePtr& inMessage) const;
    void AddDestination(Change& ioChange, const AudioTrack& inTrack);
    void TakeDestinations();
    void AddOutput(Change& ioChange, const AudioTrack& inTrack);
    void AddSend(Change& ioChange, const AudioTrack& inTrack, AudioSendComponent& ioSend);
    void AddRack(Change& ioChange, const AudioTrack& inTrack);
    zodedezezuriz::AudioFormat GetOutputFormatForTrack(const AudioTrack& inTrack) const;
    void CreateOutputComponentForTrack(AudioTrack& ioTrack, const zodedezezuriz::AudioFormat& inFormat);
    void SetOutputCompFormatForTrack(AudioTrack& ioTrack, const zodedezezuriz::AudioFormat& inFormat);

    void OnAudioTrackAdded(const AudioTrackPtr& inTrack);
    void OnAudioTrackRemoved(const AudioTrackPtr& inTrack);
    void OnAudioOutputAssigned(const AudioTrackPtr& inTrack);
    void OnAudioSendAssigned(const AudioTrackPtr& inTrack, const boost::intrusive_ptr<AudioSendComponent>& inSend);
    void OnAudioSendPreFaderChanged(const AudioTrackPtr& inTrack,
                                    const boost::intrusive_ptr<AudioSendComponent>& inSend, bool inPreFader);
    void OnRequestTrackAudioComponentsChange(const AudioTrackPtr& inTrack, const GroupPtr& inGroup,
                                             const MessagePtr& inMessage);
    void OnPreFaderChanged(const AudioTrack& inTrack);
    void OnInputMonitoringChanged(const AudioClipTrack& inTrack);
    void SetWriters(StreamsByTrack inStreams);
    void ResumeRecording(const AudioTrack& inTrack);
    void OnRecordArmedStateChanged(const AudioClipTrack& inTrack);
    void OnAudioInputAssigned(const AudioClipTrack& inTrack);

    // Clips
    ContentTrackPtr FindContentNode(const Track* inTrack) const;
    AudioClipRenderer::Ptr FollowClip(const AudioClipPtr& inClip, const ContentTrackPtr& inTrack);
    std::vector<AudioClipRenderer::Ptr> FollowClips(const AudioClipTrack& inTrack, const ContentTrackPtr& inNode);
    void UpdateClips(const std::vector<AudioClipPtr>& inClips);
    void FollowPlaces();
    void FollowPlayback();
    void PlayClips(const PlacedClips& inClips);
    void OnAudioClipsMoved(const ClipMoves& inMoves);
    void OnAudioClipZOrderChanged(const boost::intrusive_ptr<Track>& inTrack);
    void OnRequestClipAudioComponentsChange(const AudioClip& inClip, const GroupPtr& inGroup,
                                            const MessagePtr& inMessage);
    void OnPreRenderedFileAdded(const AudioClipTrackPtr& inTrack);

    const std::shared_ptr<WeakLink<MultitrackSequenceRenderer>> mLink;
    const DocumentPtr mSequence;
    const std::optional<zodedezezuriz::AudioFormat> mOutputFormat;  ///< nothing: the master track's
    std::map<const AudioTrack*, TrackNode> mTracks;
    std::unordered_map<const AudioClip*, ClipNode> mClips;  ///< those that are played
    std::uint64_t mPlacesRevision = 0;                      ///< for which their places are known
    std::uint32_t mEndedPasses = 0;                         ///< after which no track goes on writing
    StreamsByTrack mRecordingStreams;                       ///< as last posted
    std::vector<Connection> mConnections;                   ///< to the document
    Connection mTick;                                       ///< of the timer, while it plays
};

}  // namespace vtb
