#include "platform/picture/grey.h"

#include <png.h>

namespace tarnwel::picture {

Bytes EncodePng(const Grey& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.Width);
    image.height = static_cast<png_uint_32>(picture.Height);
    image.format = PNG_FORMAT_GRAY;
    const auto write = [&](void* to, png_alloc_size_t& size) {
        return png_image_write_to_memory(&image, to, &size, 0, picture.Pixels.data(), 0, nullptr);
    };
    png_alloc_size_t size = 0;
    if (write(nullptr, size) == 0) return {};  // fails only without memory or pixels
    Bytes png(size);
    if (write(png.data(), size) == 0) return {};
    png.resize(size);
    return png;
}

}  // namespace tarnwel::picture
