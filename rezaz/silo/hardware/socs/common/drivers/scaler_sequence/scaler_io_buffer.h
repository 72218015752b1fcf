// One input or output of a scaler over a whole batch, as its DMA must be told: the layout that the images share, and
// where each of them lies.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class QmisClient;

// The hardware's numbers. "Uv" and "Vu" say which chroma comes first.
enum class ScalerYuvDataFormat : int32_t {
  kNone = -1,
  kYuyv = 0,
  kTwoPlanesUv = 7,
  kTwoPlanesVu = 8,
  kThreePlanes = 9,
  kTwoPlanes422Uv = 20,
  kTwoPlanes422Vu = 21,
  kP010Uv = 32,
  kP010Vu = 33,
  kPacked10Uv = 36,
  kPacked10Vu = 37,
  kYuv422Of12Bits = 60,
};

// kNone for an image without memory, and for a format that no scaler takes.
ScalerYuvDataFormat GetScalerYuvDataFormat(const Image& image);

// Of one image, by plane; 0 where it has none.
struct ScalerDmaAddresses {
  std::array<uint64_t, 2> header{};
  std::array<uint64_t, 3> frame{};
};

// How the images of a context travel.
struct ScalerIoOptions {
  bool is_votf = false;          // over a synchronised link: the input, or with ItscDriver the output
  bool has_ssmt_config = false;  // through a partition of the system-level cache
  bool secure = false;
};

struct ScalerIoBuffer {
  std::vector<ScalerDmaAddresses> dma_addresses;  // by frame of the batch; none for images without memory
  int32_t plane_count = 1;
  Size size;
  std::array<int32_t, 2> strides{};  // bytes, of luma and chroma
  std::array<int32_t, 2> header_strides{};
  ScalerYuvDataFormat yuv_data_format = ScalerYuvDataFormat::kYuyv;
  BufferCompression compression = BufferCompression::kNone;
  HalPixelFormat hal_pixel_format = HalPixelFormat::YCBCR_420_888;
  bool is_64_byte_aligned = false;
  ScalerIoOptions options;
};

// Without addresses. InvalidArgument for a format that a DMA cannot take.
StatusOr<ScalerIoBuffer> MakeScalerIoBuffer(const ScalerIoOptions& options, const Image& image);

// Enrols the image's buffers with the device. InvalidArgument for one that is too small for its plane.
Status AppendDmaAddresses(const Image& image, QmisClient& device, bool check_buffer_size, bool read_only,
                          ScalerIoBuffer& io_buffer);

}  // namespace rezaz
