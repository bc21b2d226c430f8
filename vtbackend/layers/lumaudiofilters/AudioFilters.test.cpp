/*
 * Runs the built-in effects and the proxy through the interface that a host uses: made by id,
 * given a layout, resumed and then fed with blocks. MakeFilter does the preparation, and Render
 * cuts audio into uneven blocks, so that state carried from one block to the next is tested as
 * well. Effects refuse new buses while they run, so layouts are set before Resume or after
 * Suspend. The tests judge the result by exact equality, by peaks once the sound has settled, or
 * by the differences between neighbouring samples, where a click would show.
 */
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"
#include "vtbackend/layers/lumaudiofilters/Amplify.h"
#include "vtbackend/layers/lumaudiofilters/HardLimiter.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

namespace lumaudiofilters {
namespace {

using lumaudiofilterhost::AudioFilter;
using lumaudiofilterhost::AudioFilterProxy;
using FilterPtr = boost::intrusive_ptr<AudioFilter>;
using Audio = std::vector<std::vector<float>>;

// Gives back a running effect at 48 kHz with the same layout on both sides. The layout has to come
// before Resume, since a running effect refuses it.
FilterPtr MakeFilter(const char16_t* inID, std::uint32_t inChannels = 2) {
    FilterPtr filter = lumaudiofilterhost::utility::CreateAudioFilter(inID);
    const auto layout = zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(inChannels);
    filter->SetSampleRate(48000.0f);
    EXPECT_TRUE(filter->RequestIOConfiguration({layout}, {layout}));
    filter->Resume();
    return filter;
}

/// Processes in blocks of changing lengths.
Audio Render(AudioFilter& ioFilter, const Audio& inAudio) {
    Audio result(inAudio.size(), std::vector<float>(inAudio[0].size()));
    // One round takes 910 frames. The block of a single sample is the shortest a ramp or a filter
    // can meet.
    const std::int32_t lengths[] = {512, 1, 64, 333};
    std::size_t position = 0;
    for (int block = 0; position < inAudio[0].size(); ++block) {
        const std::int32_t count =
            std::min(lengths[block % 4], static_cast<std::int32_t>(inAudio[0].size() - position));
        std::vector<float*> inputs, outputs;
        for (std::size_t c = 0; c < inAudio.size(); ++c) {
            // The cast just lets inputs and outputs share a vector type; the callee sees the
            // inputs as const.
            inputs.push_back(const_cast<float*>(inAudio[c].data()) + position);
            outputs.push_back(result[c].data() + position);
        }
        lumaudiofilterhost::AudioFilter::SilentChannels silent;
        ioFilter.ProcessWithMapping(inputs.data(), outputs.data(), count, silent);
        position += static_cast<std::size_t>(count);
    }
    return result;
}

// The default length is one second, so a frequency in whole hertz ends on a full period.
std::vector<float> MakeSine(double inFrequency, float inLevel, std::size_t inFrames = 48000) {
    std::vector<float> sine(inFrames);
    for (std::size_t i = 0; i < inFrames; ++i)
        sine[i] = inLevel * static_cast<float>(std::sin(2.0 * std::numbers::pi * inFrequency * i / 48000.0));
    return sine;
}

// Skips what lies before inFrom, such as the onset of a filter. A NaN does not raise the peak,
// since std::max compares it as not larger, so tests for damaged audio need a check of their own.
float GetPeak(const std::vector<float>& inAudio, std::size_t inFrom = 0) {
    float peak = 0.0f;
    for (std::size_t i = inFrom; i < inAudio.size(); ++i) peak = std::max(peak, std::fabs(inAudio[i]));
    return peak;
}

// Takes the value in the unit that the parameter shows, such as dB or Hz, and converts it to the
// normalized one that SetParameter expects.
void SetDisplayed(AudioFilter& ioFilter, std::uint32_t inIndex, float inValue) {
    ioFilter.SetParameter(inIndex, ioFilter.GetParameterInfo(inIndex)->GetNormalizedValue(inValue));
}

TEST(BuiltInEffects, ChangeNothingByThemselves) {
    const Audio audio = {MakeSine(440.0, 0.7f, 5000), MakeSine(997.0, 0.3f, 5000)};
    // The comparison is exact, so even a rounding error in the default settings would fail. The
    // limiter is not in the list because it delays the audio.
    for (const char16_t* id : {kAmplifyID, kParametricEQID}) EXPECT_EQ(Render(*MakeFilter(id), audio), audio);
}

TEST(Amplify, HasOneGainForEachChannel) {
    const FilterPtr filter = MakeFilter(kAmplifyID, 6);
    // Six gains and the two parameters in front of them.
    EXPECT_EQ(filter->GetParameterCount(), 8u);
    // The range from -96 to 48 dB spans 144 dB, so 6.0206 dB lies at about 0.7085. It doubles the
    // level, from 0.25 to 0.5.
    filter->SetParameter(Amplify::kFirstGain + 1, (6.0206f + 96.0f) / 144.0f);
    // Takes over the new gain at once. Without it, the 100 frames would be one block with a ramp,
    // and sample 50 would be in the middle of it.
    filter->Resume();
    const Audio result = Render(*filter, Audio(6, std::vector<float>(100, 0.25f)));
    EXPECT_EQ(result[0][50], 0.25f);
    EXPECT_NEAR(result[1][50], 0.5f, 1e-4f);
}

TEST(BuiltInEffects, ShowTheLowestValueForOneThatIsNoNumber) {
    const FilterPtr equalizer = MakeFilter(kParametricEQID);
    for (const std::uint32_t index : {ParametricEQ::kType, ParametricEQ::kGain}) {
        const auto parameter = equalizer->GetParameterInfo(index);
        // 0 is the low end of the normalized range, so its text is the one a NaN has to show.
        EXPECT_EQ(parameter->GetText(std::numeric_limits<float>::quiet_NaN()), parameter->GetText(0.0f));
    }
}

TEST(ParametricEQ, BandsActWhereTheyAreSet) {
    // The expected value is the ratio of output to input peak: 2 stands for the band's full 6.0206
    // dB, 1 for untouched and 0 for removed.
    const struct {
        ParametricEQ::BandType type;
        double frequency;
        float expected;
    } cases[] = {{ParametricEQ::kBell, 1000.0, 2.0f},       {ParametricEQ::kBell, 60.0, 1.0f},
                 {ParametricEQ::kLowShelf, 40.0, 2.0f},     {ParametricEQ::kLowShelf, 15000.0, 1.0f},
                 {ParametricEQ::kHighShelf, 15000.0, 2.0f}, {ParametricEQ::kHighShelf, 40.0, 1.0f},
                 {ParametricEQ::kLowPass, 10000.0, 0.0f},   {ParametricEQ::kHighPass, 40.0, 0.0f},
                 {ParametricEQ::kNotch, 1000.0, 0.0f},      {ParametricEQ::kNotch, 40.0, 1.0f}};
    for (const auto& c : cases) {
        // A new filter for each case, so that no setting or filter state is left from the one
        // before.
        const FilterPtr filter = MakeFilter(kParametricEQID, 1);
        SetDisplayed(*filter, ParametricEQ::GetIndex(2, ParametricEQ::kType), static_cast<float>(c.type));
        SetDisplayed(*filter, ParametricEQ::GetIndex(2, ParametricEQ::kFrequency), 1000.0f);
        // The gain is set for each type, also where it has no say: the notch still passes 40 Hz at
        // a ratio of 1.
        SetDisplayed(*filter, ParametricEQ::GetIndex(2, ParametricEQ::kGain), 6.0206f);
        const Audio result = Render(*filter, {MakeSine(c.frequency, 0.25f)});
        // Measures the second half of the second, when the onset of the filter has died away.
        EXPECT_NEAR(GetPeak(result[0], 24000) / 0.25f, c.expected, 0.03f) << c.type << " at " << c.frequency;
    }
}

TEST(ParametricEQ, ABandComesAndGoesWithoutAClick) {
    // 48000 samples hold 100 whole periods, so renders of it put end to end form one unbroken
    // sine, and a bend at a seam comes from the filter.
    const std::vector<float> sine = MakeSine(100.0, 0.5f);
    for (const auto type : {ParametricEQ::kBell, ParametricEQ::kHighShelf, ParametricEQ::kLowPass}) {
        const FilterPtr filter = MakeFilter(kParametricEQID, 1);
        SetDisplayed(*filter, ParametricEQ::GetIndex(0, ParametricEQ::kGain), 6.0f);  // a band in front of it
        SetDisplayed(*filter, ParametricEQ::GetIndex(1, ParametricEQ::kType), static_cast<float>(type));
        SetDisplayed(*filter, ParametricEQ::GetIndex(1, ParametricEQ::kFrequency), 100.0f);
        SetDisplayed(*filter, ParametricEQ::GetIndex(1, ParametricEQ::kGain), 12.0f);
        std::vector<float> result = Render(*filter, {sine})[0];
        // Switches the band off and on, moves it and changes its type. The filter is not resumed
        // in between, so each change meets a running sound.
        const std::pair<ParametricEQ::BandParameter, float> changes[] = {
            {ParametricEQ::kOn, 0.0f},
            {ParametricEQ::kOn, 1.0f},
            {ParametricEQ::kFrequency, 2000.0f},
            {ParametricEQ::kType, static_cast<float>(ParametricEQ::kNotch)}};
        for (const auto& [parameter, value] : changes) {
            SetDisplayed(*filter, ParametricEQ::GetIndex(1, parameter), value);
            const std::vector<float> next = Render(*filter, {sine})[0];
            result.insert(result.end(), next.begin(), next.end());
        }
        // Back before the fade has ended, it is heard again.
        SetDisplayed(*filter, ParametricEQ::GetIndex(1, ParametricEQ::kType), static_cast<float>(ParametricEQ::kBell));
        Render(*filter, {std::vector<float>(100)});
        SetDisplayed(*filter, ParametricEQ::GetIndex(1, ParametricEQ::kType), static_cast<float>(ParametricEQ::kNotch));
        // The band is a notch at 2000 Hz again, so this sine has to vanish. If the band had gone
        // on fading out after its return, the sine would come through.
        EXPECT_LT(GetPeak(Render(*filter, {MakeSine(2000.0, 0.5f)})[0], 24000), 0.01f);
        float sharpest = 0.0f;  // bend; a click is one of its own height
        // The bend of a 100 Hz sine is its height times (2π·100/48000)², about 0.00017. With both
        // bands at full gain, 18 dB, the height is near 4 and the bend near 0.0007, still below
        // the limit of 0.001.
        for (std::size_t i = 24000; i + 1 < result.size(); ++i)
            sharpest = std::max(sharpest, std::fabs(result[i - 1] - 2.0f * result[i] + result[i + 1]));
        EXPECT_LT(sharpest, 0.001f) << type;
    }
}

TEST(BuiltInEffects, AKnobThatIsTurnedWhileSoundPlaysMakesNoClick) {
    // Covers a gain that rises, one that falls and a limit that drops under the running signal;
    // the values are in dB.
    const struct {
        const char16_t* id;
        std::uint32_t parameter;
        float from, to;
    } cases[] = {{kAmplifyID, Amplify::kFirstGain, 0.0f, 12.0f},
                 {kHardLimiterID, HardLimiter::kInputGain, 0.0f, 12.0f},
                 {kHardLimiterID, HardLimiter::kInputGain, 12.0f, 0.0f},
                 {kHardLimiterID, HardLimiter::kMaximumLevel, 0.0f, -20.0f}};
    // 9600 samples are 20 whole periods, so the sine itself goes on smoothly from the first render
    // to the second.
    const std::vector<float> sine = MakeSine(100.0, 0.25f, 9600);
    for (const auto& c : cases) {
        const FilterPtr filter = MakeFilter(c.id, 1);
        SetDisplayed(*filter, c.parameter, c.from);
        // Lets the effect start at the first value without a ramp, so that the one change under
        // test is the one between the renders.
        filter->Resume();
        std::vector<float> result = Render(*filter, {sine})[0];
        SetDisplayed(*filter, c.parameter, c.to);
        const std::vector<float> next = Render(*filter, {sine})[0];
        result.insert(result.end(), next.begin(), next.end());
        float largest = 0.0f;  // step; this sine has some of 0.013 at 12 dB
        // Starts well behind the onset and the latency of the limiter, and runs across the seam at
        // 9600.
        for (std::size_t i = 5000; i < result.size(); ++i)
            largest = std::max(largest, std::fabs(result[i] - result[i - 1]));
        EXPECT_LT(largest, 0.02f) << c.parameter << " to " << c.to;
    }
}

TEST(BuiltInEffects, MarkChannelsThatTheyDoNotWrite) {
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout(),
               surround = zodedezezuriz::CreateBroadcast51ChannelLayout();
    for (const char16_t* id : {kAmplifyID, kParametricEQID, kHardLimiterID}) {
        // MakeFilter would give both sides the same layout; here two inputs meet six outputs, and
        // four of these get nothing.
        const FilterPtr filter = lumaudiofilterhost::utility::CreateAudioFilter(id);
        ASSERT_TRUE(filter->RequestIOConfiguration({stereo}, {surround}));
        filter->Resume();
        float samples[6] = {}, *channels[6];
        for (int c = 0; c < 6; ++c) channels[c] = samples + c;
        AudioFilter::SilentChannels silent;
        // Works in place on a single sample. The first two channels hold zeros and still must not
        // be marked: a mark says that a channel was not written, not that it is quiet.
        filter->ProcessWithMapping(channels, channels, 1, silent);
        for (std::size_t c = 0; c < 6; ++c) EXPECT_EQ(silent[c], c >= 2) << c;
    }
}

TEST(BuiltInEffects, RecoverFromDamagedSamples) {
    for (const float damage : {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        for (const char16_t* id : {kAmplifyID, kParametricEQID, kHardLimiterID}) {
            const FilterPtr filter = MakeFilter(id, 1);
            // With its default settings the equalizer hands samples on unchanged, so a band gets a
            // gain to have some filtering to recover.
            if (id == kParametricEQID) SetDisplayed(*filter, ParametricEQ::GetIndex(2, ParametricEQ::kGain), 6.0f);
            Audio audio = {MakeSine(1000.0, 0.25f)};
            // One damaged sample is enough to stay in a feedback filter or a gain follower for
            // good if nothing clears it.
            audio[0][100] = damage;
            const Audio result = Render(*filter, audio);
            EXPECT_TRUE(
                std::all_of(result[0].begin() + 2000, result[0].end(), [](float s) { return std::isfinite(s); }));
            // Finite samples alone would also pass if the effect had fallen silent, so the sine of
            // 0.25 must be heard again.
            EXPECT_GE(GetPeak(result[0], 24000), 0.2f);
        }
    }
}

TEST(HardLimiter, HoldsTheLevelAndPassesQuietAudioUnchangedAfterItsLatency) {
    const FilterPtr filter = MakeFilter(kHardLimiterID);
    // -6.0206 dB is a level of 0.5, so the sine of 0.4 stays below the limit and the burst of 3
    // does not.
    SetDisplayed(*filter, HardLimiter::kMaximumLevel, -6.0206f);
    const std::size_t latency = static_cast<std::size_t>(filter->GetInitialDelay());
    // 240 samples are 5 ms at 48 kHz.
    EXPECT_EQ(latency, 240u);

    Audio audio = {MakeSine(440.0, 0.4f), MakeSine(440.0, 0.4f)};
    // The burst is on the second channel alone and stands for 100 samples.
    for (std::size_t i = 24000; i < 24100; ++i) audio[1][i] = 3.0f;
    const Audio result = Render(*filter, audio);
    EXPECT_LE(std::max(GetPeak(result[0]), GetPeak(result[1])), 0.5f + 1e-6f);
    // Sample 24050 lies in the middle of the burst and comes out 240 later. It has to be at the
    // limit, neither above it nor pushed far below.
    EXPECT_NEAR(result[1][24050 + latency], 0.5f, 1e-4f);
    // Well before the burst the first channel must come back bit for bit, just 240 samples late.
    for (std::size_t i = 0; i < 23000; ++i) ASSERT_EQ(result[0][i + latency], audio[0][i]) << i;
}

TEST(ChannelMaps, LeadBusChannelsToTheCallersChannels) {
    const FilterPtr filter = MakeFilter(kAmplifyID);
    // The caller now has six channels while the buses stay stereo; the map entries count the
    // caller's channels.
    filter->SetChannelMapTargetChannelLayout(zodedezezuriz::CreateBroadcast51ChannelLayout());
    filter->SetUseChannelMap(true);
    EXPECT_TRUE(filter->IsChannelMapDefault(AudioFilter::kOutput));
    // Bus channel 0 reads the caller's channel 5, and bus channel 1 reads channel 0.
    filter->SetChannelMap(zodedezezuriz::ChannelMap({5, 0}, zodedezezuriz::CreateBroadcast51ChannelLayout()),
                          AudioFilter::kInput);
    EXPECT_FALSE(filter->IsChannelMapDefault(AudioFilter::kInput));

    float in[6] = {1, 2, 3, 4, 5, 6}, out[6] = {};
    float *inputs[6], *outputs[6];
    for (int c = 0; c < 6; ++c) {
        inputs[c] = in + c;
        outputs[c] = out + c;
    }
    lumaudiofilterhost::AudioFilter::SilentChannels silent;
    filter->ProcessWithMapping(inputs, outputs, 1, silent);
    // The input on channel 5 is 6 and the one on channel 0 is 1. The default output map leads them
    // to channels 0 and 1, so bits 2 to 5 are marked as not written.
    EXPECT_EQ(out[0], 6.0f);
    EXPECT_EQ(out[1], 1.0f);
    EXPECT_EQ(silent.to_ulong(), 0b111100u);

    vidavad::proplist::PropList saved;
    ASSERT_TRUE(filter->SaveChannelMapSettings(saved));
    const FilterPtr other = MakeFilter(kAmplifyID);
    EXPECT_FALSE(other->LoadChannelMapSettings(saved)) << "entry 5 does not fit a stereo target";
    // With six channels as the target, entry 5 has a place, and the same saved settings are
    // accepted.
    other->SetChannelMapTargetChannelLayout(zodedezezuriz::CreateBroadcast51ChannelLayout());
    EXPECT_TRUE(other->LoadChannelMapSettings(saved));
    EXPECT_EQ(other->GetChannelMap(AudioFilter::kInput)[0], 5);
}

// The render side may be inside it.
TEST(BuiltInEffects, KeepTheirChannelsWhileTheyRun) {
    for (const char16_t* id : {kAmplifyID, kParametricEQID, kHardLimiterID}) {
        const FilterPtr filter = MakeFilter(id);
        const auto surround = zodedezezuriz::CreateBroadcast51ChannelLayout();
        // MakeFilter has resumed the effect, so the request is refused and the two channels stay
        // as they were.
        EXPECT_FALSE(filter->RequestIOConfiguration({surround}, {surround}));
        EXPECT_EQ(filter->GetNumberOfInputChannels(), 2u);
        // Once suspended, the effect takes the same request.
        filter->Suspend();
        EXPECT_TRUE(filter->RequestIOConfiguration({surround}, {surround}));
    }
}

TEST(Proxy, GivesTheEffectBackAsItWas) {
    const FilterPtr filter = MakeFilter(kParametricEQID, 6);
    // This value is set on the effect before the proxy is made, the one at index 8 later on the
    // proxy itself. The woken effect must have both.
    filter->SetParameter(3, 0.8f);
    boost::intrusive_ptr<AudioFilterProxy> proxy(new AudioFilterProxy(filter));
    EXPECT_EQ(proxy->GetParameterCount(), filter->GetParameterCount());
    EXPECT_EQ(proxy->GetNumberOfInputChannels(), 6u);
    proxy->SetParameter(8, 0.1f);

    vidavad::proplist::PropList list;
    // The preset writes into list, which therefore has to live as long as it does.
    lumaudiofilterhost::PresetData preset(list);
    proxy->SaveSettings(preset);
    EXPECT_FLOAT_EQ(preset.GetParameterList().at(8), 0.1f);

    // Makes a new effect rather than handing back the first one, so its values and buses come from
    // what the proxy kept.
    const FilterPtr woken = proxy->CreateAudioFilterFromZombieState();
    ASSERT_TRUE(woken);
    EXPECT_FALSE(woken->IsProxy());
    EXPECT_FLOAT_EQ(woken->GetParameter(3), 0.8f);
    EXPECT_FLOAT_EQ(woken->GetParameter(8), 0.1f);
    EXPECT_EQ(woken->GetNumberOfInputChannels(), 6u);
}

/// As in the copy of a rack that sleeps.
TEST(Proxy, OfAnotherProxyKeepsWhatWasSetMeanwhileBesideAChunk) {
    // Says that its settings are a chunk but puts no parameter values into them, and ignores what
    // it is given to load. A parameter can thus get through just as a change that the proxy has
    // kept apart from the settings.
    struct WithChunk : test::TestFilter {
        void SaveSettings(lumaudiofilterhost::PresetData& outPreset) const override {
            outPreset.SetPresetType(kPresetType_Chunk);
        }
        bool LoadSettings(const lumaudiofilterhost::PresetData&) override { return true; }
    };
    const test::TestFilter::Installation installation;
    const boost::intrusive_ptr<AudioFilterProxy> proxy(new AudioFilterProxy(new WithChunk));
    lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(test::TestFilter::kID, u"Test",
                                                                   [] { return FilterPtr(new WithChunk); });
    // Set on the first proxy after it was made, so the settings taken from the effect do not hold
    // it.
    proxy->SetParameter(0, 0.25f);
    // The copy must take over the pending change too, not just the settings, or the woken effect
    // would start with its default.
    const boost::intrusive_ptr<AudioFilterProxy> copy(new AudioFilterProxy(proxy));
    EXPECT_EQ(copy->CreateAudioFilterFromZombieState()->GetParameter(0), 0.25f);
}

TEST(Proxy, KeepsTheSettingsOfAnEffectThatIsNotInstalled) {
    vidavad::proplist::PropList list, saved;
    lumaudiofilterhost::PresetData preset(list), savedPreset(saved);
    preset.SetPresetType(AudioFilter::kPresetType_Chunk);
    // Five bytes do not fill whole words, so the stored length matters for getting the chunk back
    // as it was.
    preset.SetChunkData({1, 2, 3, 4, 5});
    // An entry that the proxy has no use for and must still carry along.
    preset.GetCustomData()->SetValue("Own", 7);

    boost::intrusive_ptr<AudioFilterProxy> proxy(new AudioFilterProxy(u"Missing", u"Missing Effect", 0, true));
    proxy->LoadSettings(preset);
    // Made from an id alone, the proxy has no buses and refuses to get any.
    EXPECT_FALSE(proxy->RequestIOConfiguration({zodedezezuriz::CreateStereoChannelLayout()}, {}));
    EXPECT_EQ(proxy->GetNumberOfInputChannels(), 0u);
    // No effect is registered under this id, so there is nothing to wake, and the proxy goes on
    // holding the settings.
    EXPECT_FALSE(proxy->CreateAudioFilterFromZombieState());
    proxy->SaveSettings(savedPreset);
    // Compares the whole lists, so a lost entry, an added one or a changed one would fail.
    EXPECT_TRUE(savedPreset == preset);
}

}  // namespace
}  // namespace lumaudiofilters
