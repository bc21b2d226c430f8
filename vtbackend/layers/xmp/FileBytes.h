/// Bytes in files, and the numbers that they stand for.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace xmp {

/// All of them, or file_exception.
std::string ReadAt(vidavad::filesupport::IPlatformByteStream& ioStream, std::uint64_t inPosition,
                   std::uint64_t inCount);
/// Fewer at the end of the file.
std::string ReadUpTo(vidavad::filesupport::IPlatformByteStream& ioStream, std::uint64_t inPosition,
                     std::uint64_t inCount);
void WriteAt(vidavad::filesupport::OPlatformByteStream& ioStream, std::uint64_t inPosition, const std::string& inBytes);

enum class ByteOrder { kLittle, kBig };

std::uint64_t ToNumber(std::string_view inBytes, ByteOrder inOrder = ByteOrder::kLittle);
std::string ToBytes(std::uint64_t inNumber, std::size_t inSize, ByteOrder inOrder = ByteOrder::kLittle);

}  // namespace xmp
