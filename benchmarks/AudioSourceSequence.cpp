#include "AudioStore.h"
#include "Harness.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <memory>
#include <random>
#include <vector>

namespace {

constexpr std::int64_t kMinute = 60 * 48'000, kHour = 60 * kMinute;
constexpr std::int64_t kBlock = 49'152;  // as the scan reads

/// An hour of stereo.
struct Document {
    Document() {
        const auto file = vtb::afs::AudioFileSystem::AudioFileCreateNormal(48'000, format.GetChannelLayout());
        std::vector<float> minute(static_cast<std::size_t>(kMinute));
        std::mt19937 random;
        for (float& sample : minute) sample = static_cast<float>(random()) * 0x1p-31f - 1;
        for (std::int64_t start = 0; start < kHour; start += kMinute)
            file->WriteChannels(start, kMinute, {minute.data(), minute.data()}, 0, 0);
        sequence->ReplaceAudio(vtb::AudioSource::Create(file, 0), 0);
    }
    void Read() const {
        std::vector<float> left(kBlock), right(kBlock);
        float* const buffers[] = {left.data(), right.data()};
        for (std::int64_t start = 0; start < kHour; start += kBlock) {
            sequence->GetAudioData(start, std::min(kBlock, kHour - start), 2, buffers, false);
            benchmarks::Keep(left);
        }
    }

    const benchmarks::AudioStore store;
    const zodedezezuriz::AudioFormat format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48'000);
    const vtb::AudioSourceSequence::Ptr sequence = vtb::AudioSourceSequence::CreateEmpty(u"", format);
};

const benchmarks::Comparison kScan("Hour of stereo: scanning its overview to reading it", 1.3, [] {
    const auto document = std::make_shared<Document>();
    return benchmarks::Pair{
        .subject = [=] { vtb::AudioSourceSequence::GeneratePeakData(document->sequence, 0, kHour, false); },
        .baseline = [=] { document->Read(); }};
});

}  // namespace
