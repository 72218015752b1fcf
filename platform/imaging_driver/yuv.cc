/*
 * Reads, writes and rescales YUV frames for DMAs whose settings lie in registers. ReadSurface
 * turns a register group into a YuvSurface, which ReadYuv and WriteYuv then take. Compressed
 * surfaces have no pixels in memory here: the machine keeps the frame object under the key of the
 * first plane. For the others, Reach checks the format and size and obtains the planes before a
 * row is touched. In between, a frame has 16-bit luma and interleaved chroma halved both ways,
 * whatever the surface's format.
 */
#include "platform/imaging_driver/yuv.h"

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "platform/imaging_driver/row_bands.h"
#include "platform/imaging_driver/row_loops/resample_rows.h"
#include "platform/imaging_driver/row_loops/yuv_rows.h"

namespace imaging_driver {
namespace {

// From the base of a DMA's group.
enum DmaRegister : uint32_t {
  kEnable = 0x00,
  kCompression = 0x04,
  kFormat = 0x10,
  kWidth = 0x20,
  kHeight = 0x24,
  kFirstStride = 0x28,
  kFirstAddress = 0x50,
};
// Distance between the address tables of two planes, in 4-byte slots: plane 1 begins 64 bytes
// after plane 0.
constexpr uint32_t kAddressesPerPlane = 16;

// Where two formats share a case, they differ only in the order of U and V, and the comparison is
// true for the second. An unlisted format ends in a failed read or write.
std::optional<YuvLayout> LayoutOf(int format) {
  using enum YuvLayout::Planes;
  using enum YuvLayout::Samples;
  switch (format) {
    case 0: return YuvLayout{kYuyv, k8Bit};
    case 7:
    case 8: return YuvLayout{kTwo420, k8Bit, format == 8};
    case 9: return YuvLayout{kThree420, k8Bit};
    case 20:
    case 21: return YuvLayout{kTwo422, kHighBitsOf16, format == 21};
    case 32:
    case 33: return YuvLayout{kTwo420, kHighBitsOf16, format == 33};
    case 36:
    case 37: return YuvLayout{kTwo420, kPacked10, format == 37};
    default: return std::nullopt;
  }
}

// Chroma is halved in both directions, so an odd side would leave half a sample.
bool IsEvenSize(int width, int height) { return width > 0 && height > 0 && width % 2 == 0 && height % 2 == 0; }

// All planes or nothing: one that cannot be reached fails the whole surface before any pixel
// moves.
std::optional<YuvMemory> Reach(DeviceHost& host, const YuvSurface& surface) {
  const std::optional<YuvLayout> layout = LayoutOf(surface.format);
  if (!layout || !IsEvenSize(surface.width, surface.height)) return std::nullopt;
  YuvMemory memory{.layout = *layout, .strides = surface.strides};
  for (int plane = 0; plane < layout->PlaneCount(); ++plane) {
    // The last row counts without its padding, so a buffer may end right after the last pixel.
    // With 1080 rows of 1920 bytes and a stride of 2048, that is 1079 * 2048 + 1920 = 2211712
    // bytes.
    const size_t rows_before_last = layout->RowCount(plane, surface.height) - 1;
    const std::span<std::byte> bytes = host.Dma(
        surface.planes[plane], rows_before_last * surface.strides[plane] + layout->RowBytes(plane, surface.width));
    if (bytes.empty()) return std::nullopt;
    memory.planes[plane] = bytes.data();
  }
  return memory;
}

}  // namespace

std::shared_ptr<YuvFrame> MakeYuvFrame(int width, int height) {
  // Widened before the multiplication. Chroma takes half as many samples as luma, a quarter each
  // for U and V.
  const size_t pixels = static_cast<size_t>(width) * height;
  return std::make_shared<YuvFrame>(YuvFrame{width, height, Pixels(pixels), Pixels(pixels / 2)});
}

bool IsDmaEnabled(const RegisterBank& bank, uint32_t base) { return bank.Field(base + kEnable, 0, 1) != 0; }

YuvSurface ReadSurface(const RegisterBank& bank, uint32_t base, int index) {
  YuvSurface surface{.format = static_cast<int>(bank.Field(base + kFormat, 8, 6)),
                     .width = static_cast<int>(bank.Field(base + kWidth, 0, 14)),
                     .height = static_cast<int>(bank.Field(base + kHeight, 0, 14)),
                     .compressed = bank.Field(base + kCompression, 0, 3) != 0};
  for (uint32_t plane = 0; plane < surface.planes.size(); ++plane) {
    surface.strides[plane] = bank.Field(base + kFirstStride + 4 * plane, 0, 17);
    // `index` must stay below 16, since slot 16 is already slot 0 of the next plane. Plane 1 with
    // index 2 reads base + 0x50 + 4 * 18 = base + 0x98.
    surface.planes[plane] = bank.Get(base + kFirstAddress + 4 * (kAddressesPerPlane * plane + index));
  }
  return surface;
}

YuvFramePtr ReadYuv(DeviceHost& host, const YuvSurface& surface) {
  if (surface.compressed) {
    const StoredFrame stored = host.machine().Compressed(host.Key(surface.planes[0]));
    // The machine may hold another kind of frame under this key, which counts as a failure like a
    // wrong size does.
    const YuvFramePtr* const frame = std::get_if<YuvFramePtr>(&stored);
    const bool fits = frame != nullptr && (*frame)->width == surface.width && (*frame)->height == surface.height;
    return fits ? *frame : nullptr;
  }
  const std::optional<YuvMemory> memory = Reach(host, surface);
  if (!memory) return nullptr;
  const std::shared_ptr<YuvFrame> frame = MakeYuvFrame(surface.width, surface.height);
  ForEachRowBand(surface.width, surface.height, [&](int first_row, int end_row) {
    ReadYuvRows(*memory, first_row, end_row, {frame->y.data(), frame->uv.data(), frame->width});
  });
  return frame;
}

bool WriteYuv(DeviceHost& host, const YuvSurface& surface, YuvFramePtr frame) {
  if (frame == nullptr || frame->width != surface.width || frame->height != surface.height) return false;
  if (surface.compressed) {
    // Asks for a single byte, so that an unmapped address fails here too although no pixels are
    // written.
    if (host.Dma(surface.planes[0], 1).empty()) return false;
    host.machine().KeepCompressed(host.Key(surface.planes[0]), std::move(frame));
    return true;
  }
  const std::optional<YuvMemory> memory = Reach(host, surface);
  if (!memory) return false;
  ForEachRowBand(surface.width, surface.height, [&](int first_row, int end_row) {
    WriteYuvRows({frame->y.data(), frame->uv.data(), frame->width}, first_row, end_row, *memory);
  });
  return true;
}

YuvFramePtr Scale(YuvFramePtr frame, const PixelArea& crop, int width, int height) {
  if (frame == nullptr || !IsEvenSize(width, height) || !IsEvenSize(crop.width, crop.height) || crop.x < 0 ||
      crop.y < 0 || crop.x + crop.width > frame->width || crop.y + crop.height > frame->height) {
    return nullptr;
  }
  // A crop as large as the frame passed the bounds check only with x and y at 0, so its position
  // needs no test.
  if (crop.width == frame->width && crop.height == frame->height && width == crop.width && height == crop.height) {
    return frame;
  }
  const ResampleTaps luma_across(crop.width, width), luma_down(crop.height, height);
  const ResampleTaps chroma_across(crop.width / 2, width / 2), chroma_down(crop.height / 2, height / 2);
  const size_t stride = frame->width;
  // Both pointers start at the crop's corner, because the taps are built from the crop's size and
  // know nothing of its position.
  const uint16_t* const y = &frame->y[crop.y * stride + crop.x];
  // A chroma row holds width / 2 pairs, hence the same stride as luma. An odd x is rounded down to
  // a whole pair: 7 becomes 6, where U and V keep their places.
  const uint16_t* const uv = &frame->uv[crop.y / 2 * stride + crop.x / 2 * 2];
  const std::shared_ptr<YuvFrame> scaled = MakeYuvFrame(width, height);
  ForEachRowBand(std::max(width, crop.width), height, [&](int first_row, int end_row) {
    ResampleRows(y, frame->width, 1, luma_across, luma_down, first_row, end_row, scaled->y.data());
    // Halved bounds still adjoin from band to band, so each chroma row is made once.
    ResampleRows(uv, frame->width, 2, chroma_across, chroma_down, first_row / 2, end_row / 2, scaled->uv.data());
  });
  return scaled;
}

}  // namespace imaging_driver
