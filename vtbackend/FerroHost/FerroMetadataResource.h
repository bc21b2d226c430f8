/// A metadata item whose bytes stay in the file until somebody asks for them.
#pragma once

#include "vtbackend/metadata/MetadataResource.h"

namespace vtb {

class FerroPlugin;
class FerroSessionState;

/// Readable while the file is open, and longer once it was kept; from any thread, but not from inside a call of the
/// plug-in on the same file.
class FerroMetadataResource : public MetadataResource {
public:
    static constexpr std::int64_t kMaxReadSize = 0x7FFFFFF;

    bool Initialize(boost::intrusive_ptr<FerroPlugin> inPlugIn, boost::intrusive_ptr<FerroSessionState> inSession,
                    const vidavad::utility::Guid& inTypeID, std::int64_t inCookie, std::int64_t inSize,
                    double inLocationHint);
    FerroMetadataResource();
    ~FerroMetadataResource() override;

    vidavad::utility::Guid GetTypeID() override { return mTypeID; }
    std::uint64_t GetSize() const override { return static_cast<std::uint64_t>(mSize); }
    void Keep();  // takes the bytes into memory; what cannot be read stays as it is
    bool ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const override;
    double GetLocationHint() const override { return mLocationHint; }

private:
    void LetGo();
    bool ReadUnderLock(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const;

    boost::intrusive_ptr<FerroPlugin> mPlugIn;
    boost::intrusive_ptr<FerroSessionState> mSession;
    boost::intrusive_ptr<MetadataResource> mCopy;  // once it is kept; guarded by the session's mutex
    std::int64_t mCookie = -1;
    std::int64_t mSize = 0;
    vidavad::utility::Guid mTypeID;
    double mLocationHint = 1.0;
};

}  // namespace vtb
