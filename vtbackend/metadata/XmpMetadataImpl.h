/// What the source files of XmpMetadata share.
#pragma once

#include "vtbackend/layers/xmp/TXMPFiles.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <functional>
#include <string>
#include <vector>

namespace vtb {

struct XmpMetadata::Impl : std::enable_shared_from_this<XmpMetadata::Impl> {
    static constexpr std::int64_t kSizeOfNew = 8192, kSizeOfEmpty = 2048;

    bool Parse(const char* inBytes, std::size_t inCount);
    void Clear();
    void SendMetadataChanged() const;
    void SendAlbumArtChanged();

    bool isReadOnly = false;
    bool isNewDocument = false;  // without an identity
    TXMPMeta meta;
    bool hasMetadataChanged = false, hasContentChanged = false;
    const std::shared_ptr<Signal> metadataChanged = std::make_shared<Signal>();  // may outlive the object
    std::int64_t estimatedSize = kSizeOfNew;
    std::vector<TXMPAlbumArt> albumArts;
    bool isAlbumArtSet = false;  // the next write replaces the file's images
    Signal albumArtChanged;
};

/// The path of a property or field by its name; one that leads nowhere for an unknown name.
lummetadata::Path CreatePathFromPropertyName(const std::string& inNamespace, const char* inProperty);
lummetadata::Path CreatePathFromPropertyName(int inSchema, const char* inProperty);
lummetadata::Path CreatePathFromFieldName(const lummetadata::Path& inStructure, const char* inField);

void TraceXMP(const std::string& inText);
/// Calls the function; what it throws is traced behind the text. False when it threw.
bool TraceXMPErrors(const std::string& inText, const std::function<void()>& inFunction);

}  // namespace vtb
