#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;

// The tag before the sound: "ID3", version (2), flags, size (4 bytes of 7 bits), then frames: id (4), size (4), flags
// (2), content. From version 4 on sizes of frames have 7 bits a byte too, though some programs don't know.
constexpr std::size_t kTagHeader = 10, kFrameHeader = 10;
constexpr std::uint8_t kTag_Unsynchronised = 0x80, kTag_ExtendedHeader = 0x40;
constexpr std::uint8_t kFrame4_Packed = 0x0C, kFrame4_Unsynchronised = 0x02, kFrame4_Length = 0x01,
                       kFrame3_Packed = 0xC0;
const std::string kPacketOwner("XMP\0", 4);
constexpr std::size_t kLargestTag = (1 << 28) - 1;

struct Frame {
    std::string id, header, content;  // the header as it was read
};

std::uint32_t ReadSize(const char* inBytes, int inBits) {
    std::uint32_t size = 0;
    for (int i = 0; i < 4; ++i) size = size << inBits | (static_cast<std::uint8_t>(inBytes[i]) & ((1u << inBits) - 1));
    return size;
}

std::string WriteSize(std::size_t inSize, int inBits) {
    std::string bytes;
    for (int i = 3; i >= 0; --i) bytes += static_cast<char>(inSize >> i * inBits & ((1u << inBits) - 1));
    return bytes;
}

/// Players without a notion of tags were kept from taking FF Ex for sound by a zero behind each FF.
std::string RemoveUnsynchronisation(const std::string& inBytes) {
    std::string bytes;
    for (std::size_t i = 0; i < inBytes.size(); ++i) {
        bytes += inBytes[i];
        if (inBytes[i] == '\xFF' && i + 1 < inBytes.size() && inBytes[i + 1] == '\0') ++i;
    }
    return bytes;
}

class MP3File : public FileHandler {
public:
    explicit MP3File(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        char header[kTagHeader] = {};
        if (stream.Length() < static_cast<std::int64_t>(kTagHeader)) return;
        stream.ReadBlock(header, kTagHeader);
        if (std::memcmp(header, "ID3", 3) != 0) return;
        mVersion = header[3];
        const std::size_t size = ReadSize(header + 6, 7);
        constexpr char kFooter = 0x10;
        mSoundStart = kTagHeader + size + (header[5] & kFooter ? kTagHeader : 0);
        if ((mVersion != 3 && mVersion != 4) || static_cast<std::int64_t>(mSoundStart) > stream.Length()) {
            mIsKnown = false;
            return;
        }
        std::string body(size, '\0');
        stream.ReadBlock(body.data(), size);
        const auto flags = static_cast<std::uint8_t>(header[5]);
        if (flags & kTag_Unsynchronised && mVersion == 3) body = RemoveUnsynchronisation(body);
        mIsKnown = (!(flags & kTag_ExtendedHeader) || SkipExtendedHeader(body)) &&
                   (ReadFrames(body, mVersion == 4 ? 7 : 8) || (mVersion == 4 && ReadFrames(body, 8)));
    }

    std::string ReadPacket() override {
        for (const Frame& frame : mFrames) {
            if (IsPacket(frame)) return GetContent(frame).substr(kPacketOwner.size());
        }
        return {};
    }

    std::vector<TXMPAlbumArt> ReadImages() override {
        std::vector<TXMPAlbumArt> images;
        for (const Frame& frame : mFrames) {
            TXMPAlbumArt image;
            if (frame.id == "APIC" && ReadImage(GetContent(frame), image)) images.push_back(std::move(image));
        }
        return images;
    }

    bool CanWrite(std::size_t inPacketSize) const override { return mIsKnown && inPacketSize < kLargestTag / 2; }

    /// The whole file is written beside the old one, since the sound moves when the tag grows.
    void Write(const FileChanges& inChanges) override {
        if (!mIsKnown) throw XMP_Error(XMP_Error::kFileTrouble, "The file has a tag of an unknown kind");
        if (inChanges.images) ReplaceImages(*inChanges.images);
        if (inChanges.packet) {
            std::erase_if(mFrames, [](const Frame& inFrame) { return IsPacket(inFrame); });
            const std::string packet = inChanges.packet->Serialize();
            if (!packet.empty()) mFrames.push_back(MakeFrame("PRIV", kPacketOwner + packet));
        }
        std::string tag;
        for (const Frame& frame : mFrames)
            tag += frame.id + WriteSize(frame.content.size(), mVersion == 4 ? 7 : 8) + frame.header + frame.content;
        tag += std::string(kSpareBytes, '\0');
        if (tag.size() > kLargestTag) throw XMP_Error(XMP_Error::kFileTrouble, "The metadata are too large");
        ReplaceRange(mFile, 0, static_cast<std::int64_t>(mSoundStart),
                     "ID3" + std::string{static_cast<char>(mVersion), 0, 0} + WriteSize(tag.size(), 7) + tag);
    }

private:
    static bool IsPacket(const Frame& inFrame) {
        return inFrame.id == "PRIV" && inFrame.content.compare(0, kPacketOwner.size(), kPacketOwner) == 0;
    }

    static Frame MakeFrame(const char* inID, std::string inContent) {
        return {inID, std::string(2, '\0'), std::move(inContent)};
    }

    /// False when it is said to be longer than the tag.
    bool SkipExtendedHeader(std::string& ioBody) const {
        constexpr std::size_t kSize = 4;
        if (ioBody.size() < kSize) return false;
        const std::size_t size = mVersion == 4 ? ReadSize(ioBody.data(), 7) : ReadSize(ioBody.data(), 8) + kSize;
        if (size > ioBody.size()) return false;
        ioBody.erase(0, size);
        return true;
    }

    /// False when the frames don't follow each other so, or something else stands in front of them.
    bool ReadFrames(const std::string& inBody, int inSizeBits) {
        mFrames.clear();
        for (std::size_t position = 0; position < inBody.size() && inBody[position] != '\0';) {
            if (position + kFrameHeader > inBody.size()) return false;
            const char* const frame = inBody.data() + position;
            const std::size_t size = ReadSize(frame + 4, inSizeBits);
            const auto isIDCharacter = [](char inByte) {
                return (inByte >= 'A' && inByte <= 'Z') || (inByte >= '0' && inByte <= '9');
            };
            if (!std::all_of(frame, frame + 4, isIDCharacter) || size > inBody.size() - position - kFrameHeader)
                return false;
            mFrames.push_back(
                {std::string(frame, 4), std::string(frame + 8, 2), std::string(frame + kFrameHeader, size)});
            position += kFrameHeader + size;
        }
        return !mFrames.empty() || inBody.find_first_not_of('\0') == inBody.npos;
    }

    /// Empty when the frame is compressed or encrypted.
    std::string GetContent(const Frame& inFrame) const {
        const auto flags = static_cast<std::uint8_t>(inFrame.header[1]);
        if (mVersion == 3) return flags & kFrame3_Packed ? std::string() : inFrame.content;
        if (flags & kFrame4_Packed) return {};
        const std::string content = flags & kFrame4_Length
                                        ? inFrame.content.substr(std::min<std::size_t>(4, inFrame.content.size()))
                                        : inFrame.content;
        return flags & kFrame4_Unsynchronised ? RemoveUnsynchronisation(content) : content;
    }

    // An image: encoding of the description, kind of file and a zero, usage, description and its end, bytes.

    static bool ReadImage(const std::string& inContent, TXMPAlbumArt& outImage) {
        const std::size_t kindEnd = inContent.find('\0', 1);
        if (inContent.size() < 4 || kindEnd == inContent.npos || kindEnd + 2 > inContent.size()) return false;
        const std::string kind = vidavad::utility::ToLowerCase(inContent.substr(1, kindEnd - 1));
        outImage.format = kind == "image/jpeg" || kind == "image/jpg" ? 1 : kind == "image/png" ? 2 : 0;
        outImage.encoding = static_cast<std::uint8_t>(inContent[0]);
        outImage.usage = static_cast<std::uint8_t>(inContent[kindEnd + 1]);
        const bool isWide = outImage.encoding == 1 || outImage.encoding == 2;
        std::size_t end = kindEnd + 2;
        const std::size_t start = end, step = isWide ? 2 : 1;
        const auto isEnd = [&] { return inContent[end] == '\0' && (!isWide || inContent[end + 1] == '\0'); };
        while (end + step <= inContent.size() && !isEnd()) end += step;
        if (end + step > inContent.size()) return false;
        outImage.description = ReadText(inContent.substr(start, end - start), outImage.encoding);
        outImage.image.assign(inContent.begin() + static_cast<std::ptrdiff_t>(end + step), inContent.end());
        return true;
    }

    static std::string ReadText(const std::string& inBytes, std::uint8_t inEncoding) {
        if (inEncoding == 3) return inBytes;
        std::u16string text;
        if (inEncoding == 0) {
            for (const char byte : inBytes) text += static_cast<unsigned char>(byte);
            return vidavad::utility::UTF16to8(text);
        }
        const bool isLittle = inBytes.compare(0, 2, "\xFF\xFE") == 0,
                   isMarked = isLittle || inBytes.compare(0, 2, "\xFE\xFF") == 0;
        for (std::size_t i = isMarked ? 2 : 0; i + 1 < inBytes.size(); i += 2) {
            const auto first = static_cast<unsigned char>(inBytes[i]),
                       second = static_cast<unsigned char>(inBytes[i + 1]);
            text += static_cast<char16_t>(isLittle ? second << 8 | first : first << 8 | second);
        }
        return vidavad::utility::UTF16to8(text);
    }

    static std::string WriteImage(const TXMPAlbumArt& inImage) {
        const std::string kind = inImage.format == 2 ? "image/png" : "image/jpeg";
        std::string content = std::string(1, '\x01') + kind + std::string(1, '\0') + static_cast<char>(inImage.usage);
        content += "\xFF\xFE";  // every version knows UTF-16
        for (const char16_t unit : vidavad::utility::UTF8to16(inImage.description)) {
            content += static_cast<char>(unit & 0xFF);
            content += static_cast<char>(unit >> 8);
        }
        content += std::string(2, '\0');
        content.append(inImage.image.begin(), inImage.image.end());
        return content;
    }

    /// An image that was there before keeps its frame, also one of a kind that we can't write.
    void ReplaceImages(const std::vector<TXMPAlbumArt>& inImages) {
        std::vector<Frame> old, images;
        for (const Frame& frame : mFrames) {
            if (frame.id == "APIC") old.push_back(frame);
        }
        std::erase_if(mFrames, [](const Frame& inFrame) { return inFrame.id == "APIC"; });
        for (const TXMPAlbumArt& image : inImages) {
            const auto same = std::find_if(old.begin(), old.end(), [&](const Frame& inFrame) {
                TXMPAlbumArt before;
                return ReadImage(GetContent(inFrame), before) && before.image == image.image &&
                       before.usage == image.usage && before.description == image.description;
            });
            if (same != old.end()) {
                images.push_back(*same);
            } else if (image.format != 0) {
                images.push_back(MakeFrame("APIC", WriteImage(image)));
            }
        }
        mFrames.insert(mFrames.end(), images.begin(), images.end());
    }

    const File mFile;
    int mVersion = 3;  // of a new tag
    bool mIsKnown = true;
    std::size_t mSoundStart = 0;
    std::vector<Frame> mFrames;
};

}  // namespace

std::unique_ptr<FileHandler> OpenMP3File(const File& inFile) {
    return std::make_unique<MP3File>(inFile);
}

}  // namespace xmp
