// Long random editing sessions beside a plain model: after each step both hold the same session, and the document has
// announced exactly what the model expects.
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "support/Documents.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <random>
#include <sstream>
#include <utility>

using namespace vtb;

namespace {

// Times are counted in samples at this rate, so a clip at 2 seconds starts at 96000.
constexpr int kRate = 48000;
// Send slots that the model mirrors. ChangeSend and CompareTrack both stay within slots 0 to 2.
constexpr int kSendsUsed = 3;
// CompareTrack holds this against the real ID of the metronome track, and the solo rules single
// that track out by it.
constexpr int kMetronomeID = 40000;

struct ModelClip {
    AudioSourceSequenceClip::Ptr clip;
    std::int64_t start, end, inPoint;
    int zOrder;
};

// An output or send of 0 means no track, and a port of -1 means no port. Output and port exclude
// each other: SetOutput resets the port, and ChangePort sets the output to 0.
struct ModelTrack {
    AudioTrack::Ptr track;
    int id;
    int output = 0;
    int port = -1;
    std::array<int, kSendsUsed> sends{};
    // A safe track is not silenced when others are soloed. The flag hasOwnSolo holds just the solo
    // set on this very track; what the track shows is worked out by Model::IsSolo.
    bool isSafe = false, isMute = false, hasOwnSolo = false;
    std::vector<ModelClip> clips{};  // by start; the last one added comes last among equal ones

    bool HoldsClips() const { return dynamic_cast<const AudioClipTrack*>(track.get()); }
    // The search needs the list sorted, so an edit that changes a start must take the clip out and
    // insert it again rather than write to it in place.
    void Insert(const ModelClip& inClip) {
        // With starts 0, 48000 and 48000, a new clip at 48000 goes to index 3, behind its equals;
        // lower_bound would put it at index 1.
        const auto behind = std::upper_bound(clips.begin(), clips.end(), inClip.start,
                                             [](std::int64_t inStart, const auto& c) { return inStart < c.start; });
        clips.insert(behind, inClip);
    }
};

/// Follows routes and solo track by track, the slow and obvious way.
class Model {
public:
    // Kept in the order of the document's track indices. The tracks are stored by value, so an
    // insert or erase makes pointers and references to them invalid.
    std::vector<ModelTrack> tracks;
    // The duration starts at 30 seconds and can only grow, while the content ends with the last
    // clip and falls back to 0 without clips.
    std::int64_t duration = 30 * kRate, content = 0;
    int masterID = 0;
    std::vector<std::string> expected;

    // Builds the same text as EditingSession::Note, with a space after each part: Expect("Output",
    // 3, 0) stores "Output 3 0 ". The two must change together, or equal events stop matching.
    template <class... Parts>
    void Expect(const Parts&... inParts) {
        std::ostringstream text;
        ((text << inParts << ' '), ...);
        expected.push_back(text.str());
    }

    // ID 0 stands for no track and gives null, so an unset output or send can be looked up without
    // a check by the caller.
    ModelTrack* Find(int inID) {
        for (auto& track : tracks) {
            if (inID != 0 && track.id == inID) return &track;
        }
        return nullptr;
    }
    // Walks down the output and the sends until it meets the target. It ends only because the
    // routes hold no loop, which ChooseDestination and RemoveTrack keep up. The target is compared
    // by address, so pass the element of tracks and not a copy. A track does not feed itself.
    bool Feeds(const ModelTrack& inFrom, const ModelTrack& inTo) {
        std::vector<int> next(inFrom.sends.begin(), inFrom.sends.end());
        next.push_back(inFrom.output);
        return std::any_of(next.begin(), next.end(), [&](int inID) {
            const ModelTrack* const track = Find(inID);
            return track && (track == &inTo || Feeds(*track, inTo));
        });
    }
    /// The user has soloed it, or a bus that it feeds.
    bool IsHeardAlone(const ModelTrack& inTrack) {
        // The metronome is left out of the second rule: soloing the master, which it feeds at the
        // start, does not solo the metronome. Its own solo still counts.
        return inTrack.hasOwnSolo ||
               (inTrack.id != kMetronomeID &&
                std::any_of(tracks.begin(), tracks.end(), [&](auto& t) { return t.hasOwnSolo && Feeds(inTrack, t); }));
    }
    // Solo also spreads downstream. With a clip track A feeding bus B and B feeding the master, a
    // solo on B shows on A, which feeds it, on B itself, and on the master, which must pass the
    // sound on. A track that goes straight to the master shows none and is muting.
    bool IsSolo(const ModelTrack& inTrack) {
        return IsHeardAlone(inTrack) || std::any_of(tracks.begin(), tracks.end(), [&](const ModelTrack& t) {
                   return Feeds(t, inTrack) && IsHeardAlone(t);
               });
    }
    // This is silence caused by solo elsewhere and is kept apart from isMute; a clip counts as
    // muted by its track when either holds.
    bool IsMuting(const ModelTrack& inTrack) {
        return !inTrack.isSafe && !IsSolo(inTrack) &&
               std::any_of(tracks.begin(), tracks.end(), [](const ModelTrack& t) { return t.hasOwnSolo; });
    }

    void UpdateDuration() {
        // The old value is kept because the announcement carries both, and an unchanged content
        // end is not announced.
        const std::int64_t oldContent = content;
        content = 0;
        for (const auto& track : tracks) {
            for (const auto& clip : track.clips) content = std::max(content, clip.end);
        }
        if (content != oldContent) Expect("ContentDuration", oldContent, content);
        // Content that ends exactly at the duration still fits. Shrinking content leaves the
        // duration as it is.
        if (content <= duration) return;
        // Leaves a tenth of room: content up to 35 seconds, or 1680000 samples, gives 1848000. The
        // document must round the same way, since durations are compared to the sample.
        const std::int64_t longer = static_cast<std::int64_t>(static_cast<double>(content) * 1.1);
        Expect("Duration", duration, longer);
        duration = longer;
    }
    void SetSolo(ModelTrack& ioTrack, bool inSolo, bool inExclusive) {
        // True if some track shows solo that is neither this track, nor one feeding it, nor fed by
        // any of those. The master showing solo because of this track therefore does not count as
        // another solo.
        const bool othersSolo = std::any_of(tracks.begin(), tracks.end(), [&](const ModelTrack& t) {
            const auto isAlsoHeard = [&](const ModelTrack& s) {
                return (&s == &ioTrack || (s.id != kMetronomeID && Feeds(s, ioTrack))) && (&s == &t || Feeds(s, t));
            };
            return IsSolo(t) && std::none_of(tracks.begin(), tracks.end(), isAlsoHeard);
        });
        // An exclusive request to switch off can still switch on. With A and C soloed side by
        // side, it leaves A as the sole solo; repeated, it finds no other solo and clears A.
        const bool wasSolo = IsSolo(ioTrack), solo = inSolo || (inExclusive && (othersSolo || !wasSolo));
        if (solo && inExclusive) {
            for (auto& track : tracks) track.hasOwnSolo = false;
        }
        // Without the exclusive flag, a track already solo through a bus gets no solo of its own,
        // so it goes quiet again when the bus loses its solo.
        if (solo && (inExclusive || !wasSolo)) ioTrack.hasOwnSolo = true;
        if (!solo && wasSolo) UnSolo(ioTrack);
    }
    /// All that was heard and has nothing to do with this one is heard still.
    void UnSolo(const ModelTrack& inTrack) {
        // What goes is the track together with everything that feeds it.
        const auto goes = [&](const ModelTrack& t) { return &t == &inTrack || Feeds(t, inTrack); };
        std::vector<ModelTrack*> stay;
        for (auto& bus : tracks) {
            const bool losesOne = std::any_of(tracks.begin(), tracks.end(), [&](const ModelTrack& t) {
                return goes(t) && (&t == &bus || Feeds(t, bus));
            });
            // A solo on a bus covers all its feeders, so it cannot stay once one of them goes;
            // solos that cover none of the leaving tracks are untouched.
            if (!bus.hasOwnSolo || !losesOne) continue;
            bus.hasOwnSolo = false;
            for (auto& track : tracks) {
                // The bus solo is handed on to the clip tracks that remain. If A and C feed a
                // soloed bus B and A is switched off, B loses its own solo and C gains one, so B
                // still shows solo through C.
                if (track.HoldsClips() && Feeds(track, bus) && !goes(track)) stay.push_back(&track);
            }
        }
        // A track collected through two buses is set twice, which changes nothing.
        for (ModelTrack* const track : stay) track->hasOwnSolo = true;
    }
    void SetOutput(ModelTrack& ioTrack, int inOutput) {
        ioTrack.output = inOutput;
        // The port is given up and announced before the new output, and just when one was set.
        // Compare checks the order of events, so the two must not be swapped.
        if (ioTrack.port != -1) {
            ioTrack.port = -1;
            Expect("OutputPort", ioTrack.id, -1);
        }
        Expect("Output", ioTrack.id, inOutput);
    }
    void SetSend(ModelTrack& ioTrack, int inSend, int inTo) {
        ioTrack.sends[static_cast<std::size_t>(inSend)] = inTo;
        // Expected even when the slot already held this destination. The text carries the slot
        // alone; CompareTrack checks where it leads.
        Expect("Send", ioTrack.id, inSend);
    }
};

// Each action makes one edit on the document and the same edit on the model, and lists the events
// in the order the document must send them. Model and document may be changed in either order
// within an action, since nothing is compared before it ends.
class EditingSession {
public:
    explicit EditingSession(unsigned inSeed)
        : mRandom(inSeed),
          mAudio(test::MakeDocument({test::MakeNoise(1000)})),
          mDocument(MultitrackSequence::Create(u"Song", zodedezezuriz::CreateStereoChannelLayout(), kRate)) {
        // Connected before the first tracks go in, so their events are recorded too; they are
        // compared at the end of the first step.
        Listen();
        const auto group = mDocument->GetAudioTrackGroup();
        mModel.masterID = group->GetMasterTrack()->GetID();
        mModel.tracks = {
            {.track = group->GetMetronomeTrack(), .id = kMetronomeID, .output = mModel.masterID, .isSafe = true},
            {.track = group->GetMasterTrack(), .id = mModel.masterID, .port = 1, .isSafe = true}};
        for (int i = 0; i < 3; ++i) InsertTrack();
    }

    // Plays one random action. Those listed twice among the 18 entries are twice as likely, such
    // as MoveClips with 2 in 18. Changing the table changes what every seed plays.
    void Step() {
        using Action = void (EditingSession::*)();
        static constexpr Action kActions[] = {
            &EditingSession::AddClips,   &EditingSession::AddClips,     &EditingSession::MoveClips,
            &EditingSession::MoveClips,  &EditingSession::TrimClips,    &EditingSession::SlipClips,
            &EditingSession::CutClips,   &EditingSession::InsertTrack,  &EditingSession::RemoveTrack,
            &EditingSession::MoveTrack,  &EditingSession::ChangeOutput, &EditingSession::ChangePort,
            &EditingSession::ChangeSend, &EditingSession::ChangeSend,   &EditingSession::ChangeSolo,
            &EditingSession::ChangeSolo, &EditingSession::ReloadSolo,   &EditingSession::ChangeMute};
        (this->*kActions[Random(std::size(kActions))])();
        Compare();
    }

private:
    // ---- What the document says

    template <class... Parts>
    void Note(const Parts&... inParts) {
        std::ostringstream text;
        ((text << inParts << ' '), ...);
        mHeard.push_back(text.str());
    }
    // The handlers hold this session's address, so it must stay where it was built while the
    // document can still call them.
    void Listen() {
        mDocument->ConnectAudioClipTrackAdded([this](auto inTrack) { Note("ClipTrackAdded", inTrack->GetID()); });
        mDocument->ConnectBusTrackAdded([this](auto inTrack) { Note("BusAdded", inTrack->GetID()); });
        mDocument->ConnectAudioTrackRemoved([this](auto inTrack) { Note("TrackRemoved", inTrack->GetID()); });
        mDocument->ConnectAudioTrackMoved([this](auto inTrack) { Note("TrackMoved", inTrack->GetID()); });
        mDocument->ConnectAudioOutputAssigned(
            [this](auto inTrack, int inID) { Note("Output", inTrack->GetID(), inID); });
        mDocument->ConnectAudioOutputPortAssigned(
            [this](auto inTrack, int inID) { Note("OutputPort", inTrack->GetID(), inID); });
        mDocument->ConnectAudioSendAssigned(
            [this](auto inTrack, int inSend, auto) { Note("Send", inTrack->GetID(), inSend); });
        mDocument->ConnectContentDurationChanged(
            [this](std::int64_t inOld, std::int64_t inNew) { Note("ContentDuration", inOld, inNew); });
        mDocument->ConnectDurationChanged(
            [this](std::int64_t inOld, std::int64_t inNew) { Note("Duration", inOld, inNew); });
        mDocument->ConnectClipAdded([this](auto inClip) { Note("ClipAdded", inClip); });
        mDocument->ConnectClipRemoved([this](auto inClip) { Note("ClipRemoved", inClip); });
        mDocument->ConnectAudioSourceSequenceClipAdded(
            [this](auto inClip, auto inTrack) { Note("AudioAdded", inClip, inTrack->GetID()); });
        mDocument->ConnectAudioSourceSequenceClipRemoved(
            [this](auto inClip, auto inTrack) { Note("AudioRemoved", inClip, inTrack->GetID()); });
        mDocument->ConnectAudioSourceSequenceClipsAdded(
            [this](const auto& inClips) { Note("AllAdded", inClips.size()); });
        mDocument->ConnectAudioSourceSequenceClipsRemoved(
            [this](const auto& inClips) { Note("AllRemoved", inClips.size()); });
        mDocument->ConnectClipsMoved([this](const auto& inMoves) { Note("ClipsMoved", inMoves.size()); });
        mDocument->ConnectClipZOrderChanged(
            [this](auto inTrack, const auto& inClips) { Note("ZOrder", inTrack->GetID(), inClips.size()); });
    }

    void Compare() {
        // Whole lists are compared, so an event that is missing, extra, doubled or out of order
        // fails. Both are then emptied to keep one step's events out of the next.
        EXPECT_EQ(mHeard, mModel.expected);
        mHeard.clear();
        mModel.expected.clear();
        EXPECT_EQ(mDocument->GetDuration(), mModel.duration);
        EXPECT_EQ(mDocument->GetContentDuration(), mModel.content);
        const auto group = mDocument->GetAudioTrackGroup();
        // Leaves the function on a mismatch, since the indices below would no longer pair up the
        // same tracks.
        ASSERT_EQ(group->GetNumTracks(), static_cast<int>(mModel.tracks.size()));
        for (std::size_t i = 0; i < mModel.tracks.size(); ++i) CompareTrack(mModel.tracks[i], static_cast<int>(i));
    }
    void CompareTrack(const ModelTrack& inModel, int inIndex) {
        SCOPED_TRACE(inModel.id);
        const auto track = mDocument->GetAudioTrackGroup()->GetAudioTrackAtIndex(inIndex);
        ASSERT_EQ(track, inModel.track);
        EXPECT_EQ(track->GetIndex(), inIndex);
        EXPECT_EQ(track->GetID(), inModel.id);
        EXPECT_EQ(track->GetOutputTrackID(), inModel.output);
        EXPECT_EQ(track->GetOutputPortID(), inModel.port);
        for (int send = 0; send < kSendsUsed; ++send) {
            EXPECT_EQ(track->GetSendDestTrackID(send), inModel.sends[static_cast<std::size_t>(send)]);
        }
        EXPECT_EQ(track->IsSolo(), mModel.IsSolo(inModel));
        EXPECT_EQ(track->IsMute(), inModel.isMute);
        EXPECT_EQ(track->IsMuting(), mModel.IsMuting(inModel));
        if (inModel.HoldsClips()) CompareClips(inModel);
    }
    void CompareClips(const ModelTrack& inModel) {
        ClipContainer::ClipVector clips;
        dynamic_cast<const AudioClipTrack&>(*inModel.track).GetClips(clips);
        ASSERT_EQ(clips.size(), inModel.clips.size());
        // Pairs the clips by position, so the order among clips with equal starts is checked as
        // well.
        for (std::size_t i = 0; i < clips.size(); ++i) {
            const ModelClip& model = inModel.clips[i];
            EXPECT_EQ(clips[i], model.clip);
            EXPECT_EQ(clips[i]->GetStartTime(), model.start);
            EXPECT_EQ(clips[i]->GetEndTime(), model.end);
            EXPECT_EQ(clips[i]->GetContentInPoint(), model.inPoint);
            EXPECT_EQ(clips[i]->GetZOrder(), model.zOrder);
            EXPECT_EQ(clips[i]->IsMutedByTrack(), inModel.isMute || mModel.IsMuting(inModel));
            EXPECT_EQ(mDocument->TrackForClip(clips[i]), inModel.track);
        }
    }

    // ---- What the user does

    std::size_t Random(std::size_t inCount) {
        // The count must be at least 1, because 0 would wrap around to a huge upper bound.
        // Different standard libraries may draw different values here, so a seed repeats a session
        // just with the same library.
        return std::uniform_int_distribution<std::size_t>(0, inCount - 1)(mRandom);
    }
    int RandomInt(int inLow, int inHigh) { return std::uniform_int_distribution<int>(inLow, inHigh)(mRandom); }
    ModelTrack& RandomTrack() { return mModel.tracks[Random(mModel.tracks.size())]; }
    // Null when the track drawn holds no clips. Callers then skip that part, so AddClips may add
    // fewer than four.
    ModelTrack* RandomClipTrack() {
        ModelTrack& track = RandomTrack();
        return track.HoldsClips() ? &track : nullptr;
    }

    /// Some clips, each with the place that it has in the model and a record of it.
    std::vector<MultitrackSequence::ClipMoves::value_type> ChooseClips() {
        std::vector<boost::intrusive_ptr<ClipMove>> moves;
        for (auto& track : mModel.tracks) {
            for (auto& clip : track.clips) {
                if (Random(3) == 0) moves.emplace_back(new ClipMove(clip.clip, track.track));
            }
        }
        // Shuffled so that a batch does not arrive sorted by track and start. The result may be
        // empty, and the batch edits pass that on too.
        std::shuffle(moves.begin(), moves.end(), mRandom);
        return moves;
    }
    // The clip must still be in its source track in the model, as the search result is used
    // unchecked. The copy is made first because erase ends the element's life.
    ModelClip TakeOut(const ClipMove& inMove) {
        auto& clips = mModel.Find(inMove.sourceTrack->GetID())->clips;
        const auto clip =
            std::find_if(clips.begin(), clips.end(), [&](const auto& c) { return c.clip == inMove.clip; });
        const ModelClip taken = *clip;
        clips.erase(clip);
        return taken;
    }
    // The durations are worked out once, after the whole batch is in place. An empty batch is
    // still announced, with count 0, and each z-order event carries the size of the whole batch.
    void ExpectBatch(std::size_t inCount, const std::vector<int>& inRestacked) {
        mModel.UpdateDuration();
        mModel.Expect("ClipsMoved", inCount);
        for (const int track : inRestacked) mModel.Expect("ZOrder", track, inCount);
    }
    // The destination track must be set before this call. A track is listed once, at its first
    // changed clip, and that order is the order of the z-order events.
    void Restack(ModelClip& ioClip, const ClipMove& inMove, std::vector<int>& ioRestacked) {
        const int track = inMove.destTrack->GetID();
        if (ioClip.zOrder == inMove.GetDestZOrder()) return;
        ioClip.zOrder = inMove.GetDestZOrder();
        if (std::find(ioRestacked.begin(), ioRestacked.end(), track) == ioRestacked.end()) ioRestacked.push_back(track);
    }

    void AddClips() {
        for (int i = 0; i < 4; ++i) AddClip();
    }
    void AddClip() {
        ModelTrack* const track = RandomClipTrack();
        if (!track) return;
        const std::int64_t start = RandomInt(0, 40) * kRate, length = RandomInt(1, 20) * kRate, inPoint = Random(1000);
        const auto clip =
            AudioSourceSequenceClip::CreateClip(start, start + length, inPoint, mAudio->GetAudioFormat(), mAudio);
        EXPECT_TRUE(mDocument->AddAudioSourceSequenceClip(
            clip, boost::dynamic_pointer_cast<AudioClipTrack>(track->track), true, true));
        track->Insert({clip, start, start + length, inPoint, 0});
        mModel.UpdateDuration();
        mModel.Expect("ClipAdded", clip);
        mModel.Expect("AudioAdded", clip, track->id);
        mModel.Expect("AllAdded", 1);
    }
    void MoveClips() {
        const auto moves = ChooseClips();
        std::vector<int> restacked;
        for (const auto& move : moves) {
            if (const ModelTrack* const track = RandomClipTrack()) move->destTrack = track->track;
            move->destStart = RandomInt(0, 60) * kRate;
            move->destZOrderSameTrack = RandomInt(0, 3);
            move->destZOrderOtherTrack = RandomInt(0, 3);
            ModelClip clip = TakeOut(*move);
            // The end moves by the same distance as the start, so this must come before the start
            // is overwritten. A clip from 2 to 5 seconds moved to 10 shifts by 8 and ends at 13.
            clip.end += move->destStart - clip.start;
            clip.start = move->destStart;
            Restack(clip, *move, restacked);
            mModel.Find(move->destTrack->GetID())->Insert(clip);
        }
        ExpectBatch(moves.size(), restacked);
        mDocument->MoveClips(moves);
    }
    void TrimClips() {
        const auto moves = ChooseClips();
        std::vector<int> restacked;
        for (const auto& move : moves) {
            move->destStart += RandomInt(-kRate / 4, kRate / 4);
            move->destEnd += RandomInt(-kRate / 4, kRate / 4);
            move->destInPoint += RandomInt(-10, 10);
            // Keeps a clip at least one sample long. A clip of 24000 samples with its start 12000
            // later and its end 12000 earlier would have length 0, and ends at start + 1 instead.
            if (move->destEnd <= move->destStart) move->destEnd = move->destStart + 1;
            ModelClip clip = TakeOut(*move);
            clip.start = move->destStart;
            clip.end = move->destEnd;
            clip.inPoint = move->destInPoint;
            Restack(clip, *move, restacked);
            mModel.Find(move->sourceTrack->GetID())->Insert(clip);
        }
        ExpectBatch(moves.size(), restacked);
        mDocument->TrimClips(moves);
    }
    void SlipClips() {
        const auto moves = ChooseClips();
        std::size_t slipped = 0;
        for (const auto& move : moves) {
            move->destInPoint += RandomInt(0, 1);
            // Only clips whose in-point really changes are counted, though the document is handed
            // the whole batch. Start and end stay put, so neither the order nor the durations need
            // an update.
            slipped += move->destInPoint != move->sourceInPoint;
            for (auto& clip : mModel.Find(move->sourceTrack->GetID())->clips) {
                if (clip.clip == move->clip) clip.inPoint = move->destInPoint;
            }
        }
        mModel.Expect("ClipsMoved", slipped);
        mDocument->SlipClips(moves);
    }
    /// Deletes clips, and sometimes puts them back.
    void CutClips() {
        MultitrackSequence::ContainersByClip cut;
        std::map<ClipContainer::ClipPtr, std::pair<int, ModelClip>> removed;  // in the order of the document's map
        for (const auto& move : ChooseClips()) {
            cut[move->clip] = dynamic_cast<ClipContainer*>(move->sourceTrack.get());
            removed.insert({move->clip, {move->sourceTrack->GetID(), {}}});
        }
        for (auto& [clip, place] : removed) place.second = TakeOut(ClipMove(clip, mModel.Find(place.first)->track));
        // An empty cut must pass in silence, unlike an empty move, hence the checks here and
        // below.
        if (!cut.empty()) mModel.UpdateDuration();
        for (const auto& [clip, place] : removed) {
            mModel.Expect("ClipRemoved", clip);
            mModel.Expect("AudioRemoved", clip, place.first);
        }
        if (!cut.empty()) mModel.Expect("AllRemoved", cut.size());
        mDocument->RemoveClips(cut);
        if (Random(2) == 0) return;
        // Clips return in map order rather than their old order, which shows among equal starts:
        // the one later in the map ends up behind.
        for (const auto& [clip, place] : removed) mModel.Find(place.first)->Insert(place.second);
        if (!cut.empty()) mModel.UpdateDuration();
        for (const auto& [clip, place] : removed) {
            mModel.Expect("ClipAdded", clip);
            mModel.Expect("AudioAdded", clip, place.first);
        }
        if (!cut.empty()) mModel.Expect("AllAdded", cut.size());
        mDocument->AddClips(cut);
    }

    void InsertTrack() {
        // The metronome and the master count too, so at most seven others exist at a time.
        if (mModel.tracks.size() >= 9) return;
        // The exchange empties mRemoved, so the same track cannot be put back twice.
        if (mRemoved.track && Random(2) == 0) return PutBack(std::exchange(mRemoved, {}));
        const int index = RandomInt(0, static_cast<int>(mModel.tracks.size()));
        // Must be asked before the insertion, as it foretells the ID that the new track will get.
        const int id = mDocument->GetNextAudioTrackID();
        const bool isBus = Random(2) == 0, toMaster = Random(4) != 0;
        AudioTrack::Ptr track;
        if (isBus) {
            const BusTrack::Ptr bus(new BusTrack(mDocument->GetAudioFormat(), u"Bus"));
            EXPECT_TRUE(mDocument->InsertBusTrack(bus, index, toMaster));
            track = bus;
        } else {
            const auto clipTrack = AudioClipTrack::Create(mDocument->GetAudioFormat(), u"Clips");
            EXPECT_TRUE(mDocument->InsertAudioClipTrack(clipTrack, index, toMaster));
            track = clipTrack;
        }
        mModel.tracks.insert(mModel.tracks.begin() + index,
                             {.track = track, .id = id, .output = toMaster ? mModel.masterID : 0, .isSafe = isBus});
        // A new track is empty and changes no duration.
        mModel.UpdateDuration();
        mModel.Expect(isBus ? "BusAdded" : "ClipTrackAdded", id);
    }
    /// As an undo does it. The tracks that fed it feed others by now.
    void PutBack(const ModelTrack& inTrack) {
        const int index = RandomInt(0, static_cast<int>(mModel.tracks.size()));
        // The track returns with its ID, clips, routes, mute and solo. Its old routes are still
        // good: nothing feeds it any more, so no loop can close, and had one of its destinations
        // been removed since, that one would now be in mRemoved instead.
        mModel.tracks.insert(mModel.tracks.begin() + index, inTrack);
        mModel.UpdateDuration();
        if (const auto clips = boost::dynamic_pointer_cast<AudioClipTrack>(inTrack.track)) {
            // The false keeps the output that the track had instead of sending it to the master.
            // Its clips come back with it and are not announced one by one.
            EXPECT_TRUE(mDocument->InsertAudioClipTrack(clips, index, false));
            mModel.Expect("ClipTrackAdded", inTrack.id);
        } else {
            EXPECT_TRUE(mDocument->InsertBusTrack(boost::dynamic_pointer_cast<BusTrack>(inTrack.track), index, false));
            mModel.Expect("BusAdded", inTrack.id);
        }
    }
    void RemoveTrack() {
        const std::size_t index = Random(mModel.tracks.size());
        // A copy, because the element is erased below while its clips and ID are still needed.
        const ModelTrack removed = mModel.tracks[index];
        if (removed.id == kMetronomeID) return;
        if (removed.id == mModel.masterID) {
            EXPECT_FALSE(mDocument->RemoveAudioTrack(static_cast<int>(index)));
            return;
        }
        for (auto& track : mModel.tracks) {
            if (track.id == removed.id) continue;
            ModelTrack& master = *mModel.Find(mModel.masterID);
            // Tracks that lose their output fall back to the master, unless that would close a
            // loop. If the master outputs to bus B and B to the removed track, B gets no output at
            // all.
            const bool loops = &track == &master || mModel.Feeds(master, track);
            if (track.output == removed.id) mModel.SetOutput(track, loops ? 0 : mModel.masterID);
            for (int send = 0; send < kSendsUsed; ++send) {
                if (track.sends[static_cast<std::size_t>(send)] == removed.id) mModel.SetSend(track, send, 0);
            }
        }
        mModel.tracks.erase(mModel.tracks.begin() + static_cast<std::ptrdiff_t>(index));
        mModel.UpdateDuration();
        mModel.Expect("TrackRemoved", removed.id);
        mRemoved = removed;
        // Clip events follow the track's own event, in order of start.
        for (const auto& clip : removed.clips) {
            mModel.Expect("ClipRemoved", clip.clip);
            mModel.Expect("AudioRemoved", clip.clip, removed.id);
        }
        if (!removed.clips.empty()) mModel.Expect("AllRemoved", removed.clips.size());
        EXPECT_TRUE(mDocument->RemoveAudioClipTrack(static_cast<int>(index)));
    }
    void MoveTrack() {
        const std::size_t from = Random(mModel.tracks.size());
        // Draws one step beyond each end on purpose: the document must ignore -1 and the track
        // count without an event.
        const int to = RandomInt(-1, static_cast<int>(mModel.tracks.size()));
        const ModelTrack moved = mModel.tracks[from];
        mDocument->MoveAudioTrack(moved.track, to);
        if (to < 0 || to >= static_cast<int>(mModel.tracks.size())) return;
        mModel.tracks.erase(mModel.tracks.begin() + static_cast<std::ptrdiff_t>(from));
        // The target is the index after the track has been taken out. In a b c d e, moving b from
        // 1 to 3 gives a c d b e. Moving a track to its own place is announced as well.
        mModel.tracks.insert(mModel.tracks.begin() + to, moved);
        mModel.Expect("TrackMoved", moved.id);
    }

    /// Null when the route would close a loop, as a host finds out too, or lead to clips.
    ModelTrack* ChooseDestination(ModelTrack& inFrom) {
        ModelTrack& to = RandomTrack();
        const bool loops = &to == &inFrom || mModel.Feeds(to, inFrom);
        // Checked for every pair drawn, also those turned down below. A track is not upstream of
        // itself, which is why the loop test asks for that separately.
        EXPECT_EQ(mDocument->GetAudioTrackGroup()->IsUpStream(to.track, inFrom.track, nullptr),
                  mModel.Feeds(to, inFrom));
        return loops || to.HoldsClips() ? nullptr : &to;
    }
    void ChangeOutput() {
        ModelTrack& track = RandomTrack();
        const ModelTrack* const to = ChooseDestination(track);
        if (!to) return;
        mModel.SetOutput(track, to->id);
        EXPECT_TRUE(mDocument->AssignAudioOutput(track.track, to->id, true, false));
    }
    void ChangePort() {
        ModelTrack& track = RandomTrack();
        track.port = RandomInt(1, 3);
        // Cleared without an output event, whereas SetOutput does announce the port that it
        // clears.
        track.output = 0;
        mModel.Expect("OutputPort", track.id, track.port);
        EXPECT_TRUE(mDocument->AssignAudioOutputPort(track.track, track.port, true));
    }
    void ChangeSend() {
        ModelTrack& track = RandomTrack();
        const bool isMaster = track.track == mDocument->GetAudioTrackGroup()->GetMasterTrack();
        // The master is given no sends, but the call is still made with 0 and must be announced.
        // For other tracks an unusable destination likewise clears the slot.
        const ModelTrack* const to = isMaster ? nullptr : ChooseDestination(track);
        const int id = to ? to->id : 0, send = RandomInt(0, kSendsUsed - 1);
        mModel.SetSend(track, send, id);
        EXPECT_TRUE(mDocument->AssignAudioSend(track.track, send, id, -1));
    }
    void ChangeSolo() {
        ModelTrack& track = RandomTrack();
        const bool solo = Random(3) != 0, exclusive = Random(3) == 0;
        // No event is expected for solo; Compare finds the outcome in the solo and muting states
        // of the tracks.
        mModel.SetSolo(track, solo, exclusive);
        mDocument->GetAudioTrackGroup()->SetTrackSolo(track.track, solo, exclusive, false);
    }
    /// A stored session knows what its tracks show. After loading they show the same, but a master on its own.
    void ReloadSolo() {
        std::vector<ModelTrack*> soloed, own;
        for (auto& track : mModel.tracks) {
            if (mModel.IsSolo(track)) soloed.push_back(&track);
        }
        std::copy_if(soloed.begin(), soloed.end(), std::back_inserter(own), [&](const ModelTrack* inTrack) {
            // Keeps the soloed tracks that no other soloed track feeds. With A feeding B, B
            // feeding the master and B soloed, all three show solo but A alone is kept, and B and
            // the master then show it again through A.
            return std::none_of(soloed.begin(), soloed.end(), [&](auto* t) { return mModel.Feeds(*t, *inTrack); });
        });
        // The master ends up here when it shows solo and no track feeding it does. It is dropped,
        // so its solo does not survive the reload.
        const bool isMasterOnItsOwn = std::erase(own, mModel.Find(mModel.masterID)) != 0;
        for (auto& track : mModel.tracks) track.hasOwnSolo = std::find(own.begin(), own.end(), &track) != own.end();
        for (ModelTrack* const track : soloed) EXPECT_TRUE(isMasterOnItsOwn || mModel.IsSolo(*track));
        mDocument->GetAudioTrackGroup()->UpdateForSoloStates();
    }
    void ChangeMute() {
        ModelTrack& track = RandomTrack();
        track.isMute = !track.isMute;
        track.track->SetMute(track.isMute);
    }

    // The sole source of chance, so an added or dropped draw shifts everything that follows in a
    // session.
    std::mt19937 mRandom;
    const AudioSourceSequence::Ptr mAudio;
    const MultitrackSequence::Ptr mDocument;
    Model mModel;
    ModelTrack mRemoved{};  ///< the last one that an undo could bring back
    std::vector<std::string> mHeard;
};

TEST(MultitrackEditing, KeepsStepWithAPlainModel) {
    // Declared first and so destroyed last, after every session.
    test::DocumentStore store;
    for (unsigned seed = 1; seed <= 12; ++seed) {
        EditingSession session(seed);
        // Once the two sides differ, later steps would fail as a consequence, so the first failure
        // ends the run. It also keeps later seeds from taking any step. A clean run takes 12 times
        // 250, or 3000 steps.
        for (int step = 0; step < 250 && !testing::Test::HasFailure(); ++step) {
            SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
            session.Step();
        }
    }
}

}  // namespace
