#pragma once

#include "vtbackend/layers/xmp/Texts.h"
#include "vtbackend/layers/xmp/TXMPFiles.h"

#include <cstddef>
#include <string>
#include <vector>

namespace xmp {

/// The tag in which songs carry texts, images and a packet. What we don't know in it stays.
///
/// "ID3", version (2), flags, size (4 bytes of 7 bits), then frames: id (4), size (4), flags (2), content. From version
/// 4 on sizes of frames have 7 bits a byte too, though some programs don't know. In version 2 an id has 3 bytes, a size
/// 3, and there are no flags; such a tag is written as one of version 3.
class Id3Tag {
public:
    static constexpr std::size_t kHeader = 10;
    static bool IsTag(const std::string& inHeader);
    static std::size_t GetSize(const std::string& inHeader);  // of the whole, without a footer
    static bool ClaimsFooter(const std::string& inHeader);

    Id3Tag() = default;  // an empty one
    explicit Id3Tag(const std::string& inTag);

    /// False when something in it would be lost.
    bool CanBeWritten() const { return mIsKnown; }
    /// At least so many bytes long. Throws XMP_Error when it is too large.
    std::string Write(std::size_t inSize) const;

    std::string GetPacket() const;
    void SetPacket(const std::string& inPacket);  // an empty one removes it
    Texts GetTexts() const;
    void SetTexts(const Texts& inTexts);  // those that are missing are removed
    std::vector<TXMPAlbumArt> GetImages() const;
    void SetImages(const std::vector<TXMPAlbumArt>& inImages);

private:
    struct Frame {
        std::string id, flags, content;  // the content as it was read
    };

    bool SkipExtendedHeader(std::string& ioBody) const;
    bool ReadFrames(const std::string& inBody, int inSizeBits);
    bool ReadOldFrames(const std::string& inBody);
    std::string GetContent(const Frame& inFrame) const;
    std::string GetText(const Frame& inFrame) const;
    bool IsPacket(const Frame& inFrame) const;

    int mVersion = 3;
    bool mIsKnown = true;
    std::vector<Frame> mFrames;
};

/// The genre that a number stands for, as "17" or "(17)"; any other text as it is.
std::string ReadGenre(const std::string& inText);

}  // namespace xmp
