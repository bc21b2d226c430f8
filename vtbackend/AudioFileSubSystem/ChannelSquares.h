/// Turns frames into channels and back with the processor's vectors: squares of as many frames as channels.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vtb::afs {

/// Side of a square: the samples of one vector.
template <class Sample>
constexpr std::size_t kSquare = 16 / sizeof(Sample);

/// Frames are moved in multiples of this: the samples of the longest vector.
constexpr std::size_t kFramesOfSquares = 64;

/// Moves up to kSquare neighbouring channels. The file's pointer is that of the first of them, inStride the count of
/// all channels.
///
/// Whole vectors are moved, so kSquare samples of every frame are touched, whatever inCount is: those beyond the
/// channels, which may lie in the frames that follow, are read, and JoinSquares leaves rubbish in them.
void SplitSquares(const std::uint8_t* inFile, std::size_t inStride, std::size_t inFrames,
                  std::uint8_t* const* outChannels, std::size_t inCount);
void SplitSquares(const std::int16_t* inFile, std::size_t inStride, std::size_t inFrames,
                  std::int16_t* const* outChannels, std::size_t inCount);
void SplitSquares(const float* inFile, std::size_t inStride, std::size_t inFrames, float* const* outChannels,
                  std::size_t inCount);
void JoinSquares(const std::uint8_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                 std::uint8_t* outFile, std::size_t inStride);
void JoinSquares(const std::int16_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                 std::int16_t* outFile, std::size_t inStride);
void JoinSquares(const float* const* inChannels, std::size_t inCount, std::size_t inFrames, float* outFile,
                 std::size_t inStride);

/// Samples of three bytes make no squares. A frame of so many fits into a vector.
constexpr std::size_t kMostChannelsOfInt24 = 5;

/// All channels of a file. Returns how many frames it joined: the last few are left.
std::size_t JoinInt24(const std::uint8_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                      std::uint8_t* outFile);

}  // namespace vtb::afs
