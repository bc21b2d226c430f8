#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vtb::afs {

/// A file that is changed in place, each time as a whole or not at all, wherever a power failure interrupts it. A
/// change is brought to the disk in a second file first, the log; whoever opens the file next finishes what was
/// interrupted. The two belong together by a number that stands in the file: a log of any other file changes nothing.
///
/// The log is also what keeps other processes out: while it is open nobody else opens it.
///
/// One thread at a time may call it. All may throw file_exception.
class LoggedFile {
public:
    /// Makes what is missing of the two. The owner leaves the eight bytes at inNumberPosition alone.
    LoggedFile(const vidavad::filesupport::File& inFile, const vidavad::filesupport::File& inLog,
               std::int64_t inNumberPosition);
    LoggedFile(const LoggedFile&) = delete;
    LoggedFile& operator=(const LoggedFile&) = delete;

    void Clear();  // also for good; a new file from then on

    /// As the last change left them. Does nothing where the file has fewer.
    void Read(std::int64_t inPosition, void* outBytes, std::size_t inCount);

    /// Part of the next change.
    void Write(std::int64_t inPosition, const void* inBytes, std::size_t inCount);
    /// Returns when nothing can undo the change any more. After a failure all of it must be written again.
    void Commit();

    const vidavad::filesupport::OPlatformByteStream& GetStream() const { return mFile; }
    const vidavad::filesupport::BufferedByteStream& GetBuffer() const { return mBuffer; }

private:
    void FinishInterruptedChanges(const vidavad::filesupport::File& inLog);
    void Apply(std::string_view inPieces);

    vidavad::filesupport::OPlatformByteStream mLog;  // first: who doesn't get it leaves the file alone
    vidavad::filesupport::OPlatformByteStream mFile;
    vidavad::filesupport::IPlatformByteStream mReader;
    vidavad::filesupport::BufferedByteStream mBuffer;
    const std::int64_t mFileNumberPosition;
    std::uint64_t mFileNumber = 0;   // earlier versions gave it none
    std::uint64_t mNumber = 0;       // of the last change
    std::int64_t mLogEnd = 0;        // where the next one goes
    bool mIsFileCurrent = true;      // it has all that the log holds, though maybe not on the disk yet
    std::string mChange;             // the next one, as it will lie in the log
    std::size_t mLastPiece = 0;      // where its last piece begins; 0: there is none
    std::int64_t mLastPieceEnd = 0;  // in the file
};

}  // namespace vtb::afs
