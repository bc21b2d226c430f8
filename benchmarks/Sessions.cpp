#include "Harness.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <memory>
#include <vector>

namespace {

using namespace vtb;

constexpr std::int64_t kClipLength = 1000;
constexpr std::uint32_t kRate = 48000;

MultitrackSequence::Ptr MakeSession() {
    return MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate);
}

/// Clips of one document on four tracks.
class Session {
public:
    explicit Session(int inClips) : mDocument(MakeSession()) {
        const auto format = mDocument->GetAudioFormat();
        const auto audio = AudioSourceSequence::CreateEmpty(u"", format);
        for (int i = 0; i < 4; ++i) {
            mTracks.push_back(AudioClipTrack::Create(format, u""));
            mDocument->AppendAudioClipTrack(mTracks.back());
        }
        for (int i = 0; i < inClips; ++i) {
            const std::int64_t start = i * kClipLength;
            const auto clip = AudioSourceSequenceClip::CreateClip(start, start + kClipLength, 0, format, audio);
            const auto track = mTracks[static_cast<std::size_t>(i) % mTracks.size()];
            mDocument->AddAudioSourceSequenceClip(clip, track, false, false);
            AddMoves(clip, track, mTracks[static_cast<std::size_t>(i + 1) % mTracks.size()]);
        }
    }

    void Copy() const { benchmarks::Keep(mDocument->Clone(false)); }
    /// Takes all clips to the next track and a little later, or back.
    void Move() {
        mDocument->MoveClips(mIsMoved ? mBack : mForth);
        mIsMoved = !mIsMoved;
    }

private:
    void AddMoves(const Clip::Ptr& inClip, const Track::Ptr& inFrom, const Track::Ptr& inTo) {
        const boost::intrusive_ptr<ClipMove> forth(new ClipMove(inClip, inFrom));
        forth->destTrack = inTo;
        forth->destStart += kClipLength / 2;
        const boost::intrusive_ptr<ClipMove> back(new ClipMove(inClip, inFrom));
        back->sourceTrack = inTo;
        mForth.push_back(forth);
        mBack.push_back(back);
    }

    const MultitrackSequence::Ptr mDocument;
    std::vector<AudioClipTrack::Ptr> mTracks;
    MultitrackSequence::ClipMoves mForth, mBack;
    bool mIsMoved = false;
};

const benchmarks::Comparison kCopy("Sessions: copying one clip of 10,000 to one of 1,000", 1.5, [] {
    const auto large = std::make_shared<Session>(10'000), small = std::make_shared<Session>(1'000);
    return benchmarks::Pair{.subject = [=] { large->Copy(); },
                            .baseline = [=] { small->Copy(); },
                            .subjectWork = 10'000,
                            .baselineWork = 1'000};
});

const benchmarks::Comparison kMove("Sessions: moving 10,000 clips at once to moving 1,000", 15.0, [] {
    const auto large = std::make_shared<Session>(10'000), small = std::make_shared<Session>(1'000);
    return benchmarks::Pair{.subject = [=] { large->Move(); }, .baseline = [=] { small->Move(); }};
});

/// Each bus sends to so many of those behind it.
std::function<void()> MakeSolo(int inSends) {
    constexpr int kBuses = 30;
    const auto document = MakeSession();
    std::vector<BusTrack::Ptr> buses;
    for (int i = 0; i < kBuses; ++i) {
        buses.emplace_back(new BusTrack(document->GetAudioFormat(), u""));
        document->InsertBusTrack(buses.back(), i, false);
    }
    for (int i = 0; i < kBuses; ++i) {
        for (int send = 0; send < inSends && i + send + 1 < kBuses; ++send) {
            document->AssignAudioSend(buses[static_cast<std::size_t>(i)], send,
                                      buses[static_cast<std::size_t>(i + send + 1)]->GetID(), -1);
        }
    }
    return [document, bus = buses[kBuses / 2]] {
        document->GetAudioTrackGroup()->SetTrackSolo(bus, !bus->IsSolo(), false, false);
    };
}

const benchmarks::Comparison kSolo("Sessions: a solo among 30 buses with 16 sends each to one with one each", 10.0,
                                   [] { return benchmarks::Pair{.subject = MakeSolo(16), .baseline = MakeSolo(1)}; });

}  // namespace
