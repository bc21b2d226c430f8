#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/rendering/AudioSequenceRenderer.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioComponent;
class AudioComponentGroup;
class AudioContentWriter;
class AudioMonoTapComponent;
class AudioOutputComponent;
class AudioRenderContentTrack;
class AudioSourceReaderImpl;
class AudioSourceSequence;
class FrequencyAnalysisComponent;
class PhaseScopeAnalysisComponent;

/// Renders a waveform document through its own components.
///
///     selected ── mutes, amplify, main component, rack ──┐            ┌─ mute ─┐
///                                                        ├─ sum track ┼─ mute ─┼─ master: fade, meters, taps ── port 1
///     rest ────── spectral mute ─────────────────────────┘            └─ mute ─┘
///
/// "selected" is what the spectral selection holds, or everything without one. The sum is taken apart into one track a
/// channel. Amplify and meters are there in playback only. The graph is built once; later only the rack's group and the
/// main component come and go.
class AudioSourceSequenceRenderer : public AudioSequenceRenderer {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceSequenceRenderer>;
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;

    /// For offline rendering, into a format.
    static Ptr Create(DocumentPtr inDocument, const zodedezezuriz::AudioFormat& inOutputFormat,
                      RenderingContextID inID);
    /// For playback: the stream reads ahead, the writer, which is not owned and may be null, gets what is recorded.
    static Ptr Create(DocumentPtr inDocument, StreamPtr inPrefetchStream, AudioContentWriter* inWriter,
                      RenderingContextID inID);
    ~AudioSourceSequenceRenderer() override;

    void SetRecording(bool inRecording) override;
    void ResetMeter(float inSpeed) override;
    boost::intrusive_ptr<AudioSequence> GetSequence() const override;
    virtual FrequencyAnalysisComponent* GetFrequencyAnalysisComponent() const;
    virtual PhaseScopeAnalysisComponent* GetPhaseScopeAnalysisComponent() const;
    /// The device port that is recorded from.
    std::int32_t GetMasterInputPortID() const;
    void SetMasterInputPortID(std::int32_t inPortID);

protected:
    void InitializeRendering(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBack,
                             std::int32_t inBlockSize, bool inRenderAutomation, bool inOnlyWhenReading) override;
    void TerminateRendering() override;

private:
    using ComponentPtr = boost::intrusive_ptr<AudioComponent>;
    using GroupPtr = boost::intrusive_ptr<AudioComponentGroup>;
    using ComponentList = AudioRenderTrack::ComponentList;
    struct Place;

    AudioSourceSequenceRenderer(DocumentPtr inDocument, StreamPtr inPrefetchStream, AudioContentWriter* inWriter,
                                const zodedezezuriz::AudioFormat& inOutputFormat, RenderingContextID inID);

    void BuildGraph(AudioContentWriter* inWriter);
    AudioTrackGroupRenderer::TrackVector CreateChannelTracks(const zodedezezuriz::AudioFormat& inFormat,
                                                             ComponentList& outSplitters);
    ComponentList GetInputComponents() const;
    void SetComponents(AudioRenderTrack& ioTrack, const ComponentList& inComponents);
    void SetPorts(AudioRenderTrack& ioTrack, std::uint32_t inInput, std::uint32_t inOutput);
    void ConnectDocument();
    void OnRequestAudioComponentsChange(const GroupPtr& inAdded, const GroupPtr& inRemoved,
                                        const MessagePtr& inMessage);
    void OnSingleAudioComponentChanged(const ComponentPtr& inAdded, const ComponentPtr& inRemoved);

    const DocumentPtr mDocument;
    const zodedezezuriz::AudioFormat mOutputFormat;
    boost::intrusive_ptr<AudioSourceReaderImpl> mReader;
    boost::intrusive_ptr<AudioRenderTrack> mMasterTrack;
    boost::intrusive_ptr<AudioRenderContentTrack> mInputTrack, mRestTrack;
    boost::intrusive_ptr<AudioOutputComponent> mInputOutput;  ///< the end of the input track's chain
    boost::intrusive_ptr<FrequencyAnalysisComponent> mFrequencyAnalysis;
    boost::intrusive_ptr<PhaseScopeAnalysisComponent> mPhaseScope;
    boost::signals2::scoped_connection mRackConnection, mComponentConnection;
};

}  // namespace vtb
