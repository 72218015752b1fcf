#include "rezaz/api/image/image_format.h"

#include <fmt/format.h>
#include <fmt/ostream.h>

#include <algorithm>
#include <initializer_list>
#include <limits>
#include <numeric>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/image/pixel_format_traits.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/enum_names.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using ChromaOrder = ImageFormat::InterleavedChromaOrder;
using Component = ImageFormat::Component;
using Content = ImageFormat::ComponentContent;

constexpr int64_t kMaxBytes = std::numeric_limits<int32_t>::max();  // offsets and strides have 32 bits
constexpr int kCompressedStrideAlignment = 64;
constexpr int kYv12ChromaStrideAlignment = 16;
constexpr Size kHbwcPixelsPerHeaderByte = {64, 4};
constexpr int kTilePayloadBytesPerHeaderByte = 8;

// A plane before it has its place in a buffer: the offsets of its components count from its own start.
struct Plane {
  absl::InlinedVector<Component, 3> components;
  int64_t size = 0;
};
using Planes = absl::InlinedVector<Plane, 3>;

int64_t RoundUp(int64_t value, int64_t multiple) { return DivideRoundUp(value, multiple) * multiple; }

Status TooLarge(Size size) {
  return InvalidArgumentErrorBuilder() << "Image of size " << size << " is too large: a buffer holds at most "
                                       << kMaxBytes << " bytes";
}

// The bits that one pixel takes in a row of the first plane.
int RowBitsPerPixel(const PixelFormatTraits& traits) {
  if (traits.arrangement == PlaneArrangement::kYuv422Interleaved) return 2 * traits.bits_per_pixel;
  if (traits.compression != BufferCompression::kNone && traits.bits_per_pixel == 10) return 16;
  return traits.bits_per_pixel;
}

StatusOr<int32_t> ChooseRowStride(Size size, const PixelFormatTraits& traits, int alignment, int given_stride) {
  if (alignment < 1) return InvalidArgumentError(StrCat("Invalid stride alignment: ", alignment));
  const int64_t row_bytes = DivideRoundUp(int64_t{size.width} * RowBitsPerPixel(traits), 8);
  if (given_stride != 0) {
    if (given_stride >= row_bytes) return given_stride;
    return InvalidArgumentError(StrCat("Row stride ", given_stride, " is too small for rows of ", row_bytes, " bytes"));
  }
  const bool is_compressed = traits.compression != BufferCompression::kNone;
  const int64_t stride =
      RoundUp(row_bytes, std::lcm(int64_t{alignment}, is_compressed ? kCompressedStrideAlignment : 1));
  if (stride > kMaxBytes) return TooLarge(size);
  return static_cast<int32_t>(stride);
}

std::optional<ChromaOrder> ChooseChromaOrder(const PixelFormatTraits& traits, std::optional<ChromaOrder> given) {
  switch (traits.arrangement) {
    case PlaneArrangement::kYuv422Interleaved: return ChromaOrder::kCbCr;
    case PlaneArrangement::kYuv422SemiPlanar:
    case PlaneArrangement::kYuv420SemiPlanar: {
      const bool is_plain_8_bit = traits.bits_per_pixel == 8 && traits.compression == BufferCompression::kNone;
      return given.value_or(is_plain_8_bit ? ChromaOrder::kCrCb : ChromaOrder::kCbCr);
    }
    default: return std::nullopt;
  }
}

// Rows in which samples of the given kinds take turns.
Plane MakePlane(std::initializer_list<Content> contents, Size size, int32_t stride, int bits) {
  Plane plane{.components = {}, .size = int64_t{stride} * size.height};
  for (const Content content : contents) {
    plane.components.push_back({.content = content,
                                .buffer_index = 0,
                                .offset = 0,
                                .size = size,
                                .row_stride_bytes = stride,
                                .bits_per_pixel = bits,
                                .pixel_stride = static_cast<int32_t>(contents.size()),
                                .pixel_phase = static_cast<int32_t>(plane.components.size()) * (bits / 8)});
  }
  return plane;
}

Plane MakeYCbYCrPlane(Size size, int32_t stride) {
  const Size chroma_size = {size.width / 2, size.height};
  return {.components = {{Content::kLuma, 0, 0, size, stride, 8, /*pixel_stride=*/2, /*pixel_phase=*/0},
                         {Content::kCb, 0, 0, chroma_size, stride, 8, /*pixel_stride=*/4, /*pixel_phase=*/1},
                         {Content::kCr, 0, 0, chroma_size, stride, 8, /*pixel_stride=*/4, /*pixel_phase=*/3}},
          .size = int64_t{stride} * size.height};
}

// In the order of memory, and without compression.
Planes MakePlanes(Size size, const PixelFormatTraits& traits, int32_t stride, std::optional<ChromaOrder> order) {
  using enum ImageFormat::ComponentContent;
  const int bits = traits.bits_per_pixel;
  const Size half = {size.width / 2, size.height / 2};
  const auto full_plane = [&](Content content) { return MakePlane({content}, size, stride, bits); };
  const auto chroma_plane = [&](Size chroma_size) {
    return order == ChromaOrder::kCbCr ? MakePlane({kCb, kCr}, chroma_size, stride, bits)
                                       : MakePlane({kCr, kCb}, chroma_size, stride, bits);
  };
  switch (traits.arrangement) {
    case PlaneArrangement::kOpaque:
    case PlaneArrangement::kEmpty: break;
    case PlaneArrangement::kBlob: return {full_plane(kBlob)};
    case PlaneArrangement::kRaw: return {full_plane(kRaw)};
    case PlaneArrangement::kLuma: return {full_plane(kLuma)};
    case PlaneArrangement::kRgbInterleaved: return {MakePlane({kRed, kGreen, kBlue}, size, stride, bits / 3)};
    case PlaneArrangement::kRgbPlanar: return {full_plane(kRed), full_plane(kGreen), full_plane(kBlue)};
    case PlaneArrangement::kYuv422Interleaved: return {MakeYCbYCrPlane(size, stride)};
    case PlaneArrangement::kYuv422SemiPlanar: return {full_plane(kLuma), chroma_plane({half.width, size.height})};
    case PlaneArrangement::kYuv420SemiPlanar: return {full_plane(kLuma), chroma_plane(half)};
    case PlaneArrangement::kYuv420Planar:
      return {full_plane(kLuma), MakePlane({kCb}, half, stride / 2, bits), MakePlane({kCr}, half, stride / 2, bits)};
    case PlaneArrangement::kYvu420Planar: {
      const auto chroma_stride = static_cast<int32_t>(RoundUp(stride / 2, kYv12ChromaStrideAlignment));
      return {full_plane(kLuma), MakePlane({kCr}, half, chroma_stride, bits),
              MakePlane({kCb}, half, chroma_stride, bits)};
    }
  }
  return {};
}

// Turns the plane's samples into one payload, followed by the header of lossless HBWC or preceded by that of tiles.
void Compress(Plane& plane, int image_width, const HalImageFormat& format) {
  Component payload = plane.components.front();
  Content header_content = Content::kChromaHeader;
  if (payload.content == Content::kLuma) {
    payload.content = Content::kLumaPayload;
    header_content = Content::kLumaHeader;
  } else if (payload.content == Content::kRaw) {
    payload.content = Content::kRawPayload;
    header_content = Content::kRawHeader;
  } else {
    payload.content = Content::kChromaPayload;
  }
  plane.components = {payload};

  Plane header;
  if (IsGpuTileFormat(format.GetHalPixelFormat())) {
    const int32_t stride = payload.row_stride_bytes / kTilePayloadBytesPerHeaderByte;
    header = MakePlane({header_content}, {stride, payload.size.height}, stride, 8);
    plane.components.front().offset = static_cast<int32_t>(header.size);
  } else if (const std::optional<int> alignment = format.GetHeaderStrideAlignment()) {
    const Size size = {static_cast<int32_t>(DivideRoundUp(image_width, kHbwcPixelsPerHeaderByte.width)),
                       static_cast<int32_t>(DivideRoundUp(payload.size.height, kHbwcPixelsPerHeaderByte.height))};
    header = MakePlane({header_content}, size, static_cast<int32_t>(RoundUp(size.width, *alignment)), 8);
    header.components.front().offset = static_cast<int32_t>(plane.size);
  } else {
    return;
  }
  plane.components.push_back(header.components.front());
  plane.size += header.size;
}

Status CheckPlaneSize(size_t index, int64_t given, int64_t needed) {
  if (given >= needed) return OkStatus();
  return InvalidArgumentError(StrCat("Plane size ", index, " is ", given, " bytes, but ", needed, " are needed"));
}

Status ApplyPlaneSizes(Span<const int32_t> sizes, bool is_tiled, Planes& planes) {
  if (is_tiled && sizes.size() == 2 * planes.size()) {
    for (size_t i = 0; i < planes.size(); ++i) {
      const int32_t header_size = sizes[2 * i];
      const int32_t payload_size = sizes[2 * i + 1];
      Component& payload = planes[i].components.front();
      RETURN_IF_ERROR(CheckPlaneSize(2 * i, header_size, payload.offset));
      RETURN_IF_ERROR(CheckPlaneSize(2 * i + 1, payload_size, planes[i].size - payload.offset));
      payload.offset = header_size;
      planes[i].size = int64_t{header_size} + payload_size;
    }
    return OkStatus();
  }
  if (sizes.size() != planes.size()) {
    return InvalidArgumentError(
        StrCat("Got ", sizes.size(), " plane sizes for a format of ", planes.size(), " planes"));
  }
  for (size_t i = 0; i < planes.size(); ++i) {
    RETURN_IF_ERROR(CheckPlaneSize(i, sizes[i], planes[i].size));
    planes[i].size = sizes[i];
  }
  return OkStatus();
}

bool IsHeader(Content content) {
  return content == Content::kLumaHeader || content == Content::kChromaHeader || content == Content::kRawHeader;
}

}  // namespace

StatusOr<ImageFormat> ImageFormat::Make(Size size, HalImageFormat format, std::optional<ChromaOrder> chroma_order,
                                        std::optional<int> row_stride, Span<const int32_t> plane_sizes) {
  PixelFormatTraits traits = GetPixelFormatTraits(format.GetHalPixelFormat());
  if (size.width < 0 || size.height < 0) return InvalidArgumentErrorBuilder() << "Invalid image size: " << size;
  if (traits.arrangement == PlaneArrangement::kOpaque) {
    return InvalidArgumentError("Unsupported pixel format: " + FormatToString(traits.format));
  }
  if (traits.format == HalPixelFormat::YCBCR_420_888 && plane_sizes.size() == 3 && !chroma_order.has_value()) {
    traits.arrangement = PlaneArrangement::kYuv420Planar;
  }
  chroma_order = ChooseChromaOrder(traits, chroma_order);
  ASSIGN_OR_RETURN(const int32_t stride,
                   ChooseRowStride(size, traits, format.GetStrideAlignment(), row_stride.value_or(0)));

  Planes planes = MakePlanes(size, traits, stride, chroma_order);
  for (Plane& plane : planes) {
    if (plane.size > kMaxBytes) return TooLarge(size);
    if (traits.compression != BufferCompression::kNone) Compress(plane, size.width, format);
  }
  if (!plane_sizes.empty()) {
    RETURN_IF_ERROR(ApplyPlaneSizes(plane_sizes, traits.compression == BufferCompression::kGpuTile, planes));
  }

  const int num_buffers = format.GetNumBuffers();
  if (num_buffers != 1 && (num_buffers != std::ssize(planes) || planes.empty())) {
    return InvalidArgumentError(StrCat("A format of ", planes.size(), " planes cannot have ", num_buffers, " buffers"));
  }
  Layout layout{size, format, chroma_order, {}, {}, std::vector<uint64_t>(num_buffers)};
  size_t num_components = 0;
  for (const Plane& plane : planes) num_components += plane.components.size();
  layout.components.reserve(num_components);
  layout.plane_sizes.reserve(planes.size());
  for (int i = 0; i < std::ssize(planes); ++i) {
    const int buffer_index = num_buffers == 1 ? 0 : i;
    uint64_t& buffer_size = layout.buffer_sizes[buffer_index];
    if (buffer_size + planes[i].size > kMaxBytes) return TooLarge(size);
    for (Component component : planes[i].components) {
      component.buffer_index = buffer_index;
      component.offset += static_cast<int32_t>(buffer_size);
      layout.components.push_back(component);
    }
    layout.plane_sizes.push_back(static_cast<int32_t>(planes[i].size));
    buffer_size += planes[i].size;
  }
  if (traits.compression == BufferCompression::kNone) std::ranges::sort(layout.components, {}, &Component::content);
  return ImageFormat(std::move(layout));
}

ImageFormat::ImageFormat() {
  [[clang::no_destroy]] static const ImageFormat kUnspecified = *Make({}, HalImageFormat());
  layout_ = kUnspecified.layout_;
}

ImageFormat::ImageFormat(Layout layout) : layout_(std::make_shared<const Layout>(std::move(layout))) {}

bool ImageFormat::Layout::operator==(const Layout&) const = default;

std::optional<ImageFormat::ChromaSubsampling> ImageFormat::GetChromaSubsampling() const {
  switch (GetPixelFormatTraits(GetHalPixelFormat()).arrangement) {
    case PlaneArrangement::kYuv422Interleaved:
    case PlaneArrangement::kYuv422SemiPlanar: return ChromaSubsampling::k422;
    case PlaneArrangement::kYuv420SemiPlanar:
    case PlaneArrangement::kYuv420Planar:
    case PlaneArrangement::kYvu420Planar: return ChromaSubsampling::k420;
    default: return std::nullopt;
  }
}

uint64_t ImageFormat::GetSizeInBytes() const {
  return std::accumulate(GetBufferSizes().begin(), GetBufferSizes().end(), uint64_t{0});
}

StatusOr<Component> ImageFormat::GetComponentFor(Content content, bool verbose) const {
  const auto component = std::ranges::find(components(), content, &Component::content);
  if (component != components().end()) return *component;
  return Error(StatusCode::kNotFound, "Image format has no component " + ComponentContentToString(content), verbose);
}

Status ImageFormat::IsYuv(bool verbose) const {
  if (IsYuvFormat(GetHalPixelFormat())) return OkStatus();
  return Error(StatusCode::kInvalidArgument, "Image format is not YUV", verbose);
}

Status ImageFormat::IsRaw(bool verbose) const {
  if (IsRawFormat(GetHalPixelFormat())) return OkStatus();
  return Error(StatusCode::kInvalidArgument, "Image format is not RAW", verbose);
}

Status ImageFormat::ConformsTo(ChromaSubsampling subsampling, bool verbose) const {
  if (GetChromaSubsampling() == subsampling) return OkStatus();
  return Error(StatusCode::kInvalidArgument, "Image format is not YUV " + ChromaSubsamplingToString(subsampling),
               verbose);
}

Status ImageFormat::ConformsTo(const HalImageFormat& format, bool verbose) const {
  const int alignment = format.GetStrideAlignment();
  // Planar chroma rows are half as long as luma rows, and keep half of the alignment.
  const bool has_planar_chroma = GetChromaSubsampling().has_value() && !GetInterleavedChromaOrder().has_value();
  const auto is_aligned = [&](const Component& component) {
    const int64_t factor = has_planar_chroma && component.content != Content::kLuma ? 2 : 1;
    return IsHeader(component.content) || component.row_stride_bytes * factor % alignment == 0;
  };
  if (format.GetHalPixelFormat() == GetHalPixelFormat() && format.GetNumBuffers() == GetNumBuffers() && alignment > 0 &&
      std::ranges::all_of(components(), is_aligned)) {
    return OkStatus();
  }
  return Error(StatusCode::kInvalidArgument, "Image format does not conform to " + format.ToString(), verbose);
}

bool ImageFormat::Is64ByteAligned() const {
  return std::ranges::all_of(components(), [](const Component& component) {
    return IsHeader(component.content) || component.row_stride_bytes % 64 == 0;
  });
}

Status ImageFormat::Error(StatusCode code, std::string text, bool verbose) const {
  if (verbose) text += ": " + DebugStrVerbose();
  return Status(code, text);
}

std::string ImageFormat::DebugStr() const {
  const std::optional<ChromaOrder>& order = GetInterleavedChromaOrder();
  return BuildRezazDebugStr("ImageFormat",
                            {{"size", fmt::to_string(fmt::streamed(GetSize()))},
                             {"format", GetHalImageFormat().ToString()},
                             {"chroma_order", order.has_value() ? InterleavedChromaOrderToString(*order) : "none"},
                             {"row_stride", StrCat(components().empty() ? 0 : components().front().row_stride_bytes)}});
}

std::string ImageFormat::DebugStrVerbose() const {
  std::string text = fmt::format("{}, buffer_sizes: [{}]", DebugStr(), fmt::join(GetBufferSizes(), ", "));
  for (const Component& component : components()) {
    text += ", " + BuildRezazDebugStr(ComponentContentToString(component.content),
                                      {{"buffer_index", StrCat(component.buffer_index)},
                                       {"offset", StrCat(component.offset)},
                                       {"size", fmt::to_string(fmt::streamed(component.size))},
                                       {"row_stride_bytes", StrCat(component.row_stride_bytes)},
                                       {"bits_per_pixel", StrCat(component.bits_per_pixel)},
                                       {"pixel_stride", StrCat(component.pixel_stride)},
                                       {"pixel_phase", StrCat(component.pixel_phase)}});
  }
  return text;
}

std::string ImageFormat::InterleavedChromaOrderToString(ChromaOrder order) {
  return NameOrNumber(order, {"CbCr", "CrCb"});
}

std::string ImageFormat::ChromaSubsamplingToString(ChromaSubsampling subsampling) {
  return NameOrNumber(subsampling, {"4:4:4", "4:2:2", "4:2:0"});
}

std::string ImageFormat::ComponentContentToString(Content content) {
  return NameOrNumber(content, {"Blob", "Raw", "Reserved2", "Red", "Green", "Blue", "Luma", "Cb", "Cr", "LumaHeader",
                                "LumaPayload", "ChromaHeader", "ChromaPayload", "RawHeader", "RawPayload"});
}

}  // namespace rezaz
