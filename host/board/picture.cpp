/*
 * Writes a picture as a PNG of three bytes a pixel, red first and without alpha, after
 * NarrowColour has brought each pixel to bytes. The body of stb's writer is compiled here, so no
 * other source may define its macro.
 */
#include "host/board/picture.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

namespace host {

bool SavePng(const Picture& picture, const std::string& file) {
  std::vector<uint8_t> bytes;
  bytes.reserve(3 * picture.pixels.size());
  for (uint32_t pixel : picture.pixels) {
    const uint32_t colour = NarrowColour(pixel);
    bytes.insert(bytes.end(), {uint8_t(colour >> 16), uint8_t(colour >> 8), uint8_t(colour)});
  }
  return stbi_write_png(file.c_str(), int(picture.width), int(picture.height), 3, bytes.data(), int(3 * picture.width));
}

}  // namespace host
