// Each channel holds a level of its own, and has to come out of the speaker that it was made for: through files,
// sessions, mixdowns, conversions and devices, in whichever order these have their channels.
#include "support/DocumentPlayer.h"
#include "support/MediaStore.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/mixdown/BounceToTrackOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <gtest/gtest.h>

#include <map>

using namespace vtb;
using namespace zodedezezuriz;
using test::Samples;

namespace {

// Shorthand for the tables below. None is the discrete label, which ties a channel to no speaker,
// so such channels can be told apart by position alone.
constexpr auto L = kAudioChannelLabel_Left, R = kAudioChannelLabel_Right, C = kAudioChannelLabel_Center,
               LFE = kAudioChannelLabel_LFE, Ls = kAudioChannelLabel_LeftSurround,
               Rs = kAudioChannelLabel_RightSurround, Sl = kAudioChannelLabel_SideLeft,
               Sr = kAudioChannelLabel_SideRight, None = kAudioChannelLabel_Discrete;
// In frames. GetLevels and ExpectFile look at frame kLength / 2 = 10000, Play stops after that
// many frames, and Record runs for twice the length.
constexpr std::int64_t kLength = 20000;
// One over the square root of two, about -3 dB: the gain that the tables expect for a channel
// folded into a speaker not its own. The centre at 0.04 adds 0.0283 to each side of a stereo pair.
constexpr float k = 0.70710677f;

// kBroadcast and kFilm name the same six speakers in different orders, so a copy by index instead
// of by label shows up: index 1 is the right in one and the centre in the other. kSides differs
// from kBroadcast only in having side speakers where that has surrounds.
const AudioChannelLayout kBroadcast{L, R, C, LFE, Ls, Rs}, kFilm{L, C, R, Ls, Rs, LFE}, kSides{L, R, C, LFE, Sl, Sr},
    kStereo{L, R}, kSeven{L, R, C, LFE, Ls, Rs, Sl, Sr};

/// Any sum of them tells what went into it.
float LevelOf(AudioChannelLabel inSpeaker) {
    // From left to right surround each level is twice the one before, and the sides lie a decade
    // lower, so 0.16 + k * 0.001 still shows a side tone beneath a surround. A label without an
    // entry gives 0, because operator[] inserts a zero into the temporary map.
    return std::map<AudioChannelLabel, float>{{L, 0.01f},  {R, 0.02f},   {C, 0.04f},   {LFE, 0.08f}, {Ls, 0.16f},
                                              {Rs, 0.32f}, {Sl, 0.001f}, {Sr, 0.002f}, {None, 0.05f}}[inSpeaker];
}

// Each channel is constant over its whole length, so one frame anywhere is enough to identify it.
// The layout is set afterwards, since the samples alone carry no labels.
AudioSourceSequence::Ptr MakeDocument(const AudioChannelLayout& inLayout, std::int64_t inLength = kLength) {
    test::Channels channels;
    for (const auto& channel : inLayout) channels.emplace_back(inLength, LevelOf(channel.label));
    const auto document = test::MakeDocument(channels);
    document->SetChannelLayout(inLayout);
    return document;
}

/// Of each channel.
Samples GetLevels(const AudioSourceSequence& inDocument) {
    // Reads the single frame 10000, so a document passed here must be longer than that. The result
    // is in the document's own channel order.
    Samples levels;
    for (const Samples& channel : test::Read(inDocument, kLength / 2, 1)) levels.push_back(channel.front());
    return levels;
}

// The expected counterpart of GetLevels: what a document of this layout gives if each channel kept
// its place.
Samples LevelsOf(const AudioChannelLayout& inLayout) {
    Samples levels;
    for (const auto& channel : inLayout) levels.push_back(LevelOf(channel.label));
    return levels;
}

void ExpectLevels(const Samples& inActual, const Samples& inExpected) {
    // Stops here when the counts differ, as the loop would otherwise read past the end of
    // inActual. ASSERT leaves only this function; the calling test goes on with its next step.
    ASSERT_EQ(inActual.size(), inExpected.size());
    for (std::size_t i = 0; i < inExpected.size(); ++i)
        EXPECT_NEAR(inActual[i], inExpected[i], 1e-6f) << "channel " << i;
}

/// A WAVE file of floats, whose mask tells its speakers.
void ExpectFile(const std::u16string& inPath, const AudioChannelLayout& inLayout) {
    // Goes straight to the WAVE reader instead of through a document, so that the labels and the
    // order of the samples are those of the file itself.
    wave::WaveOpenResult result;
    std::uint16_t tag = 0;
    const auto file = wave::WaveReader::Open(inPath, result, tag);
    ASSERT_TRUE(file);
    const auto& labels = file->GetFormat().channelLabels;
    EXPECT_EQ(AudioChannelLayout(labels.begin(), labels.end()), inLayout);
    Samples frame(inLayout.size());
    // Samples are interleaved floats, so a frame of six channels takes 24 bytes and the one read
    // below starts 240000 bytes into the audio. A file of another sample type would be misread
    // here.
    const auto frameSize = static_cast<std::int64_t>(frame.size() * sizeof(float));
    ASSERT_TRUE(file->ReadDataBytes(kLength / 2 * frameSize, frameSize, frame.data()));
    ExpectLevels(frame, LevelsOf(inLayout));
}

// Saves documents whose channels are in various orders, opens each file again and expects the
// order of the file's speaker mask, with the tones moved along with their labels.
TEST(Speakers, ASavedFileHasEachToneWhereItsMaskSays) {
    constexpr std::int64_t kLongEnoughForAPeakFile = 256000;
    test::MediaStore store;
    const struct {
        // The layout before saving and the one expected after opening. The document {R, L} has
        // levels {0.02, 0.01} and must come back as {0.01, 0.02}; discrete channels have no
        // speaker to be sorted by and stay as they are.
        AudioChannelLayout document, file;
    } cases[] = {{kFilm, kBroadcast}, {{Sr, LFE, C, R, Sl, L}, kSides}, {kSeven, kSeven},
                 {{R, L}, kStereo},   {{L, C, R}, {L, R, C}},           {{None, None, None}, {None, None, None}}};
    for (const auto& test : cases) {
        // The index of the case, for the message of a failure. It relies on the loop variable
        // being a reference into the array; with a copy the subtraction would have no meaning.
        SCOPED_TRACE(&test - cases);
        const test::OpenedMedia media{MakeDocument(test.document, kLongEnoughForAPeakFile), new FerroAudioFileSettings};
        // The format comes from the document, so the settings carry its channel order and not the
        // one expected of the file.
        media.settings->SetAudioFormat(media.document->GetAudioFormat());
        const auto save = test::MakeSave(store.host, media, store / "mix.wav", true);
        save->ProcessStart(true);
        ASSERT_TRUE(save->DidSaveComplete());
        const auto opened = test::Open(store.host, store / "mix.wav").document;
        EXPECT_EQ(opened->GetChannelLayout(), test.file);
        ExpectLevels(GetLevels(*opened), LevelsOf(test.file));
        // The overview that may lie beside the file shows the same channels.
        const auto inPlace = test::Open(store.host, store / "mix.wav", true).document;
        // The peaks are still being made after the file is opened, so they are compared only when
        // that has ended.
        store.store.PumpUntil([&] { return !inPlace->IsGeneratingPeaks(); });
        // Counts through the file's order, not the document's: channel c of the reopened file must
        // show the constant level of the speaker that the mask puts there.
        for (std::uint64_t c = 0; c < test.file.size(); ++c)
            EXPECT_TRUE(test::HasPeaksOf(*inPlace->GetAudioSourceChannel(c),
                                         Samples(kLongEnoughForAPeakFile, LevelOf(test.file[c].label))));
    }
}

// Converts a document from one layout to another and checks both the order of the channels and the
// gains of those that have to be folded.
TEST(Speakers, AConversionTakesEachToneToItsSpeaker) {
    test::DocumentStore store;
    const struct {
        // In the order of the target. Sides go to surrounds at full level if the source has no
        // surrounds, but at k if they join them: 0.16 + 0.7071 * 0.001 = 0.1607. Stereo leaves the
        // further speakers of a film silent, and two discrete channels become left and right by
        // position.
        AudioChannelLayout source, target;
        Samples levels;
    } cases[] = {{kFilm, kBroadcast, LevelsOf(kBroadcast)},
                 {kBroadcast, kFilm, LevelsOf(kFilm)},
                 {kSides, kFilm, {0.01f, 0.04f, 0.02f, 0.001f, 0.002f, 0.08f}},
                 {kSeven, kBroadcast, {0.01f, 0.02f, 0.04f, 0.08f, 0.16f + k * 0.001f, 0.32f + k * 0.002f}},
                 {{L, R, Ls, Rs}, kBroadcast, {0.01f, 0.02f, 0, 0, 0.16f, 0.32f}},
                 {kStereo, kFilm, {0.01f, 0, 0.02f, 0, 0, 0}},
                 {{None, None}, kStereo, {0.05f, 0.05f}}};
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        ConvertSampleTypeParameters parameters;
        // Thirty-two bits without dither keep noise and rounding out of levels that are compared
        // to within 1e-6.
        parameters.sampleRate = 48000;
        parameters.bitDepth = 32;
        parameters.dither = false;
        parameters.channelLayout = test.target;
        parameters.firstMixLevel = parameters.secondMixLevel = 100.0;
        const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> operation(
            new ConvertSampleTypeRenderOperation(u"", u"", u"", MakeDocument(test.source), parameters, false));
        operation->ProcessStart(true);
        AudioSelection audio;
        operation->GetAudioData(audio);
        // The operation hands back a selection; a document made from it can be read by GetLevels
        // like the others.
        const auto converted = AudioSourceSequence::Create(u"", audio, kAudioSampleType_Float32);
        EXPECT_EQ(converted->GetChannelLayout(), test.target);
        ExpectLevels(GetLevels(*converted), test.levels);
    }
}

// Adds to the player fixture the ways in which sound leaves or enters the engine here: played on a
// device, recorded from one, or mixed down without one. A test can thus hold playback and mixdown
// to the same expected levels.
class SpeakersOnDevice : public test::PlayerOnDevice {
protected:
    /// What comes out of each of the device's channels when all is under way.
    Samples Play(std::shared_ptr<zedevirav::Player> inPlayer, const AudioChannelLayout& inDevice) {
        // The device gets its layout before the player is put to use. The player itself was made
        // by the caller, hence before this device was set.
        lumaudiodevice::UseManualDevice({.inputLayout = {}, .outputLayout = inDevice});
        Use(std::move(inPlayer));
        player->Play();
        constexpr std::uint32_t kBlock = 1000;
        test::Channels block(inDevice.size(), Samples(kBlock));
        std::vector<float*> outputs;
        for (Samples& channel : block) outputs.push_back(channel.data());
        // Ten cycles of 1000 frames, half the document. Each overwrites the block, so what remains
        // at the end is from frames 9000 to 9999, far from the start and from the end of the
        // sound.
        for (std::int64_t done = 0; done < kLength / 2; done += kBlock) {
            // Cycles are run by hand and not by a clock, so each first waits for the player;
            // otherwise a cycle could come before its audio.
            zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(kBlock);
            lumaudiodevice::RunManualCycle(kBlock, nullptr, outputs.data());
        }
        player->StopSynchronous(true, true);
        // Lets go of the player before the next case sets up another device.
        Use({});
        Samples levels;
        for (const Samples& channel : block) levels.push_back(channel.back());
        return levels;
    }
    /// From eight microphones.
    void Record() {
        // One constant level for each input, in the order of kSeven. The device itself names no
        // speakers, so it is by position that input 2 is the centre and inputs 6 and 7 are the
        // sides.
        test::Channels input;
        std::vector<const float*> inputs;
        for (const auto& channel : kSeven) input.emplace_back(1000, LevelOf(channel.label));
        for (const Samples& channel : input) inputs.push_back(channel.data());
        player->Record();
        // Forty cycles of 1000 frames, which leaves frame 10000, the one that GetLevels reads,
        // well inside the recording.
        for (int cycle = 0; cycle < 2 * kLength / 1000; ++cycle) {
            zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(1000);
            lumaudiodevice::RunManualCycle(1000, inputs.data(), nullptr);
        }
        player->StopSynchronous(true, true);
        // Pumped after the stop, before a caller reads what was recorded.
        store.Pump();
    }
    Samples MixDown(const MultitrackSequence& inSession, const AudioChannelLayout& inLayout) {
        // Renders a clone, so the session stays as it was for its caller. The target is the layout
        // that the device has in Play, which is why both must give the same levels.
        const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(new MultitrackMixdownOperation(
            u"", u"", inSession.Clone(false), 0, kLength, false, AudioFormat::CreateAudioFormat(inLayout, 48000)));
        mixdown->ProcessStart(false);
        store.Pump();
        AudioSelection audio;
        mixdown->GetAudioData(audio);
        return GetLevels(*AudioSourceSequence::Create(u"", audio, kAudioSampleType_Float32));
    }
};

// Sends a clip through a track, a session and a device whose layouts differ, so that a tone may
// have to change its place at each of the three passages.
TEST_F(SpeakersOnDevice, EachToneOfASessionComesOutOfItsSpeakerAndNoneIsMissing) {
    // Centre and surrounds are folded in at k and the LFE is left out: 0.01 + 0.7071 * 0.20 =
    // 0.1514 on the left, 0.02 + 0.7071 * 0.36 = 0.2746 on the right.
    const Samples stereo{0.01f + k * (0.04f + 0.16f), 0.02f + k * (0.04f + 0.32f)};
    const struct {
        // The stations in the order in which the sound passes them. Side tones in a film track
        // travel as surrounds and leave by the surrounds of the device, at 0.001 and 0.002.
        AudioChannelLayout clip, track, session, device;
        // In the order of the device. A single speaker gets the centre whole and the others except
        // the LFE at k: 0.04 + 0.7071 * 0.49 = 0.3865. A stereo session on six speakers is
        // expected at k, and not at full level.
        Samples levels;
    } cases[] = {
        {kBroadcast, kBroadcast, kBroadcast, kBroadcast, LevelsOf(kBroadcast)},
        {kSides, kFilm, kBroadcast, kBroadcast, LevelsOf(kSides)},
        {kBroadcast, kBroadcast, kFilm, kSides, LevelsOf(kBroadcast)},
        {kFilm, kSides, kFilm, kStereo, stereo},
        {kBroadcast, kBroadcast, kBroadcast, {L}, {0.04f + k * (0.01f + 0.02f + 0.16f + 0.32f)}},
        {{L, C, R}, {L, C, R}, {L, C, R}, kStereo, {0.01f + k * 0.04f, 0.02f + k * 0.04f}},
        {{L, R, Ls, Rs}, kFilm, kFilm, kBroadcast, {0.01f, 0.02f, 0, 0, 0.16f, 0.32f}},
        {kSeven, kSeven, kSeven, kSeven, LevelsOf(kSeven)},
        {kStereo, kStereo, kStereo, kBroadcast, {k * 0.01f, k * 0.02f, 0, 0, 0, 0}},
        {kSeven, kFilm, kSeven, kBroadcast, {0.01f, 0.02f, 0.04f, 0.08f, 0.16f + k * 0.001f, 0.32f + k * 0.002f}}};
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const auto session = MultitrackSequence::Create({}, test.session, 48000);
        const auto track = AudioClipTrack::Create(AudioFormat::CreateAudioFormat(test.track, 48000), {});
        session->AppendAudioClipTrack(track);
        session->AddAudioSourceSequenceClip(
            AudioSourceSequenceClip::CreateClip(0, kLength, 0, AudioFormat::CreateAudioFormat(test.clip, 48000),
                                                MakeDocument(test.clip)),
            track, true, true);
        ExpectLevels(Play(NewPlayerFactory::Create(session), test.device), test.levels);
        // The same session again without a device; it must agree with what was just played.
        ExpectLevels(MixDown(*session, test.device), test.levels);
    }
}

// Takes one clip to the master by two ways at once, through a bus in film order and through a send
// to a bus with sides, and expects both to arrive on the same speakers.
TEST_F(SpeakersOnDevice, BusesAndSendsTakeEachToneToItsSpeaker) {
    const auto session = MultitrackSequence::Create({}, kBroadcast, 48000);
    const auto format = [](const AudioChannelLayout& inLayout) {
        return AudioFormat::CreateAudioFormat(inLayout, 48000);
    };
    const BusTrack::Ptr film(new BusTrack(format(kFilm), {})), sides(new BusTrack(format(kSides), {}));
    for (const BusTrack::Ptr& bus : {film, sides}) session->InsertBusTrack(bus, 0, true);
    const auto track = AudioClipTrack::Create(format(kBroadcast), {});
    session->AppendAudioClipTrack(track);
    session->AddAudioSourceSequenceClip(
        AudioSourceSequenceClip::CreateClip(0, kLength, 0, format(kFilm), MakeDocument(kFilm)), track, true, true);
    session->AssignAudioOutput(track, film->GetID(), true, true);
    session->AssignAudioSend(track, 0, sides->GetID(), MultitrackSequence::kNoSideChain);
    const auto send = track->GetAudioSendComponent(0);
    // Switched on and at full level, so the send adds exactly as much as the direct way.
    send->SetParam(AudioSendComponent::kPower, 1.0f);
    send->SetParam(AudioSendComponent::kLevel, 1.0f);
    // Both ways add up only if neither mixes up its channels. Were the film bus filled by index,
    // the right speaker would get 0.02 + 0.04 = 0.06 instead of 0.04.
    Samples twice;
    for (const float level : LevelsOf(kBroadcast)) twice.push_back(2 * level);
    ExpectLevels(Play(NewPlayerFactory::Create(session), kBroadcast), twice);
    ExpectLevels(MixDown(*session, kBroadcast), twice);
}

TEST_F(SpeakersOnDevice, AFilmThatIsBouncedHasEachToneWhereItsMaskSays) {
    const auto format = AudioFormat::CreateAudioFormat(kFilm, 48000);
    const auto session = MultitrackSequence::Create({}, kFilm, 48000);
    const auto track = AudioClipTrack::Create(format, {});
    session->AppendAudioClipTrack(track);
    session->AddAudioSourceSequenceClip(AudioSourceSequenceClip::CreateClip(0, kLength, 0, format, MakeDocument(kFilm)),
                                        track, true, true);
    const std::u16string path = store.Folder() / "bounce.wav";
    // Rendered from a clone and as floats, which ExpectFile needs to read the samples back.
    const boost::intrusive_ptr<BounceToTrackOperation> bounce(
        new BounceToTrackOperation(u"", u"", session->Clone(false), 0, kLength, kAudioSampleType_Float32,
                                   vidavad::filesupport::File(path), true, format));
    bounce->ProcessStart(false);
    store.Pump();
    // Session and format are in film order, yet the file has the order of its mask. The document
    // made from the file below takes over that order too.
    ExpectFile(path, kBroadcast);
    ExpectLevels(GetLevels(*AudioSourceSequence::Create(u"", bounce->GetRenderedFile(), u"")), LevelsOf(kBroadcast));
}

// Plays documents directly, without a session, also on devices whose channels have no names.
TEST_F(SpeakersOnDevice, ADocumentIsHeardWholeOnWhateverThereIs) {
    const struct {
        AudioChannelLayout document, device;
        // On eight unnamed channels the tones come in the order of a WAVE mask, six of them
        // leaving the last two silent. Four are too few for a film, which is folded to stereo on
        // the first two: 0.1514 and 0.2746. Unnamed channels go to unnamed ones one to one.
        Samples levels;
    } cases[] = {{kSides, kStereo, {0.01f + k * 0.041f, 0.02f + k * 0.042f}},
                 {kFilm, AudioChannelLayout(8), {0.01f, 0.02f, 0.04f, 0.08f, 0.16f, 0.32f, 0, 0}},  // nobody named them
                 {kSeven, AudioChannelLayout(8), LevelsOf(kSeven)},
                 {{L, C, R, Sl, Sr, Ls, Rs, LFE}, AudioChannelLayout(8), LevelsOf(kSeven)},
                 {kFilm, AudioChannelLayout(4), {0.01f + k * (0.04f + 0.16f), 0.02f + k * (0.04f + 0.32f), 0, 0}},
                 {AudioChannelLayout(4), AudioChannelLayout(4), {0.05f, 0.05f, 0.05f, 0.05f}},  // nor these channels
                 {kStereo, AudioChannelLayout(8), {0.01f, 0.02f, 0, 0, 0, 0, 0, 0}}};
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        ExpectLevels(Play(NewPlayerFactory::Create(MakeDocument(test.document)), test.device), test.levels);
    }
}

// Several tracks record at the same time from the eight inputs, and each take must find its
// speakers among them whatever its own order is.
TEST_F(SpeakersOnDevice, ClipsThatRecordFromOneInputEachHaveItInTheirOrder) {
    lumaudiodevice::UseManualDevice({.inputLayout = AudioChannelLayout(8), .outputLayout = kStereo});
    const auto session = MultitrackSequence::Create({}, kStereo, 48000);
    const struct {
        // In the last case the clip's order differs from its track's, and the clip's is the one
        // that counts. The take {R, L} is expected to hold {0.02, 0.01}.
        AudioChannelLayout track, clip;
    } cases[] = {{{R, L}, {R, L}}, {{L}, {L}}, {kFilm, kFilm}, {kBroadcast, kBroadcast}, {kBroadcast, kFilm}};
    std::vector<AudioSourceSequenceClip::Ptr> takes;
    for (const auto& test : cases) {
        const auto format = AudioFormat::CreateAudioFormat(test.clip, 48000);
        const auto track = AudioClipTrack::Create(AudioFormat::CreateAudioFormat(test.track, 48000), {});
        session->AppendAudioClipTrack(track);
        track->ArmForRecord(true);
        // Starts with no length on an empty document, so what is read later can only come from the
        // recording.
        takes.push_back(
            AudioSourceSequenceClip::CreateClip(0, 0, 0, format, AudioSourceSequence::CreateEmpty({}, format)));
        takes.back()->ArmForRecord(true);
        // The take is already in the list, so the files are numbered from 1, and no two takes
        // share one.
        takes.back()->SetRecordedFilePath(store.Folder() / (std::to_string(takes.size()) + ".wav"));
        session->AddAudioSourceSequenceClip(takes.back(), track, true, true);
    }
    Use(NewPlayerFactory::Create(session));
    Record();
    for (std::size_t i = 0; i < takes.size(); ++i) {
        SCOPED_TRACE(i);
        ExpectLevels(GetLevels(*takes[i]->GetTrueAudioSourceSequence()), LevelsOf(cases[i].clip));
    }
}

// Records into a document without a session. The document keeps its film order while the file
// written beside it follows its mask, so the two differ in order but not in speakers.
TEST_F(SpeakersOnDevice, ATakeHasEachToneWhereItBelongsAndSoHasItsFile) {
    lumaudiodevice::UseManualDevice({.inputLayout = AudioChannelLayout(8), .outputLayout = kStereo});
    const auto document = AudioSourceSequence::CreateEmpty(u"", AudioFormat::CreateAudioFormat(kFilm, 48000));
    Use(NewPlayerFactory::Create(document));
    // The file is named before recording starts, on the stream that belongs to the player of a
    // document.
    boost::dynamic_pointer_cast<AudioSourceSequencePlaybackStream>(player->GetMasterPlaybackStream())
        ->SetAudioInputSource(store.Folder() / "take.wav", kAudioSampleType_Float32);
    Record();
    ExpectLevels(GetLevels(*document), LevelsOf(kFilm));
    // The player is let go before the file is opened, so that nothing still holds or writes it.
    Use({});
    ExpectFile(store.Folder() / "take.wav", kBroadcast);
}

}  // namespace
