#include "platform/android/graphic_buffer_info.h"

#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <span>
#include <string_view>

namespace platform {
namespace {

using Type = aidl::android::hardware::graphics::common::PlaneLayoutComponentType;
using android::ui::PixelFormat;

constexpr char kComponentTypeName[] = "android.hardware.graphics.common.PlaneLayoutComponentType";
constexpr int64_t kRowAlignment = 64;        // bytes
constexpr int64_t kTileRows = 4;             // compressed planes hold whole tiles
constexpr int64_t kPixelsPerHeaderByte = 8;  // bytes of pixels
constexpr uint64_t kMaxPixels = uint64_t{1} << 31;

struct Component {
  Type type;
  int offset_bits;
  int size_bits;
};

struct Plane {
  int sample_bits;
  std::span<const Component> components;
  int subsampling = 1;  // in both directions
};

constexpr Component kRgba[] = {{Type::R, 0, 8}, {Type::G, 8, 8}, {Type::B, 16, 8}, {Type::A, 24, 8}};
constexpr Component kRaw10[] = {{Type::RAW, 0, 10}};
constexpr Component kRaw12[] = {{Type::RAW, 0, 12}};
constexpr Component kRaw16[] = {{Type::RAW, 0, 16}};
constexpr Component kLuma8[] = {{Type::Y, 0, 8}};
constexpr Component kLuma16[] = {{Type::Y, 0, 16}};
constexpr Component kYuyv[] = {{Type::Y, 0, 8}, {Type::CB, 8, 8}, {Type::Y, 16, 8}, {Type::CR, 24, 8}};
constexpr Component kCrCb8[] = {{Type::CR, 0, 8}, {Type::CB, 8, 8}};
constexpr Component kCbCr8[] = {{Type::CB, 0, 8}, {Type::CR, 8, 8}};
constexpr Component kCbCr16[] = {{Type::CB, 0, 16}, {Type::CR, 16, 16}};

constexpr uint32_t FourCc(std::string_view code) { return code[0] | code[1] << 8 | code[2] << 16 | code[3] << 24; }

// How the samples of a family of formats are arranged.
struct Arrangement {
  Plane first;
  std::optional<Plane> chroma = std::nullopt;
  uint32_t four_cc = 0;
  int64_t row_alignment = kRowAlignment;
  bool stride_in_bytes = false;
};

constexpr Arrangement kNv21 = {{8, kLuma8}, Plane{16, kCrCb8, 2}, FourCc("NV21")};
constexpr Arrangement kNv12 = {{8, kLuma8}, Plane{16, kCbCr8, 2}, FourCc("NV12")};
constexpr Arrangement kP010 = {{16, kLuma16}, Plane{32, kCbCr16, 2}, FourCc("P010")};

struct Format {
  int32_t number;
  Arrangement arrangement;
  bool self_compressed = false;  // its users keep compression headers inside each plane
};

constexpr int32_t Number(PixelFormat format) { return static_cast<int32_t>(format); }

constexpr Format kFormats[] = {
    {Number(PixelFormat::BLOB), {.first = {8, {}}, .row_alignment = 1, .stride_in_bytes = true}},
    {Number(PixelFormat::RGBA_8888), {{32, kRgba}}},
    {Number(PixelFormat::RGB_888), {{24, std::span(kRgba).first(3)}}},
    {Number(PixelFormat::RAW16), {{16, kRaw16}}},
    {Number(PixelFormat::RAW10), {.first = {10, kRaw10}, .stride_in_bytes = true}},
    {Number(PixelFormat::RAW12), {.first = {12, kRaw12}, .stride_in_bytes = true}},
    {Number(PixelFormat::Y8), {{8, kLuma8}}},
    {Number(PixelFormat::Y16), {{16, kLuma16}}},
    {Number(PixelFormat::YCBCR_422_I), {{16, kYuyv}}},
    {Number(PixelFormat::YCRCB_420_SP), kNv21},
    {Number(PixelFormat::IMPLEMENTATION_DEFINED), kNv21},
    {Number(PixelFormat::YCBCR_420_888), kNv21},
    {Number(PixelFormat::YCBCR_P010), kP010},
    // The vendor's semi-planar formats.
    {291, kNv21},
    {769, kNv21},
    {774, kNv21},
    {775, kNv21},
    // The vendor's compressed formats, of 8 and of 10 bits.
    {305, kNv12, true},
    {336, kNv12, true},
    {337, kNv12, true},
    {307, kP010, true},
    {368, kP010, true},
    {369, kP010, true},
    {370, kP010, true},
    {0x40000022, kP010, true},
};

// Roomy enough for whatever an unknown format may hold.
constexpr Format kOpaqueFormat = {0, {{64, {}}}};

const Format& FindFormat(int32_t number) {
  const auto* found = std::ranges::find(kFormats, number, &Format::number);
  return found != std::end(kFormats) ? *found : kOpaqueFormat;
}

int64_t DivideUp(int64_t value, int64_t divisor) { return (value + divisor - 1) / divisor; }
int64_t RoundUp(int64_t value, int64_t unit) { return DivideUp(value, unit) * unit; }

void AppendPlane(const GraphicBufferInfo& info, const Format& format, const Plane& plane, GraphicBufferLayout& layout) {
  android::ui::PlaneLayout& out = layout.planes.emplace_back();
  for (const Component& component : plane.components) {
    out.components.push_back({.type = {kComponentTypeName, static_cast<int64_t>(component.type)},
                              .offsetInBits = component.offset_bits,
                              .sizeInBits = component.size_bits});
  }
  out.sampleIncrementInBits = plane.sample_bits;
  out.horizontalSubsampling = out.verticalSubsampling = plane.subsampling;
  out.widthInSamples = DivideUp(info.width, plane.subsampling);
  out.heightInSamples = DivideUp(info.height, plane.subsampling);
  out.strideInBytes = RoundUp(DivideUp(out.widthInSamples * plane.sample_bits, 8), format.arrangement.row_alignment);

  const bool has_header = info.compression != 0;
  const bool tiled = has_header || format.self_compressed;
  out.totalSizeInBytes = out.strideInBytes * RoundUp(out.heightInSamples, tiled ? kTileRows : 1);
  if (format.self_compressed) out.totalSizeInBytes += out.totalSizeInBytes / kPixelsPerHeaderByte;
  const int64_t header_size =
      has_header ? RoundUp(DivideUp(out.totalSizeInBytes, kPixelsPerHeaderByte), kRowAlignment) : 0;

  layout.header_sizes.push_back(header_size);
  out.offsetInBytes = layout.total_size + header_size;
  layout.total_size = out.offsetInBytes + out.totalSizeInBytes;
}

template <typename T>
bool WriteField(buffer_handle_t handle, size_t offset, T value) {
  return ReadBufferInfo(handle).has_value() &&
         pwrite(handle->data[kInfoFdIndex], &value, sizeof(value), offset) == sizeof(value);
}

}  // namespace

std::optional<GraphicBufferInfo> ReadBufferInfo(buffer_handle_t handle) {
  if (handle == nullptr || handle->numFds != kGraphicBufferFdCount || handle->numInts != 0) {
    return std::nullopt;
  }
  GraphicBufferInfo info;
  if (pread(handle->data[kInfoFdIndex], &info, sizeof(info), 0) != sizeof(info) ||
      info.signature != GraphicBufferInfo::kSignature) {
    return std::nullopt;
  }
  return info;
}

bool WriteBufferDataspace(buffer_handle_t handle, int32_t dataspace) {
  return WriteField(handle, offsetof(GraphicBufferInfo, dataspace), dataspace);
}

bool WriteBufferVendorValue(buffer_handle_t handle, uint64_t value) {
  return WriteField(handle, offsetof(GraphicBufferInfo, vendor_value), value);
}

std::optional<GraphicBufferLayout> LayOutBuffer(const GraphicBufferInfo& info) {
  const uint64_t pixels = uint64_t{info.width} * info.height;
  if (pixels == 0 || pixels > kMaxPixels) return std::nullopt;

  const Format& format = FindFormat(info.format);
  const Arrangement& arrangement = format.arrangement;
  GraphicBufferLayout layout;
  AppendPlane(info, format, arrangement.first, layout);
  if (arrangement.chroma) AppendPlane(info, format, *arrangement.chroma, layout);
  const int64_t row_bytes = layout.planes.front().strideInBytes;
  layout.stride = arrangement.stride_in_bytes ? row_bytes : row_bytes * 8 / arrangement.first.sample_bits;
  layout.four_cc = arrangement.four_cc;
  return layout;
}

}  // namespace platform
