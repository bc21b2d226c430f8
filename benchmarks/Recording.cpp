/*
 * Measures recording in two ways. The first feeds a minute of sound to 64 armed tracks through a
 * manual device and compares the time with plain writes of the same samples. It also checks that
 * each clip received its full length, so a fast but incomplete recording fails. The second skips
 * devices and threads: it reports new peaks to a document that already holds ten hours or one
 * minute, to show whether the cost of a buffer depends on what came before.
 */
#include "AudioStore.h"
#include "Harness.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace vtb;
using zodedezezuriz::AudioFormat;
using Clock = std::chrono::steady_clock;

constexpr std::int32_t kRate = 48000;
constexpr std::int64_t kBuffer = 16384;  // that is written at once

// ---- Many tracks, while the main thread is away

constexpr std::uint64_t kTracks = 64;
// The minute has to be a whole number of cycles, here 2,880,000 / 480 = 6000, because RecordMinute
// reads a full cycle from the sound at each step.
constexpr std::int64_t kMinute = 60 * kRate, kCycle = 480;

/// A minute of sound for every input, which is the same for all.
std::vector<float> MakeSound() {
    std::vector<float> sound(kMinute);
    // A ramp that starts again after 1000 samples: sample 1500 holds 0.5.
    for (std::size_t i = 0; i < sound.size(); ++i) sound[i] = static_cast<float>(i % 1000) / 1000.0f;
    return sound;
}

/// Seconds until all of a minute is in the files of its clips. Nothing of it runs on the main thread before the end.
double RecordMinute(const benchmarks::AudioStore& inStore, const std::vector<float>& inSound) {
    const AudioFormat inputs = AudioFormat::CreateDefaultAudioFormat(kTracks, kRate);
    const AudioFormat mono = AudioFormat::CreateDefaultAudioFormat(1, kRate);
    // The device has one input for each track and must be in place before the player is connected.
    lumaudiodevice::UseManualDevice(
        {.inputLayout = inputs.GetChannelLayout(), .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
    const auto session = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate);
    std::vector<AudioSourceSequenceClip::Ptr> clips;
    for (std::uint64_t i = 0; i < kTracks; ++i) {
        const auto track = AudioClipTrack::Create(mono, u"");
        session->AppendAudioClipTrack(track);
        // Track 0 takes port 2 and track 63 takes port 65.
        track->SetInputPortID(static_cast<std::int32_t>(i) + 2);  // the first is the whole device
        track->ArmForRecord(true);
        // Clips start with no length over an empty sequence, so the duration checked at the end
        // comes from the recording alone.
        clips.push_back(
            AudioSourceSequenceClip::CreateClip(0, 0, 0, mono, AudioSourceSequence::CreateEmpty(u"", mono)));
        clips.back()->ArmForRecord(true);
        clips.back()->SetRecordedFilePath((inStore.folder / (std::to_string(i) + ".wav")).u16string());
        session->AddAudioSourceSequenceClip(clips.back(), track, true, true);
    }
    const auto player = NewPlayerFactory::Create(session);
    auto& renderer = zedevirav::AudioDeviceRenderer::Instance();
    renderer.ConnectToPlayer(player);
    player->Record();
    renderer.WaitForPlayer(kCycle);
    // A cast to a reference throws std::bad_cast if the stream has another type, so the loop below
    // never works with a null stream.
    const auto& stream = dynamic_cast<const zedevirav::AudioPlaybackStream&>(*player->GetMasterPlaybackStream());

    // Building the session and starting the player stay outside the measured time.
    const auto start = Clock::now();
    // The cycles come faster than real time, so the loop yields until the stream has room for one
    // more. Otherwise samples could be dropped, which the check at the end treats as a failure.
    for (std::int64_t done = 0; done < kMinute; done += kCycle) {
        while (!stream.HasRoomForRecording(kCycle)) std::this_thread::yield();
        // All 64 inputs point to the same place in the one sound.
        const std::vector<const float*> cycle(kTracks, inSound.data() + done);
        lumaudiodevice::RunManualCycle(kCycle, cycle.data(), nullptr);
    }
    // Stopping is inside the measured time, so work left over for the end is counted as well.
    player->StopSynchronous(true, true);
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
    // The expected length is a minute less one cycle, 2,880,000 - 480 = 2,879,520 samples. Any
    // other length, or any dropped sample, makes the benchmark fail.
    for (const auto& clip : clips)
        if (clip->GetTrueAudioSourceSequence()->GetDuration() != kMinute - kCycle ||
            clip->DroppedSamplesDuringRecording())
            throw std::runtime_error("A part of the recording is missing");
    // The renderer is shared and outlives this function, so it lets go of the player before the
    // session is destroyed.
    renderer.ConnectToPlayer(nullptr);
    lumaudiodevice::UseNoDevice();
    return seconds;
}

double WriteMinute(const benchmarks::AudioStore& inStore, const std::vector<float>& inSound) {
    // The files are opened and closed inside the timed work, so the flush on closing counts.
    return benchmarks::MeasureSeconds([&] {
        std::vector<std::ofstream> files;
        for (std::uint64_t i = 0; i < kTracks; ++i)
            files.emplace_back(inStore.folder / (std::to_string(i) + ".raw"), std::ios::binary);
        for (std::int64_t done = 0; done < kMinute; done += kBuffer) {
            // The minute takes 176 writes for each file: 175 full buffers and a last one of 12,800
            // samples.
            const std::int64_t count = std::min(kBuffer, kMinute - done);
            for (std::ofstream& file : files)
                file.write(reinterpret_cast<const char*>(inSound.data() + done),
                           count * static_cast<std::int64_t>(sizeof(float)));
        }
    });
}

const benchmarks::Comparison kManyTracks("Recording: a minute of 64 tracks to a plain write of it", 4.0, [] {
    ThreadUtils::Initialize();
    benchmarks::Figures seconds{};
    {
        // This scope ends before Terminate, so the store and the sound are gone by then. The two
        // runs can share a folder because their files have different extensions.
        const benchmarks::AudioStore store;
        const std::vector<float> sound = MakeSound();
        seconds.baseline = WriteMinute(store, sound);
        seconds.subject = RecordMinute(store, sound);
    }
    ThreadUtils::Terminate();
    return seconds;
});

// ---- What is there already

/// A document that has been recorded into for so long, and hears of a hundred buffers more.
class GrowingDocument {
public:
    // mSources is built from mFile and relies on being declared after it. The take must have begun
    // before Extend can grow it.
    explicit GrowingDocument(std::int64_t inRecorded)
        : mDocument(AudioSourceSequence::CreateEmpty(u"", AudioFormat::CreateDefaultAudioFormat(1, kRate))),
          mFile(afs::AudioFileSystem::AudioFileCreate(0, false)),
          mSources{{0, AudioSource::Create(mFile, 0)}} {
        mDocument->BeginTake(mSources, 0);
        Extend(inRecorded);
    }
    // The growth stays: each call adds 1,638,400 samples, about 34 seconds, to either document.
    // Even so, the long one remains far longer.
    void HearOfBuffers() {
        for (int i = 0; i < 100; ++i) Extend(kBuffer);
    }

private:
    void Extend(std::int64_t inCount) {
        constexpr std::int64_t kPeak = pk::PeakChannel::GetPeakBlockSize();
        const pk::PeakData::Ptr peaks(new pk::PeakData);
        // Only peaks are handed over; no samples are written to the file. The division drops a
        // remainder, so counts should be multiples of the peak block size.
        peaks->Append(0, kPeak, std::vector<pk::PeakDatum>(static_cast<std::size_t>(inCount / kPeak), {-0.5f, 0.5f}));
        mDocument->GrowTake(mSources, {peaks});
    }

    const AudioSourceSequence::Ptr mDocument;
    const afs::AudioFileSystem::FilePtr mFile;
    const AudioSourceSequence::TakeSources mSources;
};

const benchmarks::Comparison kLongRecording("Recording: a buffer after ten hours to one after a minute", 1.5, [] {
    const auto store = std::make_shared<benchmarks::AudioStore>();
    constexpr std::int64_t kTenHours = std::int64_t{36000} * kRate;
    // Both are filled here, outside the timed work: 1,728,000,000 samples against 2,880,000, or
    // 600 to one.
    const auto after = std::make_shared<GrowingDocument>(kTenHours), early = std::make_shared<GrowingDocument>(kMinute);
    return benchmarks::Pair{.subject = [=] { after->HearOfBuffers(); }, .baseline = [=] { early->HearOfBuffers(); }};
});

}  // namespace
