/*
 * Times a delay line against plain copies of the same blocks, and the parsing of a marker file
 * against building the same rows in memory. Buffers, line and file are made during preparation, so
 * the timed calls hold just the repeated work. Results go through Keep, or the compiler could drop
 * work whose outcome nobody reads.
 */
#include "Harness.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/core/Csv.h"

#include <algorithm>
#include <filesystem>
#include <memory>

namespace {

using vtb::AudioBuffer;
using vtb::AudioBufferCache;

const benchmarks::Comparison kDelay("Delay line: 8 channels, blocks of 512, 5,000 behind, to copying the block", 3.0,
                                    [] {
                                        // One call moves 5,120,000 frames for each channel, nearly
                                        // 107 seconds of audio at 48,000.
                                        constexpr int kBlocks = 10'000;
                                        constexpr std::int64_t kFrames = 512;
                                        const auto format =
                                            zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(8, 48000);
                                        const auto block = std::make_shared<AudioBuffer>(kFrames, format),
                                                   target = std::make_shared<AudioBuffer>(kFrames, format);
                                        // A delay of 5,000 is nine blocks of 512 and 392 frames
                                        // more, so it doesn't fall on a block boundary. The line
                                        // is kept between calls, so later calls find it already
                                        // filled.
                                        const auto line = std::make_shared<AudioBufferCache>(kFrames, 5000, format);
                                        // WriteData gets no count of its own, so the block itself
                                        // has to say that all its 512 frames are data.
                                        block->SetDataSize(kFrames);
                                        return benchmarks::Pair{
                                            .subject =
                                                [=] {
                                                    for (int i = 0; i < kBlocks; ++i) {
                                                        // Writing comes first, so the output asked for next
                                                        // already takes this block into account.
                                                        line->WriteData(block.get());
                                                        benchmarks::Keep(line->GetDelayedOutput(kFrames));
                                                    }
                                                },
                                            .baseline =
                                                [=] {
                                                    for (int i = 0; i < kBlocks; ++i) {
                                                        // Eight channels of 512 samples make 4,096 samples
                                                        // copied for a block, the same amount that the
                                                        // subject writes.
                                                        for (int channel = 0; channel < 8; ++channel)
                                                            std::copy_n(block->GetBufferPtr()[channel], kFrames,
                                                                        target->GetBufferPtr()[channel]);
                                                        benchmarks::Keep(*target);
                                                    }
                                                }};
                                    });

// Serves twice: as what is written to the file, and as the baseline, which so has exactly the rows
// that parsing has to produce.
vtb::csv::Document BuildMarkers() {
    vtb::csv::Document document;
    for (int i = 0; i < 100'000; ++i)
        document.push_back(
            {"Marker " + std::to_string(i), "0:12.345", "0:01.000", "decimal", "Cue", "second verse, louder"});
    return document;
}

const benchmarks::Comparison kMarkers("Tab-separated file: reading 100,000 markers to building them", 3.0, [] {
    // The file goes with the comparison.
    struct File {
        // Has to stay before the file member, which is initialized from it. Both are ready when
        // the constructor's body writes the rows.
        const std::filesystem::path path = std::filesystem::temp_directory_path() / "vt-benchmark-markers.csv";
        const vidavad::filesupport::File file{path.u16string()};
        File() { vtb::csv::WriteDocumentToFile(file, BuildMarkers()); }
        ~File() { std::filesystem::remove(path); }
    };
    // A std::function may be copied, and a copied File would remove the path when it ends. Copies
    // of the shared pointer leave one File, which lasts as long as the subject.
    const auto markers = std::make_shared<File>();
    return benchmarks::Pair{.subject =
                                [=] {
                                    // A new document for each call keeps rows from piling up, and
                                    // its release is timed, as that of the baseline's temporary
                                    // is.
                                    vtb::csv::Document document;
                                    vtb::csv::ParseDocumentFromFile(markers->file, document);
                                    benchmarks::Keep(document);
                                },
                            .baseline = [] { benchmarks::Keep(BuildMarkers()); }};
});

}  // namespace
