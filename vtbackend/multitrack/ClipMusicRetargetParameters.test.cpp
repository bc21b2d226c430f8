/*
 * Checks that retarget settings, analysis and results survive being stored in a clip, that copies
 * share one analysis for as long as a clip names it, and that the readiness questions answer by a
 * table of cases. A last test stores the keyframes of a clip's volume component and reads them
 * back, first intact and then with a damaged entry.
 */
#include "vtbackend/multitrack/ClipMusicRetargetParameters.h"

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioClipUtils.h"

#include <gmock/gmock.h>
#include <boost/make_shared.hpp>

using namespace vtb;
using Parameters = ClipMusicRetargetParameters;

namespace {

// A fake analysis whose validity the test chooses.
class Analysis : public vtc::components::MusicRetargetData {
public:
    explicit Analysis(bool inValid) : mValid(inValid) {}
    bool IsValid() const override { return mValid; }

private:
    const bool mValid;
};

TEST(MusicRetargeting, KeepsItsParametersInTheClip) {
    const Clip::Ptr clip(new Clip);
    EXPECT_EQ(Parameters::GetClipMusicRetargetParameters(clip), Parameters());
    vidavad::proplist::PropList list;
    // The key is spelled out instead of taken from RetargetParameterKeys, so renaming this stored
    // key breaks the test. The twelve other fields are absent and have to keep their defaults.
    list.SetValue("MinimumLoopBeats", std::uint32_t{4});
    clip->SetProperty(kMusicRetargetParametersProperty, list);
    Parameters expected;
    expected.minimumLoopBeats = 4;
    EXPECT_EQ(Parameters::GetClipMusicRetargetParameters(clip), expected);

    // Each value differs from its default, so a field missing from either direction of the storing
    // would show. Thirds and sevenths have no finite binary form, so ratios stored as floating
    // point would not come back exactly.
    const Parameters all{false, false, true, 3, 0.5f, 0.25f, 2.0f, 0.75f, true, true, {3, 7}, {-5, 2}, {1, 3}};
    Parameters::SetClipMusicRetargetParameters(all, clip);
    EXPECT_EQ(Parameters::GetClipMusicRetargetParameters(clip), all);
}

TEST(MusicRetargeting, KnowsWhatItCanWorkWith) {
    // The order counts: whatever comes after kNull gets an Analysis object below.
    enum Data { kNone, kNull, kInvalid, kValid };
    struct Case {
        int sourceDuration;
        Data data;
        bool hasResults;
        bool isReady, isRetargetedOrReady;
    } const cases[] = {
        {-1, kNone, false, false, true},  // nothing speaks against it
        {-1, kNull, false, true, true},    {-1, kValid, false, true, true},  {-1, kInvalid, false, false, false},
        {-1, kInvalid, true, false, true}, {0, kValid, false, false, false}, {0, kValid, true, false, true},
    };
    // Each case has a fresh clip, so no id or result carries over from the one before. Case {0,
    // kValid, true}: the duration of 0 makes the analysis count as invalid, so the clip is not
    // ready, but its results make the second answer true.
    for (const Case& c : cases) {
        const Clip::Ptr clip(new Clip);
        Parameters parameters;
        parameters.sourceClipDuration = c.sourceDuration;
        const auto isReady = [&](bool inEnabled) {
            parameters.musicRetargetingEnabled = inEnabled;
            // The parameters are written anew on each call, so one clip can be asked with
            // retargeting on and off while analysis and results stay.
            Parameters::SetClipMusicRetargetParameters(parameters, clip);
            return std::pair(Parameters::IsReadyForRetargeting(clip),
                             Parameters::IsRetargetedOrReadyForRetargeting(clip));
        };
        if (c.data == kNull) Parameters::SetClipMusicRetargetData(nullptr, clip);
        if (c.data > kNull) Parameters::SetClipMusicRetargetData(new Analysis(c.data == kValid), clip);
        if (c.hasResults)
            Parameters::SetMusicRetargetResults(clip, boost::make_shared<vtc::components::MusicRetargetResults>());
        EXPECT_EQ(isReady(true), std::pair(c.isReady, c.isRetargetedOrReady)) << c.data << c.sourceDuration;
        EXPECT_EQ(isReady(false), std::pair(false, false));
    }
}

TEST(MusicRetargeting, SharesItsAnalysisAmongCopies) {
    const Clip::Ptr clip(new Clip), copy(new Clip);
    EXPECT_FALSE(Parameters::RemoveClipMusicRetargetData(clip));
    Parameters::SetClipMusicRetargetData(new Analysis(false), clip);
    bool isThere = false;
    const auto key = vtc::components::kMusicRetargetResultsProperty;
    // The results property carries the id, so from here on both clips name the same analysis.
    copy->SetProperty(key, clip->GetProperty(key, isThere));
    const Parameters::DataPtr better(new Analysis(true));
    // Reuses the id that clip has, so the copy sees the new object though it was not touched.
    Parameters::SetClipMusicRetargetData(better, clip);
    EXPECT_EQ(Parameters::GetClipMusicRetargetData(copy), better);

    const auto results = boost::make_shared<vtc::components::MusicRetargetResults>();
    results->segments = {{0, 100}, {500, 700}};
    Parameters::SetMusicRetargetResults(clip, results);
    EXPECT_EQ(*Parameters::GetMusicRetargetResults(clip), *results);
    EXPECT_TRUE(Parameters::RemoveMusicRetargetResults(clip));
    EXPECT_FALSE(Parameters::RemoveMusicRetargetResults(clip));
    // Still true after the results have gone: removing them leaves the id in the same property.
    EXPECT_TRUE(Parameters::RemoveClipMusicRetargetData(clip));
    EXPECT_FALSE(Parameters::GetClipMusicRetargetData(copy));
}

TEST(MusicRetargeting, LetsGoOfAnAnalysisWithTheLastClipThatNamesIt) {
    bool isGone = false;
    // Reports its own destruction, which shows when the cache lets go.
    struct Large : Analysis {
        explicit Large(bool& outIsGone) : Analysis(true), isGone(outIsGone) {}
        ~Large() override { isGone = true; }
        bool& isGone;
    };
    Clip::Ptr clip(new Clip), copy(new Clip);
    Parameters::SetClipMusicRetargetData(new Large(isGone), clip);
    bool isThere = false;
    const auto key = vtc::components::kMusicRetargetResultsProperty;
    copy->SetProperty(key, clip->GetProperty(key, isThere));
    // The copy still names the id, so the analysis has to outlive the first clip.
    clip.reset();
    EXPECT_FALSE(isGone);
    copy.reset();
    EXPECT_TRUE(isGone);
}

TEST(ClipKeyframeSnapshot, BringsTheKeyframesBack) {
    const AudioClip::Ptr clip(new AudioClip);
    clip->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
    const auto volume = clip->GetVolumeComponent();
    volume->SetGuid(vidavad::utility::Guid::CreateUnique());
    vtc::KeyframeSet keyframes{{0.25f, 10, true, false}, {0.5f, 20, false, false}};
    volume->GetAudioParameterList()->GetKeyframeContainer(0)->SetKeyframes(keyframes, true);

    std::vector<ComponentKeyframeInfo> infos;
    AudioClipUtils::IterateOverClipComponents(clip, [&](const auto& inComponent, std::uint32_t inIndex, auto& inSet) {
        AudioClipUtils::GetComponentsKeyframesInfo(inComponent, inIndex, inSet, infos);
    });
    // One entry, since just the volume component has been given keyframes.
    ASSERT_EQ(infos.size(), 1u);
    AudioClipUtils::SetClipComponentInfos(infos, clip);
    const auto read = AudioClipUtils::GetClipComponentInfos(clip);
    ASSERT_EQ(read.size(), 1u);
    EXPECT_EQ(read[0].componentID, volume->GetGuid());
    EXPECT_EQ(read[0].parameterIndex, 0u);
    // The loop below checks just the expected end, so unequal sizes have to stop the test here.
    ASSERT_EQ(read[0].keyframes.size(), 2u);
    for (auto expected = keyframes.begin(), found = read[0].keyframes.begin(); expected != keyframes.end();
         ++expected, ++found) {
        EXPECT_EQ(found->value, expected->value);
        EXPECT_EQ(found->position, expected->position);
        EXPECT_EQ(found->hold, expected->hold);
    }

    // A damaged entry loses its keyframes and nothing else.
    const auto key = vidavad::utility::ImmutableString::CreateStatic("ClipRetargetSourceSettings");
    bool isThere = false;
    vidavad::proplist::PropList stored = clip->GetProperty(key, isThere);
    const std::string entry = "Component_" + volume->GetGuid().AsUTF8String() + "0";
    // Leaves one position for two keyframes, so they can no longer be put together.
    stored.GetSubList("ComponentKeyframeInfoKey")
        ->GetSubList(entry)
        ->SetValue("ComponentKeyframeSamplesKey", std::vector<std::int64_t>{10});
    // stored is a copy, so the damage reaches the clip through this call.
    clip->SetProperty(key, stored);
    const auto damaged = AudioClipUtils::GetClipComponentInfos(clip);
    ASSERT_EQ(damaged.size(), 1u);
    EXPECT_EQ(damaged[0].componentID, volume->GetGuid());
    EXPECT_TRUE(damaged[0].keyframes.empty());
}

}  // namespace
