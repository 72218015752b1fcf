// Where each sample of an image lies in its buffers. The layout is worked out once and shared by all copies, so a
// format is cheap to pass around.
//
//   ASSIGN_OR_RETURN(auto format, ImageFormat::Make({1920, 1080}, HalPixelFormat::YCBCR_420_888));
//   ASSIGN_OR_RETURN(auto cb, format.GetComponentFor(ImageFormat::ComponentContent::kCb));
//   // Sample (x, y) is at byte cb.offset + y * cb.row_stride_bytes + cb.pixel_phase + x * cb.pixel_stride.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class ImageFormat {
 public:
  enum class InterleavedChromaOrder : int32_t { kCbCr = 0, kCrCb = 1 };
  enum class ChromaSubsampling : int32_t { k444 = 0, k422 = 1, k420 = 2 };
  enum class ComponentContent : int32_t {
    kBlob = 0,
    kRaw = 1,
    kReserved2 = 2,
    kRed = 3,
    kGreen = 4,
    kBlue = 5,
    kLuma = 6,
    kCb = 7,
    kCr = 8,
    // Of compressed formats.
    kLumaHeader = 9,
    kLumaPayload = 10,
    kChromaHeader = 11,
    kChromaPayload = 12,
    kRawHeader = 13,
    kRawPayload = 14,
  };

  // The samples of one kind. Components that are interleaved in one plane have the same offset and differ in their
  // phase. Rows of packed 10-bit and 12-bit formats have no whole-byte samples.
  struct Component {
    ComponentContent content;
    int32_t buffer_index;  // the image buffer that holds it
    int32_t offset;        // bytes, of its plane within that buffer
    Size size;             // samples
    int32_t row_stride_bytes;
    int32_t bits_per_pixel;  // per sample
    int32_t pixel_stride;    // samples from one sample to the next of its kind
    int32_t pixel_phase;     // bytes from the start of a row to its first sample

    friend bool operator==(const Component&, const Component&) = default;
  };

  // `chroma_order` counts for interleaved chroma only. Absent, it is Cr first for plain 8-bit formats and Cb first for
  // the others, as in graphics buffers; but YCBCR_420_888 with three plane sizes and no order has planar chroma.
  // `row_stride`, in bytes, replaces the aligned length of a luma row unless it is 0.
  // `plane_sizes`, in the order of memory, replace the computed sizes: one for each plane or, for tile formats, also
  // two (header, payload).
  // InvalidArgument for a pixel format without a layout, a negative size, a stride or plane that is too small, a number
  // of buffers that is neither 1 nor that of the planes, and a buffer of 2 GiB or more.
  static StatusOr<ImageFormat> Make(Size size, HalImageFormat format,
                                    std::optional<InterleavedChromaOrder> chroma_order = std::nullopt,
                                    std::optional<int> row_stride = std::nullopt, Span<const int32_t> plane_sizes = {});

  // UNSPECIFIED at 0 x 0: no components, and one buffer of no bytes.
  ImageFormat();
  // There are no move operations, so that no format is ever left without a layout.
  ImageFormat(const ImageFormat&) = default;
  ImageFormat& operator=(const ImageFormat&) = default;

  Size GetSize() const { return layout_->size; }
  int GetWidth() const { return layout_->size.width; }
  int GetHeight() const { return layout_->size.height; }
  const HalImageFormat& GetHalImageFormat() const { return layout_->format; }
  HalPixelFormat GetHalPixelFormat() const { return layout_->format.GetHalPixelFormat(); }
  const std::optional<InterleavedChromaOrder>& GetInterleavedChromaOrder() const { return layout_->chroma_order; }
  // None unless the format is YUV. Subsampled sizes are rounded down.
  std::optional<ChromaSubsampling> GetChromaSubsampling() const;

  // Luma, Cb, Cr or red, green, blue, whatever their order in memory. Compressed formats list for each plane its
  // payload and then its header, if it has one.
  const std::vector<Component>& components() const { return layout_->components; }
  int GetNumComponents() const { return static_cast<int>(layout_->components.size()); }

  // Bytes, in the order of memory; a compressed plane counts with its header.
  const std::vector<int32_t>& GetPlaneSizes() const { return layout_->plane_sizes; }
  int GetNumPlanes() const { return static_cast<int>(layout_->plane_sizes.size()); }

  const std::vector<uint64_t>& GetBufferSizes() const { return layout_->buffer_sizes; }
  int GetNumBuffers() const { return static_cast<int>(layout_->buffer_sizes.size()); }
  // Of all buffers.
  uint64_t GetSizeInBytes() const;

  // `verbose` adds the whole layout to the error's text; callers that only probe pass false. A missing component is
  // NotFound, the other errors are InvalidArgument.
  StatusOr<Component> GetComponentFor(ComponentContent content, bool verbose = true) const;
  Status IsYuv(bool verbose = true) const;
  Status IsRaw(bool verbose = true) const;
  Status ConformsTo(ChromaSubsampling subsampling, bool verbose = true) const;
  // The same pixel format and number of buffers, and row strides that keep its alignment.
  Status ConformsTo(const HalImageFormat& format, bool verbose = true) const;

  // Whether all row strides but those of headers are multiples of 64.
  bool Is64ByteAligned() const;

  std::string DebugStr() const;
  std::string DebugStrVerbose() const;
  static std::string InterleavedChromaOrderToString(InterleavedChromaOrder order);
  static std::string ChromaSubsamplingToString(ChromaSubsampling subsampling);
  static std::string ComponentContentToString(ComponentContent content);

  friend bool operator==(const ImageFormat& a, const ImageFormat& b) {
    return a.layout_ == b.layout_ || *a.layout_ == *b.layout_;
  }
  template <typename H>
  friend H AbslHashValue(H state, const ImageFormat& format) {
    return H::combine(std::move(state), format.GetSize(), format.GetHalPixelFormat());
  }

 private:
  struct Layout {
    Size size;
    HalImageFormat format;
    std::optional<InterleavedChromaOrder> chroma_order;
    std::vector<Component> components;
    std::vector<int32_t> plane_sizes;
    std::vector<uint64_t> buffer_sizes;

    bool operator==(const Layout&) const;
  };

  explicit ImageFormat(Layout layout);
  Status Error(StatusCode code, std::string text, bool verbose) const;

  std::shared_ptr<const Layout> layout_;  // never null
};

}  // namespace rezaz
