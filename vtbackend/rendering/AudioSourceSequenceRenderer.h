#pragma once

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace vtb {

class AudioComponent;
class AudioComponentGroup;
class AudioContentWriter;
class AudioOutputComponent;
class AudioRenderContentTrack;
class AudioSourceReaderImpl;
class AudioSourceSequence;
class DocumentComponents;

/// Renders a waveform document through its own components, or copies of them.
///
///     selected ── mutes, amplify, main component, rack ──┐            ┌─ mute ─┐
///                                                        ├─ sum track ┼─ mute ─┼─ master: fade, meters, taps ── port 1
///     rest ────── spectral mute ─────────────────────────┘            └─ mute ─┘
///
/// "selected" is what the spectral selection holds, or everything without one. The sum is taken apart into one track a
/// channel. Amplify and meters are there in playback only. The tracks are made once; later only the document's
/// components come and go.
///
/// An offline run that needs neither the rest nor single channels goes from the first track directly to the master.
///
/// Made and, for playback, started on the main thread. An offline run that a worker starts renders what was set when
/// the renderer was made, or the rack or the main component last changed; one started on the main thread what is set
/// then. Changes during the run wait for the next one.
class AudioSourceSequenceRenderer : public AudioSequenceRenderer {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceSequenceRenderer>;
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;

    /// For offline rendering, into a format.
    static Ptr Create(DocumentPtr inDocument, const zodedezezuriz::AudioFormat& inOutputFormat,
                      RenderingContextID inID);
    /// The same for an operation, over its snapshot: renders with the components that the document has now, whatever
    /// becomes of them. The main component may be null, for the document's.
    static Ptr CreateForSnapshot(DocumentPtr inSnapshot, const zodedezezuriz::AudioFormat& inOutputFormat,
                                 boost::intrusive_ptr<AudioComponent> inMainComponent);
    /// For playback: the stream reads ahead, the writer, which is not owned and may be null, gets what is recorded. One
    /// that follows another after a conversion takes over its meters and taps: somebody may be showing them.
    static Ptr Create(DocumentPtr inDocument, StreamPtr inPrefetchStream, AudioContentWriter* inWriter,
                      RenderingContextID inID, const Ptr& inBefore = nullptr);
    ~AudioSourceSequenceRenderer() override;

    void SetRecording(bool inRecording) override;
    boost::intrusive_ptr<AudioSequence> GetSequence() const override;
    /// The device port that is recorded from.
    std::int32_t GetMasterInputPortID() const;
    void SetMasterInputPortID(std::int32_t inPortID);

protected:
    void InitializeRendering(std::int64_t inStart, const zedevirav::PlayOrder& inOrder, std::int32_t inBlockSize,
                             bool inRenderAutomation, bool inOnlyWhenReading) override;
    void TerminateRendering() override;
    void RenderBlock(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer, std::int32_t inOutputPort,
                     bool inReverse, bool inDeviceFadeIn, bool inDeviceFadeOut) override;

private:
    using ComponentPtr = boost::intrusive_ptr<AudioComponent>;
    using GroupPtr = boost::intrusive_ptr<AudioComponentGroup>;
    using ComponentList = AudioRenderTrack::ComponentList;
    /// Where a chain takes in what the document brings along.
    struct Insertion {
        boost::intrusive_ptr<AudioRenderTrack> track;
        ComponentPtr behind;  ///< the first component that stays
        ComponentList components;
    };

    AudioSourceSequenceRenderer(DocumentPtr inDocument, StreamPtr inPrefetchStream, AudioContentWriter* inWriter,
                                const zodedezezuriz::AudioFormat& inOutputFormat, RenderingContextID inID,
                                ComponentPtr inMainComponent = nullptr, const Ptr& inBefore = nullptr);

    void BuildGraph(AudioContentWriter* inWriter);
    void CreateTracks(const zodedezezuriz::AudioFormat& inFormat, AudioContentWriter* inWriter);
    void BuildMasterChain();
    AudioTrackGroupRenderer::TrackVector CreateChannelTracks(const zodedezezuriz::AudioFormat& inFormat,
                                                             ComponentList& outSplitters);
    /// The chain of a track: what stays, and in front of it what the document brings along.
    void SetChain(const boost::intrusive_ptr<AudioRenderTrack>& inTrack, const ComponentList& inComponents);
    void SetPorts(AudioRenderTrack& ioTrack, std::uint32_t inInput, std::uint32_t inOutput);
    void ConnectDocument();
    void OnRequestAudioComponentsChange(const GroupPtr& inGroup, const MessagePtr& inMessage);
    void OnSingleAudioComponentChanged();
    /// Before a run.
    void UseComponents();
    /// Posts the message with all that brings the chains up to the document, so that it takes effect at once.
    void FollowDocument(const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage>& inMessage);
    void AddComponentChanges(zedevirav::RealtimeMultiMessage& ioMessage);
    void ChooseRoute();
    bool KeepsChannels() const;  ///< each in its place

    const std::shared_ptr<WeakLink<AudioSourceSequenceRenderer>> mLink;  ///< for the slots at the document
    const DocumentPtr mDocument;
    const zodedezezuriz::AudioFormat mOutputFormat;
    boost::intrusive_ptr<AudioRenderTrack> mMasterTrack;
    boost::intrusive_ptr<AudioRenderContentTrack> mInputTrack, mRestTrack;
    boost::intrusive_ptr<AudioRenderTrack> mSumTrack;
    AudioTrackGroupRenderer::TrackVector mChannelTracks;
    boost::intrusive_ptr<AudioSourceReaderImpl> mReader;
    boost::intrusive_ptr<AudioOutputComponent> mInputTrackOutput;

    /// Guards what follows: a worker may start a run while the document is changed.
    std::recursive_mutex mComponentsLock;
    const ComponentPtr mMainComponent;                     ///< null: the document's
    boost::intrusive_ptr<DocumentComponents> mComponents;  ///< as last seen on the main thread
    std::vector<Insertion> mInsertions;                    ///< of input, rest, master and channel tracks, in this order
    bool mIsOfflineRun = false;                            ///< the chains stay as they are

    bool mIsDirect = false;        ///< from the input track to the master
    bool mChangesNothing = false;  ///< in this run the graph would give the document as it is

    boost::signals2::scoped_connection mRackConnection, mComponentConnection;
};

}  // namespace vtb
