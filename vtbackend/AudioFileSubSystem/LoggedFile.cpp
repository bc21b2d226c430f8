#include "vtbackend/AudioFileSubSystem/LoggedFile.h"

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cstring>
#include <utility>

// The log; every field is a little-endian word of 64 bits:
//
//      0  number of the change: 1 more than that of the one before
//      8  count of the bytes that follow the checksum
//     16  checksum over the number of the file, number, count and these bytes
//     24  pieces of the file: position | count | bytes, and the next one at once
//
// The next change follows. When the log is long enough the next one starts at its beginning again: what lies behind it
// is older, and its numbers tell.
namespace vtb::afs {

using namespace vidavad::filesupport;

namespace {

constexpr std::int64_t kLongestLog = 4 << 20;  // but a single change may be longer
constexpr std::size_t kNumber = 0, kCount = 8, kChecksum = 16, kHeader = 24, kPieceHeader = 16;

std::uint64_t ReadWord(std::string_view inBytes, std::size_t inPosition) {
    std::uint64_t word = 0;
    std::memcpy(&word, inBytes.data() + inPosition, sizeof(word));
    return word;
}

void WriteWord(std::string& ioBytes, std::size_t inPosition, std::uint64_t inWord) {
    std::memcpy(ioBytes.data() + inPosition, &inWord, sizeof(inWord));
}

/// Of a whole change, but for the checksum in it (FNV-1a, by words).
std::uint64_t GetChecksum(std::uint64_t inFileNumber, const std::string& inChange) {
    std::uint64_t sum = 0xCBF29CE484222325 ^ inFileNumber;
    const auto add = [&sum](std::uint64_t inWord) {
        sum = (sum ^ inWord) * 0x100000001B3;
        sum ^= sum >> 32;
    };
    add(ReadWord(inChange, kNumber));
    add(ReadWord(inChange, kCount));
    std::size_t position = kHeader;
    for (; position + 8 <= inChange.size(); position += 8) add(ReadWord(inChange, position));
    for (; position < inChange.size(); ++position) add(static_cast<unsigned char>(inChange[position]));
    return sum;
}

/// The change at a place of the log, without its header; false when none is whole there.
bool ReadChange(IPlatformByteStream& ioLog, std::int64_t inPosition, std::uint64_t inFileNumber,
                std::uint64_t& outNumber, std::string& outPieces) {
    const std::int64_t rest = ioLog.Length() - inPosition;
    std::string change(kHeader, '\0');
    if (rest < std::int64_t{kHeader}) return false;
    ioLog.CurPos(inPosition);
    ioLog.ReadBlock(change.data(), kHeader);
    const std::uint64_t count = ReadWord(change, kCount);
    if (count > static_cast<std::uint64_t>(rest) - kHeader) return false;
    change.resize(kHeader + count);
    ioLog.ReadBlock(change.data() + kHeader, count);
    if (GetChecksum(inFileNumber, change) != ReadWord(change, kChecksum)) return false;
    outNumber = ReadWord(change, kNumber);
    outPieces = change.substr(kHeader);
    return true;
}

}  // namespace

LoggedFile::LoggedFile(const File& inFile, const File& inLog, std::int64_t inNumberPosition)
    : mLog(MadeWhenMissing(inLog), kOpen_Exclusive),
      mFile(MadeWhenMissing(inFile)),
      mReader(inFile),
      mBuffer(mFile, 65536, 4096),
      mFileNumberPosition(inNumberPosition) {
    Read(mFileNumberPosition, &mFileNumber, sizeof(mFileNumber));
    FinishInterruptedChanges(inLog);
}

void LoggedFile::Read(std::int64_t inPosition, void* outBytes, std::size_t inCount) {
    if (mReader.Length() < inPosition + static_cast<std::int64_t>(inCount)) return;
    mReader.CurPos(inPosition);
    mReader.ReadBlock(outBytes, inCount);
}

void LoggedFile::FinishInterruptedChanges(const File& inLog) {
    IPlatformByteStream log(inLog, kOpen_Regardless);
    std::uint64_t number = 0;
    std::string pieces;
    while (ReadChange(log, mLogEnd, mFileNumber, number, pieces) && (mLogEnd == 0 || number == mNumber + 1)) {
        Apply(pieces);
        mNumber = number;
        mLogEnd += static_cast<std::int64_t>(kHeader + pieces.size());
    }
}

/// The log first, or it would bring back what it tells of.
void LoggedFile::Clear() {
    if (mLog.Length() > 0) {
        mLog.SetLength(0);
        mLog.BringToDisk();
    }
    mLogEnd = 0;
    std::uint8_t id[16];
    vidavad::utility::Guid::CreateUnique().AsFileBytes(id);
    std::memcpy(&mFileNumber, id, sizeof(mFileNumber));
    mFile.SetLength(0);
    mBuffer.CurPos(mFileNumberPosition);
    mBuffer.WriteBlock(&mFileNumber, sizeof(mFileNumber));
    mBuffer.Flush();
    mFile.BringToDisk();
}

void LoggedFile::Write(std::int64_t inPosition, const void* inBytes, std::size_t inCount) {
    if (mChange.empty()) mChange.resize(kHeader);
    if (mLastPiece == 0 || mLastPieceEnd != inPosition) {
        const std::size_t piece = mChange.size();
        mChange.resize(piece + kPieceHeader);
        mLastPiece = piece;
        mLastPieceEnd = inPosition;
        WriteWord(mChange, mLastPiece, static_cast<std::uint64_t>(inPosition));
    }
    mChange.append(static_cast<const char*>(inBytes), inCount);
    mLastPieceEnd = inPosition + static_cast<std::int64_t>(inCount);
    WriteWord(mChange, mLastPiece + 8, mChange.size() - mLastPiece - kPieceHeader);
}

void LoggedFile::Commit() {
    if (mChange.empty()) return;
    std::string change = std::exchange(mChange, {});
    mLastPiece = 0;
    WriteWord(change, kNumber, mNumber + 1);
    WriteWord(change, kCount, change.size() - kHeader);
    WriteWord(change, kChecksum, GetChecksum(mFileNumber, change));

    const auto size = static_cast<std::int64_t>(change.size());
    if (mLogEnd > 0 && mLogEnd + size > kLongestLog && mIsFileCurrent) {
        mFile.BringToDisk();
        mLogEnd = 0;
    }
    mLog.CurPos(mLogEnd);
    mLog.WriteBlock(change.data(), change.size());
    mLog.BringToDisk();
    ++mNumber;
    mLogEnd += size;
    Apply(std::string_view(change).substr(kHeader));
}

void LoggedFile::Apply(std::string_view inPieces) {
    mIsFileCurrent = false;
    for (std::size_t position = 0; position + kPieceHeader <= inPieces.size();) {
        const std::uint64_t count = ReadWord(inPieces, position + 8);
        mBuffer.CurPos(static_cast<std::int64_t>(ReadWord(inPieces, position)));
        position += kPieceHeader;
        mBuffer.WriteBlock(inPieces.data() + position, count);
        position += count;
    }
    mBuffer.Flush();
    mIsFileCurrent = true;
}

}  // namespace vtb::afs
