#pragma once

#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/shared_ptr.hpp>

#include <cstddef>
#include <cstdint>

namespace vtb {

/// An image that a media file carries.
struct AlbumArt {
    std::uint32_t type = 0;  // 0 none, 1 JPEG, 2 PNG
    boost::shared_ptr<vidavad::utility::RecycledMemory> imageData;
    vidavad::UTF8String description;
};

bool IsValid(const AlbumArt& inAlbumArt);  // there is an image
/// Copies the bytes. What type of image they are, the caller sets.
void SetImageData(AlbumArt& ioAlbumArt, const void* inBytes, std::size_t inCount);

}  // namespace vtb
