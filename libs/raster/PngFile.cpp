/*
 * Decodes and encodes PNG data in memory with libpng, which reports errors by a long jump. Each
 * direction holds its libpng structures in an object that frees them, makes its calls in a lambda
 * passed to Run, and throws only after Run has returned false. Objects that need a destructor are
 * declared outside the lambda, because a jump skips those inside it.
 */
#include "raster/PngFile.h"

#include <png.h>

#include <csetjmp>
#include <cstring>

#include "platform/GuardedCall.h"
#include "raster/GraphicsObjects.h"

namespace meshlo {

namespace {

// The jump lands in Run. libpng does not allow an error handler to return.
void Fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void Ignore(png_structp, png_const_charp) {}

struct Reader {
  ~Reader() { png_destroy_read_struct(&Png, &Info, nullptr); }
  png_structp Png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore);
  png_infop Info = png_create_info_struct(Png);
};

struct Writer {
  ~Writer() { png_destroy_write_struct(&Png, &Info); }
  png_structp Png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore);
  png_infop Info = png_create_info_struct(Png);
};

/// Returns false if libpng fails. It then jumps back to this function, without running destructors of objects that
/// `work` has created.
bool Run(png_structp png, png_infop info, FunctionRef<void(png_structp, png_infop)> work) {
  // Covers both allocations, since png_create_info_struct returns null for a null png.
  if (!info) return false;
  if (setjmp(png_jmpbuf(png))) return false;
  work(png, info);
  return true;
}

void Read(png_structp png, png_bytep target, std::size_t size) {
  const auto bytes = static_cast<ByteReader*>(png_get_io_ptr(png))->Take(size);
  // png_error does not return, so the copy below never reads past a short block.
  if (bytes.size() != size) png_error(png, "cut off");
  std::memcpy(target, bytes.data(), size);
}

void Write(png_structp png, png_bytep bytes, std::size_t size) {
  auto& file = *static_cast<TMemoryStream*>(png_get_io_ptr(png));
  const bool written = ServeForeign([&] { return file.Write(bytes, static_cast<std::int64_t>(size)) > 0; });
  // Raised only after ServeForeign has returned, so the jump does not cross its frame.
  if (!written) png_error(png, "out of memory");
}

}  // namespace

PngImage DecodePng(std::span<const std::byte> file) {
  const Reader reader;
  ByteReader bytes(file);
  PngImage image;
  const bool good = Run(reader.Png, reader.Info, [&](png_structp png, png_infop info) {
    png_set_read_fn(png, &bytes, Read);
    // Ignore chunks that are not needed: text and color profiles could unpack to gigabytes.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    // Must follow the call for all chunks, which would discard pHYs again. The resolution read
    // below comes from this chunk.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_AS_DEFAULT, reinterpret_cast<png_const_bytep>("pHYs"), 1);
    png_read_info(png, info);
    const png_uint_32 width = png_get_image_width(png, info), height = png_get_image_height(png, info);
    // Deflate compresses by a factor of at most 1032, so this file cannot contain a larger image.
    if (png_get_rowbytes(png, info) * height / 1032 > file.size()) png_error(png, "too large");
    image.PixelsPerMeter = png_get_x_pixels_per_meter(png, info);
    // Allocated only after the size check, so a small file that claims huge dimensions fails
    // before memory is reserved.
    image.Pixels = std::make_shared<TDIBSharedImage>(width, height, 32);

    // These settings bring all color types and depths to 8-bit blue, green, red and alpha. Images
    // without transparency get an alpha of 255.
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_bgr(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    // An interlaced image needs seven passes over the same rows, each adding pixels to those
    // already there; other images need one.
    for (int passes = png_set_interlace_handling(png); passes > 0; --passes) {
      for (png_uint_32 y = 0; y < height; ++y) png_read_row(png, image.Pixels->Row(y), nullptr);
    }
  });
  if (!good) throw EInvalidGraphic("The PNG image is damaged or incomplete");
  return image;
}

std::vector<std::byte> EncodePng(std::int32_t width, std::span<const std::uint8_t* const> rows, int pixelSize,
                                 std::uint32_t pixelsPerMeter, bool filtered) {
  const Writer writer;
  TMemoryStream file;
  const bool good = Run(writer.Png, writer.Info, [&](png_structp png, png_infop info) {
    // The empty flush function is needed because libpng's default would treat the stream pointer
    // as a C file.
    png_set_write_fn(png, &file, Write, [](png_structp) {});
    png_set_IHDR(png, info, width, rows.size(), 8, PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    png_set_pHYs(png, info, pixelsPerMeter, pixelsPerMeter, PNG_RESOLUTION_METER);
    png_set_filter(png, PNG_FILTER_TYPE_BASE, filtered ? PNG_FILTER_PAETH : PNG_FILTER_NONE);
    png_write_info(png, info);
    png_set_bgr(png);
    // When writing, this drops the fourth byte of each pixel, and the filler value has no effect.
    if (pixelSize == 4) png_set_filler(png, 0, PNG_FILLER_AFTER);
    for (const std::uint8_t* row : rows) png_write_row(png, row);
    png_write_end(png, info);
  });
  if (!good) throw EInvalidGraphic("The PNG image cannot be written");
  return file.Take();
}

}  // namespace meshlo
