#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

namespace wave {

/// A file that is open for reading, maybe among thousands. A process has few descriptors, so those that had theirs for
/// longest rest without, and open the file again when it is read, also when its folder was renamed or moved. One that
/// was replaced meanwhile can't be read; one that has lost its name stays open.
///
/// Any thread may read. Locks: mLock, then that of the drive's streams, under which others' locks are only tried.
class RestingStream {
public:
    explicit RestingStream(std::unique_ptr<vidavad::filesupport::IPlatformByteStream> inStream);
    ~RestingStream();
    RestingStream(const RestingStream&) = delete;
    RestingStream& operator=(const RestingStream&) = delete;

    /// All of the bytes or file_exception.
    void Read(std::int64_t inPosition, void* outBytes, std::uint64_t inCount);

private:
    class Folder;
    struct AwakeStreams;
    static AwakeStreams& GetAwake(std::uint64_t inDevice);
    void Wake();
    void BecomeLatest();

    std::mutex mLock;
    std::unique_ptr<vidavad::filesupport::IPlatformByteStream> mStream;  // null while it rests
    vidavad::filesupport::File mFile;                                    // as it was called when it went to rest
    std::shared_ptr<const Folder> mFolder;                               // where it did so; may be null
    const vidavad::filesupport::File::Identity mIdentity;
    AwakeStreams& mAwake;                        // those of its drive
    std::list<RestingStream*>::iterator mPlace;  // among those awake, while it is; guarded by their lock
};

}  // namespace wave
