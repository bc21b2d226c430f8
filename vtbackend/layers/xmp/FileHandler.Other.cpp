#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/xmp/Packet.h"

#include <algorithm>
#include <cstring>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;

constexpr std::size_t kPieceBytes = 1 << 20, kLongestPacket = 64 << 20;

/// A file of which we know only that its packet stands in it between two marks.
class OtherFile : public FileHandler {
public:
    explicit OtherFile(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        const std::int64_t start = Search(stream, 0, kPacketBegin);
        const std::int64_t end = start < 0 ? -1 : Search(stream, start, kPacketEnd);
        const std::size_t mark = std::strlen(kPacketEnd) + std::strlen("\"w\"?>");
        if (end < 0 || end + static_cast<std::int64_t>(mark) > stream.Length() ||
            end - start > static_cast<std::int64_t>(kLongestPacket))
            return;
        mPosition = start;
        mPacket.resize(static_cast<std::size_t>(end - start) + mark);
        stream.CurPos(start);
        stream.ReadBlock(mPacket.data(), mPacket.size());
    }

    std::string ReadPacket() override { return mPacket; }

    bool CanWrite(std::size_t inPacketSize) const override {
        const bool mayChange = mPacket.size() > 3 && mPacket[mPacket.size() - 4] == 'w';
        return mayChange && inPacketSize <= mPacket.size();
    }

    void Write(const FileChanges& inChanges) override {
        if (!inChanges.packet) return;
        const std::string packet = inChanges.packet->Serialize(mPacket.size());
        if (packet.size() != mPacket.size())
            throw XMP_Error(XMP_Error::kFileTrouble, "The file has no room for the metadata");
        ReplaceRange(mFile, mPosition, mPosition + std::ssize(packet), packet);
    }

private:
    /// The first place of a mark from a position on, or -1.
    static std::int64_t Search(IPlatformByteStream& ioStream, std::int64_t inStart, const char* inMark) {
        const std::size_t overlap = std::strlen(inMark) - 1;
        std::string piece;
        std::int64_t position = inStart;  // behind the piece
        ioStream.CurPos(inStart);
        while (position < ioStream.Length()) {
            const std::string kept = piece.substr(piece.size() - std::min(piece.size(), overlap));
            const std::size_t count =
                std::min<std::size_t>(kPieceBytes, static_cast<std::size_t>(ioStream.Length() - position));
            piece = kept + std::string(count, '\0');
            ioStream.ReadBlock(piece.data() + kept.size(), count);
            position += static_cast<std::int64_t>(count);
            const std::size_t found = piece.find(inMark);
            if (found != piece.npos) return position - static_cast<std::int64_t>(piece.size() - found);
        }
        return -1;
    }

    const File mFile;
    std::int64_t mPosition = 0;
    std::string mPacket;
};

}  // namespace

std::unique_ptr<FileHandler> OpenOtherFile(const File& inFile) {
    return std::make_unique<OtherFile>(inFile);
}

}  // namespace xmp
