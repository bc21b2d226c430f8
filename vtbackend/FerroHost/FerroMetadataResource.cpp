#include "vtbackend/FerroHost/FerroMetadataResource.h"

#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

namespace vtb {

FerroMetadataResource::FerroMetadataResource() = default;
FerroMetadataResource::~FerroMetadataResource() {
    LetGo();
}

void FerroMetadataResource::LetGo() {
    if (mSession && mSession->RemoveResource(*this) && mPlugIn) mPlugIn->CloseSession(mSession);
    mSession.reset();
}

bool FerroMetadataResource::Initialize(boost::intrusive_ptr<FerroPlugin> inPlugIn,
                                       boost::intrusive_ptr<FerroSessionState> inSession,
                                       const vidavad::utility::Guid& inTypeID, std::int64_t inCookie,
                                       std::int64_t inSize, double inLocationHint) {
    if (inSession) inSession->AddResource(*this);
    LetGo();
    mPlugIn = std::move(inPlugIn);
    mSession = std::move(inSession);
    mTypeID = inTypeID;
    mCookie = inCookie;
    mSize = inSize;
    mLocationHint = inLocationHint;
    mCopy.reset();
    return true;
}

void FerroMetadataResource::Keep() {
    const boost::intrusive_ptr<MetadataResource> copy = MetadataResourceBuffer::CreateByCopy(*this);
    if (!copy || !mSession) return;
    const std::lock_guard lock(mSession->GetMutex());
    mCopy = copy;
}

bool FerroMetadataResource::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    if (inCount > kMaxReadSize || mSize < 0 || !IsReadable(inOffset, inCount, GetSize())) return false;
    if (!mPlugIn || !mSession) return false;
    // Through memory of ours: what a plug-in gives may be no memory, and a fault there would leave the lock taken for
    // ever. On the stack, since nobody would free anything else.
    std::array<char, 16384> piece;
    std::int64_t done = 0;
    do {
        const std::int64_t count = std::min<std::int64_t>(inCount - done, piece.size());
        if (!ReadUnderLock(inOffset + done, count, piece.data())) return false;
        std::memcpy(static_cast<char*>(outBytes) + done, piece.data(), static_cast<std::size_t>(count));
        done += count;
    } while (done < inCount);
    return true;
}

bool FerroMetadataResource::ReadUnderLock(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    const std::lock_guard lock(mSession->GetMutex());
    if (mCopy) return mCopy->ReadBytes(inOffset, inCount, outBytes);
    // Asked under the lock: the file may have been closed while this thread waited for it.
    return mSession->IsValid() &&
           mPlugIn->ReadMetadata(mSession, static_cast<std::uint64_t>(mCookie), inOffset, inCount, outBytes);
}

}  // namespace vtb
