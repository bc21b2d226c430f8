/*
 * Reads an ID3 tag into a list of frames, changes that list in memory and writes it out as a new
 * tag. The constructor does the parsing and notes in mIsKnown whether all of it was understood;
 * frames of version 2 are turned into those of version 3 on the way. What reads packet, texts and
 * images goes through GetContent, which undoes the encoding of a frame, while frames that nobody
 * changes keep their stored bytes and flags. The setters only touch mFrames, so nothing reaches
 * the tag's bytes before Write.
 */
#include "vtbackend/layers/xmp/Id3Tag.h"

#include "vtbackend/layers/vidavad/LegacyText.h"
#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <sstream>

namespace xmp {

namespace {

constexpr std::size_t kFrameHeader = 10, kOldFrameHeader = 6, kIDLength = 4;
// The size in the tag's header has four bytes with 7 usable bits each, so 28 bits.
constexpr std::size_t kLargestTag = (1 << 28) - 1;
constexpr std::size_t kMostFrames = 100'000;  // each takes some memory, however small it is
constexpr std::uint8_t kTag_Unsynchronised = 0x80, kTag_ExtendedHeader = 0x40, kTag_Footer = 0x10;
constexpr std::uint8_t kOldTag_Packed = 0x40;
// Of those in a group a byte of the group's stands in front of the content. Hardly anybody makes them.
constexpr std::uint8_t kFrame4_PackedOrGrouped = 0x4C, kFrame4_Unsynchronised = 0x02, kFrame4_Length = 0x01,
                       kFrame3_PackedOrGrouped = 0xE0;
// The length is given because the zero belongs to the owner's name; without it the string would
// end before the zero.
const std::string kPacketOwner("XMP\0", 4);

constexpr TextName kTextFrames[] = {
    {TextID::kTitle, "TIT2"},       {TextID::kArtist, "TPE1"},      {TextID::kAlbum, "TALB"}, {TextID::kGenre, "TCON"},
    {TextID::kTrackNumber, "TRCK"}, {TextID::kCompilation, "TCMP"}, {TextID::kDate, "TDRC"},  {TextID::kDate, "TYER"}};
// Enough for "2024" and for "2024-05-17".
constexpr std::size_t kYearLength = 4, kDateLength = 10;

/// Frames of version 2 and what they are called since. Their contents are the same, but for images.
constexpr struct {
    const char *old, *id;
} kOldFrames[] = {{"BUF", "RBUF"}, {"CNT", "PCNT"}, {"COM", "COMM"}, {"CRA", "AENC"}, {"EQU", "EQUA"}, {"ETC", "ETCO"},
                  {"GEO", "GEOB"}, {"IPL", "IPLS"}, {"MCI", "MCDI"}, {"MLL", "MLLT"}, {"PIC", "APIC"}, {"POP", "POPM"},
                  {"REV", "RVRB"}, {"RVA", "RVAD"}, {"SLT", "SYLT"}, {"STC", "SYTC"}, {"TAL", "TALB"}, {"TBP", "TBPM"},
                  {"TCM", "TCOM"}, {"TCO", "TCON"}, {"TCP", "TCMP"}, {"TCR", "TCOP"}, {"TDA", "TDAT"}, {"TDY", "TDLY"},
                  {"TEN", "TENC"}, {"TFT", "TFLT"}, {"TIM", "TIME"}, {"TKE", "TKEY"}, {"TLA", "TLAN"}, {"TLE", "TLEN"},
                  {"TMT", "TMED"}, {"TOA", "TOPE"}, {"TOF", "TOFN"}, {"TOL", "TOLY"}, {"TOR", "TORY"}, {"TOT", "TOAL"},
                  {"TP1", "TPE1"}, {"TP2", "TPE2"}, {"TP3", "TPE3"}, {"TP4", "TPE4"}, {"TPA", "TPOS"}, {"TPB", "TPUB"},
                  {"TRC", "TSRC"}, {"TRD", "TRDA"}, {"TRK", "TRCK"}, {"TS2", "TSO2"}, {"TSA", "TSOA"}, {"TSC", "TSOC"},
                  {"TSI", "TSIZ"}, {"TSP", "TSOP"}, {"TSS", "TSSE"}, {"TST", "TSOT"}, {"TT1", "TIT1"}, {"TT2", "TIT2"},
                  {"TT3", "TIT3"}, {"TXT", "TEXT"}, {"TXX", "TXXX"}, {"TYE", "TYER"}, {"UFI", "UFID"}, {"ULT", "USLT"},
                  {"WAF", "WOAF"}, {"WAR", "WOAR"}, {"WAS", "WOAS"}, {"WCM", "WCOM"}, {"WCP", "WCOP"}, {"WPB", "WPUB"},
                  {"WXX", "WXXX"}};

/// By number. The first eighty are those of the standard, the others those that programs agree on.
constexpr const char* kGenres =
    "Blues,Classic Rock,Country,Dance,Disco,Funk,Grunge,Hip-Hop,Jazz,Metal,New Age,Oldies,Other,Pop,R&B,Rap,Reggae,"
    "Rock,Techno,Industrial,Alternative,Ska,Death Metal,Pranks,Soundtrack,Euro-Techno,Ambient,Trip-Hop,Vocal,"
    "Jazz+Funk,Fusion,Trance,Classical,Instrumental,Acid,House,Game,Sound Clip,Gospel,Noise,Alternative Rock,Bass,"
    "Soul,Punk,Space,Meditative,Instrumental Pop,Instrumental Rock,Ethnic,Gothic,Darkwave,Techno-Industrial,"
    "Electronic,Pop-Folk,Eurodance,Dream,Southern Rock,Comedy,Cult,Gangsta,Top 40,Christian Rap,Pop/Funk,Jungle,"
    "Native American,Cabaret,New Wave,Psychedelic,Rave,Showtunes,Trailer,Lo-Fi,Tribal,Acid Punk,Acid Jazz,Polka,"
    "Retro,Musical,Rock & Roll,Hard Rock,Folk,Folk-Rock,National Folk,Swing,Fast Fusion,Bebop,Latin,Revival,Celtic,"
    "Bluegrass,Avantgarde,Gothic Rock,Progressive Rock,Psychedelic Rock,Symphonic Rock,Slow Rock,Big Band,Chorus,"
    "Easy Listening,Acoustic,Humour,Speech,Chanson,Opera,Chamber Music,Sonata,Symphony,Booty Bass,Primus,Porn Groove,"
    "Satire,Slow Jam,Club,Tango,Samba,Folklore,Ballad,Power Ballad,Rhythmic Soul,Freestyle,Duet,Punk Rock,Drum Solo,"
    "A Cappella,Euro-House,Dance Hall";

std::vector<std::string> ReadNames(const std::string& inList) {
    std::vector<std::string> names;
    std::istringstream list(inList);
    for (std::string name; std::getline(list, name, ',');) names.push_back(name);
    return names;
}

// The highest byte comes first, and of each byte only the lower inBits count. The bytes 00 00 02
// 01 are 257 with 7 bits and 513 with 8.
std::size_t ReadSize(const char* inBytes, int inBits, int inCount = 4) {
    std::size_t size = 0;
    for (int i = 0; i < inCount; ++i)
        size = size << inBits | (static_cast<std::uint8_t>(inBytes[i]) & ((1u << inBits) - 1));
    return size;
}

// The reverse of ReadSize for four bytes: 257 with 7 bits gives 00 00 02 01. Higher bits that
// don't fit are lost, so Write checks the size of the whole tag before.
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
        // Skips just one zero for each FF: FF 00 E0 becomes FF E0, and FF 00 00 becomes FF 00.
        if (inBytes[i] == '\xFF' && i + 1 < inBytes.size() && inBytes[i + 1] == '\0') ++i;
    }
    return bytes;
}

// Finds an FF with a byte behind it whose upper three bits are set. Unsynchronised content can't
// have such a pair, so finding one shows that the bytes were stored as they are. The mark FF FE in
// front of a UTF-16 text is such a pair too.
bool LooksLikeSound(const std::string& inBytes) {
    for (std::size_t i = 1; i < inBytes.size(); ++i)
        if (inBytes[i - 1] == '\xFF' && static_cast<std::uint8_t>(inBytes[i]) >= 0xE0) return true;
    return false;
}

// Besides naming a frame, this shows whether the size of the frame before was read rightly, since
// a wrong one mostly leads into the middle of other data.
bool IsID(const char* inBytes, std::size_t inCount) {
    return std::all_of(inBytes, inBytes + inCount, [](char inByte) {
        return (inByte >= 'A' && inByte <= 'Z') || (inByte >= '0' && inByte <= '9');
    });
}

// Texts. The first byte of a frame tells how they are encoded: 0 in 8 bits, 1 and 2 in UTF-16, 3 in UTF-8.

std::string ReadText(const std::string& inBytes, std::uint8_t inEncoding) {
    if (inEncoding == 3) return inBytes;
    if (inEncoding == 0) return vidavad::utility::ReadLegacyText(inBytes);
    constexpr char16_t kByteOrderMark = 0xFEFF;  // in front of each text, where there are several
    // The first mark decides for all texts in the frame. Without FF FE the higher byte is taken to
    // come first, as encoding 2 has it. A single byte left over at the end is ignored.
    const bool isLittle = inBytes.starts_with("\xFF\xFE");
    std::u16string text;
    for (std::size_t i = 0; i + 1 < inBytes.size(); i += 2) {
        const auto first = static_cast<unsigned char>(inBytes[i]), second = static_cast<unsigned char>(inBytes[i + 1]);
        const auto unit = static_cast<char16_t>(isLittle ? second << 8 | first : first << 8 | second);
        if (unit != kByteOrderMark) text += unit;
    }
    return vidavad::utility::UTF16to8(text);
}

/// In UTF-16, which every version knows.
std::string WriteText(const std::string& inText) {
    std::string bytes = "\xFF\xFE";
    // The lower byte goes first, to agree with the mark FF FE. No zero is put at the end;
    // WriteImage adds its own, because more follows there.
    for (const char16_t unit : vidavad::utility::UTF8to16(inText)) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

// An image: encoding of the description, kind of file and a zero, usage, description and its end, bytes.

bool ReadImage(const std::string& inContent, TXMPAlbumArt& outImage) {
    // The search starts behind the encoding byte, which is itself zero for 8-bit texts. The usage
    // byte has to exist behind the zero that is found. On failure outImage may be partly filled.
    const std::size_t kindEnd = inContent.find('\0', 1);
    if (inContent.size() < 4 || kindEnd == inContent.npos || kindEnd + 2 > inContent.size()) return false;
    const std::string kind = vidavad::utility::ToLowerCase(inContent.substr(1, kindEnd - 1));
    // Format 0 stands for every other kind. Such an image can be read, but SetImages makes no new
    // frame for it.
    outImage.format = kind == "image/jpeg" || kind == "image/jpg" ? 1 : kind == "image/png" ? 2 : 0;
    outImage.encoding = static_cast<std::uint8_t>(inContent[0]);
    outImage.usage = static_cast<std::uint8_t>(inContent[kindEnd + 1]);
    const bool isWide = outImage.encoding == 1 || outImage.encoding == 2;
    std::size_t end = kindEnd + 2;
    // In UTF-16 the end is two zeros, looked for in steps of two from the start of the
    // description. So the 00 in 41 00, an "A", doesn't end it.
    const std::size_t start = end, step = isWide ? 2 : 1;
    const auto isEnd = [&] { return inContent[end] == '\0' && (!isWide || inContent[end + 1] == '\0'); };
    while (end + step <= inContent.size() && !isEnd()) end += step;
    // The description has no end, so it can't be told where the image begins.
    if (end + step > inContent.size()) return false;
    outImage.description = ReadText(inContent.substr(start, end - start), outImage.encoding);
    outImage.image.assign(inContent.begin() + static_cast<std::ptrdiff_t>(end + step), inContent.end());
    return true;
}

std::string WriteImage(const TXMPAlbumArt& inImage) {
    // Anything but format 2 is named JPEG, so callers must keep format 0 away.
    const std::string kind = inImage.format == 2 ? "image/png" : "image/jpeg";
    // The leading 1 announces the UTF-16 that WriteText makes. The zeros are built as strings with
    // a length, since a literal would end at them.
    std::string content = std::string(1, '\x01') + kind + std::string(1, '\0') + static_cast<char>(inImage.usage) +
                          WriteText(inImage.description) + std::string(2, '\0');
    content.append(inImage.image.begin(), inImage.image.end());
    return content;
}

/// In version 2 the kind of file has three letters, and no zero behind it.
std::string ConvertOldImage(const std::string& inContent) {
    constexpr std::size_t kKind = 3;
    // Too short to hold a kind. ReadImage later turns it down, as it asks for at least 4 bytes.
    if (inContent.size() < 1 + kKind) return inContent;
    const std::string kind = vidavad::utility::ToLowerCase(inContent.substr(1, kKind));
    // "PNG" becomes "image/png" and "JPG" becomes "image/jpeg". The kind "-->" stays, because it
    // says that a link stands in place of the image. Usage, description and bytes follow
    // unchanged.
    return inContent[0] + (kind == "-->" ? kind : "image/" + (kind == "jpg" ? "jpeg" : kind)) + std::string(1, '\0') +
           inContent.substr(1 + kKind);
}

}  // namespace

// Turns a genre's number into its name: "17" and "(17)" both give "Rock". Text that doesn't have
// this form comes back as it is.
std::string ReadGenre(const std::string& inText) {
    const bool isInBrackets = !inText.empty() && inText[0] == '(';
    const char* const end = inText.data() + inText.size();
    std::size_t number = 0;
    const auto [rest, error] = std::from_chars(inText.data() + isInBrackets, end, number);
    // Also leaves a number that is too large for its type, and "(17" without its closing bracket.
    if (error != std::errc() || (isInBrackets && (rest == end || *rest != ')'))) return inText;
    const std::string refinement(rest + isInBrackets, end);  // it says the same in words
    // "(4)Eurodisco" gives "Eurodisco". "(17)(18)" has a second number instead of words and stays
    // whole, and so does "80s", which only begins with a number.
    if (!refinement.empty()) return isInBrackets && refinement[0] != '(' ? refinement : inText;
    static const std::vector<std::string> kNames = ReadNames(kGenres);
    // The place in the list is the number, counted from 0, so names may only be added at the end.
    return number < kNames.size() ? kNames[number] : inText;
}

bool Id3Tag::IsTag(const std::string& inHeader) {
    return inHeader.size() >= kHeader && inHeader.compare(0, 3, "ID3") == 0;
}

// Header and body together, without a footer. It reads bytes 6 to 9 unchecked, so IsTag must have
// accepted the header before; the same goes for ClaimsFooter and byte 5.
std::size_t Id3Tag::GetSize(const std::string& inHeader) {
    return kHeader + ReadSize(inHeader.data() + 6, 7);
}

bool Id3Tag::ClaimsFooter(const std::string& inHeader) {
    return inHeader[5] & kTag_Footer;
}

Id3Tag::Id3Tag(const std::string& inTag) {
    mIsKnown = IsTag(inTag);
    if (!mIsKnown) return;
    mVersion = inTag[3];
    const auto flags = static_cast<std::uint8_t>(inTag[5]);
    // The size is compared before the body is cut out below. Bytes behind the tag are allowed and
    // ignored.
    mIsKnown =
        mVersion >= 2 && mVersion <= 4 && GetSize(inTag) <= inTag.size() && !(mVersion == 2 && flags & kOldTag_Packed);
    if (!mIsKnown) return;
    std::string body = inTag.substr(kHeader, GetSize(inTag) - kHeader);
    // Up to version 3 this is undone for the whole body before any frame size is read. In version
    // 4 it belongs to the single frame, and GetContent does it.
    if (flags & kTag_Unsynchronised && mVersion < 4) body = RemoveUnsynchronisation(body);
    if (mVersion == 2) {
        // The frames get their version 3 names, so from here on flags are read and sizes written
        // as in that version.
        mVersion = 3;
        mIsKnown = ReadOldFrames(body);
    } else {
        // Sizes in version 4 should have 7 bits in a byte, but some programs write all 8. Frames
        // below 128 bytes look the same either way; with a longer one the wrong reading usually
        // misses the next ID, and the second attempt starts afresh.
        mIsKnown = (!(flags & kTag_ExtendedHeader) || SkipExtendedHeader(body)) &&
                   (ReadFrames(body, mVersion == 4 ? 7 : 8) || (mVersion == 4 && ReadFrames(body, 8)));
        // Some programs say only of the whole tag that its frames are unsynchronised, also when some are not.
        for (Frame& frame : mFrames)
            if (mVersion == 4 && flags & kTag_Unsynchronised && !LooksLikeSound(frame.content))
                frame.flags[1] = static_cast<char>(frame.flags[1] | kFrame4_Unsynchronised);
    }
}

/// False when it is said to be longer than the tag.
bool Id3Tag::SkipExtendedHeader(std::string& ioBody) const {
    constexpr std::size_t kSize = 4;
    if (ioBody.size() < kSize) return false;
    // Version 4 counts the four size bytes themselves, version 3 doesn't: a stated 6 removes 6
    // bytes in version 4 and 10 in version 3.
    const std::size_t size = mVersion == 4 ? ReadSize(ioBody.data(), 7) : ReadSize(ioBody.data(), 8) + kSize;
    if (size > ioBody.size()) return false;
    ioBody.erase(0, size);
    return true;
}

/// False when the frames don't follow each other so, or something else stands in front of them.
bool Id3Tag::ReadFrames(const std::string& inBody, int inSizeBits) {
    mFrames.clear();
    // A zero where an ID should begin means that the rest is padding.
    for (std::size_t position = 0; position < inBody.size() && inBody[position] != '\0';) {
        if (position + kFrameHeader > inBody.size() || mFrames.size() == kMostFrames) return false;
        const char* const frame = inBody.data() + position;
        const std::size_t size = ReadSize(frame + kIDLength, inSizeBits);
        // Subtracting can't go below zero, because the check above made sure that the frame's
        // header fits.
        if (!IsID(frame, kIDLength) || size > inBody.size() - position - kFrameHeader) return false;
        mFrames.push_back(
            {std::string(frame, kIDLength), std::string(frame + 8, 2), std::string(frame + kFrameHeader, size)});
        position += kFrameHeader + size;
    }
    // Without frames the body must be all zeros, or something unknown stands there. Behind at
    // least one frame the padding isn't examined.
    return !mFrames.empty() || inBody.find_first_not_of('\0') == inBody.npos;
}

/// False when one of them has no place in the versions since.
bool Id3Tag::ReadOldFrames(const std::string& inBody) {
    bool isKnown = true;
    for (std::size_t position = 0; position < inBody.size() && inBody[position] != '\0';) {
        if (position + kOldFrameHeader > inBody.size() || mFrames.size() == kMostFrames) return false;
        const char* const frame = inBody.data() + position;
        // Frames of version 2 have three bytes of size, 8 bits each, and no flags, which is why
        // two zero bytes are added below.
        const std::size_t size = ReadSize(frame + 3, 8, 3);
        if (!IsID(frame, 3) || size > inBody.size() - position - kOldFrameHeader) return false;
        const std::string id(frame, 3), content(frame + kOldFrameHeader, size);
        const auto found = std::find_if(std::begin(kOldFrames), std::end(kOldFrames),
                                        [&](const auto& inFrame) { return id == inFrame.old; });
        if (found != std::end(kOldFrames)) {
            mFrames.push_back({found->id, std::string(2, '\0'), id == "PIC" ? ConvertOldImage(content) : content});
        } else {
            // Goes on to the next frame, but the result makes the constructor report the whole tag
            // as not known.
            isKnown = false;
        }
        position += kOldFrameHeader + size;
    }
    return isKnown;
}

// inSize is the length wanted for the whole tag with its header. Zeros fill it up when the frames
// need less; when they need more, the result is longer than asked for, so the caller has to look
// at its size.
std::string Id3Tag::Write(std::size_t inSize) const {
    std::string tag;
    for (const Frame& frame : mFrames)
        tag += frame.id + WriteSize(frame.content.size(), mVersion == 4 ? 7 : 8) + frame.flags + frame.content;
    // The inner minimum keeps an inSize below kHeader, such as 0, from wrapping round to a huge
    // number.
    tag.resize(std::max(tag.size(), inSize - std::min(inSize, kHeader)));
    if (tag.size() > kLargestTag) throw XMP_Error(XMP_Error::kFileTrouble, "The metadata are too large");
    // Revision and flags are zero. That fits, because the extended header was removed, version 3
    // bodies are no longer unsynchronised, and version 4 frames carry that flag themselves.
    return "ID3" + std::string{static_cast<char>(mVersion), 0, 0} + WriteSize(tag.size(), 7) + tag;
}

/// Empty when the frame is compressed or encrypted, or in a group.
std::string Id3Tag::GetContent(const Frame& inFrame) const {
    const auto flags = static_cast<std::uint8_t>(inFrame.flags[1]);
    if (mVersion == 3) return flags & kFrame3_PackedOrGrouped ? std::string() : inFrame.content;
    if (flags & kFrame4_PackedOrGrouped) return {};
    // With this flag four bytes of length stand in front of the content. They are dropped, or
    // whatever there is of them in a shorter frame.
    const std::string content = flags & kFrame4_Length
                                    ? inFrame.content.substr(std::min<std::size_t>(4, inFrame.content.size()))
                                    : inFrame.content;
    return flags & kFrame4_Unsynchronised ? RemoveUnsynchronisation(content) : content;
}

// The packet

bool Id3Tag::IsPacket(const Frame& inFrame) const {
    // PRIV frames of other owners don't match and are kept by SetPacket.
    return inFrame.id == "PRIV" && GetContent(inFrame).starts_with(kPacketOwner);
}

std::string Id3Tag::GetPacket() const {
    for (const Frame& frame : mFrames)
        if (IsPacket(frame)) return GetContent(frame).substr(kPacketOwner.size());
    return {};
}

// Removes every packet, also when there were several, and puts the new one last. An empty inPacket
// only removes.
void Id3Tag::SetPacket(const std::string& inPacket) {
    std::erase_if(mFrames, [this](const Frame& inFrame) { return IsPacket(inFrame); });
    if (!inPacket.empty()) mFrames.push_back({"PRIV", std::string(2, '\0'), kPacketOwner + inPacket});
}

// Texts

std::string Id3Tag::GetText(const Frame& inFrame) const {
    const std::string content = GetContent(inFrame);
    if (content.empty()) return {};
    std::istringstream list(ReadText(content.substr(1), static_cast<std::uint8_t>(content[0])));
    std::string texts;
    // A frame may hold several texts with zeros between them: "17", zero, "18" in TCON gives
    // "Rock; Techno". Empty ones are left out, so a zero at the end adds nothing.
    for (std::string text; std::getline(list, text, '\0');)
        if (!text.empty()) texts += (texts.empty() ? "" : "; ") + (inFrame.id == "TCON" ? ReadGenre(text) : text);
    return texts;
}

Texts Id3Tag::GetTexts() const {
    return ReadItems(mFrames, kTextFrames, [this](const Frame& inFrame) { return GetText(inFrame); });
}

void Id3Tag::SetTexts(const Texts& inTexts) {
    const auto make = [](const TextName& inName, std::string inText) {
        // From "2024-05-17T08:00" TYER gets "2024" and TDRC "2024-05-17".
        if (inName.text == TextID::kDate)
            inText.resize(std::min(inText.size(), inName.id == std::string("TYER") ? kYearLength : kDateLength));
        // Whatever the text was, the frame says 1.
        if (inName.text == TextID::kCompilation) inText = "1";
        return Frame{inName.id, std::string(2, '\0'), '\1' + WriteText(inText)};
    };
    RenewItems(
        mFrames, kTextFrames, inTexts, [this](const Frame& inFrame) { return GetText(inFrame); }, make);
}

// Images

std::vector<TXMPAlbumArt> Id3Tag::GetImages() const {
    std::vector<TXMPAlbumArt> images;
    for (const Frame& frame : mFrames) {
        TXMPAlbumArt image;
        // Images that can't be read are passed over here, and SetImages keeps their frames.
        if (frame.id == "APIC" && ReadImage(GetContent(frame), image)) images.push_back(std::move(image));
    }
    return images;
}

/// An image that was there before keeps its frame, also one of a kind that we can't write. One that can't be read
/// stays.
void Id3Tag::SetImages(const std::vector<TXMPAlbumArt>& inImages) {
    std::vector<Frame> old, images;
    // Takes out all readable images and keeps copies in old, from which those still wanted are put
    // back. With an empty inImages they are all gone afterwards.
    std::erase_if(mFrames, [&](const Frame& inFrame) {
        TXMPAlbumArt image;
        const bool isImage = inFrame.id == "APIC" && ReadImage(GetContent(inFrame), image);
        if (isImage) old.push_back(inFrame);
        return isImage;
    });
    for (const TXMPAlbumArt& image : inImages) {
        // Format and encoding aren't compared. When bytes, usage and description agree, the old
        // frame is used again with its flags and its own way of writing the text.
        const auto same = std::find_if(old.begin(), old.end(), [&](const Frame& inFrame) {
            TXMPAlbumArt before;
            return ReadImage(GetContent(inFrame), before) && before.image == image.image &&
                   before.usage == image.usage && before.description == image.description;
        });
        if (same != old.end()) {
            images.push_back(*same);
        } else if (image.format != 0) {
            images.push_back({"APIC", std::string(2, '\0'), WriteImage(image)});
        }
    }
    // Images end up behind all other frames, in the order of inImages.
    mFrames.insert(mFrames.end(), images.begin(), images.end());
}

}  // namespace xmp
