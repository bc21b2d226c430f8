/*
 * Moves audio samples between interleaved frames and separate channel buffers, changing their type
 * where the buffers hold floats and the file does not. DeInterleave and Interleave compare the
 * numbers of buffers and channels to choose between a full transfer, a single channel, one source
 * for many targets, or a mean. Beneath them, Split and Join rearrange samples without changing
 * their type, while Convert changes the type of contiguous samples without rearranging them; work
 * that needs both goes through stack arrays in pieces. Macros at the end turn the two templates
 * into plain functions for four stored types and collect these in constant tables, which
 * FindInterleaveKernels looks up.
 */
#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"

#include "vtbackend/AudioFileSubSystem/ChannelSquares.h"
#include "vtbackend/core/SampleConversion.h"

#include <algorithm>
#include <type_traits>

namespace vtb::afs {

namespace {

// An array of bytes has no padding and an alignment of 1, so pointer arithmetic on ThreeBytes
// steps exactly from one packed 24-bit sample to the next.
struct ThreeBytes {
    std::uint8_t bytes[3];
};

/// A stored sample type, and what its samples are in memory.
template <zodedezezuriz::AudioSampleType SampleType, class ElementType>
struct Stored {
    static constexpr zodedezezuriz::AudioSampleType kType = SampleType;
    using Element = ElementType;
    // Frames are addressed by arithmetic on Element pointers, so an element of another size would
    // misplace every sample after the first.
    static_assert(sizeof(Element) == zodedezezuriz::GetBytesPerSample(kType));
};
using UInt8 = Stored<zodedezezuriz::kAudioSampleType_UInt8, std::uint8_t>;
using Int16 = Stored<zodedezezuriz::kAudioSampleType_Int16, std::int16_t>;
using Int24 = Stored<zodedezezuriz::kAudioSampleType_Int24, ThreeBytes>;
using Float32 = Stored<zodedezezuriz::kAudioSampleType_Float32, float>;

/// The per-channel side from its first sample on. Samples are floats, or the file's own.
template <class Sample, class Pointer>
class Buffers {
public:
    // Keeps a reference to the vector, not a copy, so the vector must outlive this view and those
    // that From makes of it.
    Buffers(const std::vector<Pointer>& inBuffers, std::int64_t inOffset) : mBuffers(inBuffers), mOffset(inOffset) {}
    std::size_t Count() const { return mBuffers.size(); }
    // The cast comes before the addition because Pointer may be void*; the offset therefore counts
    // samples, not bytes. The index is not checked.
    Sample* operator[](std::size_t inIndex) const { return static_cast<Sample*>(mBuffers[inIndex]) + mOffset; }
    // Lets a piece of a longer transfer be handled as if it began at frame 0: with an offset of
    // 100, From(682)[c] points at sample 782 of buffer c.
    Buffers From(std::size_t inFrame) const { return {mBuffers, mOffset + static_cast<std::int64_t>(inFrame)}; }

private:
    const std::vector<Pointer>& mBuffers;
    const std::int64_t mOffset;
};

// ---- Moving samples between frames and channels, as they are

/// A run is finished for one group of channels before the next, so that few places in memory are written at a time.
constexpr std::size_t kFramesPerRun = 2 * kFramesOfSquares;

/// How many frames can be moved in squares: these reach past the last frame when it holds fewer samples than a vector.
template <class Sample>
std::size_t FramesInSquares(std::size_t inChannels, std::size_t inFrames) {
    // Rounds up to the number of frames that together hold at least kSquare samples. Were kSquare
    // 8, three channels would give (8 + 2) / 3 = 3 frames, which hold nine samples.
    const std::size_t spare = (kSquare<Sample> + inChannels - 1) / inChannels;
    // The comparison comes first because the subtraction is unsigned and would wrap around for
    // short input. The result is a multiple of kFramesOfSquares; the caller has to move the
    // remaining frames itself.
    return inFrames <= spare ? 0 : (inFrames - spare) / kFramesOfSquares * kFramesOfSquares;
}

/// A run of frames of neighbouring channels.
template <class Sample>
struct Group {
    std::size_t firstFrame, frames;
    std::size_t firstChannel, channels;
    // Only the first entries, as many as there are channels, are set; the rest stay null when a
    // group is narrower than a square.
    Sample* buffers[kSquare<Sample>];  // one for each channel, at the first frame
};

/// The last group of a run comes first: what joining leaves behind its channels is written over by the next.
template <class Sample, class Channels, class Move>
void ForEachGroup(std::size_t inFrames, std::size_t inChannels, const Channels& inBuffers, Move inMove) {
    // inChannels must not be 0, or the subtraction wraps around. Were kSquare 4, ten channels
    // would give lastGroup 2 and groups starting at channels 8, 4 and 0, the first of them two
    // channels wide.
    const std::size_t lastGroup = (inChannels - 1) / kSquare<Sample>;
    // Both callers pass a multiple of kFramesOfSquares, so a run holds two blocks of that many
    // frames, or a single one at the end.
    for (std::size_t frame = 0; frame < inFrames; frame += kFramesPerRun) {
        for (std::size_t i = 0; i <= lastGroup; ++i) {
            const std::size_t first = (lastGroup - i) * kSquare<Sample>;
            Group<Sample> group{frame,
                                std::min(kFramesPerRun, inFrames - frame),
                                first,
                                std::min(kSquare<Sample>, inChannels - first),
                                {}};
            for (std::size_t c = 0; c < group.channels; ++c) group.buffers[c] = inBuffers[first + c] + frame;
            inMove(group);
        }
    }
}

// Moves as many frames as possible in squares, then the rest one sample at a time. Both sides must
// hold the same type, as nothing is converted.
template <class Sample, class Channels>
void Split(const Sample* inFile, std::size_t inChannels, std::size_t inFrames, const Channels& outBuffers) {
    std::size_t done = 0;
    // Three-byte samples skip this block at compile time; done stays 0 and the loop below moves
    // every frame.
    if constexpr (!std::is_same_v<Sample, ThreeBytes>) {
        done = FramesInSquares<Sample>(inChannels, inFrames);
        ForEachGroup<Sample>(done, inChannels, outBuffers, [&](const Group<Sample>& inGroup) {
            SplitSquares(inFile + inGroup.firstFrame * inChannels + inGroup.firstChannel, inChannels, inGroup.frames,
                         inGroup.buffers, inGroup.channels);
        });
    }
    for (std::size_t channel = 0; channel < inChannels; ++channel) {
        Sample* buffer = outBuffers[channel];
        for (std::size_t frame = done; frame < inFrames; ++frame) buffer[frame] = inFile[frame * inChannels + channel];
    }
}

template <class Sample, class Channels>
void Join(const Channels& inBuffers, std::size_t inChannels, std::size_t inFrames, Sample* outFile) {
    std::size_t done = 0;
    if constexpr (std::is_same_v<Sample, ThreeBytes>) {
        // The pointer array has a fixed size, so with more channels done stays 0 and the plain
        // loop does all the work. Otherwise that loop goes on from the frame count JoinInt24
        // returns.
        if (inChannels <= kMostChannelsOfInt24) {
            const std::uint8_t* buffers[kMostChannelsOfInt24];
            for (std::size_t i = 0; i < inChannels; ++i) buffers[i] = inBuffers[i]->bytes;
            done = JoinInt24(buffers, inChannels, inFrames, outFile->bytes);
        }
    } else {
        done = FramesInSquares<Sample>(inChannels, inFrames);
        ForEachGroup<Sample>(done, inChannels, inBuffers, [&](const Group<Sample>& inGroup) {
            JoinSquares(inGroup.buffers, inGroup.channels, inGroup.frames,
                        outFile + inGroup.firstFrame * inChannels + inGroup.firstChannel, inChannels);
        });
    }
    // This has to follow the squares: what they write behind the channels of their last frame
    // falls into the frames handled here, and is replaced by the right samples.
    for (std::size_t channel = 0; channel < inChannels; ++channel) {
        const Sample* buffer = inBuffers[channel];
        for (std::size_t frame = done; frame < inFrames; ++frame) outFile[frame * inChannels + channel] = buffer[frame];
    }
}

// ---- One channel, with conversion where the buffers hold floats

constexpr std::size_t kSamplesAtOnce = 4096;  // on the stack, in the processor's nearest cache

/// Between floats and the file's samples, in either direction; equal types are copied.
template <class Type, class From, class To>
void Convert(const From* inSamples, std::size_t inCount, To* outSamples) {
    // Native buffers, and float buffers for a float file, take this branch. In the other two one
    // side has to be float, since there is no direct way from one stored type to another.
    if constexpr (std::is_same_v<From, To>) {
        std::copy_n(inSamples, inCount, outSamples);
    } else if constexpr (std::is_same_v<To, float>) {
        ConvertBufferToFloats(inSamples, outSamples, static_cast<std::int64_t>(inCount), Type::kType);
    } else {
        ConvertBufferFromFloats(inSamples, outSamples, static_cast<std::int64_t>(inCount), Type::kType);
    }
}

// Converts a single 0.0f and repeats the result instead of clearing memory, because silence is not
// zero bytes in every type: unsigned 8-bit audio conventionally has it at 128.
template <class Type, class Sample>
void FillSilence(std::size_t inCount, Sample* outSamples) {
    const float zero = 0;
    Sample silence;
    Convert<Type>(&zero, 1, &silence);
    std::fill_n(outSamples, inCount, silence);
}

/// Calls inFunction with the first frame and the count of every piece that fits on the stack.
template <class Function>
void ForEachPiece(std::size_t inFrames, std::size_t inMostFrames, Function inFunction) {
    // inMostFrames must not be 0, or the loop never advances. 10000 frames in pieces of 4096 give
    // (0, 4096), (4096, 4096) and (8192, 1808).
    for (std::size_t frame = 0; frame < inFrames; frame += inMostFrames)
        inFunction(frame, std::min(inMostFrames, inFrames - frame));
}

/// At most kSamplesAtOnce. Of two channels both are moved, which the processor does faster than picking one.
template <class Sample>
void PickChannel(const Sample* inFile, std::size_t inChannels, std::size_t inChannel, std::size_t inFrames,
                 Sample* outSamples) {
    if (inChannels == 2) {
        Sample other[kSamplesAtOnce];
        // The unwanted channel lands in the stack array and is dropped; the size of that array is
        // what limits inFrames. Split only indexes its buffers, so a plain array of pointers will
        // do.
        Sample* const channels[] = {inChannel == 0 ? outSamples : other, inChannel == 0 ? other : outSamples};
        return Split(inFile, inChannels, inFrames, channels);
    }
    for (std::size_t i = 0; i < inFrames; ++i) outSamples[i] = inFile[i * inChannels + inChannel];
}

template <class Type, class Sample>
void ReadChannel(const typename Type::Element* inFile, std::size_t inChannels, std::size_t inChannel,
                 std::size_t inFrames, Sample* outSamples) {
    // A single channel is already contiguous and needs neither picking nor a stack array.
    if (inChannels == 1) return Convert<Type>(inFile, inFrames, outSamples);
    ForEachPiece(inFrames, kSamplesAtOnce, [&](std::size_t inFrame, std::size_t inCount) {
        const typename Type::Element* const frames = inFile + inFrame * inChannels;
        // With equal types the samples go straight to the output. Pieces are needed even so,
        // because PickChannel takes no more than kSamplesAtOnce frames.
        if constexpr (std::is_same_v<Sample, typename Type::Element>) {
            PickChannel(frames, inChannels, inChannel, inCount, outSamples + inFrame);
        } else {
            typename Type::Element samples[kSamplesAtOnce];
            PickChannel(frames, inChannels, inChannel, inCount, samples);
            Convert<Type>(samples, inCount, outSamples + inFrame);
        }
    });
}

template <class Type, class Sample>
void WriteChannel(const Sample* inSamples, std::size_t inChannels, std::size_t inChannel, std::size_t inFrames,
                  typename Type::Element* outFile) {
    if (inChannels == 1) return Convert<Type>(inSamples, inFrames, outFile);
    typename Type::Element samples[kSamplesAtOnce];
    ForEachPiece(inFrames, kSamplesAtOnce, [&](std::size_t inFrame, std::size_t inCount) {
        // Converted while contiguous, then spread over the frames. Samples of other channels are
        // not touched, so callers can fill a file one channel at a time.
        Convert<Type>(inSamples + inFrame, inCount, samples);
        for (std::size_t i = 0; i < inCount; ++i) outFile[(inFrame + i) * inChannels + inChannel] = samples[i];
    });
}

// ---- All channels

template <class Type, class Sample, class Channels>
void ReadAllChannels(const typename Type::Element* inFile, std::size_t inChannels, std::size_t inFrames,
                     const Channels& outBuffers) {
    if constexpr (std::is_same_v<Sample, typename Type::Element>) {
        Split(inFile, inChannels, inFrames, outBuffers);
    } else if (inChannels > kSamplesAtOnce) {
        // Here not even one frame fits in the stack array, and kSamplesAtOnce / inChannels would
        // be 0, with which ForEachPiece would never end.
        for (std::size_t i = 0; i < inChannels; ++i) ReadChannel<Type>(inFile, inChannels, i, inFrames, outBuffers[i]);
    } else {
        Sample samples[kSamplesAtOnce];
        // Pieces hold whole frames: six channels give 4096 / 6 = 682 frames, or 4092 samples.
        // Converting before splitting covers all channels of a piece in one call.
        ForEachPiece(inFrames, kSamplesAtOnce / inChannels, [&](std::size_t inFrame, std::size_t inCount) {
            Convert<Type>(inFile + inFrame * inChannels, inCount * inChannels, samples);
            Split(samples, inChannels, inCount, outBuffers.From(inFrame));
        });
    }
}

template <class Type, class Sample, class Channels>
void WriteAllChannels(const Channels& inBuffers, std::size_t inChannels, std::size_t inFrames,
                      typename Type::Element* outFile) {
    // With one channel the buffer and the file have the same layout, so joining is skipped, for
    // native samples too.
    if (inChannels == 1) {
        Convert<Type>(inBuffers[0], inFrames, outFile);
    } else if constexpr (std::is_same_v<Sample, typename Type::Element>) {
        Join(inBuffers, inChannels, inFrames, outFile);
    } else if (inChannels > kSamplesAtOnce) {
        for (std::size_t i = 0; i < inChannels; ++i) WriteChannel<Type>(inBuffers[i], inChannels, i, inFrames, outFile);
    } else {
        Sample samples[kSamplesAtOnce];
        ForEachPiece(inFrames, kSamplesAtOnce / inChannels, [&](std::size_t inFrame, std::size_t inCount) {
            // The reverse of the order in reading: floats are joined first, so that one conversion
            // can write the whole piece straight into the file's memory.
            Join(inBuffers.From(inFrame), inChannels, inCount, samples);
            Convert<Type>(samples, inCount * inChannels, outFile + inFrame * inChannels);
        });
    }
}

// ---- The mean of many channels. inRead (index, first frame, count, floats) gives the samples of one.

template <class Read, class Take>
void Mix(std::size_t inSources, std::size_t inFrames, Read inRead, Take inTake) {
    // All sources are summed for one piece before the next begins, so the stack space does not
    // grow with their number.
    float mean[kSamplesAtOnce], samples[kSamplesAtOnce];
    ForEachPiece(inFrames, kSamplesAtOnce, [&](std::size_t inFrame, std::size_t inCount) {
        std::fill_n(mean, inCount, 0.0f);
        for (std::size_t source = 0; source < inSources; ++source) {
            inRead(source, inFrame, inCount, samples);
            for (std::size_t i = 0; i < inCount; ++i) mean[i] += samples[i];
        }
        // inSources must not be 0. Two sources of 0.5 and 0.25 give 0.75 / 2 = 0.375.
        for (std::size_t i = 0; i < inCount; ++i) mean[i] /= static_cast<float>(inSources);
        inTake(inFrame, inCount, mean);
    });
}

// The order of the tests matters: inSelect and inChannelIndex count only once it is known that
// there are fewer buffers than channels. In those cases the buffers after the first are left as
// they were.
template <class Type, class Sample, class Channels>
void DeInterleave(const typename Type::Element* inFile, const Channels& outBuffers, std::size_t inFrames,
                  std::size_t inChannels, std::size_t inChannelIndex, bool inSelect) {
    const std::size_t buffers = outBuffers.Count();
    if (buffers == 0 || inChannels == 0) return;
    if (inChannels == 1) {
        for (std::size_t i = 0; i < buffers; ++i) Convert<Type>(inFile, inFrames, outBuffers[i]);
    } else if (inChannels <= buffers) {
        ReadAllChannels<Type, Sample>(inFile, inChannels, inFrames, outBuffers);
        for (std::size_t i = inChannels; i < buffers; ++i) FillSilence<Type>(inFrames, outBuffers[i]);
    } else if (inSelect && inChannelIndex >= inChannels) {
        // An index past the last channel gives silence instead of samples from a neighbouring
        // frame.
        FillSilence<Type>(inFrames, outBuffers[0]);
    } else if (inSelect) {
        ReadChannel<Type>(inFile, inChannels, inChannelIndex, inFrames, outBuffers[0]);
    } else {
        Mix(
            inChannels, inFrames,
            [&](std::size_t inChannel, std::size_t inFrame, std::size_t inCount, float* outSamples) {
                // Asks for floats even when the buffers are native, so the mean is formed in
                // floats and converted to the type of the buffers afterwards.
                ReadChannel<Type>(inFile + inFrame * inChannels, inChannels, inChannel, inCount, outSamples);
            },
            [&](std::size_t inFrame, std::size_t inCount, const float* inMean) {
                Convert<Type>(inMean, inCount, outBuffers[0] + inFrame);
            });
    }
}

template <class Type, class Sample, class Channels>
void Interleave(typename Type::Element* outFile, const Channels& inBuffers, std::size_t inFrames,
                std::size_t inChannels, std::size_t inBufferIndex, bool inSelect) {
    const std::size_t buffers = inBuffers.Count();
    if (buffers == 0 || inChannels == 0 || inFrames == 0) return;  // without frames the buffers may be null
    if (buffers == inChannels) {
        WriteAllChannels<Type, Sample>(inBuffers, inChannels, inFrames, outFile);
    } else if (buffers < inChannels) {
        // Buffer 0 is converted anew for each channel, and each call fills in one channel of every
        // frame.
        for (std::size_t i = 0; i < inChannels; ++i) WriteChannel<Type>(inBuffers[0], inChannels, i, inFrames, outFile);
    } else if (inSelect) {
        // Unlike in reading, an index out of range does not give silence: the file's memory stays
        // unchanged.
        if (inBufferIndex < buffers) WriteChannel<Type>(inBuffers[inBufferIndex], inChannels, 0, inFrames, outFile);
    } else {
        Mix(
            buffers, inFrames,
            [&](std::size_t inBuffer, std::size_t inFrame, std::size_t inCount, float* outSamples) {
                Convert<Type>(inBuffers[inBuffer] + inFrame, inCount, outSamples);
            },
            [&](std::size_t inFrame, std::size_t inCount, const float* inMean) {
                // inMean already starts at this piece, so only the file pointer is moved on by
                // inFrame.
                for (std::size_t i = 0; i < inChannels; ++i)
                    WriteChannel<Type>(inMean, inChannels, i, inCount, outFile + inFrame * inChannels);
            });
    }
}

}  // namespace

// The functions of one sample type.
#define VTB_AFS_KERNEL(Function, Kernel, Type, Sample, Pointer)                                                       \
    void Function(void* ioFile, const std::vector<Pointer>& ioBuffers, std::uint64_t inFrames, std::int64_t inOffset, \
                  std::uint64_t inChannels, std::uint64_t inChannelIndex, bool inSelect) {                            \
        Kernel<Type, Sample>(static_cast<Type::Element*>(ioFile), Buffers<Sample, Pointer>(ioBuffers, inOffset),      \
                             inFrames, inChannels, inChannelIndex, inSelect);                                         \
    }
// The table is filled by position, so its four functions must stand in the order of the members of
// InterleaveKernels. The float and native variants differ only in the Sample and Pointer they give
// the same kernel.
#define VTB_AFS_KERNELS(Name, Type)                                                                            \
    VTB_AFS_KERNEL(DeInterleave##Name, DeInterleave, Type, float, float*)                                      \
    VTB_AFS_KERNEL(DeInterleaveNative##Name, DeInterleave, Type, Type::Element, void*)                         \
    VTB_AFS_KERNEL(Interleave##Name, Interleave, Type, float, float*)                                          \
    VTB_AFS_KERNEL(InterleaveNative##Name, Interleave, Type, Type::Element, void*)                             \
    static constexpr InterleaveKernels k##Name{DeInterleave##Name, DeInterleaveNative##Name, Interleave##Name, \
                                               InterleaveNative##Name};

// A further sample type needs a Stored alias, a line here, declarations of its four functions in
// the header and a case in FindInterleaveKernels.
VTB_AFS_KERNELS(8Bit, UInt8)
VTB_AFS_KERNELS(16Bit, Int16)
VTB_AFS_KERNELS(24Bit, Int24)
VTB_AFS_KERNELS(32BitFloat, Float32)

const InterleaveKernels* FindInterleaveKernels(zodedezezuriz::AudioSampleType inType) {
    // The tables have static storage, so a caller may keep the pointer and must not free it.
    switch (inType) {
        case UInt8::kType:
            return &k8Bit;
        case Int16::kType:
            return &k16Bit;
        case Int24::kType:
            return &k24Bit;
        case Float32::kType:
            return &k32BitFloat;
    }
    return nullptr;
}

}  // namespace vtb::afs
