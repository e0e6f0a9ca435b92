/*
 * Decodes PNG files into 32-bit pixels and encodes rows of 24-bit pixels as PNG. Decoding first
 * gathers header, palette and packed data from the chunks, then inflates everything at once, and
 * finally undoes the filters row by row and places the pixels, pass by pass if the file is
 * interlaced. Encoding runs the other way: filter, compress, wrap in chunks. Both directions share
 * Predict, so a filter is undone with the same guess that made it. Damaged input raises EPNGError
 * through Fail.
 */
#include "raster/PngFile.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

#include "platform/Numbers.h"
#include "runtime/Streams.h"

namespace meshlo {

namespace {

constexpr std::array<std::uint8_t, 8> PngSignature = {137, 80, 78, 71, 13, 10, 26, 10};
enum ColorType { Grey = 0, RGBType = 2, Palette = 3, GreyAlpha = 4, RGBA = 6 };

[[noreturn]] void Fail(const char* why) { throw EPNGError(std::string_view(why)); }

struct Header {
  std::int32_t Width, Height;
  int Depth, Type;
  bool Interlaced;

  int Channels() const {
    // Indexed by colour type; the zeros are types that ReadHeader refuses.
    constexpr int counts[] = {1, 0, 3, 1, 2, 0, 4};
    return counts[Type];
  }
  // Rounds up to whole bytes: 10 pixels of 1 bit take 2 bytes.
  std::int64_t RowBytes(std::int64_t width) const { return (width * Channels() * Depth + 7) / 8; }
};

Header ReadHeader(std::span<const std::byte> chunk) {
  ByteReader reader(chunk);
  Header header;
  header.Width = static_cast<std::int32_t>(SwapBytes32(reader.Get<std::uint32_t>()));
  header.Height = static_cast<std::int32_t>(SwapBytes32(reader.Get<std::uint32_t>()));
  header.Depth = reader.Get<std::uint8_t>();
  header.Type = reader.Get<std::uint8_t>();
  const int compression = reader.Get<std::uint8_t>(), filter = reader.Get<std::uint8_t>();
  const int interlace = reader.Get<std::uint8_t>();
  header.Interlaced = interlace == 1;
  // Bit n stands for a depth of n bits.
  constexpr std::uint32_t depths[] = {0x10116, 0, 0x10100, 0x116, 0x10100, 0, 0x10100};
  // The type and depth limits come first, because they guard the table index and the shift.
  const bool known = header.Type <= RGBA && header.Depth <= 16 && depths[header.Type] >> header.Depth & 1;
  // A chunk that was too short is noticed here, after all the reads. Sizes of 2^31 and more have
  // turned negative and fail the tests below 1.
  if (reader.Failed() || header.Width < 1 || header.Height < 1 || !known || compression || filter || interlace > 1) {
    Fail("The PNG header is not valid");
  }
  return header;
}

/// One of the images that an interlaced file stores one after the other; a plain file has one.
struct Pass {
  int X, Y, StepX, StepY;
};
std::span<const Pass> Passes(bool interlaced) {
  static constexpr Pass adam7[] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                                   {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
  static constexpr Pass whole[] = {{0, 0, 1, 1}};
  return interlaced ? std::span<const Pass>(adam7) : std::span<const Pass>(whole);
}

struct PassSize {
  std::int64_t Width, Height;
};
// Rounds up, so a started step counts. For the pass that begins at column 4 with step 8, a width
// of 5 gives 8 / 8 = 1 column and a width of 3 gives 6 / 8 = 0: such a pass has no rows in the
// file.
PassSize SizeOf(const Pass& pass, const Header& header) {
  return {(std::int64_t{header.Width} - pass.X + pass.StepX - 1) / pass.StepX,
          (std::int64_t{header.Height} - pass.Y + pass.StepY - 1) / pass.StepY};
}

/// Inflates to exactly `size` bytes. Memory grows with what really comes out, not with what a header claims.
std::vector<std::uint8_t> Inflate(std::vector<std::byte>& packed, std::uint64_t size) {
  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) Fail("Out of memory");
  // Frees zlib's state on every way out, also when Fail throws.
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, &inflateEnd);
  constexpr std::uint64_t largestStep = 1 << 30;
  std::vector<std::uint8_t> out;
  std::uint64_t filled = 0, read = 0;
  while (filled < size) {
    // Starts at 64 KB at most and doubles up to the size wanted.
    if (filled == out.size()) out.resize(std::min(size, std::max<std::uint64_t>(filled * 2, 65536)));
    // zlib counts in 32 bits, so larger buffers are handed over in pieces.
    const auto room = static_cast<uInt>(std::min(out.size() - filled, largestStep));
    const auto input = static_cast<uInt>(std::min(packed.size() - read, largestStep));
    stream.next_out = out.data() + filled;
    stream.avail_out = room;
    stream.next_in = reinterpret_cast<Bytef*>(packed.data()) + read;
    stream.avail_in = input;
    const int status = inflate(&stream, Z_NO_FLUSH);
    filled += room - stream.avail_out;
    read += input - stream.avail_in;
    // Covers damaged data, a stream that ends early and input that has run out. Once all bytes are
    // there, the status no longer matters.
    if (status != Z_OK && filled < size) Fail("The PNG data is damaged or cut off");
  }
  return out;
}

// Picks the neighbour nearest to left + up - corner; ties go to left, then up. For left 10, up 20
// and corner 15 the guess is 15, so corner wins.
std::uint8_t Paeth(int left, int up, int corner) {
  const int guess = left + up - corner;
  const int dLeft = std::abs(guess - left), dUp = std::abs(guess - up), dCorner = std::abs(guess - corner);
  return static_cast<std::uint8_t>(dLeft <= dUp && dLeft <= dCorner ? left : dUp <= dCorner ? up : corner);
}

std::uint8_t Predict(int filter, int left, int up, int corner) {
  switch (filter) {
    case 0:
      return 0;
    case 1:
      return static_cast<std::uint8_t>(left);
    case 2:
      return static_cast<std::uint8_t>(up);
    case 3:
      return static_cast<std::uint8_t>((left + up) / 2);
    case 4:
      return Paeth(left, up, corner);
    default:
      Fail("The PNG data is damaged");
  }
}

/// Undoes a row's filter in place. `up` is the row above, `size` the bytes of one whole pixel.
void Unfilter(int filter, std::uint8_t* row, const std::uint8_t* up, std::int64_t count, int size) {
  // Must run from left to right, since each byte builds on the restored one a pixel before it.
  // Sums wrap at 256: 250 + 10 gives 4, as the format wants.
  for (std::int64_t i = 0; i < count; ++i) {
    const int left = i >= size ? row[i - size] : 0, corner = i >= size ? up[i - size] : 0;
    row[i] = static_cast<std::uint8_t>(row[i] + Predict(filter, left, up[i], corner));
  }
}

/// What the chunks of a file say.
struct Contents {
  // A width of 0 means that no header was read; DecodePng tests for it.
  Header Format{};
  std::array<TPixel, 256> Colors;  // the palette
  std::size_t ColorCount = 0;
  std::uint32_t PixelsPerMeter = 0;
  std::vector<std::byte> Packed;  // the rows of pixels
};

Contents ReadChunks(ByteReader reader) {
  Contents contents;
  // Opaque black, so that colours without a tRNS entry stay opaque. PLTE and tRNS each keep the
  // other's bits.
  contents.Colors.fill(0xFF000000);
  // Only IEND ends the loop normally; a file that stops without it fails as cut off.
  for (;;) {
    const std::uint32_t size = SwapBytes32(reader.Get<std::uint32_t>());
    // Name and data are taken together because the checksum covers both. The 64-bit sum cannot
    // wrap for a size near 2^32.
    const auto named = reader.Take(std::uint64_t{size} + 4);
    const std::uint32_t sum = SwapBytes32(reader.Get<std::uint32_t>());
    if (reader.Failed()) Fail("The PNG file is cut off");
    const std::string_view name(reinterpret_cast<const char*>(named.data()), 4);
    const auto chunk = named.subspan(4);
    // A capital first letter marks a chunk that decoding depends on; the checksums of other chunks
    // are not looked at.
    const bool critical = name[0] >= 'A' && name[0] <= 'Z';
    if (critical && crc32_z(0, reinterpret_cast<const Bytef*>(named.data()), named.size()) != sum) {
      Fail("The PNG file is damaged");
    }
    const auto byte = [&](std::size_t i) { return static_cast<std::uint32_t>(chunk[i]); };
    auto& colors = contents.Colors;
    if (name == "IHDR") {
      contents.Format = ReadHeader(chunk);
    } else if (name == "PLTE") {
      contents.ColorCount = std::min(chunk.size() / 3, colors.size());
      for (std::size_t i = 0; i < contents.ColorCount; ++i) {
        colors[i] = (colors[i] & 0xFF000000) | byte(i * 3) << 16 | byte(i * 3 + 1) << 8 | byte(i * 3 + 2);
      }
    } else if (name == "tRNS" && contents.Format.Type == Palette) {
      for (std::size_t i = 0; i < std::min(chunk.size(), colors.size()); ++i) {
        colors[i] = (colors[i] & 0xFFFFFF) | byte(i) << 24;
      }
    } else if (name == "pHYs" && chunk.size() == 9 && byte(8) == 1) {
      // Unit 1 is the metre. Just the horizontal density, which comes first, is kept.
      contents.PixelsPerMeter = SwapBytes32(ByteReader(chunk).Get<std::uint32_t>());
    } else if (name == "IDAT") {
      // The IDAT chunks form one zlib stream that may be cut anywhere, so they are joined before
      // inflating.
      contents.Packed.insert(contents.Packed.end(), chunk.begin(), chunk.end());
    } else if (name == "IEND") {
      return contents;
    }
  }
}

// Turns a pixel of an unfiltered row into alpha, red, green and blue, from the highest byte down.
// It holds references, so the contents must outlive it.
class PixelReader {
 public:
  explicit PixelReader(const Contents& contents) : header_(contents.Format), contents_(contents) {}

  TPixel operator()(const std::uint8_t* row, std::int64_t x) const {
    const auto sample = [&](int channel) { return Sample(row, x * header_.Channels() + channel); };
    switch (header_.Type) {
      case Palette: {
        const unsigned index = Index(row, x);
        // Colours past the PLTE entries are refused, even if tRNS gave them an alpha.
        if (index >= contents_.ColorCount) Fail("A PNG pixel is not in the palette");
        return contents_.Colors[index];
      }
      case RGBType:
        return Pack(sample(0), sample(1), sample(2), 255);
      case RGBA:
        return Pack(sample(0), sample(1), sample(2), sample(3));
      case GreyAlpha:
        return Pack(sample(0), sample(0), sample(0), sample(1));
      default:
        return Pack(sample(0), sample(0), sample(0), 255);
    }
  }

 private:
  static TPixel Pack(unsigned red, unsigned green, unsigned blue, unsigned alpha) {
    return alpha << 24 | red << 16 | green << 8 | blue;
  }
  // Pixels fill a byte from its high bits. At depth 2, pixel 1 of the byte 11100100 is shifted
  // down by 8 - 2 - 2 = 4 and masked to 10, which is 2.
  unsigned Index(const std::uint8_t* row, std::int64_t i) const {
    const std::int64_t bit = i * header_.Depth;
    return row[bit / 8] >> (8 - header_.Depth - bit % 8) & ((1u << header_.Depth) - 1);
  }
  unsigned Sample(const std::uint8_t* row, std::int64_t i) const {
    // Samples are big-endian, so this is the high byte; the low one is dropped.
    if (header_.Depth == 16) return row[i * 2];
    // Stretches small depths to the full range: 10 of 15 becomes 170.
    return header_.Depth == 8 ? row[i] : Index(row, i) * 255 / ((1u << header_.Depth) - 1);
  }

  const Header& header_;
  const Contents& contents_;
};

void PutChunk(TMemoryStream& stream, std::string_view name, std::span<const std::uint8_t> data) {
  stream.Put(SwapBytes32(static_cast<std::uint32_t>(data.size())));
  stream.WriteBuffer(name.data(), 4);
  stream.WriteBuffer(data.data(), static_cast<std::int64_t>(data.size()));
  uLong sum = crc32(0, reinterpret_cast<const Bytef*>(name.data()), 4);
  // With a null pointer zlib returns the starting value and would lose the sum of the name, as for
  // the empty IEND.
  if (!data.empty()) sum = crc32_z(sum, data.data(), data.size());
  stream.Put(SwapBytes32(static_cast<std::uint32_t>(sum)));
}

}  // namespace

PngImage DecodePng(std::span<const std::byte> file) {
  if (file.size() < PngSignature.size() || std::memcmp(file.data(), PngSignature.data(), PngSignature.size()) != 0) {
    Fail("This is not a PNG image");
  }
  Contents contents = ReadChunks(ByteReader(file.subspan(PngSignature.size())));
  const Header& header = contents.Format;
  if (header.Width == 0) Fail("The PNG file has no header");
  if (std::uint64_t(header.Width) * header.Height > std::uint64_t{1} << 29) Fail("The PNG image is too large");

  std::uint64_t size = 0;
  for (const Pass& pass : Passes(header.Interlaced)) {
    const auto [width, height] = SizeOf(pass, header);
    // Each row is preceded by one byte that names its filter.
    if (width > 0 && height > 0) size += std::uint64_t(header.RowBytes(width) + 1) * height;
  }
  std::vector<std::uint8_t> rows = Inflate(contents.Packed, size);

  PngImage image;
  image.PixelsPerMeter = contents.PixelsPerMeter;
  image.Width = header.Width;
  image.Height = header.Height;
  image.Pixels.resize(std::size_t(header.Width) * header.Height);
  const PixelReader pixelAt(contents);
  // Below 8 bits per pixel the filters look back one whole byte.
  const int pixelSize = std::max(1, header.Channels() * header.Depth / 8);
  std::uint8_t* row = rows.data();
  for (const Pass& pass : Passes(header.Interlaced)) {
    const auto [width, height] = SizeOf(pass, header);
    if (width <= 0 || height <= 0) continue;
    const std::int64_t rowBytes = header.RowBytes(width);
    // The row above a pass's first row counts as zeros; passes do not see each other's rows.
    const std::vector<std::uint8_t> nothing(rowBytes);
    const std::uint8_t* up = nothing.data();
    for (std::int64_t y = 0; y < height; ++y, row += rowBytes + 1) {
      Unfilter(row[0], row + 1, up, rowBytes, pixelSize);
      up = row + 1;
      // Spreads the pass over the image: with X 1 and StepX 2, pixel 3 of a row goes to column 7.
      TPixel* out = &image.Pixels[std::size_t(pass.Y + y * pass.StepY) * header.Width + pass.X];
      for (std::int64_t x = 0; x < width; ++x) out[x * pass.StepX] = pixelAt(up, x);
    }
  }
  return image;
}

// The rows must be packed without gaps, top row first, as red, green, blue.
std::vector<std::byte> EncodePng(std::int32_t width, std::int32_t height, std::uint32_t pixelsPerMeter, bool filtered,
                                 std::span<const std::uint8_t> rows) {
  constexpr int pixelSize = 3;
  const std::size_t rowBytes = std::size_t(width) * pixelSize;
  std::vector<std::uint8_t> raw((rowBytes + 1) * height);
  const std::vector<std::uint8_t> nothing(rowBytes);
  for (std::int32_t y = 0; y < height; ++y) {
    const std::uint8_t* row = rows.data() + y * rowBytes;
    // Predictions use the unfiltered input, which is what a decoder has restored by then.
    const std::uint8_t* up = y > 0 ? row - rowBytes : nothing.data();
    const int filter = filtered ? 4 : 0;
    std::uint8_t* out = &raw[(rowBytes + 1) * y];
    *out++ = static_cast<std::uint8_t>(filter);
    for (std::size_t i = 0; i < rowBytes; ++i) {
      const int left = i >= pixelSize ? row[i - pixelSize] : 0, corner = i >= pixelSize ? up[i - pixelSize] : 0;
      out[i] = static_cast<std::uint8_t>(row[i] - Predict(filter, left, up[i], corner));
    }
  }
  // compressBound gives the largest possible result, so compress2 cannot run out of room.
  std::vector<std::uint8_t> packed(compressBound(raw.size()));
  uLongf size = packed.size();
  if (compress2(packed.data(), &size, raw.data(), raw.size(), 6) != Z_OK) Fail("Out of memory");
  packed.resize(size);

  TMemoryStream stream;
  stream.WriteBuffer(PngSignature.data(), PngSignature.size());
  const auto big = [](std::uint32_t value) { return std::bit_cast<std::array<std::uint8_t, 4>>(SwapBytes32(value)); };
  std::vector<std::uint8_t> chunk;
  const auto append = [&](std::span<const std::uint8_t> bytes) {
    chunk.insert(chunk.end(), bytes.begin(), bytes.end());
  };
  append(big(width));
  append(big(height));
  // Depth 8, then the colour type, then the standard compression and filter methods and no
  // interlacing.
  chunk.insert(chunk.end(), {8, RGBType, 0, 0, 0});
  PutChunk(stream, "IHDR", chunk);
  chunk.clear();
  append(big(pixelsPerMeter));
  append(big(pixelsPerMeter));
  chunk.push_back(1);
  PutChunk(stream, "pHYs", chunk);
  PutChunk(stream, "IDAT", packed);
  PutChunk(stream, "IEND", {});
  return stream.Take();
}

}  // namespace meshlo
