#include "vtbackend/FerroHost/FerroMetadataResource.h"

#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroSessionState.h"

#include <mutex>

namespace vtb {

FerroMetadataResource::FerroMetadataResource() = default;
FerroMetadataResource::~FerroMetadataResource() {
    LetGo();
}

void FerroMetadataResource::LetGo() {
    if (mSession && mSession->RemoveResource() && mPlugIn) mPlugIn->CloseSession(mSession);
    mSession.reset();
}

bool FerroMetadataResource::Initialize(boost::intrusive_ptr<FerroPlugin> inPlugIn,
                                       boost::intrusive_ptr<FerroSessionState> inSession,
                                       const vidavad::utility::Guid& inTypeID, std::int64_t inCookie,
                                       std::int64_t inSize, double inLocationHint) {
    if (inSession) inSession->AddResource();
    LetGo();
    mPlugIn = std::move(inPlugIn);
    mSession = std::move(inSession);
    mTypeID = inTypeID;
    mCookie = inCookie;
    mSize = inSize;
    mLocationHint = inLocationHint;
    return true;
}

bool FerroMetadataResource::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    if (inCount > kMaxReadSize || mSize < 0 || !IsReadable(inOffset, inCount, GetSize())) return false;
    if (!mPlugIn || !mSession) return false;
    std::lock_guard lock(mSession->GetMutex());
    // Asked under the lock: the file may have been closed while this thread waited for it.
    return mSession->IsValid() &&
           mPlugIn->ReadMetadata(mSession, static_cast<std::uint64_t>(mCookie), inOffset, inCount, outBytes);
}

}  // namespace vtb
