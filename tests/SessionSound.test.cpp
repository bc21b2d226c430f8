// What plays is what is mixed down: random sessions, edited while a player is open, against the mixdown of a copy.
#include "support/DocumentPlayer.h"
#include "support/RandomSession.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/multitrack/ClipMove.h"

#include <gtest/gtest.h>

using namespace vtb;
using test::Channels;

namespace {

using ClipPtr = AudioSourceSequenceClip::Ptr;

constexpr std::int64_t kLength = test::RandomSession::kLength;

class SessionSoundThreads : public test::PlayerOnDevice {
protected:
    /// Edits after which a copy of a clip could differ from the clip, mixed with all others.
    void Edit() {
        std::vector<std::pair<ClipPtr, AudioClipTrack::Ptr>> clips;
        for (const auto& track : session->document->GetTracks(true, false, false, false, false)) {
            const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(track);
            std::vector<ClipPtr> ofTrack;
            clipTrack->GetAudioSourceSequenceClips(ofTrack);
            for (const ClipPtr& clip : ofTrack) clips.emplace_back(clip, clipTrack);
        }
        if (clips.empty()) return session->Edit();
        const auto& [clip, track] = clips[static_cast<std::size_t>(session->Pick(static_cast<int>(clips.size())))];
        const auto& [other, otherTrack] =
            clips[static_cast<std::size_t>(session->Pick(static_cast<int>(clips.size())))];
        switch (session->Pick(8)) {
            case 0:
                return Split(clip, track);
            case 1:
                return MoveOver(clip, track, *other, otherTrack);
            case 2:
                return clip->SetPartialSourceChannels({static_cast<std::size_t>(session->Pick(2))});
            case 3:
                return Impose(clip, other);
            case 4:
                return CutToNothing(clip, track);
            default:
                return session->Edit();
        }
    }

    /// The halves keep the place of the whole in the stack.
    void Split(const ClipPtr& inClip, const AudioClipTrack::Ptr& inTrack) {
        if (!inClip->CanSplit()) return;
        const std::int64_t half = inClip->GetDuration() / 2;
        const auto right = boost::static_pointer_cast<AudioSourceSequenceClip>(inClip->CloneClip(false));
        right->TrimStart(half);
        const FadeParameters fadeOut = inClip->GetFadeOutParams();
        const ClipMove::Ptr left(new ClipMove(inClip, inTrack));
        left->destEnd = left->destStart + half;
        session->document->TrimClips({left});
        inClip->SetFadeOutParams(fadeOut);
        session->document->AddAudioSourceSequenceClip(right, inTrack, true, true);
    }
    /// Only their places then say which of the two is in front.
    void MoveOver(const ClipPtr& inClip, const AudioClipTrack::Ptr& inTrack, const Clip& inOther,
                  const AudioClipTrack::Ptr& inOtherTrack) {
        const ClipMove::Ptr move(new ClipMove(inClip, inTrack));
        move->destTrack = inOtherTrack;
        move->destStart = inOther.GetStartTime() + session->Pick(3) * inOther.GetDuration() / 4;
        move->destZOrderSameTrack = move->destZOrderOtherTrack = inOther.GetZOrder();
        session->document->MoveClips({move});
    }
    /// Fades because of a clip that may lie anywhere, or have been removed.
    void Impose(const ClipPtr& inClip, const ClipPtr& inOther) {
        if (inClip == inOther) return;
        const std::int64_t length = inClip->GetDuration();
        inClip->SetStackFadeOutParams(inOther, {.start = length / 3, .end = length / 2});
        inClip->SetHeadCrossfadeClip(inOther);
        inClip->SetFadeInParams({.end = length / 4, .fadeIn = true});
        kept.push_back(inOther);
    }
    void CutToNothing(const ClipPtr& inClip, const AudioClipTrack::Ptr& inTrack) {
        if (session->Pick(3) != 0) return;
        const ClipMove::Ptr move(new ClipMove(inClip, inTrack));
        move->destEnd = move->destStart - 1 - session->Pick(1000);
        session->document->TrimClips({move});
    }

    Channels Play() {
        player->Play();
        const Channels heard = Run(kLength, 1 + session->Pick(2000));
        player->StopSynchronous(true, true);
        store.Pump();
        player->SetPosition(0);
        return heard;
    }
    Channels MixDown(const MultitrackSequence::Ptr& inCopy, std::int64_t inStart, std::int64_t inCount) {
        const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
            new MultitrackMixdownOperation(u"", u"", inCopy, inStart, inCount, false));
        mixdown->ProcessStart(false);
        store.Pump();
        AudioSelection selection;
        mixdown->GetAudioData(selection);
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32));
    }

    const test::TestFilter::Installation effect{70};
    std::unique_ptr<test::RandomSession> session;
    std::vector<ClipPtr> kept;  // as an undo keeps what was removed
};

TEST_F(SessionSoundThreads, IsTheSameInThePlayerAndInTheMixdown) {
    for (unsigned seed = 1; seed <= 30 && !HasFailure(); ++seed) {
        session = std::make_unique<test::RandomSession>(seed);
        Use(NewPlayerFactory::Create(session->document));
        for (int round = 0; round < 4 && !HasFailure(); ++round) {
            SCOPED_TRACE("seed " + std::to_string(seed) + ", round " + std::to_string(round));
            for (int edit = 0; edit < 6; ++edit) Edit();
            const Channels mix = MixDown(session->document->Clone(false), 0, kLength);
            test::ExpectSame(Play(), mix, 1e-5f);
            // A part of it, from a copy of that part.
            const std::int64_t start = session->Pick(kLength / 2), count = 1 + session->Pick(kLength / 2);
            Channels part = mix;
            for (test::Samples& samples : part) samples = {samples.begin() + start, samples.begin() + start + count};
            test::ExpectSame(MixDown(session->document->CloneForRangeMixdown(start, count), start, count), part, 1e-5f);
        }
        Use({});
        kept.clear();
    }
}

}  // namespace
