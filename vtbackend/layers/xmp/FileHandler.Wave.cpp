#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/layers/xmp/FileBytes.h"
#include "vtbackend/layers/xmp/Id3Tag.h"
#include "vtbackend/layers/xmp/InfoList.h"

#include <algorithm>
#include <functional>
#include <limits>

namespace xmp {

namespace {

using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;
using wave::kChunkHeaderSize;
using wave::WaveChunk;

constexpr std::uint32_t kPacketChunk = wave::MakeChunkId("_PMX"), kListChunk = wave::MakeChunkId("LIST"),
                        kTagChunk = wave::MakeChunkId("id3 "), kOtherTagChunk = wave::MakeChunkId("ID3 "),
                        kBroadcastChunk = wave::MakeChunkId("bext"), kPaddingChunk = wave::MakeChunkId("JUNK"),
                        kLargeSizesChunk = wave::MakeChunkId("ds64"), kLargeFile = wave::MakeChunkId("RF64");
constexpr std::uint64_t kFileHeader = 12, kSizeInHeader = 4;
constexpr std::uint64_t kLongestList = 1 << 20;
constexpr std::uint32_t kSizeElsewhere = 0xFFFFFFFF;

// In "bext", behind texts that have no place in a packet of ours.
constexpr std::uint64_t kOriginationDate = 320, kDateLength = 10, kTimeLength = 8, kOffsetLength = 8;
constexpr std::uint64_t kOriginationLength = kDateLength + kTimeLength + kOffsetLength;

std::uint64_t MakeEven(std::uint64_t inSize) {
    return inSize + inSize % 2;
}

/// Whether a power failure may change half of the size that a chunk's header tells.
bool IsSizeSplit(std::uint64_t inChunkStart) {
    constexpr std::uint64_t kSector = 512, kSizeLength = 4;
    return (inChunkStart + 4) % kSector > kSector - kSizeLength;
}

/// Chunks, and what takes their place.
struct Renewal {
    using Writer = std::function<std::string(std::size_t)>;  // fills up to a size, when it is no longer

    Renewal(std::uint32_t inID, std::vector<WaveChunk> inOld, Writer inWrite)
        : id(inID), old(std::move(inOld)), write(std::move(inWrite)), size(write ? MakeEven(write(0).size()) : 0) {}

    std::uint32_t id;
    std::vector<WaveChunk> old;
    Writer write;  // null: nothing
    std::uint64_t size;
};

/// Packet and texts go beside those that are there, all at once, into padding:
///
///     JUNK, size | LIST, size, texts | _PMX, size, packet, blanks
///
/// The size of the padding, set to 0, is what makes them count. Then the old ones become padding, for the next save.
/// Each step is on the disk before the next: wherever a power failure ends this, the file is whole and has a whole
/// packet.
class WaveFile : public FileHandler {
public:
    explicit WaveFile(const File& inFile) : mFile(inFile) {
        IPlatformByteStream stream(inFile);
        wave::WaveFormatInfo format;
        std::vector<WaveChunk> chunks;
        wave::ReadWaveChunks(stream, chunks, format);
        for (const WaveChunk& chunk : chunks)
            if (chunk.id == kLargeSizesChunk) mLargeSizes = chunk.position;
        mIsLarge = ToNumber(ReadAt(stream, 0, 4)) == kLargeFile && mLargeSizes;
        mLength = static_cast<std::uint64_t>(stream.Length());
        mEnd =
            kChunkHeaderSize + ToNumber(mIsLarge ? ReadAt(stream, mLargeSizes, 8) : ReadAt(stream, kSizeInHeader, 4));
        ForgetInterruptedSave(stream);
        if (mHasInterruptedSave)
            std::erase_if(chunks, [this](const WaveChunk& inChunk) { return inChunk.position > mEnd; });
        SortChunks(stream, chunks);
        mCanAppend = IsFinished() && EndsWithChunks(stream, chunks);
    }

    std::string ReadPacket() override { return mPackets.empty() ? std::string() : ReadChunk(mPackets.back()); }

    Texts ReadTexts() override {
        Texts texts = ReadInfo().GetTexts();
        for (const WaveChunk& tag : mTags) texts.merge(Id3Tag(ReadChunk(tag)).GetTexts());
        const std::string origination = ReadOrigination();
        if (origination.empty()) return texts;
        const auto add = [&](TextID inID, std::uint64_t inStart, std::uint64_t inLength) {
            const std::string text = origination.substr(inStart, inLength);
            AddText(texts, inID, text.substr(0, text.find('\0')));
        };
        add(TextID::kOriginationDate, 0, kDateLength);
        add(TextID::kOriginationTime, kDateLength, kTimeLength);
        AddText(texts, TextID::kTimeReference, std::to_string(ToNumber(origination.substr(kDateLength + kTimeLength))));
        return texts;
    }

    bool CanWrite(const FileChanges& inChanges) const override {
        if (!inChanges.packet) return true;
        const std::vector<Renewal> renewals = GetRenewals(inChanges);
        return CanAdd(renewals) || FitInPlace(renewals);
    }

    void Write(const FileChanges& inChanges, const Change& inChange) override {
        if (!inChanges.packet) return;
        const std::vector<Renewal> renewals = GetRenewals(inChanges);
        const Replacement origination = RenewOrigination(inChanges.texts);
        if (CanAdd(renewals)) {
            inChange([&] {
                OPlatformByteStream stream(mFile);
                if (GetSize(renewals) > kChunkHeaderSize) Add(stream, renewals);
                GiveUpOld(stream, renewals);
                if (!origination.bytes.empty()) {
                    WriteAt(stream, origination.start, origination.bytes);
                    stream.BringToDisk();
                }
                stream.Close();
            });
        } else if (FitInPlace(renewals)) {
            ReplaceInPlace(renewals, origination, inChange);
        } else {
            throw XMP_Error(XMP_Error::kFileTrouble,
                            "The file is still being written, or has no room for the metadata");
        }
    }

private:
    struct Range {
        std::uint64_t start, end;
    };

    /// A save that ended before the sizes counted what it wrote left it, perhaps in part, behind the end of the whole.
    void ForgetInterruptedSave(IPlatformByteStream& ioStream) {
        std::uint64_t start = MakeEven(mEnd);
        if (IsSizeSplit(start)) start += kChunkHeaderSize;  // behind an empty one
        if (start >= mLength || mLength - start < kChunkHeaderSize) return;
        const std::uint64_t id = ToNumber(ReadAt(ioStream, start, 4)), size = ToNumber(ReadAt(ioStream, start + 4, 4));
        if ((id != kPaddingChunk && id != kPacketChunk) || start + kChunkHeaderSize + size < mLength) return;
        mHasInterruptedSave = true;
        mLength = mEnd;
    }

    void SortChunks(IPlatformByteStream& ioStream, const std::vector<WaveChunk>& inChunks) {
        std::uint64_t end = kFileHeader;  // of the chunk before
        for (const WaveChunk& chunk : inChunks) {
            std::uint64_t start = chunk.position - kChunkHeaderSize;
            if (chunk.id == kPacketChunk) mPackets.push_back(chunk);
            if (chunk.id == kTagChunk || chunk.id == kOtherTagChunk) mTags.push_back(chunk);
            if (chunk.id == kBroadcastChunk && !mBroadcast) mBroadcast = chunk;
            if (chunk.id == kListChunk && chunk.size >= 4 && chunk.size <= kLongestList &&
                ReadAt(ioStream, chunk.position, 4) == "INFO")
                mLists.push_back(chunk);
            const std::uint64_t before = std::exchange(end, chunk.end);
            // At the beginning it is room for 64-bit sizes.
            if (chunk.id != kPaddingChunk || start == kFileHeader || end > std::min(mEnd, mLength)) continue;
            const bool isBehindEmpty =
                start == before + kChunkHeaderSize && before > kFileHeader && !IsSizeSplit(before) &&
                ReadAt(ioStream, before, kChunkHeaderSize) == ToBytes(kPaddingChunk, 4) + ToBytes(0, 4);
            if (isBehindEmpty) start = before;
            if (!mPadding.empty() && mPadding.back().end == start) {
                mPadding.back().end = end;
            } else if (!IsSizeSplit(start)) {
                mPadding.push_back({start, end});
            }
        }
    }

    /// Some programs leave out the last byte that fills up an odd chunk, or count it.
    bool IsFinished() const { return mEnd == mLength || MakeEven(mEnd) == mLength || mEnd == MakeEven(mLength); }

    /// Otherwise what is appended would be taken for samples, or not be found.
    bool EndsWithChunks(IPlatformByteStream& ioStream, const std::vector<WaveChunk>& inChunks) const {
        std::uint64_t end = kFileHeader;
        for (const WaveChunk& chunk : inChunks) {
            const std::uint64_t size = ToNumber(ReadAt(ioStream, chunk.position - 4, 4));
            if (chunk.isCut || (size != chunk.size && !(mIsLarge && size == kSizeElsewhere))) return false;
            end = chunk.end;
        }
        // Empty ones are not listed.
        const auto isEmptyChunk = [&] {
            const std::string header = ReadAt(ioStream, end, kChunkHeaderSize);
            return header[0] != '\0' && ToNumber(header.substr(4)) == 0;
        };
        while (end + kChunkHeaderSize <= mLength && isEmptyChunk()) {
            end += kChunkHeaderSize;
            if (mLength - end <= 1) end = MakeEven(end);
        }
        return end == MakeEven(mLength);
    }

    /// Empty when it is too large.
    std::string ReadChunk(const WaveChunk& inChunk) const {
        if (inChunk.size > kLongestTag) return {};
        IPlatformByteStream stream(mFile);
        return ReadAt(stream, inChunk.position, inChunk.size);
    }

    InfoList ReadInfo() const {
        InfoList info;
        // The newest first: an interrupted save may have left older ones, and the first text of a kind counts.
        for (auto list = mLists.rbegin(); list != mLists.rend(); ++list) info.Add(ReadChunk(*list));
        return info;
    }

    // What is to be written

    std::vector<Renewal> GetRenewals(const FileChanges& inChanges) const {
        std::vector<Renewal> renewals;
        InfoList info = ReadInfo();
        const std::string before = info.Write(0);
        info.SetTexts(inChanges.texts);
        if (info.IsEmpty()) {
            if (!mLists.empty()) renewals.emplace_back(kListChunk, mLists, nullptr);
        } else if (info.Write(0) != before) {
            renewals.emplace_back(kListChunk, mLists, [info](std::size_t inSize) { return info.Write(inSize); });
        }
        for (const WaveChunk& chunk : mTags) {
            Id3Tag tag(ReadChunk(chunk));
            const std::string old = tag.Write(0);
            tag.SetTexts(inChanges.texts);
            if (tag.CanBeWritten() && tag.Write(0) != old)
                renewals.emplace_back(chunk.id, std::vector{chunk},
                                      [tag](std::size_t inSize) { return tag.Write(inSize); });
        }
        // Also an empty one, or what lies beside the file would be found instead.
        renewals.emplace_back(kPacketChunk, mPackets,
                              [packet = *inChanges.packet](std::size_t inSize) { return packet.Serialize(inSize); });
        // Where nothing can be added, the packet may still have a place.
        if (mLists.empty() && !CanAdd(renewals))
            std::erase_if(renewals, [](const Renewal& inRenewal) { return inRenewal.id == kListChunk; });
        return renewals;
    }

    static std::uint64_t GetSize(const std::vector<Renewal>& inRenewals) {
        std::uint64_t size = kChunkHeaderSize;
        for (const Renewal& renewal : inRenewals)
            if (renewal.write) size += kChunkHeaderSize + renewal.size;
        return size;
    }

    /// All chunks, of which the last fills up the room.
    static std::string WriteChunks(const std::vector<Renewal>& inRenewals, std::uint64_t inSize) {
        std::string bytes;
        std::uint64_t left = GetSize(inRenewals) - kChunkHeaderSize;
        for (const Renewal& renewal : inRenewals) {
            if (!renewal.write) continue;
            left -= kChunkHeaderSize + renewal.size;
            const std::string content = renewal.write(left ? renewal.size : inSize - bytes.size() - kChunkHeaderSize);
            bytes += ToBytes(renewal.id, 4) + ToBytes(content.size(), 4) + content;
        }
        return bytes;
    }

    // Where it goes

    /// The smallest padding that is large enough; the packet fills all of it.
    const Range* FindPlace(const std::vector<Renewal>& inRenewals) const {
        const std::uint64_t size = GetSize(inRenewals);
        const Range* found = nullptr;
        for (const Range& range : mPadding) {
            const std::uint64_t room = range.end - range.start;
            if (room >= size && room - size <= kMostBlanks && (!found || room < found->end - found->start))
                found = &range;
        }
        return found;
    }

    bool CanAdd(const std::vector<Renewal>& inRenewals) const {
        const std::uint64_t size = GetSize(inRenewals), end = mLength + 1 + size + kSpareBytes;
        const bool canAppend = mCanAppend && (mIsLarge || end <= std::numeric_limits<std::uint32_t>::max());
        return size == kChunkHeaderSize || canAppend || FindPlace(inRenewals);
    }

    void Add(OPlatformByteStream& ioStream, const std::vector<Renewal>& inRenewals) const {
        const Range* const place = FindPlace(inRenewals);
        std::uint64_t start = place ? place->start : MakeEven(mLength);
        if (place) {
            const std::uint64_t size = place->end - start - kChunkHeaderSize;
            WriteAt(ioStream, start, ToBytes(kPaddingChunk, 4) + ToBytes(size, 4));  // one in place of several
            ioStream.BringToDisk();
            WriteAt(ioStream, start + kChunkHeaderSize, WriteChunks(inRenewals, size));
        } else {
            const std::string chunks = WriteChunks(inRenewals, GetSize(inRenewals) - kChunkHeaderSize + kSpareBytes);
            const std::string empty = IsSizeSplit(start) ? ToBytes(kPaddingChunk, 8) : std::string();
            Append(ioStream, start, empty + ToBytes(kPaddingChunk, 4) + ToBytes(chunks.size(), 4) + chunks);
            start += empty.size();
        }
        ioStream.BringToDisk();
        WriteAt(ioStream, start + 4, ToBytes(0, 4));
        ioStream.BringToDisk();
    }

    /// As padding, which the sizes of the whole count when it is on the disk.
    void Append(OPlatformByteStream& ioStream, std::uint64_t inStart, const std::string& inBytes) const {
        if (mHasInterruptedSave) ioStream.SetLength(static_cast<std::int64_t>(mLength));
        try {
            WriteAt(ioStream, inStart, inBytes);
            ioStream.BringToDisk();
        } catch (...) {
            ioStream.SetLength(static_cast<std::int64_t>(mLength));
            throw;
        }
        const std::uint64_t size = inStart + inBytes.size() - kChunkHeaderSize;
        WriteAt(ioStream, mIsLarge ? mLargeSizes : kSizeInHeader, ToBytes(size, mIsLarge ? 8 : 4));
    }

    static void GiveUpOld(OPlatformByteStream& ioStream, const std::vector<Renewal>& inRenewals) {
        std::vector<WaveChunk> chunks;
        for (const Renewal& renewal : inRenewals) chunks.insert(chunks.end(), renewal.old.begin(), renewal.old.end());
        if (chunks.empty()) return;
        for (const WaveChunk& old : chunks)
            WriteAt(ioStream, old.position - kChunkHeaderSize, ToBytes(kPaddingChunk, 4));
        ioStream.BringToDisk();
        // What a person deleted is gone.
        for (const WaveChunk& old : chunks)
            if (old.size <= kLongestTag) WriteAt(ioStream, old.position, std::string(old.size, '\0'));
    }

    /// Where nothing can be added, because the file's sizes are wrong or at their limit.
    static bool FitInPlace(const std::vector<Renewal>& inRenewals) {
        return std::all_of(inRenewals.begin(), inRenewals.end(), [](const Renewal& inRenewal) {
            const auto isTooLong = [](const WaveChunk& inChunk) { return inChunk.size > kLongestTag; };
            return std::none_of(inRenewal.old.begin(), inRenewal.old.end(), isTooLong) &&
                   (!inRenewal.write || (!inRenewal.old.empty() && inRenewal.old.back().size >= inRenewal.size));
        });
    }

    void ReplaceInPlace(const std::vector<Renewal>& inRenewals, const Replacement& inOrigination,
                        const Change& inChange) const {
        std::vector<Replacement> parts{inOrigination};
        for (const Renewal& renewal : inRenewals) {
            for (const WaveChunk& old : renewal.old) {
                const bool isRenewed = renewal.write && &old == &renewal.old.back();
                parts.push_back({old.position - kChunkHeaderSize, old.position + old.size,
                                 ToBytes(isRenewed ? renewal.id : kPaddingChunk, 4) + ToBytes(old.size, 4) +
                                     (isRenewed ? renewal.write(old.size) : std::string(old.size, '\0'))});
            }
        }
        std::sort(parts.begin(), parts.end(), [](const auto& inA, const auto& inB) { return inA.start < inB.start; });
        ReplaceParts(mFile, parts, inChange);
    }

    // Broadcast recordings

    std::string ReadOrigination() const {
        if (!mBroadcast || mBroadcast->size < kOriginationDate + kOriginationLength) return {};
        IPlatformByteStream stream(mFile);
        return ReadAt(stream, mBroadcast->position + kOriginationDate, kOriginationLength);
    }

    /// In its place, which is empty without one. What the packet doesn't say stays: other programs find a recording's
    /// place in time by it.
    Replacement RenewOrigination(const Texts& inTexts) const {
        const std::string before = ReadOrigination();
        if (before.empty()) return {};
        const std::uint64_t start = mBroadcast->position + kOriginationDate;
        std::string after = before;
        const auto set = [&](TextID inID, std::uint64_t inStart, std::uint64_t inLength) {
            const auto text = inTexts.find(inID);
            if (text == inTexts.end()) return;
            std::string bytes = inID == TextID::kTimeReference
                                    ? ToBytes(std::strtoull(text->second.c_str(), nullptr, 10), kOffsetLength)
                                    : text->second;
            bytes.resize(inLength);
            after.replace(inStart, inLength, bytes);
        };
        set(TextID::kOriginationDate, 0, kDateLength);
        set(TextID::kOriginationTime, kDateLength, kTimeLength);
        set(TextID::kTimeReference, kDateLength + kTimeLength, kOffsetLength);
        return after == before ? Replacement{} : Replacement{start, start + after.size(), after};
    }

    const File mFile;
    std::vector<WaveChunk> mPackets, mLists, mTags;
    std::optional<WaveChunk> mBroadcast;
    std::vector<Range> mPadding;    // with its headers
    std::uint64_t mLargeSizes = 0;  // where the 64-bit sizes lie
    bool mIsLarge = false;
    std::uint64_t mLength = 0;  // of the file
    std::uint64_t mEnd = 0;     // as its header says
    bool mHasInterruptedSave = false;
    bool mCanAppend = false;
};

}  // namespace

std::unique_ptr<FileHandler> OpenWaveFile(const File& inFile) {
    return std::make_unique<WaveFile>(inFile);
}

}  // namespace xmp
