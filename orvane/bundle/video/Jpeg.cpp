#include <csetjmp>
#include <cstddef>
#include <cstdio>
#include <vector>

#include <jpeglib.h>

#include "bindings/abi/VideoLibrary.h"
#include "bundle/Export.h"

namespace {

struct Errors {
  jpeg_error_mgr Manager;
  std::jmp_buf Return;
};

[[noreturn]] void Fail(j_common_ptr decoder) { std::longjmp(reinterpret_cast<Errors*>(decoder->err)->Return, 1); }

void Ignore(j_common_ptr) {}

/// Owns everything that must be freed if decoding fails. longjmp does not run the destructors of the function that it
/// leaves.
struct Decoder {
  Decoder() {
    Info.err = jpeg_std_error(&Error.Manager);
    Error.Manager.error_exit = Fail;
    Error.Manager.output_message = Ignore;
  }
  ~Decoder() { jpeg_destroy_decompress(&Info); }

  bool Decode(const void* data, std::size_t size) {
    if (setjmp(Error.Return)) return false;
    jpeg_create_decompress(&Info);
    jpeg_mem_src(&Info, static_cast<const unsigned char*>(data), size);
    jpeg_read_header(&Info, TRUE);
    // A block of 8 x 8 pixels takes at least one bit, so the data cannot contain a much larger image.
    if (std::size_t{Info.image_width} * Info.image_height > size * 8 * 64 * 4) return false;
    Components = Info.num_components;
    const bool inks = Info.jpeg_color_space == JCS_CMYK || Info.jpeg_color_space == JCS_YCCK;
    Info.out_color_space = inks ? JCS_CMYK : JCS_EXT_BGRA;
    jpeg_start_decompress(&Info);
    const std::size_t stride = std::size_t{Info.output_width} * 4;
    Pixels.resize(stride * Info.output_height);
    while (Info.output_scanline < Info.output_height) {
      JSAMPROW row = Pixels.data() + stride * Info.output_scanline;
      jpeg_read_scanlines(&Info, &row, 1);
    }
    jpeg_finish_decompress(&Info);
    if (inks) MixInks();
    return true;
  }

  /// Converts cyan, magenta, yellow and black to BGRA. Adobe's programs store these colors inverted.
  void MixInks() {
    for (std::size_t i = 0; i < Pixels.size(); i += 4) {
      unsigned char* p = &Pixels[i];
      const auto light = [&](int ink) { return Info.saw_Adobe_marker ? p[ink] : 255 - p[ink]; };
      const int red = light(0) * light(3) / 255, green = light(1) * light(3) / 255, blue = light(2) * light(3) / 255;
      p[0] = static_cast<unsigned char>(blue);
      p[1] = static_cast<unsigned char>(green);
      p[2] = static_cast<unsigned char>(red);
      p[3] = 255;
    }
  }

  jpeg_decompress_struct Info{};
  Errors Error{};
  std::vector<unsigned char> Pixels;
  int Components = 0;
};

}  // namespace

MESHLO_EXPORT std::int32_t CVVideo_DecodeJpeg(const void* data, std::size_t size, std::int32_t* components,
                                              void* userData, meshlo::CVVideoBitmapCallback* callback) {
  Decoder decoder;
  if (size == 0 || !decoder.Decode(data, size)) return 1;
  *components = decoder.Components;
  callback(userData, static_cast<std::int32_t>(decoder.Info.output_width),
           static_cast<std::int32_t>(decoder.Info.output_height), 0, 32, decoder.Pixels.data());
  return 0;
}
