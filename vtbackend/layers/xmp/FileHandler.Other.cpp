#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/xmp/FileBytes.h"
#include "vtbackend/layers/xmp/Packet.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;

struct Range {
    std::uint64_t start = 0, end = 0;
    bool IsEmpty() const { return start == end; }
    bool operator==(const Range&) const = default;
};

// Formats that keep the packet in a place of its own. Images in them have packets too, which say nothing of the sound.

constexpr int kMostSteps = 100'000;  // through a file of nothing but small parts

/// Chunks of id (4), size (4) and contents that begin so.
Range FindChunk(IPlatformByteStream& ioStream, ByteOrder inOrder, const std::string& inID, const std::string& inStart) {
    constexpr std::uint64_t kFileHeader = 12, kHeader = 8;
    const auto length = static_cast<std::uint64_t>(ioStream.Length());
    std::uint64_t position = kFileHeader;
    for (int i = 0; i < kMostSteps && position + kHeader <= length; ++i) {
        const std::string header = ReadUpTo(ioStream, position, kHeader + inStart.size());
        const std::uint64_t size = ToNumber(std::string_view(header).substr(4, 4), inOrder);
        const Range content{position + kHeader + inStart.size(), position + kHeader + size};
        if (header.starts_with(inID) && header.ends_with(inStart) && content.start < content.end &&
            content.end <= length)
            return content;
        position += kHeader + size + size % 2;
    }
    return {};
}

/// Boxes of size (4), id (4) and contents; with size 1 the real one follows in 8 bytes, with size 0 it is the last.
Range FindBox(IPlatformByteStream& ioStream, Range inPlace, const std::string& inID) {
    constexpr std::uint64_t kHeader = 8, kLongHeader = 16;
    for (int i = 0; i < kMostSteps && inPlace.start + kHeader <= inPlace.end; ++i) {
        const std::string header = ReadUpTo(ioStream, inPlace.start, kLongHeader);
        std::uint64_t size = ToNumber(std::string_view(header).substr(0, 4), ByteOrder::kBig), start = kHeader;
        if (size == 0) size = inPlace.end - inPlace.start;
        if (size == 1) {
            size = ToNumber(std::string_view(header).substr(kHeader), ByteOrder::kBig);
            start = kLongHeader;
        }
        if (size < start || size > inPlace.end - inPlace.start) return {};
        // One that everybody may define begins with its own id.
        const std::string id = header.substr(4, 4) + (header.compare(4, 4, "uuid") == 0
                                                          ? ReadUpTo(ioStream, inPlace.start + start, inID.size() - 4)
                                                          : std::string());
        if (id == inID) return {inPlace.start + start + inID.size() - 4, inPlace.start + size};
        inPlace.start += size;
    }
    return {};
}

/// False when it is none of these formats.
bool FindInKnownFormat(IPlatformByteStream& ioStream, Range& outPlace) {
    const std::string start = ReadUpTo(ioStream, 0, 12);
    if (start.size() < 12) return false;
    const std::string id = start.substr(4, 4);
    if (start.starts_with("RIFF")) {
        outPlace = FindChunk(ioStream, ByteOrder::kLittle, "_PMX", "");
    } else if (start.starts_with("FORM") && start.substr(8, 3) == "AIF") {
        outPlace = FindChunk(ioStream, ByteOrder::kBig, "APPL", "XMP ");
    } else if (id == "ftyp" || id == "moov" || id == "mdat" || id == "wide" || id == "free" || id == "skip") {
        const Range whole{0, static_cast<std::uint64_t>(ioStream.Length())};
        outPlace = FindBox(ioStream, whole, "uuid\xBE\x7A\xCF\xCB\x97\xA9\x42\xE8\x9C\x71\x99\x94\x91\xE3\xAF\xAC");
        if (outPlace.IsEmpty())
            outPlace = FindBox(ioStream, FindBox(ioStream, FindBox(ioStream, whole, "moov"), "udta"), "XMP_");
    } else {
        return false;
    }
    return true;
}

// All others: a packet stands between two marks.

/// Calls the function for each mark, in one pass, with its position and what follows.
template <class Function>
void ForEachMark(IPlatformByteStream& ioStream, const Function& inFunction) {
    constexpr std::size_t kPieceBytes = 1 << 20, kMark = 20;
    const auto length = static_cast<std::uint64_t>(ioStream.Length());
    std::string piece;
    for (std::uint64_t start = 0; start + piece.size() < length;) {
        piece += ReadUpTo(ioStream, start + piece.size(), kPieceBytes);
        const bool isLast = start + piece.size() == length;
        const std::size_t sure = isLast ? piece.size() : piece.size() - kMark;
        for (std::size_t mark = piece.find(kPacketMark); mark < sure; mark = piece.find(kPacketMark, mark + 1))
            if (!inFunction(start + mark, std::string_view(piece).substr(mark, kMark))) return;
        if (isLast) return;
        piece.erase(0, sure);
        start += sure;
    }
}

/// Images say in front of a packet that one follows.
bool IsInImage(IPlatformByteStream& ioStream, std::uint64_t inStart) {
    static const std::string kMarks[] = {std::string("http://ns.adobe.com/xap/1.0/\0", 29),
                                         std::string("XML:com.adobe.xmp\0\0\0\0\0", 22)};
    return std::any_of(std::begin(kMarks), std::end(kMarks), [&](const std::string& inMark) {
        return inStart >= inMark.size() && ReadUpTo(ioStream, inStart - inMark.size(), inMark.size()) == inMark;
    });
}

bool IsPacket(const std::string& inText) {
    try {
        Packet::Parse(inText.data(), inText.size());
        return true;
    } catch (const XMP_Error&) {
        return false;
    }
}

/// Of several packets nobody knows which one is the file's.
Range FindOnlyPacket(IPlatformByteStream& ioStream) {
    const auto length = static_cast<std::uint64_t>(ioStream.Length());
    std::vector<Range> packets;
    Range packet{length, 0};  // that has not begun yet
    ForEachMark(ioStream, [&](std::uint64_t inPosition, std::string_view inMark) {
        if (inMark.starts_with(kPacketBegin)) {
            packet.start = inPosition;  // also when the one before never ended
            return true;
        }
        packet.end = inPosition + std::strlen(kWritableEnd);
        if (packet.start < packet.end && inMark.starts_with(kPacketEnd) &&
            packet.end - packet.start <= TXMPMeta::kLongestPacket && !IsInImage(ioStream, packet.start) &&
            IsPacket(ReadUpTo(ioStream, packet.start, packet.end - packet.start)))
            packets.push_back(packet);
        packet.start = length;
        return packets.size() < 2;
    });
    return packets.size() == 1 ? packets.front() : Range();
}

/// Whether there is one that begins and ends in this place, be it whole or not.
bool IsBetweenMarks(IPlatformByteStream& ioStream, const Range& inPlace) {
    const std::size_t end = std::strlen(kWritableEnd);
    return inPlace.end - inPlace.start > end &&
           ReadUpTo(ioStream, inPlace.start, std::strlen(kPacketBegin)) == kPacketBegin &&
           ReadUpTo(ioStream, inPlace.end - end, end).starts_with(kPacketEnd);
}

/// While a packet is written over the old one, it also stands behind the file, or a process that is killed would leave
/// half of each. Who opens the file next finds it there:
///
///     size (4), "free", packet, its place in the file: start (8) and end (8), kMark
///
/// In films everybody skips such a box, and in other files what lies behind their end. Instead of "<" the packet begins
/// with a blank there, or whoever searches the file for packets would find two.
struct SecondCopy {
    static constexpr const char* kMark = "packet in writing";
    static constexpr std::size_t kHeader = 8, kNumber = 8;

    static void Write(OPlatformByteStream& ioStream, std::uint64_t inStart, const std::string& inPacket,
                      const Range& inPlace) {
        const std::string trailer = ToBytes(inPlace.start, kNumber) + ToBytes(inPlace.end, kNumber) + kMark;
        const std::size_t length = kHeader + inPacket.size() + trailer.size();
        try {
            // First what tells that the rest is no part of the file, whenever the process ends.
            WriteAt(ioStream, inStart + kHeader + inPacket.size(), trailer);
            WriteAt(ioStream, inStart, ToBytes(length, 4, ByteOrder::kBig) + "free " + inPacket.substr(1));
            ioStream.BringToDisk();
        } catch (...) {
            ioStream.SetLength(static_cast<std::int64_t>(inStart));
            throw;
        }
    }

    /// Without a place when there is none. Its packet is whole before the old one is touched.
    explicit SecondCopy(IPlatformByteStream& ioStream) : start(static_cast<std::uint64_t>(ioStream.Length())) {
        const std::size_t trailerLength = 2 * kNumber + std::strlen(kMark);
        if (start < trailerLength) return;
        const std::string trailer = ReadAt(ioStream, start - trailerLength, trailerLength);
        const Range range{ToNumber(trailer.substr(0, kNumber)), ToNumber(trailer.substr(kNumber, kNumber))};
        const std::uint64_t size = range.end - range.start, length = kHeader + size + trailerLength;
        if (!trailer.ends_with(kMark) || size > TXMPMeta::kLongestPacket || start < length ||
            range.end > start - length)
            return;
        start -= length;
        place = range;
        packet = ReadAt(ioStream, start + kHeader, size).replace(0, 1, "<");
    }

    std::uint64_t start;  // where the file itself ends
    Range place;
    std::string packet;
};

/// A file whose packet can be renewed in its place, when it has one.
class OtherFile : public FileHandler {
public:
    explicit OtherFile(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        const SecondCopy copy(stream);
        mEnd = copy.start;
        if (!FindInKnownFormat(stream, mPlace))
            mPlace = IsBetweenMarks(stream, copy.place) ? copy.place : FindOnlyPacket(stream);
        if (mPlace.end - mPlace.start > TXMPMeta::kLongestPacket) mPlace = {};
        mIsInterrupted = !copy.place.IsEmpty() && copy.place == mPlace && IsPacket(copy.packet);
        mPacket = mIsInterrupted ? copy.packet : ReadUpTo(stream, mPlace.start, mPlace.end - mPlace.start);
    }

    std::string ReadPacket() override { return mPacket; }

    bool CanWrite(const FileChanges& inChanges) const override {
        const std::size_t end = mPacket.rfind(kPacketEnd), mark = end + std::strlen(kPacketEnd) + std::strlen("\"");
        const bool isForbidden = end != mPacket.npos && mark < mPacket.size() && mPacket[mark] == 'r';
        return !mPacket.empty() && !isForbidden &&
               (!inChanges.packet || inChanges.packet->Serialize(0).size() <= mPacket.size());
    }

    void Write(const FileChanges& inChanges, const Change& inChange) override {
        if (!inChanges.packet) return;
        if (!CanWrite(inChanges)) throw XMP_Error(XMP_Error::kFileTrouble, "The file has no room for the metadata");
        const std::string packet = inChanges.packet->Serialize(mPacket.size());
        inChange([&] {
            OPlatformByteStream stream(mFile);
            if (mIsInterrupted) Replace(stream, mPacket);  // before its second copy goes
            SecondCopy::Write(stream, mEnd, packet, mPlace);
            Replace(stream, packet);
            stream.Close();
        });
    }

private:
    void Replace(OPlatformByteStream& ioStream, const std::string& inPacket) const {
        WriteAt(ioStream, mPlace.start, inPacket);
        ioStream.BringToDisk();
        ioStream.SetLength(static_cast<std::int64_t>(mEnd));
        ioStream.BringToDisk();  // or parts of this second copy could mingle with the next one
    }

    const File mFile;
    std::uint64_t mEnd = 0;
    Range mPlace;
    std::string mPacket;
    bool mIsInterrupted = false;  // a save was, and the packet is whole only behind the file
};

}  // namespace

std::unique_ptr<FileHandler> OpenOtherFile(const File& inFile) {
    return std::make_unique<OtherFile>(inFile);
}

}  // namespace xmp
