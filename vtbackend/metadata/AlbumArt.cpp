/*
 * Fills an image's byte buffer, and calls an image valid only when its type, buffer and size are
 * all set.
 */
#include "vtbackend/metadata/AlbumArt.h"

#include <cstring>

namespace vtb {

bool IsValid(const AlbumArt& inAlbumArt) {
    return inAlbumArt.type != 0 && inAlbumArt.imageData && inAlbumArt.imageData->GetData() &&
           inAlbumArt.imageData->GetSize() > 0;
}

void SetImageData(AlbumArt& ioAlbumArt, const void* inBytes, std::size_t inCount) {
    ioAlbumArt.imageData = vidavad::utility::RecycledMemory::Create(inCount);
    // With a count of 0, inBytes is not touched and may be null.
    if (inCount) std::memcpy(ioAlbumArt.imageData->GetData(), inBytes, inCount);
}

}  // namespace vtb
