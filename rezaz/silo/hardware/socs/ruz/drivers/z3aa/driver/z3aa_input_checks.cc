/*
 * Turns down requirements and frames that the engine cannot take. CheckZ3aaRequirements judges the
 * choice of pipelines, the batch and the source of the input first, then hands each enabled
 * pipeline to its own check, which holds the input against the context's share of the line
 * buffers. CheckZ3aaInputImages later compares a frame's images with the same requirements, and
 * relies on the buffer sizes that the first check has tied to the dimensions. The functions keep
 * no state, and the first failure found is the one returned.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_input_checks.h"

#include <array>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_events.h"

namespace rezaz {
namespace {

// One entry for each context, and the shares differ, so the same width can fit context 1 (4640)
// and not context 2 (4496).
constexpr std::array<int32_t, kZ3aaNumContexts> kProBayerLineBuffers = {4512, 4640, 4496};
constexpr int32_t kMinBayerWidth = 320;
constexpr int32_t kBayerWidthMultiple = 4;
constexpr uint32_t kMaxMsbPadding = 6;
constexpr uint32_t kMinBitDepth = 8;
constexpr uint32_t kMaxBitDepth = 14;
// Stands leftmost in the size products, so that 2 * width * height is worked out in 64 bits.
constexpr uint64_t kBytesPerSample = 2;

// The casts make a negative dimension huge (-1 becomes 4294967295), so it is refused here as too
// large and the later checks need only look for zero.
bool Exceeds(Size size, uint32_t max_width, uint32_t max_height) {
  return static_cast<uint32_t>(size.width) > max_width || static_cast<uint32_t>(size.height) > max_height;
}

Status CheckBayerInput(const Z3aaRequirements& requirements) {
  const auto [width, height] = requirements.bayer_input_size;
  const uint32_t max_width = GetBayerLineBufferWidth(requirements.context_index);
  const uint32_t max_height = GetZ3aaConstants().bayer_max_image_height;
  if (Exceeds(requirements.bayer_input_size, max_width, max_height)) {
    return OutOfRangeError(
        fmt::format("Context {} supports a maximum input dimension of ({}x{}), for the bayer pipeline. Requested "
                    "dimensions: ({}x{})",
                    requirements.context_index, max_width, max_height, width, height));
  }
  // The minimum width also rules out zero. An even height keeps whole Bayer tiles, which are two
  // rows high: 1640x1232 passes, 1640x1231 does not.
  if (width < kMinBayerWidth || width % kBayerWidthMultiple != 0 || height == 0 || height % 2 != 0) {
    return InvalidArgumentError(
        fmt::format("Invalid Bayer input dimensions ({}x{})- must be non-zero, with the width divisible by {} and the "
                    "overall dimensions divisible by 2, and the width greater than {}",
                    width, height, kBayerWidthMultiple, kMinBayerWidth));
  }
  // The size must match exactly, with no padding at the ends of rows: 1640x1232 takes 4,040,960
  // bytes.
  if (requirements.bayer_input_dma && requirements.bayer_input_buffer_size != kBytesPerSample * width * height)
    return InvalidArgumentError("Unexpected buffer size for the bayer pipeline input DMA");
  // For input from memory the limit is 0, so the unsigned comparison lets only zero through.
  if (requirements.bayer_msb_padding <= (requirements.bayer_input_dma ? 0 : kMaxMsbPadding)) return OkStatus();
  return OutOfRangeError(fmt::format(
      "Bayer MSB padding ({}) is out of range. This must be zero for input-DMA, or a value between 0 and {} "
      "for the OTF interface",
      requirements.bayer_msb_padding, kMaxMsbPadding));
}

Status CheckPdafInput(const Z3aaRequirements& requirements) {
  if (requirements.context_index >= kZ3aaNumPdafContexts)
    return ResourceExhaustedError("PDAF can only be enabled with the first two contexts");
  const auto [width, height] = requirements.pdaf_input_size;
  const uint32_t max_height = GetZ3aaConstants().pdaf_max_image_height;
  if (Exceeds(requirements.pdaf_input_size, GetPdafLineBufferWidth(), max_height)) {
    return OutOfRangeError(
        fmt::format("PDAF pipeline supports a maximum input dimension of ({}, {}). Requested dimensions: ({}, {}).",
                    GetPdafLineBufferWidth(), max_height, width, height));
  }
  if (width == 0 || width % 2 != 0 || height == 0)
    return InvalidArgumentError(
        "Invalid PDAF input dimensions - must be non-zero, with the width being a multiple of 2");
  // The requirement counts one part in kZ3aaLmpHwBufferStride of the bytes. CheckZ3aaInputImages
  // multiplies by the same constant to get back to the whole image, so the two must change
  // together.
  if (requirements.pdaf_input_dma &&
      requirements.pdaf_input_buffer_size != kBytesPerSample * width * height / kZ3aaLmpHwBufferStride) {
    return InvalidArgumentError("Unexpected buffer size for the PDAF pipeline input DMA");
  }
  return OkStatus();
}

// An image that nobody asked for is an error just as a missing one is. Once this passes, a null
// image means that none was expected, which is why CheckImage accepts null.
Status CheckPresence(std::string_view name, const Image* image, bool expected) {
  if ((image != nullptr) == expected) return OkStatus();
  return InvalidArgumentErrorBuilder() << name << " Input-DMA is expected to be "
                                       << (expected ? "enabled" : "disabled");
}

Status CheckImage(std::string_view name, const Image* image, uint64_t bytes, Size size) {
  if (image == nullptr) return OkStatus();
  // The bytes are a minimum, so an allocation may be larger, but the dimensions below must match
  // exactly.
  if (image->GetSizeInBytes() < bytes) {
    return InvalidArgumentError(
        fmt::format("Expected the input-DMA {} size to be {} bytes but instead received {} bytes", name, bytes,
                    image->GetSizeInBytes()));
  }
  if (image->GetSize() == size) return OkStatus();
  return InvalidArgumentError(fmt::format("Expected the input-DMA {} dimensions to be {}, {} but received {}, {}", name,
                                          size.width, size.height, image->GetWidth(), image->GetHeight()));
}

}  // namespace

// On kPro the index must be in range, since at() does not tolerate another; the other revisions
// share one total evenly and ignore it.
int32_t GetBayerLineBufferWidth(int context_index) {
  return GetZ3aaChipRevision() == Z3aaChipRevision::kPro ? kProBayerLineBuffers.at(context_index)
                                                         : GetZ3aaConstants().bayer_line_buffer_size / kZ3aaNumContexts;
}

int32_t GetPdafLineBufferWidth() {
  const Z3aaConstants& chip = GetZ3aaConstants();
  // Without a line buffer size to share out, the chip's fixed maximum width applies to each
  // context.
  return chip.pdaf_line_buffer_size > 0 ? chip.pdaf_line_buffer_size / kZ3aaNumPdafContexts
                                        : chip.pdaf_max_image_width_interleaved;
}

Status CheckZ3aaRequirements(const Z3aaRequirements& requirements, bool input_dma_requested) {
  const bool bayer = requirements.bayer_pipeline_enabled;
  const bool pdaf = requirements.pdaf_pipeline_enabled;
  // A bad index stops the process instead of returning an error. It has to come before the line
  // buffer table is indexed with it.
  CHECK(requirements.context_index >= 0 && requirements.context_index < kZ3aaNumContexts);
  if (!bayer && !pdaf) return InvalidArgumentError("Invalid configuration: both PDAF and Bayer pipelines are disabled");
  if (const int32_t size = requirements.batch_size; size != 1 && size != 4 && size != 8 && size != 16)
    return InvalidArgumentErrorBuilder() << "Batch size should be 1, 4, 8 or 16. Received: " << size;
  if (bayer && pdaf && requirements.bayer_input_dma != requirements.pdaf_input_dma)
    return InvalidArgumentError(
        "Mismatching of DMA and OTF inputs for Bayer & PDP is not supported by the software stack");
  // The flags count here whether or not their pipeline is enabled, so a flag left set on a
  // disabled pipeline still reads as a request for input from memory.
  if ((requirements.bayer_input_dma || requirements.pdaf_input_dma) != input_dma_requested)
    return InvalidArgumentError(
        "Mismatching of driver creation input_dma_requested vs. processing requirement DMA enable.");
  if (bayer) RETURN_IF_ERROR(CheckBayerInput(requirements));
  if (pdaf) RETURN_IF_ERROR(CheckPdafInput(requirements));
  if (requirements.sensor_bit_depth < kMinBitDepth || requirements.sensor_bit_depth > kMaxBitDepth) {
    return OutOfRangeError(
        fmt::format("Z3AA supports a maximum sensor bit depth of {} with a minimum of {}. Provided bit depth is {}",
                    kMaxBitDepth, kMinBitDepth, requirements.sensor_bit_depth));
  }
  return requirements.max_fps > 0 ? OkStatus() : InvalidArgumentError("Max fps in requirement cannot be 0");
}

Status CheckZ3aaInputImages(const Z3aaFrame& frame, const Z3aaRequirements& requirements) {
  const Image* const bayer = frame.bayer_input_image.get();
  const Image* const pdaf = frame.pdaf_input_image.get();
  // Presence is settled for both pipelines before any size is looked at.
  RETURN_IF_ERROR(CheckPresence("Bayer", bayer, requirements.bayer_pipeline_enabled && requirements.bayer_input_dma));
  RETURN_IF_ERROR(CheckPresence("PDAF", pdaf, requirements.pdaf_pipeline_enabled && requirements.pdaf_input_dma));
  RETURN_IF_ERROR(CheckImage("bayer", bayer, requirements.bayer_input_buffer_size, requirements.bayer_input_size));
  // Widened before the multiplication, so the product cannot wrap at 32 bits.
  return CheckImage("PDAF", pdaf, uint64_t{requirements.pdaf_input_buffer_size} * kZ3aaLmpHwBufferStride,
                    requirements.pdaf_input_size);
}

}  // namespace rezaz
