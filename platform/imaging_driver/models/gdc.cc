/*
 * Carries one frame from memory through a crop and a mesh warp to memory or a link. RunFrame works
 * from the register bank it is handed and does the pixel work without the mutex, taking it just
 * for the output. A null frame passes through Warp and makes RunFrame return false.
 */
#include "platform/imaging_driver/models/gdc.h"

#include <utility>

#include "platform/imaging_driver/models/votf.h"
#include "platform/imaging_driver/row_bands.h"
#include "platform/imaging_driver/row_loops/warp_rows.h"

namespace imaging_driver {
namespace {

enum Register : uint32_t {
  kYuvFormat = 0x1C04,
  kCompressor = 0x1C0C,
  kInputSize = 0x1C50,
  kInputCropSize = 0x1C54,
  kInputCropStart = 0x1C58,
  kOutputCropSize = 0x1C68,
  kOutputCropStart = 0x1C6C,
  kWriteToLink = 0x1CD8,
  kGridDx = 0x2000,
  kGridDy = 0x3200,
};

// Strides and addresses are those of luma; the chroma's follow.
struct Dma {
  uint32_t size;
  uint32_t stride;
  uint32_t addresses;
  int kind_bit;  // of kYuvFormat, as the next
  int v_first_bit;
  int compression_bit;
};
constexpr Dma kReadDma{kInputSize, 0x1CB4, 0x1F00, 1, 5, 0};
constexpr Dma kWriteDma{kOutputCropSize, 0x1C20, 0x1E00, 3, 6, 8};
constexpr uint32_t kAddressesPerPlane = 16;

// A displacement counts in 1/512 of the units of this frame.
constexpr int64_t kMeshFrameWidth = 8192;
constexpr int64_t kMeshFrameHeight = 6144;
constexpr int64_t kMeshUnit = 512;

struct Variant {
  int link_ip;
  uint32_t bus_address;
};
Variant VariantOf(DeviceHost& host) {
  return host.description().name == "gdc0" ? Variant{10, 0x1D040000} : Variant{12, 0x1D060000};
}

PixelArea ReadArea(const RegisterBank& bank, uint32_t start, uint32_t size) {
  const auto half = [&](uint32_t offset, int bit) { return static_cast<int>(bank.Field(offset, bit, 16)); };
  return {half(start, 0), half(start, 16), half(size, 0), half(size, 16)};
}

YuvSurface ReadDmaSurface(const RegisterBank& bank, const Dma& dma, int index) {
  // Kind 2 stays negative even with the V-first bit added (-2 + 1 = -1), so it cannot pass for one
  // of the other formats.
  constexpr int kNoFormat = -2;
  constexpr int kFormatByKind[] = {7, 32, kNoFormat, 36};
  YuvSurface surface{.format = kFormatByKind[bank.Field(kYuvFormat, dma.kind_bit, 2)] +
                               static_cast<int>(bank.Field(kYuvFormat, dma.v_first_bit, 1)),
                     .width = static_cast<int>(bank.Field(dma.size, 0, 16)),
                     .height = static_cast<int>(bank.Field(dma.size, 16, 16)),
                     .compressed = bank.Field(kCompressor, dma.compression_bit, 2) != 0};
  for (uint32_t plane = 0; plane < 2; ++plane) {
    surface.strides[plane] = bank.Field(dma.stride + 4 * plane, 0, 16);
    // The index picks the address within each plane's 16: for index 3, the chroma address of the
    // read DMA is at 0x1F00 + 4 * 19 = 0x1F4C.
    surface.planes[plane] = bank.Get(dma.addresses + 4 * (kAddressesPerPlane * plane + index));
  }
  return surface;
}

// Null for a null frame, for one whose chroma is a single row or column, and for an area that is odd, empty or leaves
// the frame.
YuvFramePtr Warp(const RegisterBank& bank, YuvFramePtr frame, const PixelArea& area) {
  if (frame == nullptr || frame->width < 4 || frame->height < 4 || area.width == 0 || area.height == 0 ||
      (area.x | area.y | area.width | area.height) % 2 != 0 || area.x + area.width > frame->width ||
      area.y + area.height > frame->height) {
    return nullptr;
  }
  constexpr int64_t kPixel = int64_t{1} << WarpGrid::kFractionBits;
  WarpGrid grid;
  bool displaces = false;
  for (uint32_t k = 0; k < grid.dx.size(); ++k) {
    // The registers hold signed displacements, scaled here from the mesh's frame to this one: 512
    // in x on a frame 4096 wide gives kPixel / 2, half a pixel. The 64-bit constants keep the
    // product from overflowing 32 bits before the division.
    grid.dx[k] =
        static_cast<int32_t>(bank.Get(kGridDx + 4 * k)) * (kPixel / kMeshUnit) * frame->width / kMeshFrameWidth;
    grid.dy[k] =
        static_cast<int32_t>(bank.Get(kGridDy + 4 * k)) * (kPixel / kMeshUnit) * frame->height / kMeshFrameHeight;
    displaces = displaces || grid.dx[k] != 0 || grid.dy[k] != 0;
  }
  // After the check above, an area of full size can only start at 0, 0, so the input serves as the
  // result without a copy.
  if (!displaces && area.width == frame->width && area.height == frame->height) return frame;

  const std::shared_ptr<YuvFrame> warped = MakeYuvFrame(area.width, area.height);
  const WarpPlane luma{false,  frame->y.data(), frame->width, frame->height, warped->y.data(),
                       area.x, area.y,          area.width};
  const WarpPlane chroma{true,       frame->uv.data(), frame->width / 2, frame->height / 2, warped->uv.data(),
                         area.x / 2, area.y / 2,       area.width / 2};
  // Chroma has half the rows. The halved bounds of adjoining bands still adjoin, and the even
  // height brings in the last row: 100 luma rows end at chroma row 50.
  ForEachRowBand(area.width, area.height, [&](int first_row, int end_row) {
    WarpRows(grid, luma, first_row, end_row);
    WarpRows(grid, chroma, first_row / 2, end_row / 2);
  });
  return warped;
}

}  // namespace

GdcModel::GdcModel(DeviceHost& host)
    : YuvEngineModel(host, {.bus_address = VariantOf(host).bus_address}), link_ip_(VariantOf(host).link_ip) {}

bool GdcModel::RunFrame(const Frame& frame, const RegisterBank& bank) {
  YuvFramePtr input = ReadImage(frame, ReadDmaSurface(bank, kReadDma, frame.index));
  const PixelArea crop = ReadArea(bank, kInputCropStart, kInputCropSize);
  input = Scale(std::move(input), crop, crop.width, crop.height);
  YuvFramePtr output = Warp(bank, std::move(input), ReadArea(bank, kOutputCropStart, kOutputCropSize));

  // The reset check and the output share one lock, so a reset under this mutex cannot come between
  // them and have a stale frame written.
  const platform::MutexLock lock(mutex_);
  if (queue().WasReset(frame) || output == nullptr) return false;
  if (bank.Get(kWriteToLink) == 0) {
    return WriteYuv(host(), ReadDmaSurface(bank, kWriteDma, frame.index), std::move(output));
  }
  host().machine().model<VotfModel>("votf").Send(link_ip_, std::move(output));
  return true;
}

}  // namespace imaging_driver
