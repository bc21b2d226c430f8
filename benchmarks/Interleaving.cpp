/*
 * Compares interleaving and deinterleaving of float audio, for 2, 6 and 32 channels, with a memcpy
 * of 64 MB. A lambda that runs at startup registers all six comparisons in a loop. Their buffers
 * are allocated in the preparations, so they take memory just while their own comparison runs.
 */
#include "Harness.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"

#include <cstring>
#include <memory>

namespace {

constexpr std::size_t kBytes = 64 << 20;

// One interleaved stretch of samples and a buffer for each channel. The pointers lead into the
// buffers, so these must not be resized later, and a copy of the struct would still point into the
// original.
struct Audio {
    explicit Audio(std::size_t inChannels)
        : file(kBytes / sizeof(float)), frames(file.size() / inChannels), buffers(inChannels) {
        for (auto& buffer : buffers) buffer.resize(frames), pointers.push_back(buffer.data());
    }
    // Has to stay before frames, which is computed from its size. The division rounds down:
    // 16,777,216 samples for 6 channels give 2,796,202 frames, and the last 4 samples stay unused.
    std::vector<float> file;
    std::size_t frames;
    std::vector<std::vector<float>> buffers;
    std::vector<float*> pointers;
};

std::function<void()> CopyMemory() {
    struct Memory {
        std::vector<char> from = std::vector<char>(kBytes), to = std::vector<char>(kBytes);
    };
    // Each comparison gets its own two blocks, allocated here and not in the timed call. Copies of
    // the function share them.
    return [memory = std::make_shared<Memory>()] {
        std::memcpy(memory->to.data(), memory->from.data(), kBytes);
        benchmarks::Keep(memory->to[0]);
    };
}

struct Channels {
    std::size_t count;
    double allowed;
};

/// 64 MB of float frames beside a copy of as much memory.
const auto kComparisons = [] {
    // The constructor of a comparison registers it, but copying or moving one doesn't, so the
    // vector can grow without doubling entries.
    std::vector<benchmarks::Comparison> comparisons;
    for (const auto& [count, allowed] : {Channels{2, 2.0}, Channels{6, 2.0}, Channels{32, 3.0}}) {
        const auto name = std::to_string(count) + " channels to copying memory";
        // The lambda takes a copy of the count, since the braced list is long gone when the
        // preparation runs.
        comparisons.emplace_back("Interleaving: " + name, allowed, [count = count] {
            const auto audio = std::make_shared<Audio>(count);
            return benchmarks::Pair{[=] {
                                        vtb::afs::Interleave32BitFloat(audio->file.data(), audio->pointers,
                                                                       audio->frames, 0, count, 0, false);
                                    },
                                    CopyMemory()};
        });
        comparisons.emplace_back("Deinterleaving: " + name, allowed, [count = count] {
            const auto audio = std::make_shared<Audio>(count);
            return benchmarks::Pair{[=] {
                                        vtb::afs::DeInterleave32BitFloat(audio->file.data(), audio->pointers,
                                                                         audio->frames, 0, count, 0, false);
                                    },
                                    CopyMemory()};
        });
    }
    return comparisons;
}();

}  // namespace
