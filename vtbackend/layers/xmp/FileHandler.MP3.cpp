/*
 * Reads and renews the metadata of a file that may have one tag in front of the sound and an older
 * one in its last 128 bytes. The constructor loads both and finds where the sound starts, which
 * every later step relies on. When texts are read, the front tag goes before the old one. A save
 * changes both in memory first, then hands their byte ranges to ReplaceParts, so an error before
 * that leaves the file as it was.
 */
#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/vidavad/LegacyText.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/FileBytes.h"
#include "vtbackend/layers/xmp/Id3Tag.h"

#include <algorithm>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;

/// The first kind of tags, behind the sound: "TAG" and fields of a fixed length. Some players read nothing else.
class OldTag {
public:
    static constexpr std::int64_t kLength = 128;

    void Read(IPlatformByteStream& ioStream) {
        if (ioStream.Length() < kLength) return;
        mStart = static_cast<std::uint64_t>(ioStream.Length() - kLength);
        std::string bytes = ReadAt(ioStream, mStart, kLength);
        if (bytes.starts_with("TAG")) mBytes = std::move(bytes);
    }

    Texts GetTexts() const {
        Texts texts;
        if (mBytes.empty()) return texts;
        for (const Field& field : kFields) {
            std::string text = mBytes.substr(field.start, field.length);
            // Without a zero byte find gives npos, at which erase would throw; min turns that into
            // erasing nothing.
            text.erase(std::min(text.find('\0'), text.size()));
            // For a field of nothing but blanks npos + 1 wraps to 0, which empties the text.
            text.erase(text.find_last_not_of(' ') + 1);
            AddText(texts, field.id, vidavad::utility::ReadLegacyText(text));
        }
        if (HasTrackNumber())
            AddText(texts, TextID::kTrackNumber, std::to_string(static_cast<std::uint8_t>(mBytes[kTrackNumber])));
        const std::string genre = std::to_string(static_cast<std::uint8_t>(mBytes[kGenre]));
        // A number that ReadGenre gives back unchanged has no name, so it is not shown as a genre.
        if (ReadGenre(genre) != genre) AddText(texts, TextID::kGenre, ReadGenre(genre));
        return texts;
    }

    /// As far as it has room.
    void SetTexts(const Texts& inTexts) {
        if (mBytes.empty()) return;
        const auto get = [&](TextID inID) {
            const auto text = inTexts.find(inID);
            return text == inTexts.end() ? std::string() : text->second;
        };
        // The old texts are captured before the first change. A field that already reads the same
        // keeps its bytes, whatever encoding they are in.
        const auto isSaid = [&, old = GetTexts()](TextID inID) {
            const auto text = old.find(inID);
            return (text == old.end() ? std::string() : text->second) == get(inID);
        };
        for (const Field& field : kFields) {
            std::string text;
            // A character outside the 16-bit range is two units and so becomes two question marks.
            for (const char16_t unit : vidavad::utility::UTF8to16(get(field.id)))
                text += unit < 0x100 ? static_cast<char>(unit) : '?';
            // Cuts or fills up with zeros, so that the tag keeps its length: the date "2024-05-01"
            // becomes "2024".
            text.resize(field.length);
            if (!isSaid(field.id)) mBytes.replace(field.start, field.length, text);
        }
        const std::string number = get(TextID::kTrackNumber);
        // Without a track number these bytes belong to the comment and stay. "100" has too many
        // digits and is stored as 0, which HasTrackNumber then takes for none.
        if (HasTrackNumber() && !isSaid(TextID::kTrackNumber))
            mBytes[kTrackNumber] = static_cast<char>(number.empty() || number.size() > 2 ? 0 : std::stoi(number));
        if (isSaid(TextID::kGenre)) return;  // also one that has no name here
        constexpr int kNoGenre = 255;
        // Tries the numbers from 0 until a name matches; when none does, 255 remains.
        int genre = 0;
        while (genre < kNoGenre && ReadGenre(std::to_string(genre)) != get(TextID::kGenre)) ++genre;
        mBytes[kGenre] = static_cast<char>(genre);
    }

    // Without a tag the range and its bytes are both empty, so it replaces nothing.
    Replacement GetPart() const { return {mStart, mStart + mBytes.size(), mBytes}; }

private:
    struct Field {
        TextID id;
        std::size_t start, length;
    };
    static constexpr Field kFields[] = {
        {TextID::kTitle, 3, 30}, {TextID::kArtist, 33, 30}, {TextID::kAlbum, 63, 30}, {TextID::kDate, 93, 4}};
    static constexpr std::size_t kTrackNumber = 126, kGenre = 127;

    /// It took the last two bytes of the comment.
    bool HasTrackNumber() const { return mBytes[kTrackNumber - 1] == '\0' && mBytes[kTrackNumber] != '\0'; }

    std::uint64_t mStart = 0;
    std::string mBytes;  // empty without a tag
};

class MP3File : public FileHandler {
public:
    explicit MP3File(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        mOldTag.Read(stream);
        const std::string header = ReadUpTo(stream, 0, Id3Tag::kHeader);
        // mSoundStart stays 0 here, so a save puts a new tag in front of all that is there.
        if (!Id3Tag::IsTag(header)) return;
        const std::size_t size = Id3Tag::GetSize(header);
        // With a size beyond the file or the limit nobody can tell where the sound starts, so
        // saving is refused; the old tag can still be read.
        mIsKnown = static_cast<std::int64_t>(size) <= stream.Length() && size <= kLongestTag;
        if (!mIsKnown) return;
        mSoundStart = size;
        // The footer lies behind the size that the header tells. It counts as part of the tag only
        // when its mark is there, or sound would be cut off.
        const std::string footer = Id3Tag::ClaimsFooter(header) ? ReadUpTo(stream, size, Id3Tag::kHeader) : "";
        if (footer.starts_with("3DI")) mSoundStart += footer.size();
        mTag = Id3Tag(ReadUpTo(stream, 0, size));
    }

    std::string ReadPacket() override { return mTag.GetPacket(); }

    Texts ReadTexts() override {
        Texts texts = mTag.GetTexts();
        // merge leaves entries that are already there, so a title cut to 30 bytes can't displace
        // the full one.
        texts.merge(mOldTag.GetTexts());
        return texts;
    }

    std::vector<TXMPAlbumArt> ReadImages() override { return mTag.GetImages(); }

    bool CanWrite(const FileChanges&) const override { return mIsKnown && mTag.CanBeWritten(); }

    /// The whole file is written beside the old one, since the sound moves when the tag grows.
    void Write(const FileChanges& inChanges, const Change& inChange) override {
        if (!CanWrite(inChanges)) throw XMP_Error(XMP_Error::kFileTrouble, "The file has a tag of an unknown kind");
        if (inChanges.images) mTag.SetImages(*inChanges.images);
        if (inChanges.packet) {
            mTag.SetPacket(inChanges.packet->Serialize(0));  // also an empty one hides what lies beside the file
            mTag.SetTexts(inChanges.texts);
            mOldTag.SetTexts(inChanges.texts);
        }
        // The inner call measures the tag without blanks, the outer one writes it with room to
        // spare.
        const std::string tag = mTag.Write(mTag.Write(0).size() + kSpareBytes);
        // The constructor refuses tags beyond the same limit, so a longer one could not be read
        // again.
        if (tag.size() > kLongestTag) throw XMP_Error(XMP_Error::kFileTrouble, "The metadata are too large");
        std::vector<Replacement> parts{{0, mSoundStart, tag}};
        // In a file of 1000 bytes with a front tag of 950, the last 128 start at 872, inside that
        // tag; both ranges would overlap.
        if (const Replacement oldTag = mOldTag.GetPart(); oldTag.start >= mSoundStart) parts.push_back(oldTag);
        ReplaceParts(mFile, parts, inChange);
    }

private:
    const File mFile;
    bool mIsKnown = true;
    std::size_t mSoundStart = 0;
    Id3Tag mTag;
    OldTag mOldTag;
};

}  // namespace

std::unique_ptr<FileHandler> OpenMP3File(const File& inFile) {
    return std::make_unique<MP3File>(inFile);
}

}  // namespace xmp
