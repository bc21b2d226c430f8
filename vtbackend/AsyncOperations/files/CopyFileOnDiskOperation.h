#pragma once

#include "vtbackend/FerroHost/SaveMark.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <optional>

namespace vtb {

/// Copies a file byte for byte, perhaps with other metadata. A file that is there is replaced in one step, or stays as
/// it was. From the moment in which the operation is made until it has ended, nobody opens that one.
class CopyFileOnDiskOperation : public AsyncOperation {
public:
    using File = vidavad::filesupport::File;

    CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                            const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                            const File& inTarget);
    /// Takes a copy of the metadata, which may be null. inHandlerID: of the XMP file handler; 0 for unknown.
    CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                            const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                            const File& inTarget, const boost::intrusive_ptr<XmpMetadata>& inMetadata,
                            std::uint32_t inHandlerID);

protected:
    void ReleaseSnapshot() override { mMark.reset(); }
    void Process() override;

private:
    void Copy();

    const File mSource, mTarget;
    std::optional<SaveMark> mMark;
    const boost::intrusive_ptr<XmpMetadata> mMetadata;
    const std::uint32_t mHandlerID;
};

}  // namespace vtb
