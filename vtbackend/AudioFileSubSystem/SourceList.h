#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <mutex>
#include <utility>
#include <vector>

namespace vtb::afs {

class AudioFileSource;

/// The backing files, each at its place. A file that is opened is a new source: whatever still hangs in the one that
/// was there before has nothing to do with it. Places without a file have a closed one.
///
/// Any thread may look one up. The lock is held for that alone.
class SourceList {
public:
    using Ptr = boost::intrusive_ptr<AudioFileSource>;

    SourceList();
    ~SourceList();
    SourceList(const SourceList&) = delete;
    SourceList& operator=(const SourceList&) = delete;

    std::size_t size() const { return mSources.size(); }  // stays the same
    Ptr operator[](SourceIndex inIndex) const;
    void Put(SourceIndex inIndex, Ptr inSource);
    SourceIndex FindFree() const;  // kNoSource: none is
    std::vector<std::pair<SourceIndex, Ptr>> GetOpen() const;

private:
    mutable std::mutex mMutex;
    std::vector<Ptr> mSources;
};

}  // namespace vtb::afs
