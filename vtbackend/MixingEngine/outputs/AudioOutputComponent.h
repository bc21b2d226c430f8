#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

/// The last stage of a track, a send or a clip: adapts the audio to the channels of its destination, and keeps the
/// routing of that output.
///
/// It never touches the destination. The render track that runs it passes the result through the delay line of the
/// track output, and on. The panners derive from it; which one a route needs is the component factory's choice.
///
/// The destination's format exists twice: the control side sees a new one at once, the render side gets it together
/// with a delay line of as many channels. A stage that has nothing to write for a block leaves the samples of the
/// output buffer alone and marks it empty, so that its track sends silence.
class AudioOutputComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioOutputComponent>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    static constexpr const char16_t* kID = u"Velto.Output";

    explicit AudioOutputComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioOutputComponent() override;

    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"Output"; }
    AudioTrackOutput* HasTrackOutput() override { return &mTrackOutput; }
    /// Where every channel stays in its place.
    bool CanDoInplace() const override;
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

    /// Render side, after a pause: the next block begins with the pan that there is now.
    virtual void Render_Resume(std::int64_t) {}

    /// The format of the destination. While the component runs, the render side gets it by a message.
    virtual void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat);
    virtual double GetPan() const { return 0.0; }
    virtual void SetPan(double) {}
    /// A component of the same kind with the same settings and routing.
    virtual Ptr Clone();
    virtual void SetSumToMono(bool inSum) { mSumToMono = inSum; }
    virtual bool GetSumToMono() const { return mSumToMono; }
    virtual MessagePtr CreateSetDestTrackMessage(AudioRenderTrack* inTrack);
    virtual MessagePtr CreateSetBusIDMessage(std::int32_t inID);
    virtual MessagePtr CreateSetOutputFormatMessage(const zodedezezuriz::AudioFormat& inFormat);

    const zodedezezuriz::AudioFormat& GetOutputFormat() const { return mDestinationFormat; }
    /// Both sides at once: only where the render side does not reach this output.
    void SetDestTrack(AudioRenderTrack* inTrack) { mTrackOutput.SetDestTrack(inTrack); }
    std::int32_t GetBusID() const { return mBusID; }
    void SetBusID(std::int32_t inID) { mBusID = inID; }
    /// Panners then give a full pan unity gain instead of the centre.
    void SetUseVolScaling(bool inUse) { mUseVolumeScaling = inUse; }
    bool GetUseVolScaling() const { return mUseVolumeScaling; }
    AudioComponent::Ptr GetSideChainComponent() const { return mTrackOutput.GetSideChainComponent(); }
    void SetSideChainComponent(AudioComponent::Ptr inComponent) {
        mTrackOutput.SetSideChainComponent(std::move(inComponent));
    }

protected:
    /// What every clone takes over: settings and parameters, bus, destination, format and pre-fader flag.
    void CopyRoutingTo(AudioOutputComponent& outClone);
    /// That, and the volume scaling of a panner.
    template <class Panner>
    boost::intrusive_ptr<Panner> ClonePanner() {
        const boost::intrusive_ptr<Panner> clone(new Panner(GetAudioFormat()));
        CopyRoutingTo(*clone);
        clone->SetUseVolScaling(GetUseVolScaling());
        return clone;
    }

    // Render side. Channels that a buffer lacks are left out: a new format can come before the wider buffers.
    std::size_t Render_GetDestinationChannelCount() const;
    /// Of one of six channels, for a volume for each speaker of 5.1.
    float Render_GetChannelVolume(std::size_t inChannel, const float* inSpeakerVolumes) const;
    float Render_GetOriginalValueAt(std::uint32_t inIndex, std::int64_t inPosition) const;
    static void Render_ClearChannels(AudioBuffer& outBuffer, std::size_t inFirst, std::size_t inEnd,
                                     std::int64_t inCount);
    /// Copies channels by position, and clears what else the destination has.
    static void Render_CopyChannels(std::size_t inSourceChannels, std::size_t inTargetChannels,
                                    const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount);
    /// What a bypassed stage does: its own channels, and silence in the others of the destination.
    void Render_PassThrough(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount) const;
    /// To be called last: the delay line to a mono destination adds up all channels of the buffer, and those behind
    /// inWritten hold what another component left there.
    void Render_PrepareForSumming(AudioBuffer& outBuffer, std::size_t inWritten, std::int64_t inCount) const;

private:
    class SetOutputFormatMessage;
    struct Route;

    void SetDestinationFormat(const zodedezezuriz::AudioFormat& inFormat);
    std::size_t Render_Adapt(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount) const;

    AudioTrackOutput mTrackOutput;
    std::int32_t mBusID = 0;
    std::atomic<bool> mUseVolumeScaling{false};
    std::atomic<bool> mSumToMono{false};
    zodedezezuriz::AudioFormat mDestinationFormat;
    RenderSlot<Route> mRoute;  ///< never null
};

}  // namespace vtb
