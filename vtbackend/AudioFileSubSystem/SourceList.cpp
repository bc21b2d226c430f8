#include "vtbackend/AudioFileSubSystem/SourceList.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"

namespace vtb::afs {

SourceList::SourceList() {
    while (mSources.size() < kMaxSources) mSources.emplace_back(new AudioFileSource(kSource_Closed));
}

SourceList::~SourceList() = default;

SourceList::Ptr SourceList::operator[](SourceIndex inIndex) const {
    const std::lock_guard lock(mMutex);
    return mSources[inIndex];
}

/// The one that was there may end, but not under the lock.
void SourceList::Put(SourceIndex inIndex, Ptr inSource) {
    const std::lock_guard lock(mMutex);
    mSources[inIndex].swap(inSource);
}

SourceIndex SourceList::FindFree() const {
    const std::lock_guard lock(mMutex);
    for (SourceIndex i = 0; i < mSources.size(); ++i)
        if (mSources[i]->GetFlags() == kSource_Closed) return i;
    return kNoSource;
}

std::vector<std::pair<SourceIndex, SourceList::Ptr>> SourceList::GetOpen() const {
    std::vector<std::pair<SourceIndex, Ptr>> open;
    const std::lock_guard lock(mMutex);
    for (SourceIndex i = 0; i < mSources.size(); ++i)
        if ((mSources[i]->GetFlags() & kSource_Closed) == 0) open.emplace_back(i, mSources[i]);
    return open;
}

}  // namespace vtb::afs
