/*
 * Decides when a session whose file was opened anew may be closed, and whether a file that went
 * away can be taken up again. The set of resources and the replaced flag change under one lock,
 * and each change reports in the same step whether nobody needs the file any more.
 */
#include "vtbackend/FerroHost/FerroSessionState.h"

#include "vtbackend/FerroHost/FerroMetadataResource.h"

#include <vector>

namespace vtb {

void FerroSessionState::AddResource(FerroMetadataResource& inResource) {
    const std::lock_guard lock(mResourceMutex);
    mResources.insert(&inResource);
}

bool FerroSessionState::RemoveResource(FerroMetadataResource& inResource) {
    const std::lock_guard lock(mResourceMutex);
    // The answer is taken under the lock that Replace uses, so whichever of the two comes last
    // sees both conditions met.
    mResources.erase(&inResource);
    return mResources.empty() && mIsReplaced;
}

bool FerroSessionState::Replace() {
    const std::lock_guard lock(mResourceMutex);
    mIsReplaced = true;
    return mResources.empty();
}

bool FerroSessionState::IsThereAgain() const {
    if (mIsClosed || mOpening.mark.IsEmpty() || mNextTry > vidavad::threads::Clock::Now()) return false;
    const afs::FileMark now = afs::FileMark::Of(mOpening.path);
    // Once other metadata is allowed, a file that is merely there will do; otherwise its mark must
    // fit the one from the opening.
    return !now.IsEmpty() && (mMayHaveOtherMetadata || mOpening.mark.Fits(now));
}

void FerroSessionState::GoOnWith(FerroSessionState& ioOther) {
    // The data must be taken before Invalidate, which sets it to null in the other session and so
    // leaves this one as its holder.
    mSessionData = ioOther.GetSessionData();
    mHasOtherMetadata = ioOther.mOpening.mark != mOpening.mark;
    ioOther.Invalidate();
}

void FerroSessionState::KeepResources() {
    std::vector<boost::intrusive_ptr<FerroMetadataResource>> resources;
    {
        const std::lock_guard lock(mResourceMutex);
        // A resource whose last reference is already gone refuses TryAddRef and is skipped. The
        // false adopts the reference just taken instead of adding a second. Keep runs after the
        // lock is released, on resources that these references hold alive.
        for (FerroMetadataResource* const resource : mResources)
            if (resource->TryAddRef()) resources.emplace_back(resource, false);
    }
    for (const auto& resource : resources) resource->Keep();
    AllowOtherMetadata();
}

}  // namespace vtb
