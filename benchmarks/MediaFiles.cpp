// One hour of 24-bit stereo: what host and format plug-in add to reading the file.
#include "Harness.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "WaveFile.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <vector>

namespace {

using namespace vtb;

// A frame is 6 bytes, so the hour's 158,760,000 frames take 952,560,000 bytes.
constexpr std::uint32_t kRate = 44100, kChannels = 2, kSampleSize = 3, kFrameSize = kChannels * kSampleSize;
constexpr std::int64_t kSeconds = 3600, kFrames = kSeconds * kRate;
constexpr std::int64_t kBlock = 65536;  // frames read at a time, as when a file is taken into a document

/// The file, and both ways to it. All comparisons share one.
class Hour {
public:
    // The file is written on the first call and removed when the program ends. A run whose filter
    // picks none of these comparisons doesn't write it.
    static Hour& Get() {
        static Hour hour;
        return hour;
    }
    ~Hour() { std::filesystem::remove(mPath); }

    const std::filesystem::path mPath = std::filesystem::temp_directory_path() / "vt-benchmark-hour.wav";
    boost::intrusive_ptr<MediaReader> mReader;
    std::unique_ptr<wave::WaveReader> mCodec;

private:
    Hour() {
        // The order counts: the file has to be complete before host and codec open it, and the
        // host has to be initialized before it is asked to.
        benchmarks::WriteWaveFile(mPath, kSeconds, kRate, kChannels, kSampleSize);
        FerroHost::Instance().Initialize(nullptr, {}, {});
        FerroFileWrapper file;
        // A failure throws, because without a reader none of the comparisons could run.
        if (!FerroHost::Instance().OpenFile(mPath.u16string(), FerroHost::GetNativeHandlerID(12), file))
            throw std::runtime_error("the WAVE plug-in cannot open the file");
        // The wrapper ends with this constructor; the counted pointer keeps the reader for all
        // later calls.
        mReader = file.GetMediaReader();
        wave::WaveOpenResult result;
        std::uint16_t tag;
        mCodec = wave::WaveReader::Open(mPath.u16string(), result, tag);
    }
};

template <class Function>
void ForEachBlock(Function inFunction) {
    // Makes 2,423 calls. The last gets the 31,808 frames left over, so the buffers for a full
    // block suffice for each.
    for (std::int64_t start = 0; start < kFrames; start += kBlock) inFunction(start, std::min(kBlock, kFrames - start));
}

struct Buffers {
    std::vector<std::uint8_t> frames = std::vector<std::uint8_t>(kBlock * kFrameSize);
    // The right buffer copies the left one for its size, so left has to be declared first.
    std::vector<std::uint8_t> left = std::vector<std::uint8_t>(kBlock * kSampleSize), right = left;
    std::vector<float> floats = std::vector<float>(kBlock);
};

void ReadPlainly(Buffers& ioBuffers) {
    // Opened anew in each call, so reading starts at the front again. The header is among the
    // bytes read, but their number is that of the samples alone.
    std::ifstream file(Hour::Get().mPath, std::ios::binary);
    file.rdbuf()->pubsetbuf(nullptr, 0);
    ForEachBlock([&](std::int64_t, std::int64_t inCount) {
        file.read(reinterpret_cast<char*>(ioBuffers.frames.data()), inCount * kFrameSize);
    });
}

void ReadChannels(Buffers& ioBuffers, bool inAsFloats) {
    const std::vector<void*> channels{ioBuffers.left.data(), ioBuffers.right.data()};
    ForEachBlock([&](std::int64_t inStart, std::int64_t inCount) {
        std::int64_t read = 0;
        Hour::Get().mReader->ReadChannels(inStart, inCount, channels, read);
        // Without floats, what is timed is getting the channels apart, still as 24-bit samples.
        if (!inAsFloats) return;
        for (void* channel : channels) {
            // Both channels are converted into the same buffer, one over the other, as just the
            // time matters. Keep comes after each, so the compiler can't skip the first
            // conversion.
            ConvertBufferToFloats(channel, ioBuffers.floats.data(), inCount, zodedezezuriz::kAudioSampleType_Int24);
            benchmarks::Keep(ioBuffers.floats[0]);
        }
    });
}

void ReadFloatsThroughCodec(Buffers& ioBuffers) {
    const auto convert = wave::SelectWaveSampleConverter(kSampleSize, 8 * kSampleSize, wave::kWaveEncoding_Integer);
    ForEachBlock([&](std::int64_t inStart, std::int64_t inCount) {
        // Positions are in bytes here, not frames: the second block starts at 65,536 * 6 =
        // 393,216.
        Hour::Get().mCodec->ReadDataBytes(inStart * kFrameSize, inCount * kFrameSize, ioBuffers.frames.data());
        for (std::uint32_t channel = 0; channel < kChannels; ++channel) {
            // Splits and converts in one pass: left samples start at bytes 0, 6 and 12, right ones
            // at 3, 9 and 15. The subject it is compared with takes two steps, first channels and
            // then floats.
            convert(ioBuffers.frames.data() + channel * kSampleSize, kChannels, static_cast<std::uint64_t>(inCount),
                    ioBuffers.floats.data());
            benchmarks::Keep(ioBuffers.floats[0]);
        }
    });
}

void ReadRaw(Buffers& ioBuffers) {
    ForEachBlock([&](std::int64_t inStart, std::int64_t inCount) {
        Hour::Get().mReader->ReadRawSampleBytes(inStart * kFrameSize, inCount * kFrameSize, ioBuffers.frames.data());
    });
}

benchmarks::Pair Compare(std::function<void(Buffers&)> inSubject, std::function<void(Buffers&)> inBaseline) {
    // Makes the file during preparation; otherwise the first timed call would include writing the
    // hour.
    Hour::Get();
    // Both sides can use the same buffers, since they run in turn and don't read what the other
    // left there.
    const auto buffers = std::make_shared<Buffers>();
    return {.subject = [=] { inSubject(*buffers); }, .baseline = [=] { inBaseline(*buffers); }};
}

const benchmarks::Comparison kFloats("Media files: an hour as floats through the plug-in to the codec alone", 1.3, [] {
    return Compare([](Buffers& ioBuffers) { ReadChannels(ioBuffers, true); }, ReadFloatsThroughCodec);
});
// Both sides fill the same buffer with frames as they lie in the file, so the ratio shows what the
// way through the plug-in adds.
const benchmarks::Comparison kRaw("Media files: raw bytes through the plug-in to plain reads", 1.3,
                                  [] { return Compare(ReadRaw, ReadPlainly); });
// The baseline leaves the channels interleaved, so this ratio includes the work of separating
// them.
const benchmarks::Comparison kChannelsOfRaw("Media files: channels through the plug-in to plain reads", 2.5, [] {
    return Compare([](Buffers& ioBuffers) { ReadChannels(ioBuffers, false); }, ReadPlainly);
});

}  // namespace
