#pragma once

#include "vtbackend/MixingEngine/metronome/MetronomeSoundClip.h"

#include <cstdint>
#include <mutex>
#include <vector>

namespace vtb {

class BasicIAudioStreamInterface;

/// Plays short sounds on demand: a fixed number of voices, each with one clip.
///
/// The control side sets clips and triggers them; one thread, the render side, pulls the mix. It never waits for the
/// control side: changes that it cannot take over at once come one block later. Clips that it has replaced are freed by
/// the control side.
class MultiChannelSequencer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<MultiChannelSequencer>;

    /// inLoop: one sound at a time, which goes on until the next trigger.
    MultiChannelSequencer(std::uint32_t inChannelCount, bool inLoop);
    ~MultiChannelSequencer() override;
    MultiChannelSequencer(const MultiChannelSequencer&) = delete;
    MultiChannelSequencer& operator=(const MultiChannelSequencer&) = delete;

    // Control side. Channels that do not exist are ignored.
    void SetSoundClipForChannel(std::uint32_t inChannel, MetronomeSoundClip::Ptr inClip);
    void TriggerSound(std::uint32_t inChannel, double inGain, double inSecondValue);

    /// Render side. Sounds begin at the start of a block; those that are stopped fade out over it.
    void GetNextAudio(float** outChannels, std::uint32_t inChannelCount, std::int64_t inCount);

    /// The sequencer as the source of a player: stereo, at the rate of its sounds.
    static boost::intrusive_ptr<BasicIAudioStreamInterface> GetSequencerAsIAudioStream(Ptr inSequencer);

private:
    struct PendingTrigger {
        bool triggered = false;
        double gain = 1.0;
        double secondValue = 0.0;  // kept with the voice
    };
    /// What the control side has asked for. The clip is a new one, or one that the render side is done with.
    struct Pending {
        MetronomeSoundClip::Ptr clip;
        bool hasNewClip = false;
        PendingTrigger trigger;
    };
    struct TriggeredSoundData {
        bool playing = false;
        std::int64_t position = 0;  // of the trigger, in samples of the sequencer
        double gain = 1.0;
        double secondValue = 0.0;
    };
    struct Voice {
        MetronomeSoundClip::Ptr clip;
        MetronomeSoundClip::Ptr replaced;  // the one before
        bool isClipNew = false;            // since this block, as the trigger
        PendingTrigger trigger;
        TriggeredSoundData sound;
    };
    struct Block {
        float** channels;
        std::uint32_t channelCount;
        std::int64_t count;
    };

    void TakeOverChanges();
    bool StopReplacedClips(const Block& inBlock);
    bool StartTriggeredVoices(const Block& inBlock);
    /// Mixes the sound's last part, which the caller fades out.
    bool StopSound(const MetronomeSoundClip* inClip, TriggeredSoundData& ioSound, const Block& inBlock) const;
    /// Mixes the sound's part of the block; false when it has ended.
    bool ApplySoundClipToBuffer(const MetronomeSoundClip* inClip, const TriggeredSoundData& inSound,
                                const Block& inBlock) const;

    const bool mLoop;

    std::mutex mLock;  // guards what follows; the render side only tries it
    std::vector<Pending> mPending;
    bool mHasChanges = false;

    // Render side
    std::vector<Voice> mVoices;
    std::int64_t mPosition = 0;  // samples rendered so far
};

}  // namespace vtb
