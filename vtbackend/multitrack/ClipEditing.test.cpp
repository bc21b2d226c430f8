// Random editing of clips on a track, each step beside a plain model of what a clip is.
#include "support/Documents.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

using namespace vtb;
using test::Samples;

namespace {

// Clips begin at most 1600 samples into the document with their last sample, but repeated trimming
// can carry them past its end, which CheckSound expects to be silent.
constexpr std::int64_t kDocumentLength = 2000;
// Cannot clash with a clip, as the numbers count up from 0.
constexpr int kNobody = -1;

struct Range {
    std::int64_t start = 0, end = 0;
    bool operator==(const Range&) const = default;
    bool IsEmpty() const { return start == end; }
};

// The start and end are times on the track and inPoint is a position in the document. Fades are
// counted from the start of the clip, so trimming there shifts them even when they stay put on the
// track.
struct Model {
    std::int64_t start = 0, end = 0, inPoint = 0;
    Range fadeIn, fadeOut;
    std::map<int, Range> stackFadeIns, stackFadeOuts;  // by neighbour
    int head = kNobody, tail = kNobody;
    bool isOnTrack = false;

    std::int64_t GetDuration() const { return end - start; }
    // Gives pointers to the maps in this model, so that loops over both kinds of fade change them
    // in place.
    auto GetStackFades() { return std::array{&stackFadeIns, &stackFadeOuts}; }
};

// Each step changes a real clip and its model side by side, and notes the signals that the change
// should send. Check then compares all clips with their models, not only the one that was edited,
// so side effects on others show up too.
class ClipEditing : public testing::TestWithParam<unsigned> {
protected:
    struct Entry {
        AudioSourceSequenceClip::Ptr clip;
        Model model;
        std::string expected, heard;  // signals, a letter each
        // Declared last and so destroyed first: the slots write to heard and have to be gone
        // before it is.
        std::vector<boost::signals2::scoped_connection> connections;
    };

    // Both bounds can be drawn.
    std::int64_t Random(std::int64_t inFrom, std::int64_t inTo) {
        return std::uniform_int_distribution<std::int64_t>(inFrom, inTo)(mRandom);
    }
    // Picks by position, because destroyed clips leave gaps in the numbers. There must be at least
    // one clip.
    int PickClip() { return std::next(mClips.begin(), Random(0, static_cast<std::int64_t>(mClips.size()) - 1))->first; }
    // A fade-in begins at 0 and a fade-out ends at the duration. A length of 0 gives an empty fade
    // at that edge; in a clip of 300 that is 0 to 0 or 300 to 300.
    Range PickFade(const Model& inModel, bool inAtStart) {
        const std::int64_t length = Random(0, inModel.GetDuration());
        return inAtStart ? Range{0, length} : Range{inModel.GetDuration() - length, inModel.GetDuration()};
    }

    // ---- Steps: the clip, the model, and the signals that are due

    void Create() {
        const std::int64_t start = Random(0, 3000), length = Random(100, 600), inPoint = Random(0, 1000);
        Model model;
        model.start = start;
        model.end = start + length;
        model.inPoint = inPoint;
        // A new clip has an empty fade-out that sits at its end, not at 0.
        model.fadeOut = {length, length};
        Adopt(
            AudioSourceSequenceClip::CreateClip(start, start + length, inPoint, mDocument->GetAudioFormat(), mDocument),
            std::move(model));
    }

    // The copy is expected off the track, without stack fades and without crossfade neighbours.
    void Copy(const Entry& inEntry) {
        Model model = inEntry.model;
        model.stackFadeIns.clear();
        model.stackFadeOuts.clear();
        // On a side where the original had a crossfade neighbour, the copy's fade is empty. A
        // fade-in loses its end and a fade-out its start, so each stays at its own edge.
        if (model.head != kNobody) model.fadeIn.end = model.fadeIn.start;
        if (model.tail != kNobody) model.fadeOut.start = model.fadeOut.end;
        model.head = model.tail = kNobody;
        model.isOnTrack = false;
        const Clip::Ptr copy = inEntry.clip->CloneClip(false);
        Adopt(dynamic_cast<AudioSourceSequenceClip*>(copy.get()), std::move(model));
    }

    void Destroy(int inID) {
        const auto found = mClips.find(inID);
        // Otherwise the track would still hold the clip after the entry is erased.
        if (found->second.model.isOnTrack) mTrack->RemoveClip(found->second.clip);
        mClips.erase(found);
        mStore.Pump();  // its neighbours tell of fades that end with it
        for (auto& [id, entry] : mClips) {
            std::size_t ended = 0;
            for (auto* const fades : entry.model.GetStackFades()) ended += fades->erase(inID);
            // One signal per neighbour, even when it had both a fade-in and a fade-out with the
            // clip. Crossfade links below end without a signal.
            if (ended > 0) entry.expected += "F";
            if (entry.model.head == inID) entry.model.head = kNobody;
            if (entry.model.tail == inID) entry.model.tail = kNobody;
        }
    }

    // Adds no letters to expected, so joining or leaving the track must not send any of the
    // signals listened to.
    void PutOnTrackOrTakeOff(Entry& ioEntry) {
        if (ioEntry.model.isOnTrack)
            EXPECT_TRUE(mTrack->RemoveClip(ioEntry.clip));
        else
            mTrack->AddClip(ioEntry.clip);
        ioEntry.model.isOnTrack = !ioEntry.model.isOnTrack;
    }

    void Move(Entry& ioEntry) {
        // The shift is the old start minus the new one. From 500 to 700 it is -200, and
        // subtracting that gives 700.
        const std::int64_t start = Random(0, 3000), shift = ioEntry.model.start - start;
        ioEntry.model.start -= shift;
        ioEntry.model.end -= shift;
        // Due even when the new start happens to equal the old one.
        ioEntry.expected += "pC";
        if (ioEntry.model.isOnTrack) {
            mTrack->MoveClip(ioEntry.clip, start);
            return;
        }
        ioEntry.clip->MoveTo(start);  // with the fades of neighbours
        // These fades keep their place on the track. When the clip goes 200 later, one at 50 to
        // 100 within it becomes -150 to -100. A move through the track, above, leaves them as they
        // are within the clip.
        for (auto* const fades : ioEntry.model.GetStackFades())
            for (auto& [neighbour, fade] : *fades) fade = {fade.start + shift, fade.end + shift};
    }

    void TrimStart(Entry& ioEntry) {
        Model& model = ioEntry.model;
        // A negative amount extends the clip, but never past the beginning of the document: with
        // an in-point of 30 the least is -30. Cutting at most half keeps the duration at 1 or
        // more, which CheckSound needs.
        const std::int64_t amount = Random(std::max<std::int64_t>(-100, -model.inPoint), model.GetDuration() / 2);
        const bool adjust = Random(0, 1) == 1;
        const bool wasOnTrack = model.isOnTrack;  // which files its clips by their starts
        if (wasOnTrack) PutOnTrackOrTakeOff(ioEntry);
        ioEntry.clip->TrimStart(amount, adjust);
        if (wasOnTrack) PutOnTrackOrTakeOff(ioEntry);

        // With 50 cut off, a fade at 20 to 80 becomes -30 to 30. With 100 cut off it has ended and
        // becomes 0 to 0.
        const auto cut = [amount](const auto& inFade) {  // it keeps its place, unless it has ended
            auto fade = inFade;
            fade.start -= amount;
            fade.end -= amount;
            if (fade.end <= 0) fade.start = fade.end = 0;
            return fade;
        };
        model.start += amount;
        model.inPoint += amount;
        // Stack fades follow the trim whether or not the clip's own fades are adjusted.
        for (auto* const fades : model.GetStackFades())
            for (auto& [neighbour, fade] : *fades) fade = cut(fade);
        if (adjust) {
            // An empty fade-in is first set to the new start, so that it comes out as 0 to 0.
            // Shifted from 0 by an amount of -40 it would land at 40 to 40.
            model.fadeIn = cut(model.fadeIn.IsEmpty() ? decltype(model.fadeIn){amount, amount} : model.fadeIn);
            // When the clip is extended, a fade-in stretches to the new start: 0 to 80 with an
            // amount of -40 is shifted to 40 to 120 and ends up as 0 to 120.
            model.fadeIn.start = std::min<std::int64_t>(model.fadeIn.start, 0);
            model.fadeOut = cut(model.fadeOut);
        }
        // The start and the in-point are each followed by a change signal, the first with the time
        // flag set, and then comes the trim. Fade signals are due only when the fades are
        // adjusted.
        ioEntry.expected += adjust ? "sCictIO" : "sCict";
    }

    // The clip can stay on the track here, since its start does not change.
    void TrimEnd(Entry& ioEntry) {
        Model& model = ioEntry.model;
        const std::int64_t amount = Random(-model.GetDuration() / 2, 100);
        const bool adjust = Random(0, 1) == 1;
        ioEntry.clip->TrimEnd(amount, adjust);
        model.end += amount;
        const std::int64_t length = model.GetDuration();
        if (adjust) {
            // Both fades are held within the new length, and a fade-out reaches to the new end.
            // Going from 400 to 300, a fade-in of 0 to 350 ends at 300, and a fade-out of 250 to
            // 400 becomes 250 to 300. Extended by 50 instead, that fade-out becomes 250 to 450.
            model.fadeIn.end = std::min(model.fadeIn.end, length);
            model.fadeOut = {model.fadeOut.IsEmpty() ? length : std::min(model.fadeOut.start, length), length};
        }
        ioEntry.expected += adjust ? "eCtIO" : "eCt";
    }

    void Fade(Entry& ioEntry) {
        ioEntry.model.fadeIn = PickFade(ioEntry.model, true);
        ioEntry.model.fadeOut = PickFade(ioEntry.model, false);
        ioEntry.clip->SetFadeInParams(MakeParameters(ioEntry.model.fadeIn, true));
        ioEntry.clip->SetFadeOutParams(MakeParameters(ioEntry.model.fadeOut, false));
        // One signal for each call, even when the new range equals the old one.
        ioEntry.expected += "IO";
    }

    // The neighbour can be the clip itself, as Step draws the two independently.
    void StackFade(Entry& ioEntry, int inNeighbour) {
        const AudioClip::Ptr neighbour = mClips.at(inNeighbour).clip;
        const bool isIn = Random(0, 1) == 1, removes = Random(0, 2) == 0;
        auto& fades = isIn ? ioEntry.model.stackFadeIns : ioEntry.model.stackFadeOuts;
        // Has to be read before the map is changed, as the signals depend on it.
        const bool wasThere = fades.contains(inNeighbour);
        if (removes) {
            fades.erase(inNeighbour);
            if (isIn)
                ioEntry.clip->RemoveStackFadeInParams(neighbour);
            else
                ioEntry.clip->RemoveStackFadeOutParams(neighbour);
        } else {
            const Range fade = PickFade(ioEntry.model, isIn);
            fades[inNeighbour] = fade;
            if (isIn)
                ioEntry.clip->SetStackFadeInParams(neighbour, MakeParameters(fade, isIn));
            else
                ioEntry.clip->SetStackFadeOutParams(neighbour, MakeParameters(fade, isIn));
        }
        // Due when a fade that was there is removed, or one that was not there is added. Replacing
        // a fade or removing a missing one is silent.
        if (wasThere == removes) ioEntry.expected += "Fc";
    }

    // Sets just these two ends. A former partner keeps its own link: if 3 led to 5 and now leads
    // to 7, the head of 5 is still 3. No signals are due.
    void Crossfade(int inID, int inNext) {
        if (inID == inNext) return;
        Entry &left = mClips.at(inID), &right = mClips.at(inNext);
        left.clip->SetTailCrossfadeClip(right.clip);
        right.clip->SetHeadCrossfadeClip(left.clip);
        left.model.tail = inNext;
        right.model.head = inID;
    }

    void Step() {
        // Keeps enough clips around to act as neighbours, and makes sure that PickClip has
        // something to pick.
        if (mClips.size() < 3) return Create();
        const int id = PickClip(), other = PickClip();
        Entry& entry = mClips.at(id);
        // Three of the twelve draws fall to the default, so stack fades are edited most often.
        switch (Random(0, 11)) {
            case 0:
                return Create();
            case 1:
                return Copy(entry);
            case 2:
                return Destroy(id);
            case 3:
                return PutOnTrackOrTakeOff(entry);
            case 4:
                return Move(entry);
            case 5:
                return TrimStart(entry);
            case 6:
                return TrimEnd(entry);
            case 7:
                return Fade(entry);
            case 8:
                return Crossfade(id, other);
            default:
                return StackFade(entry, other);
        }
    }

    // ---- Comparison

    void Check() {
        // Starts at 0, which is what an empty track has to report.
        std::int64_t duration = 0;
        std::size_t count = 0;
        for (auto& [id, entry] : mClips) {
            CheckClip(id, entry);
            if (!entry.model.isOnTrack) continue;
            duration = std::max(duration, entry.model.end);
            ++count;
        }
        EXPECT_EQ(mTrack->GetDuration(), duration);
        EXPECT_EQ(mTrack->Count(), count);
        std::vector<AudioClip::Ptr> clips;
        mTrack->GetAudioClips(clips);
        EXPECT_TRUE(std::is_sorted(clips.begin(), clips.end(), LessByStartTime));
    }

    void CheckClip(int inID, Entry& ioEntry) {
        const AudioClip& clip = *ioEntry.clip;
        Model& model = ioEntry.model;
        EXPECT_EQ((Range{clip.GetStartTime(), clip.GetEndTime()}), (Range{model.start, model.end})) << inID;
        EXPECT_EQ(clip.GetContentInPoint(), model.inPoint) << inID;
        EXPECT_EQ(GetRange(clip.GetFadeInParams()), model.fadeIn) << inID;
        EXPECT_EQ(GetRange(clip.GetFadeOutParams()), model.fadeOut) << inID;
        EXPECT_EQ(clip.GetHeadCrossfadeClip(), Find(model.head)) << inID;
        EXPECT_EQ(clip.GetTailCrossfadeClip(), Find(model.tail)) << inID;
        EXPECT_EQ(mTrack->FindClip(ioEntry.clip), model.isOnTrack) << inID;
        // Asks about every clip, the clip itself included. Where there is no fade, the call has to
        // return false and leave the range at 0 to 0.
        for (const auto& [neighbour, entry] : mClips) {
            FadeParameters fadeIn, fadeOut;
            EXPECT_EQ(clip.GetStackFadeInParams(entry.clip, fadeIn), model.stackFadeIns.contains(neighbour)) << inID;
            EXPECT_EQ(clip.GetStackFadeOutParams(entry.clip, fadeOut), model.stackFadeOuts.contains(neighbour)) << inID;
            EXPECT_EQ(GetRange(fadeIn), FindRange(model.stackFadeIns, neighbour)) << inID;
            EXPECT_EQ(GetRange(fadeOut), FindRange(model.stackFadeOuts, neighbour)) << inID;
        }
        // Comparing the strings finds signals that are missing, doubled or out of order. For a
        // clip that the step should not affect, expected is empty and a single letter fails.
        EXPECT_EQ(ioEntry.heard, ioEntry.expected) << inID;
        ioEntry.heard.clear();
        ioEntry.expected.clear();
        CheckSound(ioEntry);
    }

    void CheckSound(const Entry& inEntry) {
        const std::int64_t position = Random(0, inEntry.model.GetDuration() - 1);
        // A read that writes nothing leaves this value, so silence past the end of the document
        // has to be written as 0.
        float sample = 77.0f;
        float* const buffers[] = {&sample};
        inEntry.clip->ReadAudioData(position, 1, buffers, 1);
        // An in-point of 1900 and a position of 150 give 2050, which is past the end and expected
        // silent. The plain sample is expected even inside a fade, so reading a clip must not
        // apply its fades.
        const std::int64_t source = inEntry.model.inPoint + position;
        EXPECT_NEAR(sample, source < kDocumentLength ? mAudio[static_cast<std::size_t>(source)] : 0.0f, 1e-4f);
    }

    static Range FindRange(const std::map<int, Range>& inFades, int inNeighbour) {
        const auto found = inFades.find(inNeighbour);
        return found == inFades.end() ? Range() : found->second;
    }
    // Throws for a number that is gone, so Destroy has to reset the links that lead to it.
    AudioClip::Ptr Find(int inID) const { return inID == kNobody ? nullptr : mClips.at(inID).clip; }
    static Range GetRange(const FadeParameters& inFade) { return {inFade.start, inFade.end}; }
    static FadeParameters MakeParameters(const Range& inRange, bool inFadeIn) {
        return {.start = inRange.start, .end = inRange.end, .fadeIn = inFadeIn};
    }

    void Adopt(const AudioSourceSequenceClip::Ptr& inClip, Model inModel) {
        // References into a std::map hold while others are added or erased, so the slots below can
        // keep one to this entry.
        Entry& entry = mClips[mNextID++];
        entry.clip = inClip;
        entry.model = std::move(inModel);
        const auto hear = [&entry](auto& ioSignal, char inLetter) {
            entry.connections.emplace_back(
                ioSignal.connect([&entry, inLetter](const auto&...) { entry.heard += inLetter; }));
        };
        hear(inClip->GetClipStartTimeChangedSignal(), 's');
        hear(inClip->GetClipEndTimeChangedSignal(), 'e');
        hear(inClip->GetClipPositionChangedSignal(), 'p');
        hear(inClip->GetClipInPointChangedSignal(), 'i');
        hear(inClip->GetClipTrimmedSignal(), 't');
        hear(inClip->GetFadeInChangedSignal(), 'I');
        hear(inClip->GetFadeOutChangedSignal(), 'O');
        hear(inClip->GetFadesChangedSignal(), 'F');
        // This signal also says whether times changed, so it has a slot of its own that tells the
        // two cases apart by letter.
        entry.connections.emplace_back(inClip->GetClipChangedSignal().connect(
            [&entry](const auto&, bool inTimeChanged) { entry.heard += inTimeChanged ? 'C' : 'c'; }));
    }

    // Members are made in this order and destroyed in reverse. The document is built from the
    // audio above it, and the clips end before the track, the document and the store.
    test::DocumentStore mStore;
    const Samples mAudio = test::MakeNoise(kDocumentLength);
    const AudioSourceSequence::Ptr mDocument = test::MakeDocument({mAudio});
    const AudioClipTrack::Ptr mTrack =
        AudioClipTrack::Create(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000), u"");
    std::map<int, Entry> mClips;
    int mNextID = 0;
    std::mt19937 mRandom{GetParam()};
};

TEST_P(ClipEditing, AgreesWithThePlainModel) {
    // Stops at the first step that fails, since clip and model have parted there and later
    // differences would only follow from it.
    for (int step = 0; step < 400 && !HasFailure(); ++step) {
        SCOPED_TRACE(step);
        Step();
        Check();
    }
}

// The upper bound is left out, so the seeds are 1 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, ClipEditing, testing::Range(1u, 6u));

}  // namespace
