// Stored audio beside one thread that does the same conversion with plain reads and writes, without a sync.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"

#include "AudioStore.h"
#include "Harness.h"
#include "Memory.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <random>
#include <thread>

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

using namespace vtb::afs;
using zodedezezuriz::AudioFormat;

namespace {

constexpr std::int64_t kHour = 3600 * 48000;  // frames
constexpr std::int64_t kRequest = 65536;      // frames that operations ask for at once

// Owns its descriptor, so a copy would close it a second time. The file is created if it is not
// there, but never emptied: what it holds stays.
struct PlainFile {
    explicit PlainFile(const std::filesystem::path& inPath)
        : descriptor(open(inPath.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {}
    ~PlainFile() { close(descriptor); }
    const int descriptor;
};

struct Stereo {
    std::vector<float> left = std::vector<float>(kRequest, 0.25f), right = std::vector<float>(kRequest, -0.25f);
    // Points into the two vectors above, which must therefore be declared first. A copy of this
    // struct would still point into the buffers it was copied from.
    std::vector<float*> channels{left.data(), right.data()};
};

/// What both sides of a comparison work with. The members end in reverse order: files before the store.
struct StoredHour {
    benchmarks::AudioStore store;
    PlainFile plain{store.folder / "plain"};
    Stereo audio;
    std::vector<float> block = std::vector<float>(vtb::perf::GetAFSBlockSize() / sizeof(float));
    AudioFileSystem::FilePtr file;

    // Makes a new file on each call and lets go of the one before. An hour is 2,636 full requests
    // and a last one of 47,104 frames. The flush at the end belongs to the time that is measured.
    void Write() {
        file = AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateStereoChannelLayout());
        for (std::int64_t frame = 0; frame < kHour; frame += kRequest)
            file->WriteChannels(frame, std::min(kRequest, kHour - frame), audio.channels, 0, 0);
        file->FlushWrittenDataToDisk();
    }
    // Needs a Write before it, because until then there is no file.
    void Read() {
        for (std::int64_t frame = 0; frame < kHour; frame += kRequest)
            file->ReadChannels(frame, std::min(kRequest, kHour - frame), audio.channels, 0, 0);
    }
    /// Calls inMove(frames in this block, frames into the request, byte position) for the whole hour.
    template <class Move>
    void ForEachBlock(Move inMove) {
        const std::int64_t blockFrames = static_cast<std::int64_t>(block.size() / 2);
        // The remainder keeps a block within the channel buffers of kRequest frames, and requires
        // blocks shorter than that. With blocks of 65,536 bytes, which are 8,192 frames, the
        // offset runs up to 49,152 and returns to 0 at frame 57,344, whose byte position is
        // 458,752: two channels of four bytes make 8 bytes a frame.
        for (std::int64_t frame = 0; frame < kHour; frame += blockFrames)
            inMove(std::min(blockFrames, kHour - frame), frame % (kRequest - blockFrames), frame * 8);
    }
    void WritePlainly() {
        ForEachBlock([this](std::int64_t inFrames, std::int64_t inOffset, std::int64_t inPosition) {
            Interleave32BitFloat(block.data(), audio.channels, inFrames, inOffset, 2, 0, false);
            benchmarks::Keep(pwrite(plain.descriptor, block.data(), inFrames * 8, inPosition));
        });
    }
    void ReadPlainly() {
        ForEachBlock([this](std::int64_t inFrames, std::int64_t inOffset, std::int64_t inPosition) {
            benchmarks::Keep(pread(plain.descriptor, block.data(), inFrames * 8, inPosition));
            DeInterleave32BitFloat(block.data(), audio.channels, inFrames, inOffset, 2, 0, false);
        });
    }
};

/// Into a new file each time, like ours: whoever writes over what the disk has not taken yet pays for neither.
const benchmarks::Comparison kWrite("Stored audio: writing an hour to plain writes", 1.2, [] {
    const auto hour = std::make_shared<StoredHour>();
    return benchmarks::Pair{[=] { hour->Write(); },
                            [=] {
                                benchmarks::Keep(ftruncate(hour->plain.descriptor, 0));
                                hour->WritePlainly();
                            }};
});

const benchmarks::Comparison kRead("Stored audio: reading an hour to plain reads", 1.5, [] {
    const auto hour = std::make_shared<StoredHour>();
    hour->Write();
    hour->WritePlainly();
    return benchmarks::Pair{[=] { hour->Read(); }, [=] { hour->ReadPlainly(); }};
});

const benchmarks::Comparison kCachedRead("Stored audio: reading again to deinterleaving in memory", 1.5, [] {
    // Less than kRequest, so it fits into the channel buffers. The same frames are read each time,
    // and the baseline converts as many from a vector, without any file.
    constexpr std::int64_t kFrames = 49152;
    const auto hour = std::make_shared<StoredHour>();
    hour->Write();
    const auto frames = std::make_shared<std::vector<float>>(2 * kFrames);
    return benchmarks::Pair{[=] {
                                for (int i = 0; i < 100; ++i)
                                    hour->file->ReadChannels(0, kFrames, hour->audio.channels, 0, 0);
                            },
                            [=] {
                                for (int i = 0; i < 100; ++i)
                                    DeInterleave32BitFloat(frames->data(), hour->audio.channels, kFrames, 0, 2, 0,
                                                           false);
                            }};
});

/// Short reads all over a long file of 16-bit mono.
struct RandomReads {
    static constexpr int kReads = 100000;
    static constexpr std::int64_t kFrames = 1024;

    explicit RandomReads(std::int64_t inHours) : frames(inHours * kHour) {
        const std::filesystem::path path = store.folder / "long";
        // Creates the file and closes it at once, as resize_file needs one that exists. The member
        // access is not idle: PlainFile(path); alone would declare a variable named path.
        PlainFile(path).descriptor;
        // Two bytes a frame, so ten hours are 3,456,000,000 bytes. They read as zeros, and no
        // header says what they are, which is why the format is set by hand below.
        std::filesystem::resize_file(path, frames * 2);
        plain = std::make_unique<PlainFile>(path);
        file = AudioFileSystem::AudioFileOpen(path.u16string(), frames * 2, 0, nullptr);
        AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
        format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
        file->SetFormat(format);
    }
    template <class Read>
    void ForEachPlace(Read inRead) const {
        // Seeded anew on each call, so that both sides and all turns read the same places in the
        // same order.
        std::mt19937_64 random(1);
        for (int i = 0; i < kReads; ++i) inRead(static_cast<std::int64_t>(random() % (frames - kFrames)));
    }
    void Read() {
        ForEachPlace([this](std::int64_t inFrame) { file->ReadChannels(inFrame, kFrames, audio.channels, 0, 0); });
    }
    void ReadPlainly() {
        const std::int64_t size = vtb::perf::GetAFSBlockSize();
        ForEachPlace([&](std::int64_t inFrame) {
            // Reads every whole block that the range touches. With blocks of 65,536 bytes, frame
            // 32,000 covers bytes 64,000 to 66,048 and so takes blocks 0 and 1.
            for (std::int64_t i = inFrame * 2 / size; i * size < (inFrame + kFrames) * 2; ++i)
                benchmarks::Keep(pread(plain->descriptor, block.data(), size, i * size));
        });
    }
    /// Time to that of the plain reads, undisturbed.
    double MeasureRatio() {
        double subject = 1e9, baseline = 1e9;
        // The sides take turns, so that a busy spell of the machine does not fall on one alone,
        // and the shortest of five times counts for each.
        for (int turn = 0; turn < 5; ++turn) {
            subject = std::min(subject, benchmarks::MeasureSeconds([this] { Read(); }));
            baseline = std::min(baseline, benchmarks::MeasureSeconds([this] { ReadPlainly(); }));
        }
        return subject / baseline;
    }

    const std::int64_t frames;
    benchmarks::AudioStore store;
    std::unique_ptr<PlainFile> plain;
    std::vector<char> block = std::vector<char>(vtb::perf::GetAFSBlockSize());
    std::vector<float> samples = std::vector<float>(kFrames);
    // Named like the member of StoredHour, but with one channel. It takes the address of the
    // samples, which must come before it.
    struct {
        std::vector<float*> channels;
    } audio{{samples.data()}};
    AudioFileSystem::FilePtr file;
};

const benchmarks::Comparison kRandomReads("Stored audio: short reads in ten hours to plain reads", 2.0, [] {
    const auto reads = std::make_shared<RandomReads>(10);
    return benchmarks::Pair{[=] { reads->Read(); }, [=] { reads->ReadPlainly(); }};
});

const benchmarks::Comparison kLongFile("Stored audio: short reads in ten hours to those in one", 1.1, [] {
    // Each figure is itself a ratio to plain reads in a file of the same length, so what a longer
    // file costs the system largely cancels out. The ten hours are gone before the single hour is
    // made.
    const double ten = RandomReads(10).MeasureRatio();
    return benchmarks::Figures{ten, RandomReads(1).MeasureRatio()};
});

const benchmarks::Comparison kMemory("Stored audio: memory for an hour to the cache's ceiling", 1.0, [] {
    constexpr double kCeiling = 268435456, kBytesForEachBlock = 64;
    // Taken before the hour exists, so its buffers count as well. The second reading comes while
    // the hour still lives and holds its file.
    const double before = benchmarks::GetAllocatedBytes();
    StoredHour hour;
    hour.Write();
    hour.Read();
    return benchmarks::Figures{benchmarks::GetAllocatedBytes() - before,
                               kCeiling + kBytesForEachBlock * AudioFileSystem::GetNumAllocatedVABlocks()};
});

/// While it lives, a sync brings nothing anywhere, but takes its time for it.
class SyncTime {
public:
    explicit SyncTime(int inMilliseconds) { SetTime(inMilliseconds); }
    // Goes back to real syncs, not to an earlier time. The time is shared by the whole process, so
    // two of these must not overlap.
    ~SyncTime() { SetTime(kNone); }

    static void SetTime(int inMilliseconds) { sMilliseconds = inMilliseconds; }
    // False means that no SyncTime lives and the caller must do the real sync. A time of 0 still
    // returns true, so the sync is skipped.
    static bool Wait() {
        if (sMilliseconds == kNone) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(sMilliseconds));
        return true;
    }

private:
    static constexpr int kNone = -1;
    // Atomic because syncs can come from other threads. It has its value before any code runs, so
    // even a sync during start-up finds kNone.
    static inline std::atomic<int> sMilliseconds{kNone};
};

/// One store for both, since each begins and ends with some syncs that are waited for.
struct HourOnSlowDisk {
    // Declared before the hour and so ends after it: the syncs at the end of the store take no
    // real disk time either.
    SyncTime disk{0};
    StoredHour hour;

    void Write(int inMilliseconds) {
        disk.SetTime(inMilliseconds);
        hour.Write();
    }
};

const benchmarks::Comparison kSlowSyncs("Stored audio: writing an hour with syncs of 10 ms to syncs that take none",
                                        1.1, [] {
                                            const auto hour = std::make_shared<HourOnSlowDisk>();
                                            return benchmarks::Pair{[=] { hour->Write(10); }, [=] { hour->Write(0); }};
                                        });

/// In real time, in blocks of a sound device. Whoever writes them has until the next one comes.
const benchmarks::Comparison kRecording(
    "Recording 64 tracks with syncs of 10 ms: longest wait to the device's period", 1, [] {
        constexpr std::int64_t kFrames = 480, kBlocks = 600;
        constexpr std::chrono::milliseconds kPeriod(10);
        using Clock = std::chrono::steady_clock;
        const SyncTime disk(10);
        benchmarks::AudioStore store;
        std::vector<float> samples(kFrames, 0.25f);
        std::vector<AudioFileSystem::FilePtr> tracks(64);
        for (auto& track : tracks) {
            track = AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateMonoChannelLayout());
            track->SetIsHighPriorityWrite(true);
        }
        Clock::duration longest{};
        Clock::time_point next = Clock::now();
        for (std::int64_t block = 0; block < kBlocks; ++block) {
            // Waits for fixed points in time, so a late wake-up does not shift the blocks after
            // it. A round that takes too long makes the next one start at once.
            std::this_thread::sleep_until(next += kPeriod);
            const Clock::time_point start = Clock::now();
            // All 64 tracks are one round, and the longest round is what counts. 480 frames at
            // 48,000 last just the 10 ms of the period, so waiting for a single sync would already
            // use it up.
            for (const auto& track : tracks) track->WriteChannels(block * kFrames, kFrames, {samples.data()}, 0, 0);
            longest = std::max(longest, Clock::now() - start);
        }
        return benchmarks::Figures{std::chrono::duration<double>(longest).count(),
                                   std::chrono::duration<double>(kPeriod).count()};
    });

}  // namespace

/// Comes before that of the C library for the engine too.
extern "C" int fsync(int inFile) {
    // RTLD_NEXT finds the definition that comes after this one, where a plain call would end up
    // here again. The lookup happens once, on the first call.
    static auto* const next = reinterpret_cast<int (*)(int)>(::dlsym(RTLD_NEXT, "fsync"));
    return SyncTime::Wait() ? 0 : next(inFile);
}
