/*
 * Each read or write first moves the stream to an absolute position, so callers can jump about in
 * a file, and the bytes become numbers or come from them in either order.
 */
#include "vtbackend/layers/xmp/FileBytes.h"

#include <algorithm>

namespace xmp {

using vidavad::filesupport::IPlatformByteStream;

std::string ReadAt(IPlatformByteStream& ioStream, std::uint64_t inPosition, std::uint64_t inCount) {
    std::string bytes(inCount, '\0');
    ioStream.CurPos(static_cast<std::int64_t>(inPosition));
    ioStream.ReadBlock(bytes.data(), inCount);
    return bytes;
}

std::string ReadUpTo(IPlatformByteStream& ioStream, std::uint64_t inPosition, std::uint64_t inCount) {
    const auto length = static_cast<std::uint64_t>(ioStream.Length());
    // Behind the end the inner min keeps the subtraction from wrapping: of 100 bytes, 20 from
    // position 90 give 10, and from 150 none.
    return ReadAt(ioStream, inPosition, std::min(inCount, length - std::min(length, inPosition)));
}

void WriteAt(vidavad::filesupport::OPlatformByteStream& ioStream, std::uint64_t inPosition,
             const std::string& inBytes) {
    ioStream.CurPos(static_cast<std::int64_t>(inPosition));
    ioStream.WriteBlock(inBytes.data(), inBytes.size());
}

std::uint64_t ToNumber(std::string_view inBytes, ByteOrder inOrder) {
    std::uint64_t number = 0;
    // The bytes 01 02 give 258 as kBig and 513 as kLittle; of more than eight, the first shifted
    // in drop out.
    for (std::size_t i = 0; i < inBytes.size(); ++i)
        number =
            number << 8 | static_cast<std::uint8_t>(inBytes[inOrder == ByteOrder::kBig ? i : inBytes.size() - 1 - i]);
    return number;
}

std::string ToBytes(std::uint64_t inNumber, std::size_t inSize, ByteOrder inOrder) {
    std::string bytes;
    for (std::size_t i = 0; i < inSize; ++i) bytes += static_cast<char>(inNumber >> 8 * i);
    if (inOrder == ByteOrder::kBig) std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

}  // namespace xmp
