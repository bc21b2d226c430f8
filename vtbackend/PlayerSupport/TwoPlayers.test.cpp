#include "support/SessionPlayer.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include <random>
#include <sstream>
#include <stdexcept>
#include <vector>

namespace vtb {
namespace {

/// An effect that starts when it likes to, and then tells how long it takes.
class Moody : public test::TestFilter {
public:
    static constexpr const char16_t* kID = u"Test.Moody";
    static inline bool sRefuses = false;

    Moody() : TestFilter(300) {}
    vidavad::UTF16String GetID() const override { return kID; }
    void Resume() override {
        if (sRefuses) throw std::runtime_error("No licence");
        SendLatencyChanged();
        TestFilter::Resume();
    }
};

/// Two windows with one session, and a user who never rests. He does something else with each --gtest_random_seed.
class TwoPlayersThreads : public test::SessionPlayer {
protected:
    static constexpr int kLength = 60000;

    TwoPlayersThreads() {
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(
            Moody::kID, u"Moody", [] { return boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>(new Moody); });
        for (int i = 0; i < 3; ++i) {
            mTracks.push_back(AddTrack());
            mClips.push_back(AddClip(mTracks[i], 5000 * i, kLength));
            racks.push_back(mTracks[i]->GetAudioFilterComponentRack());
            racks.push_back(mClips[i]->GetAudioFilterComponentRack());
        }
        for (int i = 0; i < 2; ++i) Open(i);
    }
    ~TwoPlayersThreads() override {
        mAnswers = false;
        Use({});
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(Moody::kID, {}, {});
    }

    void SpendAnHour() {
        mAnswers = true;
        for (int i = 0; i < 40; ++i) {
            try {
                const int which = Pick(2);
                if (Pick(5) == 0) Use(players[which]);
                Pick(2) == 0 ? Press(which) : Edit();
            } catch (const std::runtime_error&) {  // the effect's
            }
            if (Pick(3) == 0) Run(1000 * Pick(4), 500);
            store.Pump();
        }
        mAnswers = Moody::sRefuses = false;
    }

    std::shared_ptr<zedevirav::Player> players[2];  // the second one has the device
    std::vector<AudioFilterComponentRack::Ptr> racks;
    std::ostringstream diary;

private:
    int Pick(int inBelow) { return static_cast<int>(mRandom() % static_cast<unsigned>(inBelow)); }
    template <class T>
    const T& PickOf(const std::vector<T>& inAll) {
        return inAll[static_cast<std::size_t>(Pick(static_cast<int>(inAll.size())))];
    }

    /// Who hears that playback has stopped may do anything.
    void Open(int inWhich) {
        players[inWhich] = NewPlayerFactory::Create(session);
        players[inWhich]->GetMasterPlaybackStream()->GetStoppedSignal().connect([this](const auto&) {
            if (mAnswers && Pick(3) == 0) Press(Pick(2));
        });
        Use(players[inWhich]);
    }

    void Press(int inWhich) {
        const std::shared_ptr<zedevirav::Player> pressed = players[inWhich];
        const int button = Pick(12);
        diary << inWhich << ':' << button << ' ';
        switch (button) {
            case 0:
                return Open(inWhich);
            case 1:
                return pressed->StopSynchronous(true, true);
            case 2:
                return pressed->Pause();
            case 3:
                return pressed->Unpause();
            case 4:
                return pressed->StartScrubbing();
            case 5:
                return pressed->StopScrubbing();
            case 6:
                return pressed->SetInputMonitoring(Pick(2) == 0);
            case 7:
                return pressed->SetSelection(1000, 1000 + Pick(2) * 5000);
            case 8:
                return pressed->SetSpeed(Pick(2) == 0 ? 1.0f : -1.0f);
            case 9:
                return pressed->SetPosition(Pick(2 * kLength));
            default:
                return pressed->Play();
        }
    }

    void Edit() {
        const int edit = Pick(7);
        diary << "edit " << edit << ' ';
        const TrackPtr track = PickOf(mTracks);
        const auto rack = PickOf(racks);
        switch (edit) {
            case 0:
                Moody::sRefuses = !Moody::sRefuses;
                return;
            case 1:
                return rack->RemoveSlotEffect(1, nullptr, true);
            case 2:
                PickOf(mClips)->TrimEnd(Pick(2) == 0 ? -1000 : 500);
                return;
            case 3:
                return MoveClip(PickOf(mClips), track, Pick(20000));
            case 4: {
                const std::int32_t index = track->GetIndex();
                session->RemoveAudioTrack(index);
                if (Pick(2) == 0) Run(1000, 500);
                session->InsertAudioClipTrack(track, index, true);
                return;
            }
            case 5:
                return track->GetFaderComp()->SetParam(AudioFaderComponent::kVolume, Pick(2) == 0 ? 0.25f : 0.5f);
            default:
                rack->SetSlotEffect(1, Moody::kID, true, nullptr);
                rack->GetSlotVtComp(1)->SetParam(0, 0.5f);
        }
    }

    std::vector<TrackPtr> mTracks;
    std::vector<ClipPtr> mClips;
    bool mAnswers = false;
    std::minstd_rand mRandom{1u + static_cast<unsigned>(GTEST_FLAG_GET(random_seed))};
};

TEST_F(TwoPlayersThreads, EachPlaysTheSessionWhateverHappenedToTheOther) {
    for (int hour = 0; hour < 12 && !HasFailure(); ++hour) {
        SpendAnHour();
        SCOPED_TRACE(diary.str());
        for (const auto& each : players) {
            each->StopSynchronous(true, true);
            each->SetSpeed(1.0f);
            each->SetSelection(0, 0);
        }
        for (const auto& each : players) {
            Use(each);
            each->SetPosition(1000 * hour);
            each->Play();
            ExpectSession(3000);
            each->StopSynchronous(true, true);
        }
        diary.str({});
    }
}

TEST_F(TwoPlayersThreads, WhoPlaysWithoutTheDeviceTakesNothingAndBeginsWhenHeGetsIt) {
    for (const bool hasOther : {true, false}) {
        SCOPED_TRACE(hasOther);
        Use(hasOther ? players[1] : nullptr);
        players[0]->SetInputMonitoring(true);
        players[0]->Play();
        Use(players[1]);
        players[1]->Play();
        ExpectSession(3000);
        Use(players[0]);
        ExpectSession(3000);
    }
}

TEST_F(TwoPlayersThreads, TheInputIsHeardWithoutAnEffectThatRefuses) {
    for (const auto& rack : racks) rack->SetSlotEffect(1, Moody::kID, true, nullptr);
    for (const auto& each : players) each->SetInputMonitoring(true);
    Moody::sRefuses = true;
    EXPECT_NO_THROW(Use(players[0]));
    Moody::sRefuses = false;
    players[0]->Play();
    ExpectSession(3000);
}

}  // namespace
}  // namespace vtb
