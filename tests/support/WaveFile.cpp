/*
 * Builds WAVE files from the inside out: numbers become bytes, bytes become chunks, and the file
 * itself is one more chunk around the others. Values aren't checked, so a test can ask for a
 * format that makes no sense or cut the bytes before it writes them.
 */
#include "support/WaveFile.h"

#include <bit>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace test {

void Append(Bytes& ioBytes, std::uint64_t inNumber, int inSize) {
    // Bytes beyond inSize are dropped: 0x1234 in two bytes gives 34 12.
    for (int i = 0; i < inSize; ++i) ioBytes.push_back(static_cast<std::uint8_t>(inNumber >> (8 * i)));
}

Bytes operator+(Bytes inLeft, const Bytes& inRight) {
    inLeft.insert(inLeft.end(), inRight.begin(), inRight.end());
    return inLeft;
}

Bytes MakeChunk(const std::string& inId, const Bytes& inBody) {
    Bytes chunk(inId.begin(), inId.end());
    // The size leaves out the filling byte: a body of 3 bytes says 3, but its chunk takes 4 + 4 +
    // 3 + 1 = 12.
    Append(chunk, inBody.size(), 4);
    chunk = chunk + inBody;
    if (inBody.size() % 2 != 0) chunk.push_back(0);
    return chunk;
}

Bytes MakeFormatChunk(int inTag, int inChannels, int inRate, int inBits) {
    // Bytes for one sample of every channel: 2 channels of 16 bits make 4, and at 48000 Hz 192000
    // bytes a second.
    const int frame = inChannels * inBits / 8;
    Bytes body;
    Append(body, inTag, 2);
    Append(body, inChannels, 2);
    Append(body, inRate, 4);
    Append(body, std::uint64_t(inRate) * frame, 4);
    Append(body, frame, 2);
    Append(body, inBits, 2);
    return MakeChunk("fmt ", body);
}

Bytes MakeWave(const Bytes& inChunks) {
    return MakeChunk("RIFF", Bytes{'W', 'A', 'V', 'E'} + inChunks);
}

Bytes MakeWaveOf(const std::vector<std::vector<float>>& inChannels) {
    constexpr int kFloat = 3;
    Bytes samples;
    // Samples are interleaved. The first channel sets the length, so there must be one and the
    // others mustn't be shorter.
    for (std::size_t i = 0; i < inChannels[0].size(); ++i)
        for (const std::vector<float>& channel : inChannels)
            Append(samples, std::bit_cast<std::uint32_t>(channel[i]), sizeof(float));
    const int count = static_cast<int>(inChannels.size());
    return MakeWave(MakeFormatChunk(kFloat, count, 48000, 32) + MakeChunk("data", samples));
}

void WriteFile(const std::u16string& inPath, const Bytes& inBytes) {
    std::ofstream file(std::filesystem::path(inPath), std::ios::binary);
    file.write(reinterpret_cast<const char*>(inBytes.data()), static_cast<std::streamsize>(inBytes.size()));
}

Bytes ReadFile(const std::u16string& inPath) {
    std::ifstream file(std::filesystem::path(inPath), std::ios::binary);
    // A file that can't be opened gives no bytes, not an error.
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

}  // namespace test
