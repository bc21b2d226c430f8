/// WAVE files made byte by byte, to be right or damaged as a test wants them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace test {

using Bytes = std::vector<std::uint8_t>;

void Append(Bytes& ioBytes, std::uint64_t inNumber, int inSize);  // little-endian
Bytes operator+(Bytes inLeft, const Bytes& inRight);

/// A chunk with its header, and the byte that fills up an odd size.
Bytes MakeChunk(const std::string& inId, const Bytes& inBody);
/// The 16-byte "fmt " chunk.
Bytes MakeFormatChunk(int inTag, int inChannels, int inRate, int inBits);
/// "RIFF", size, "WAVE" and the chunks.
Bytes MakeWave(const Bytes& inChunks);

/// Of floats at 48000 Hz.
Bytes MakeWaveOf(const std::vector<std::vector<float>>& inChannels);

void WriteFile(const std::u16string& inPath, const Bytes& inBytes);
Bytes ReadFile(const std::u16string& inPath);

}  // namespace test
