/*
 * Compares the time of edits in a large multitrack document with that in a small one, to show
 * whether the cost follows the number of clips. A Session builds the document, its tracks and
 * clips, and prepares the moves, so that its methods contain little beside the edit itself. Most
 * edits are undone in the same call or by the next one, which lets them be repeated on one
 * Session. InTwoSizes makes a Session of each size and pairs one method on both. MakeSolo stands
 * apart and builds a document of buses that send to one another.
 */
#include "Harness.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include <memory>
#include <vector>

namespace {

using namespace vtb;

constexpr std::int64_t kClipLength = 1000;
constexpr std::uint32_t kRate = 48000;

MultitrackSequence::Ptr MakeSession() {
    return MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate);
}

/// Clips of one document, 250 on a track. Beside a player all are on one track, where an edit has most to look at.
class Session {
public:
    enum class Listener { kNone, kPlayer };

    // Without a player inClips must be at least 250, because the clips are dealt out by a
    // remainder of the number of tracks. 10,000 clips give 40 tracks and 1,000 give 4, so the
    // tracks are equally full in both sizes.
    explicit Session(int inClips, Listener inListener = Listener::kNone) : mDocument(MakeSession()) {
        const auto format = mDocument->GetAudioFormat();
        mAudio = AudioSourceSequence::CreateEmpty(u"", format);
        const int tracks = inListener == Listener::kPlayer ? 1 : inClips / 250;
        for (int i = 0; i < tracks; ++i) {
            mTracks.push_back(AudioClipTrack::Create(format, u""));
            mDocument->AppendAudioClipTrack(mTracks.back());
        }
        for (int i = 0; i < inClips; ++i) {
            // Each clip starts where the one before it ends, but on the next track. With 40
            // tracks, clip 0 lies at 0 and clip 40 at 40,000 on the first track, which leaves room
            // to move clips there without overlap.
            const std::int64_t start = i * kClipLength;
            const auto clip = AudioSourceSequenceClip::CreateClip(start, start + kClipLength, 0, format, mAudio);
            const auto track = mTracks[static_cast<std::size_t>(i) % mTracks.size()];
            mDocument->AddAudioSourceSequenceClip(clip, track, false, false);
            // The moves are made while the clip is in its first place, which they take as their
            // starting point. With a single track, the next track is the same one.
            AddMoves(clip, track, mTracks[static_cast<std::size_t>(i + 1) % mTracks.size()]);
            mClips.emplace(clip, track);
            if (i % 2 == 0) mEverySecond.push_back(clip);
        }
        // Made last, so that the player starts with the complete document.
        if (inListener == Listener::kPlayer) mPlayer = NewPlayerFactory::Create(mDocument);
    }

    void Copy() { benchmarks::Keep(mDocument->Clone(false)); }
    void CopyOneClip() { benchmarks::Keep(mDocument->CloneForClipsMixdown({mEverySecond.front()})); }
    /// As a host opens a session, each clip in front of the others.
    void AddOneByOne() {
        // Empties the document first, so that each call adds the same clips again. mClips is
        // walked afterwards and holds on to the clips meanwhile; the removal must leave it
        // unchanged.
        mDocument->RemoveClips(mClips);
        for (const auto& [clip, track] : mClips) {
            // Set before the clip is added, and asked anew each time, since the clip added just
            // before is now the front one. An answer that looked at all clips would make the whole
            // loop quadratic.
            clip->SetZOrder(mDocument->GetMaxZOrder() + 1);
            mDocument->AddAudioSourceSequenceClip(boost::static_pointer_cast<AudioSourceSequenceClip>(clip),
                                                  boost::dynamic_pointer_cast<AudioClipTrack>(track), true, true);
        }
    }
    void DeleteAndUndo() {
        mDocument->RemoveClips(mClips);
        mDocument->AddClips(mClips);
    }
    void DeleteOneClipAndUndo() {
        // A map of one entry, so that the same clip goes back to its own track.
        const MultitrackSequence::ContainersByClip clip{*mClips.begin()};
        mDocument->RemoveClips(clip);
        mDocument->AddClips(clip);
    }
    // All clips show this one audio, so an edit concerns each of them. It is not undone: the next
    // call edits the audio that this one has left.
    void EditAudio() { mAudio->AddSilence(0, 1, true); }
    void AskForFront() { benchmarks::Keep(mDocument->AreClipsAtFront(mEverySecond, true)); }
    void TrimOneClip() {
        const auto& [clip, track] = *mClips.begin();
        const boost::intrusive_ptr<ClipMove> move(new ClipMove(clip, dynamic_cast<Track*>(track.get())));
        // The first call takes one sample off the end, from 1000 to 999 for a clip that ends
        // there, and the next puts it back. The move is made afresh in each call because the end
        // has changed.
        move->destEnd += mIsMoved ? 1 : -1;
        mIsMoved = !mIsMoved;
        mDocument->TrimClips({move});
    }
    /// Takes all clips to the next track and a little later, or back.
    void Move() {
        // After an odd number of calls the clips lie on other tracks than mClips says, so the
        // methods that use mClips should not be mixed with this one on the same Session.
        mDocument->MoveClips(mIsMoved ? mBack : mForth);
        mIsMoved = !mIsMoved;
    }

private:
    void AddMoves(const Clip::Ptr& inClip, const Track::Ptr& inFrom, const Track::Ptr& inTo) {
        // For clip 0 this leads from the first track at 0 to the second at 500.
        const boost::intrusive_ptr<ClipMove> forth(new ClipMove(inClip, inFrom));
        forth->destTrack = inTo;
        forth->destStart += kClipLength / 2;
        // Keeps the first place as its destination and changes only the track it comes from, which
        // is where the move forth has put the clip.
        const boost::intrusive_ptr<ClipMove> back(new ClipMove(inClip, inFrom));
        back->sourceTrack = inTo;
        mForth.push_back(forth);
        mBack.push_back(back);
    }

    const MultitrackSequence::Ptr mDocument;
    AudioSourceSequence::Ptr mAudio;
    std::vector<AudioClipTrack::Ptr> mTracks;
    MultitrackSequence::ContainersByClip mClips;
    MultitrackSequence::Clips mEverySecond;
    std::shared_ptr<zedevirav::Player> mPlayer;
    MultitrackSequence::ClipMoves mForth, mBack;
    // Shared by Move and TrimOneClip, so a Session should be used for one of them only; otherwise
    // each would turn the other's direction around.
    bool mIsMoved = false;
};

const benchmarks::Comparison kCopy("Sessions: copying one clip of 10,000 to one of 1,000", 1.5, [] {
    const auto large = std::make_shared<Session>(10'000), small = std::make_shared<Session>(1'000);
    // The work divides the times, so that the figures are for one clip and ought to be nearly
    // equal.
    return benchmarks::Pair{.subject = [=] { large->Copy(); },
                            .baseline = [=] { small->Copy(); },
                            .subjectWork = 10'000,
                            .baselineWork = 1'000};
});

// Here the second side is the full copy of the same session: a mixdown of one clip may take a
// twentieth of it at most.
const benchmarks::Comparison kCopyForMixdown("Sessions: copying one clip of 10,000 for a mixdown to copying all", 0.05,
                                             [] {
                                                 const auto session = std::make_shared<Session>(10'000);
                                                 return benchmarks::Pair{.subject = [=] { session->CopyOneClip(); },
                                                                         .baseline = [=] { session->Copy(); }};
                                             });

/// The same in two sessions, of which one has ten times as many clips.
std::function<benchmarks::Comparison::Sides()> InTwoSizes(void (Session::*inWork)(),
                                                          Session::Listener inListener = Session::Listener::kNone) {
    // The sessions are built when this function is called, not when the comparison is defined. The
    // two functions hold them by shared pointer and keep them alive for as long as they are run.
    return [=] {
        const auto large = std::make_shared<Session>(10'000, inListener);
        const auto small = std::make_shared<Session>(1'000, inListener);
        return benchmarks::Pair{.subject = [=] { (*large.*inWork)(); }, .baseline = [=] { (*small.*inWork)(); }};
    };
}

// What concerns all clips costs ten times as much, and more because no cache holds them. Whoever looks at all clips for
// each one needs a hundred times as long.
constexpr double kForAll = 30.0, kForOne = 1.5;
// The limit of 30 lies between the factor of 10 for work that grows with the clips and the 100 for
// work that grows with their square.
const benchmarks::Comparison kMove("Sessions: moving 10,000 clips at once to moving 1,000", kForAll,
                                   InTwoSizes(&Session::Move));
const benchmarks::Comparison kAddOneByOne("Sessions: opening one of 10,000 clips, one by one, to one of 1,000", kForAll,
                                          InTwoSizes(&Session::AddOneByOne));
const benchmarks::Comparison kDelete("Sessions: deleting 10,000 clips and undoing it to 1,000", kForAll,
                                     InTwoSizes(&Session::DeleteAndUndo));
const benchmarks::Comparison kDeletePlayed("Sessions: the same with a player open", kForAll,
                                           InTwoSizes(&Session::DeleteAndUndo, Session::Listener::kPlayer));
const benchmarks::Comparison kEditAudio("Sessions: editing audio that 10,000 clips show to 1,000", kForAll,
                                        InTwoSizes(&Session::EditAudio));
const benchmarks::Comparison kFront("Sessions: whether 5,000 of 10,000 clips lie in front to 500 of 1,000", kForAll,
                                    InTwoSizes(&Session::AskForFront));
const benchmarks::Comparison kTrim("Sessions: trimming one clip of 10,000 to one of 1,000", kForOne,
                                   InTwoSizes(&Session::TrimOneClip));
// A search among ten times as many takes a third more steps, and finds less of them in the processor's cache.
constexpr double kForOnePlayed = 2.0;
// By halving, 10,000 clips take about 13.3 steps and 1,000 about 10, which is the third more; the
// limit of 2 leaves the rest to the cache.
const benchmarks::Comparison kTrimPlayed("Sessions: trimming one clip with a player open, 10,000 to 1,000",
                                         kForOnePlayed, InTwoSizes(&Session::TrimOneClip, Session::Listener::kPlayer));
const benchmarks::Comparison kDeleteOnePlayed(
    "Sessions: deleting one and undoing it with a player open, 10,000 to 1,000", kForOnePlayed,
    InTwoSizes(&Session::DeleteOneClipAndUndo, Session::Listener::kPlayer));

/// Each bus sends to so many of those behind it.
std::function<void()> MakeSolo(int inSends) {
    constexpr int kBuses = 30;
    const auto document = MakeSession();
    std::vector<BusTrack::Ptr> buses;
    // All buses are inserted before the first send is assigned, because a send needs the ID of a
    // bus further on.
    for (int i = 0; i < kBuses; ++i) {
        buses.emplace_back(new BusTrack(document->GetAudioFormat(), u""));
        document->InsertBusTrack(buses.back(), i, false);
    }
    for (int i = 0; i < kBuses; ++i) {
        // Sends lead only to later buses, so they can never form a circle. Near the end there are
        // fewer: with 16 wanted, bus 0 reaches buses 1 to 16, bus 28 only bus 29, and bus 29 none.
        for (int send = 0; send < inSends && i + send + 1 < kBuses; ++send) {
            document->AssignAudioSend(buses[static_cast<std::size_t>(i)], send,
                                      buses[static_cast<std::size_t>(i + send + 1)]->GetID(), -1);
        }
    }
    // Takes the middle bus, number 15, which has buses both before and behind it. Each call turns
    // its solo to the opposite, so every run has a change to work out.
    return [document, bus = buses[kBuses / 2]] {
        document->GetAudioTrackGroup()->SetTrackSolo(bus, !bus->IsSolo(), false, false);
    };
}

// There are 344 sends against 29, about twelve times as many. The paths grow far faster: from bus
// 15 to bus 29 there are 8,192 with 16 sends each and a single one with one each, so following
// every path would exceed the limit by far.
const benchmarks::Comparison kSolo("Sessions: a solo among 30 buses with 16 sends each to one with one each", 10.0,
                                   [] { return benchmarks::Pair{.subject = MakeSolo(16), .baseline = MakeSolo(1)}; });

}  // namespace
