#pragma once

#include "vtbackend/FerroHost/SaveMark.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <optional>

namespace vtb {

/// Writes metadata into a media file that stays in its place. A write that has begun is finished, also when the
/// operation is cancelled. While the file is saved, copied or recorded it fails: what the metadata were read from may
/// be another file by the end. From the moment in which it is made until it has ended nobody opens the file.
class InjectXmpOperation : public AsyncOperation {
public:
    /// Takes a copy of the metadata. inHandlerID: of the XMP file handler; 0 for unknown.
    InjectXmpOperation(const vidavad::UTF16String& inProgressDescription,
                       const vidavad::UTF16String& inGeneralDescription, const vidavad::UTF16String& inPath,
                       const boost::intrusive_ptr<XmpMetadata>& inMetadata, int inHandlerID);

protected:
    void ReleaseSnapshot() override { mMark.reset(); }
    void Process() override;

private:
    const vidavad::UTF16String mPath;
    std::optional<SaveMark> mMark;
    const boost::intrusive_ptr<XmpMetadata> mMetadata;  // may be null
    const std::uint32_t mHandlerID;
};

}  // namespace vtb
