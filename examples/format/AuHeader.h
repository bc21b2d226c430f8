/// The start of an AU file. All numbers have the highest byte first.
///
///    0  ".snd"                     8  bytes of samples          16  frames a second
///    4  where the samples begin   12  encoding                  20  channels
///
/// Between these and the samples there is room for a text, which ends with a zero.
#pragma once

#include <algorithm>
#include <cstdint>
#include <istream>
#include <ostream>
#include <string>

struct AuHeader {
    static constexpr std::uint32_t kMagic = 0x2E736E64, kSize = 24, kUnknownLength = 0xFFFFFFFF;

    /// False when the file begins with something else.
    bool Read(std::istream& ioFile) {
        constexpr std::uint32_t kLongestText = 1 << 24;
        std::uint32_t magic = 0;
        for (std::uint32_t* number : {&magic, &start, &byteCount, &encoding, &rate, &channels})
            for (int i = 0; i < 4; ++i) *number = *number << 8 | static_cast<unsigned char>(ioFile.get());
        if (!ioFile || magic != kMagic || start < kSize || channels == 0) return false;
        text.resize(std::min(start - kSize, kLongestText));
        ioFile.read(text.data(), static_cast<std::streamsize>(text.size()));
        text.resize(std::min(text.size(), text.find('\0')));
        return !!ioFile;
    }
    void Write(std::ostream& ioFile) {
        text.resize(text.size() / 8 * 8 + 8);  // room for the zero
        start = kSize + static_cast<std::uint32_t>(text.size());
        for (const std::uint32_t number : {kMagic, start, byteCount, encoding, rate, channels})
            for (int shift = 24; shift >= 0; shift -= 8) ioFile.put(static_cast<char>(number >> shift));
        ioFile.write(text.data(), static_cast<std::streamsize>(text.size()));
    }

    std::uint32_t start = kSize, byteCount = kUnknownLength, encoding = 0, rate = 0, channels = 0;
    std::string text;
};
