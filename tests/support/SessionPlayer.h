/// A player over a multitrack session, on a device that is driven by hand.
#pragma once

#include "support/DocumentPlayer.h"
#include "support/PlainMixer.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdint>

namespace test {

/// The session runs at 48000 Hz, its tracks are stereo.
class SessionPlayer : public PlayerOnDevice {
protected:
    using TrackPtr = vtb::AudioClipTrack::Ptr;
    using ClipPtr = vtb::AudioSourceSequenceClip::Ptr;
    static constexpr std::int64_t kFrame = 32768;  // of what is read ahead

    void UseSession() { Use(vtb::NewPlayerFactory::Create(session)); }
    TrackPtr AddTrack() {
        const TrackPtr track = vtb::AudioClipTrack::Create(session->GetAudioFormat(), {});
        session->AppendAudioClipTrack(track);
        return track;
    }
    // Braces evaluate their calls from left to right, so the first clip gets seeds 1 and 2, the
    // next one 3 and 4. No two channels share a seed, which lets a comparison notice audio from
    // the wrong clip or channel.
    ClipPtr MakeClip(std::int64_t inStart, std::int64_t inLength) {
        const Channels noise{MakeNoise(inLength, ++mSeed), MakeNoise(inLength, ++mSeed)};
        return vtb::AudioSourceSequenceClip::CreateClip(inStart, inStart + inLength, 0, session->GetAudioFormat(),
                                                        MakeDocument(noise));
    }
    // Clips get rising z-orders, 1 for the first, so no two that are added here tie where they
    // overlap.
    ClipPtr AddClip(const TrackPtr& inTrack, std::int64_t inStart, std::int64_t inLength) {
        const ClipPtr clip = MakeClip(inStart, inLength);
        clip->SetZOrder(++mZOrder);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }
    // The clip keeps its length and z-order: one of 500 samples that goes to 3000 ends at 3500. It
    // has to be on a track of the session already, for the move is made from that track.
    void MoveClip(const ClipPtr& inClip, const TrackPtr& inTrack, std::int64_t inStart) {
        const vtb::ClipMove::Ptr move(new vtb::ClipMove(inClip, session->TrackForClip(inClip)));
        move->destTrack = inTrack;
        move->destStart = inStart;
        move->destEnd = inStart + inClip->GetDuration();
        move->destZOrderOtherTrack = inClip->GetZOrder();
        session->MoveClips({move});
    }
    Channels GetMix(std::int64_t inStart, std::int64_t inCount) const {
        return PlainMixer(*session, inStart, inCount).Mix();
    }
    /// Plays on, and compares it with the session as it is now.
    void ExpectSession(std::int64_t inCount, std::int64_t inBlock = 1000) {
        // Has to be read before Run moves the player on. Run and GetMix are arguments of one call,
        // whose order C++ leaves open, so the mix must not ask the player where it is.
        const std::int64_t position = player->GetPosition();
        ExpectSame(Run(inCount, inBlock), GetMix(position, inCount), 1e-5f);
    }

    const vtb::MultitrackSequence::Ptr session =
        vtb::MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), 48000);

private:
    unsigned mSeed = 0;
    std::int32_t mZOrder = 0;
};

}  // namespace test
