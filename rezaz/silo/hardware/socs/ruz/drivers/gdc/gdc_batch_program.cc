/*
 * Pairs inputs with outputs, drops empty slots and rejects what the engine cannot take, then turns
 * the remaining batch into register entries. AddBatchRegisters relies on the checks in
 * MakeGdcBatch without repeating them, so it needs at least one frame in each list and sizes and
 * crops in range. Only the buffer addresses differ between frames; the rest is taken from the
 * first input and output. After an error the caller's builder may already hold part of the
 * entries, so it must not be submitted.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_batch_program.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_adapter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_registers.h"

namespace rezaz {
namespace {

using gdc::kBlock;
using Content = ImageFormat::ComponentContent;

constexpr int32_t kStrideAlignment = 16;
constexpr RegisterField kLowHalf{0, 16}, kHighHalf{16, 16};
constexpr uint32_t kMaxHalf = 0xFFFF;

constexpr RegisterDescriptor kMaxMo{"gdc", "gdc_max_mo", 0x1C8C};

// How the samples of an image are stored.
constexpr uint32_t k8Bit = 0, kHighBitsOf16 = 1, kPacked10 = 3;
// Bit 0 tells 8-bit samples (0) from the two deeper kinds (1 and 3), so a change between
// kHighBitsOf16 and kPacked10 passes the depth check in GetYuvFormat.
constexpr uint32_t kBitDepthMask = 1;

// Puts `across` in bits 0 to 15 and `down` in bits 16 to 31: Pair(0, 0x3FF) is 0x03FF0000.
constexpr uint32_t Pair(int32_t across, int32_t down) { return kLowHalf(across) | kHighHalf(down); }

Status ValidateImage(const Image& image) {
  const ImageFormat& format = image.format();
  RETURN_IF_ERROR(format.IsYuv()) << "GDC driver only supports YUV images";
  RETURN_IF_ERROR(format.ConformsTo(ImageFormat::ChromaSubsampling::k420)) << "GDC driver only supports YUV 420 images";
  if (format.GetNumBuffers() != 1 && format.GetNumBuffers() != 2) {
    return FailedPreconditionErrorBuilder()
           << "Wrong number of input buffers. Only single or dual buffers supported, but got " << format.GetNumBuffers()
           << " input buffers.";
  }
  // Compression headers count as well. A stride of 1920 is 120 * 16 and passes; 1928 is refused.
  for (const ImageFormat::Component& component : format.components()) {
    if (component.row_stride_bytes % kStrideAlignment == 0) continue;
    return InvalidArgumentErrorBuilder()
           << "GDC only accept 16-byte aligned image components. Rejected image component width "
           << component.size.width << ", height " << component.size.height << ", stride " << component.row_stride_bytes;
  }
  return OkStatus();
}

// Sizes and strides are written once for the batch.
Status AppendFrame(const std::shared_ptr<Image>& image, std::vector<std::shared_ptr<Image>>& frames) {
  RETURN_IF_ERROR(ValidateImage(*image));
  // Comparing with the first frame is enough, since each one kept before was equal to it.
  if (!frames.empty() && frames.front()->format() != image->format()) {
    return InvalidArgumentErrorBuilder() << "The frames of a GDC batch differ: " << frames.front()->format().DebugStr()
                                         << " vs. " << image->format().DebugStr();
  }
  frames.push_back(image);
  return OkStatus();
}

// The edges are ORed so that a single odd one sets bit 0 and fails the test, as with left 2 and
// right 101. In 4:2:0 an odd luma edge would fall inside a chroma sample.
bool IsEvenAreaWithin(const Rect& area, Size size) {
  return area.left() >= 0 && area.top() >= 0 && area.width() > 0 && area.height() > 0 && area.right() <= size.width &&
         area.bottom() <= size.height && (area.left() | area.top() | area.right() | area.bottom()) % 2 == 0;
}

// The input crop is measured in the input image, but the output crop in the input crop. The output
// image must have exactly the size of the output crop. With an input crop of 3840x2160, an output
// crop of 1920x1080 at (960, 540) fits and needs a 1920x1080 output.
Status CheckGeometry(Size input_size, Size output_size, const GdcProcessInput& input) {
  if (input_size.width > kGdcMaxCropSize.width) {
    return InvalidArgumentErrorBuilder() << "Image width:" << input_size.width
                                         << " is greater than the maximum allowed width.";
  }
  if (input_size.height > kGdcMaxCropSize.height) {
    return InvalidArgumentErrorBuilder() << "Image height:" << input_size.height
                                         << " is greater than the maximum allowed height.";
  }
  const Rect &read = input.input_crop, &written = input.output_crop;
  if (!IsEvenAreaWithin(read, input_size) || !IsEvenAreaWithin(written, {read.width(), read.height()}) ||
      Size{written.width(), written.height()} != output_size) {
    return InvalidArgumentErrorBuilder() << "GDC cannot take the crops " << read << " and " << written << " from "
                                         << input_size << " to " << output_size;
  }
  return OkStatus();
}

// Writes one frame's strides and addresses: two planes, or four with headers. `frame` must be
// below 16: the luma read bases take 16 words of 4 bytes from 0x1F00 and end at 0x1F40, where
// those of chroma begin.
Status AddPlanes(const Image& image, bool is_input, uint32_t frame, QmisClient& client, IoEntryBuilder& io) {
  const gdc::DmaRegisters& dma = is_input ? gdc::kReadDma : gdc::kWriteDma;
  const BufferCompression compression = image.GetBufferCompression();
  const bool plain = compression == BufferCompression::kNone;
  const bool has_headers =
      compression == BufferCompression::kHbwcLossless || compression == BufferCompression::kGpuTile;
  const struct {
    bool present;
    Content content;
    const gdc::PlaneRegisters& registers;
    std::string_view name;
  } planes[] = {{true, plain ? Content::kLuma : Content::kLumaPayload, dma.luma, "image y"},
                {true, plain ? Content::kCb : Content::kChromaPayload, dma.chroma, "image uv"},
                {has_headers, Content::kLumaHeader, dma.luma_header, "header y"},
                {has_headers, Content::kChromaHeader, dma.chroma_header, "header uv"}};
  for (const auto& plane : planes) {
    if (!plane.present) continue;
    ASSIGN_OR_RETURN(const ImageFormat::Component component, image.format().GetComponentFor(plane.content));
    // cmp_greater compares by value although the stride is signed and the limit is not. Strides
    // are multiples of 16 by now, so 65520 is the largest that passes.
    if (std::cmp_greater(component.row_stride_bytes, kMaxHalf)) {
      return InvalidArgumentErrorBuilder() << (is_input ? "Input " : "Output ") << plane.name
                                           << " stride: " << component.row_stride_bytes << " is more than 16 bits.";
    }
    const std::shared_ptr<Buffer>& buffer = image.buffers()[component.buffer_index];
    ASSIGN_OR_RETURN(const uint64_t address, is_input
                                                 ? client.BufferEnrollReadOnly(buffer)
                                                 : client.BufferEnroll(buffer, /*dma_read=*/false, /*dma_write=*/true));
    io.Write(kBlock, plane.registers.stride, component.row_stride_bytes);
    // The offset is needed because planes can share one buffer, as in a single-buffer image.
    io.Write(kBlock, plane.registers.base[frame], address + component.offset);
  }
  return OkStatus();
}

// Limits smaller images at exactly 60 fps, such as 1920x1080, but not 3840x2160. Both dimensions
// must reach their threshold, so a 2160x3840 portrait image counts as small. Without an override,
// other cases leave the register alone.
void AddReadLimit(Size size, const GdcProgramOptions& options, IoEntryBuilder& io) {
  constexpr uint32_t kFewOutstandingReads = 4;
  const bool is_4k = size.width >= 3792 && size.height >= 2132;
  if (!is_4k && options.fps == 60) io.Write(kBlock, kMaxMo, kFewOutstandingReads);
  // Comes second so that an override replaces the 4 written above.
  if (options.read_mo_override == 0) return;
  LOG(INFO) << "overwrite R Mo = " << options.read_mo_override;
  io.Write(kBlock, kMaxMo, options.read_mo_override);
}

uint32_t GetSampleKind(HalPixelFormat format) {
  if (format == HalPixelFormat::YCBCR_10_PACKED) return kPacked10;
  return BitsPerPixel(format) > 8 ? kHighBitsOf16 : k8Bit;
}

StatusOr<uint32_t> GetYuvFormat(const ImageFormat& input, const ImageFormat& output) {
  constexpr RegisterField kTwoPlanes{0, 1}, kSourceKind{1, 2}, kTargetKind{3, 2}, kSourceCrCb{5, 1}, kTargetCrCb{6, 1};
  constexpr auto kCrCb = ImageFormat::InterleavedChromaOrder::kCrCb;
  // The order is optional in a format. Without this check an unknown one would compare unequal to
  // kCrCb and be programmed as CbCr.
  if (!input.GetInterleavedChromaOrder() || !output.GetInterleavedChromaOrder()) {
    return InvalidArgumentErrorBuilder()
           << "Cannot configure " << (input.GetInterleavedChromaOrder() ? "output" : "input")
           << " YUV image format related registers without knowing chroma order of the image.";
  }
  const uint32_t source = GetSampleKind(input.GetHalPixelFormat());
  const uint32_t target = GetSampleKind(output.GetHalPixelFormat());
  if ((source & kBitDepthMask) != (target & kBitDepthMask)) {
    return InvalidArgumentErrorBuilder() << "GDC does not change the bit depth; source format is: " << input.DebugStr()
                                         << " dist format is: " << output.DebugStr();
  }
  // A kPacked10 source and a kHighBitsOf16 target, both CbCr, give 1 | 3 << 1 | 1 << 3 = 0xF.
  return kTwoPlanes(1) | kSourceKind(source) | kTargetKind(target) |
         kSourceCrCb(input.GetInterleavedChromaOrder() == kCrCb) |
         kTargetCrCb(output.GetInterleavedChromaOrder() == kCrCb);
}

// From pixels to the units of the mesh, along one axis.
struct MeshScale {
  // Stores units / pixels as factor / (256 << shift), with shift chosen to use the full 16 bits of
  // the factor. For 1920 pixels and 8192 units, k = 3 to 7 pass the test, so shift is 5 and factor
  // is (8192 * 256 * 32 + 960) / 1920 = 34953. `pixels` must be positive, which CheckGeometry
  // ensures by requiring a non-empty crop inside the input.
  MeshScale(int64_t pixels, int64_t units) {
    for (int k = 1; k <= 7; ++k) shift += (pixels << k) > units;
    // Adding half of `pixels` rounds to nearest. The cap matters for tiny inputs, where shift is
    // 0: 32 pixels across would give 8192 * 256 / 32 = 65536, one too many for half a register.
    factor = static_cast<int32_t>(std::min<int64_t>(((units * 256 << shift) + pixels / 2) / pixels, kMaxHalf));
  }

  int32_t shift = 0;
  int32_t factor = 0;
};

void AddGeometry(uint32_t yuv_format, Size size, const GdcProcessInput& input, bool votf, IoEntryBuilder& io) {
  constexpr uint32_t kUnscaled = Pair(0x80, 0x80);
  constexpr uint32_t kClampResult = 0x20;
  constexpr uint32_t kFullRange = Pair(0, 0x3FF);
  constexpr uint32_t kCrcSeed = 0x37;
  constexpr uint32_t kLinkBothPlanes = 3;
  constexpr RegisterField kFirstNibble{0, 4}, kSecondNibble{4, 4};
  const MeshScale x(size.width, kGdcMaxCropSize.width), y(size.height, kGdcMaxCropSize.height);
  const Rect &read = input.input_crop, &written = input.output_crop;
  // Zeros are written too, so that no setting of an earlier batch stays in force. In gdc_inv_scale
  // the height is multiplied by 8192 / 6144 = 8 / 6 and rounded to nearest: 1080 lines give (8640
  // + 2) / 6 = 1440.
  const std::pair<RegisterDescriptor, uint32_t> values[] = {
      {{"gdc", "gdc_config", 0x1C30}, 0},
      {{"gdc", "gdc_yuv_format", 0x1C04}, yuv_format},
      {{"gdc", "gdc_input_org_size", 0x1C50}, Pair(size.width, size.height)},
      {{"gdc", "gdc_input_crop_size", 0x1C54}, Pair(read.width(), read.height())},
      {{"gdc", "gdc_input_crop_start", 0x1C58}, Pair(read.left(), read.top())},
      {{"gdc", "gdc_scale", 0x1C5C}, Pair(x.factor, y.factor)},
      {{"gdc", "gdc_scale_shifter", 0x1C60}, kFirstNibble(x.shift) | kSecondNibble(y.shift)},
      {{"gdc", "gdc_inv_scale", 0x1C64}, Pair(size.width, (8 * size.height + 2) / 6)},
      {{"gdc", "gdc_out_crop_size", 0x1C68}, Pair(written.width(), written.height())},
      {{"gdc", "gdc_out_crop_start", 0x1C6C}, Pair(written.left(), written.top())},
      {{"gdc", "gdc_out_scale", 0x1C70}, kUnscaled},
      {{"gdc", "gdc_interpolation", 0x1C7C}, kFirstNibble(input.interpolation) | kClampResult},
      {{"gdc", "gdc_luma_minmax", 0x1C84}, kFullRange},
      {{"gdc", "gdc_chroma_minmax", 0x1C88}, kFullRange},
      {{"gdc", "gdc_color0_crc", 0x1CC8}, kCrcSeed},
      {{"gdc", "gdc_color1_crc", 0x1CCC}, kCrcSeed},
      {{"gdc", "gdc_color2_crc", 0x1CD0}, kCrcSeed},
      {gdc::kVotf, votf ? kLinkBothPlanes : 0},
  };
  for (const auto& [reg, value] : values) io.Write(kBlock, reg, value);
}

}  // namespace

StatusOr<GdcBatch> MakeGdcBatch(const GdcProcessInput& input, std::span<const std::shared_ptr<Image>> outputs) {
  GdcBatch batch;
  // Lists of unequal length skip the loop and leave the batch empty, so they end in the error
  // below that reports both sizes.
  const bool paired = input.images.size() == outputs.size();
  for (size_t i = 0; paired && i < outputs.size(); ++i) {
    if ((input.images[i] == nullptr) != (outputs[i] == nullptr)) {
      return InvalidArgumentError("invalid batch inputs / outputs");
    }
    // Later slots close the gap: {a, null, c} become frames 0 and 1.
    if (outputs[i] == nullptr) continue;
    RETURN_IF_ERROR(AppendFrame(input.images[i], batch.inputs));
    RETURN_IF_ERROR(AppendFrame(outputs[i], batch.outputs));
  }
  // Counts the frames kept, so there may be more slots than that if enough of them are empty. The
  // outputs need no test of their own, having grown in step.
  if (batch.inputs.size() > kMaxFroBatchSize) {
    return InvalidArgumentErrorBuilder() << "Expected Gdc batch size <= " << kMaxFroBatchSize << " but got size "
                                         << batch.inputs.size();
  }
  if (batch.outputs.empty()) {
    return InvalidArgumentErrorBuilder()
           << "output images cannot be empty, and must be the same size as input images. Output images size is "
           << (paired ? 0 : outputs.size()) << ", and input images size is " << (paired ? 0 : input.images.size());
  }
  // Only presence is tested here; MeshWarpResource::SetMeshRegisters checks the size.
  if (input.warp_mesh == nullptr) return InvalidArgumentError("A GDC batch needs a mesh");
  RETURN_IF_ERROR(CheckGeometry(batch.inputs.front()->GetSize(), batch.outputs.front()->GetSize(), input));
  return batch;
}

Status AddBatchRegisters(const GdcBatch& batch, const GdcProcessInput& input, const GdcProgramOptions& options,
                         const GdcAdapter& adapter, QmisClient& client, IoEntryBuilder& io) {
  const Image &source = *batch.inputs.front(), &target = *batch.outputs.front();
  ASSIGN_OR_RETURN(const uint32_t yuv_format, GetYuvFormat(source.format(), target.format()));
  adapter.AddPixelCacheFlush(io);
  io.Write(kBlock, kSecuCtrlSeqid, options.secure);
  for (uint32_t frame = 0; frame < batch.inputs.size(); ++frame) {
    RETURN_IF_ERROR(AddPlanes(*batch.inputs[frame], /*is_input=*/true, frame, client, io));
    RETURN_IF_ERROR(AddPlanes(*batch.outputs[frame], /*is_input=*/false, frame, client, io));
  }
  AddReadLimit(source.GetSize(), options, io);
  RETURN_IF_ERROR(adapter.AddCompression(source.GetHalImageFormat(), target.GetHalImageFormat(),
                                         source.GetBufferCompression(), target.GetBufferCompression(), io));
  adapter.AddRegisterMode(io);
  AddGeometry(yuv_format, source.GetSize(), input, options.votf, io);
  // Follows all the direct writes of the setup. The base adapter appends nothing here or in
  // AddRegisterMode.
  adapter.AddCommandQueueEnable(io);
  return OkStatus();
}

}  // namespace rezaz
