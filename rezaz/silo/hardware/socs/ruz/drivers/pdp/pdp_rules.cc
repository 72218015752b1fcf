/*
 * Decides whether a context's requirements and a frame's images fit the hardware, and which core
 * is to serve a context. The functions keep no state and write no register: they read their
 * arguments and return a status or a core index. In the array of cores a null entry is a free
 * core, and recording a new owner is left to the caller. Choosing a core does not repeat the size
 * and output checks, so a context has to pass those separately.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_rules.h"

#include <algorithm>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"

namespace rezaz {
namespace {

using enum LicInputContextMode;

constexpr int32_t kPixelsPerClock = 4;
constexpr Size kMinInputSize{128, 32};
constexpr int32_t kMaxGeneratedSide = 8192;
// The largest multiple of 4 below 16384, in keeping with the rule for widths.
constexpr int32_t kMaxReadDmaSide = 16380;
constexpr int32_t kMinPdSide = 32;
constexpr int32_t kMaxNarrowWidth = 4496;  // core 1 alone has longer line buffers

LicInputContextMode ModeOf(const PdpRequirements& requirements) {
  return requirements.routing.lic_configuration.lic_input_context_mode;
}

// The mode sets the limit first and the input type can only lower it. Mode k2PdMode2 with the
// stream generator gives 8192x8192, whereas k2PdMode1 keeps its 4736x3552.
Size GetMaxInputSize(const PdpRequirements& requirements) {
  const LicInputContextMode mode = ModeOf(requirements);
  Size size{16384, 12288};
  if (mode == k2PdMode1) size = {4736, 3552};
  if (mode == kMspdNormal || mode == k2PdMode3) size = {5184, 3888};
  if (requirements.routing.input_type == PdpInputType::kStreamGenerator)
    size = {std::min(size.width, kMaxGeneratedSide), std::min(size.height, kMaxGeneratedSide)};
  // The height needs no such cap, as 12288 is already below 16380.
  if (requirements.routing.input_type == PdpInputType::kReadDma) size.width = std::min(size.width, kMaxReadDmaSide);
  return size;
}

// Both ends of each range are allowed.
Status CheckRange(std::string_view what, LicInputContextMode mode, Size size, Size min, Size max) {
  if (size.width >= min.width && size.width <= max.width && size.height >= min.height && size.height <= max.height)
    return OkStatus();
  return InvalidArgumentError(
      fmt::format("PDP: Invalid width or height for {} and context mode:{} width:{} not in range [{}, {}] or height:{} "
                  "not in range "
                  "[{}, {}]",
                  what, static_cast<int>(mode), size.width, min.width, max.width, size.height, min.height, max.height));
}

Status CheckCrop(Size bayer, Size crop) {
  if (crop.width % kPixelsPerClock != 0) {
    return InvalidArgumentErrorBuilder()
           << "PDP: Invalid width for LIC input: the width of the cropped image should be multple of 4, it is: "
           << crop.width;
  }
  if (bayer.width >= crop.width && bayer.height >= crop.height) return OkStatus();
  return InvalidArgumentErrorBuilder() << "PDP: Invalid crop size for bayer scaler : input width:" << bayer.width
                                       << ", cropped image width:" << crop.width << ",  input height:" << bayer.height
                                       << ", cropped image height:" << crop.height;
}

Status CheckPdInput(const PdpRequirements& requirements) {
  const LicInputContextMode mode = ModeOf(requirements);
  if (mode != k2PdMode1 && mode != k2PdMode3) {
    return InvalidArgumentError(
        "PDP: There are no Y data for kRuzPdpLicInputContextMode2PdMode2, kRuzPdpLicInputContextModeMspdNormal and "
        "kRuzPdpLicInputContextModeMspdTail.");
  }
  // Only a read DMA fetches phase-detection data as an image of its own size; for the other inputs
  // pd_size is not checked.
  if (requirements.routing.input_type != PdpInputType::kReadDma) return OkStatus();
  return CheckRange("RDMA PD input", mode, requirements.routing.pd_size, {kMinPdSide, kMinPdSide},
                    {kMaxReadDmaSide, kMaxReadDmaSide});
}

// The narrowest that will do comes first.
std::vector<int32_t> GetCandidates(const FrontEndRoutingConfig& routing) {
  // Comes before the other cases because width leaves no choice: at 4500 pixels core 1 is the only
  // candidate, whatever the outputs.
  if (routing.bayer_size.width > kMaxNarrowWidth) return {1};
  // Core 2 is no candidate for phase-detection output to Z3AA or for input from memory. Other
  // contexts try it first, which keeps cores 0 and 1 free for those that depend on them.
  if (routing.enable_pd_output_to_z3aa || routing.input_type == PdpInputType::kReadDma) return {0, 1};
  return {2, 0, 1};
}

Status CheckImageSize(std::string_view kind, const Image& image, Size expected) {
  if (image.GetSize() == expected) return OkStatus();
  return InvalidArgumentErrorBuilder() << "PDP: RDMA " << kind << " image height " << image.GetHeight() << " width "
                                       << image.GetWidth() << " mismatch with processing context height "
                                       << expected.height << " width " << expected.width;
}

}  // namespace

// Looks at one context by itself, without regard to the cores in use. The first rule that is
// broken gives the error.
Status CheckLicInputRequirement(const PdpRequirements& requirements) {
  const FrontEndRoutingConfig& routing = requirements.routing;
  const Size bayer = routing.bayer_size;
  if (bayer.width % kPixelsPerClock != 0) {
    return InvalidArgumentErrorBuilder()
           << "PDP: Invalid width for LIC input: the width should be multple of 4, it is: " << bayer.width;
  }
  RETURN_IF_ERROR(CheckRange(fmt::format("input type:{}", static_cast<int>(routing.input_type)), ModeOf(requirements),
                             bayer, kMinInputSize, GetMaxInputSize(requirements)));
  // A crop size is checked whenever it is given, even if another scaler is selected; the opposite
  // case, the crop scaler without a size, is caught below.
  if (requirements.raw_crop_size) RETURN_IF_ERROR(CheckCrop(bayer, *requirements.raw_crop_size));
  if (routing.HasPdOutput()) RETURN_IF_ERROR(CheckPdInput(requirements));
  // Zero is the default of max_fps, so a caller that never sets it ends here.
  if (requirements.max_fps == 0) return InvalidArgumentError("PDP: sensor fps in requirement cannot be 0");
  if (routing.bayer_scaler_type == PdpBayerScalerType::kCrop && !requirements.raw_crop_size)
    return InvalidArgumentError("PDP: There are no raw crop size");
  // The halved width must be a multiple of 4 too, so the input needs a multiple of 8: 4100 passes
  // the first check but gives 2050 and fails, while 4104 gives 2052 and passes.
  if (routing.bayer_scaler_type == PdpBayerScalerType::kQhdr && bayer.width / 2 % kPixelsPerClock != 0) {
    return InvalidArgumentErrorBuilder()
           << "PDP: Invalid width for LIC input: the width should be multiple of 4 for Qhdr, it is: "
           << bayer.width / 2;
  }
  return OkStatus();
}

// Counts the contexts that already hold a core; the new one is not among them. With one k2PdMode1
// output in use, a k2PdMode3 output is still accepted as the second, but another k2PdMode1 is
// refused.
Status CheckPdOutputLimits(const PdpCoreRequirements& cores, const PdpRequirements& requirements) {
  if (!requirements.routing.HasPdOutput()) return OkStatus();
  int outputs = 0;
  bool has_mode_1 = false;
  for (const PdpRequirements* core : cores) {
    // A context that feeds both Z3AA and the statistics DMA counts as one output.
    if (core == nullptr || !core->routing.HasPdOutput()) continue;
    ++outputs;
    has_mode_1 |= ModeOf(*core) == k2PdMode1;
  }
  if (outputs >= 2) {
    return InvalidArgumentError(
        "PDP: No more than 2 PD outputs are supported and there are already 2 contexts acquired for PD output.");
  }
  if (has_mode_1 && ModeOf(requirements) == k2PdMode1) {
    return InvalidArgumentError(
        "PDP: No more than 1 PD output from 2PD mode 1 input and there is already 1 context acquired for it.");
  }
  return OkStatus();
}

StatusOr<int32_t> ChoosePdpChannel(const PdpCoreRequirements& cores, const PdpRequirements& requirements) {
  const FrontEndRoutingConfig& routing = requirements.routing;
  const std::vector<int32_t> candidates = GetCandidates(routing);
  // A requested core is taken or refused; there is no falling back to another. The range is
  // checked first because the channel then indexes the array.
  if (const int32_t channel = routing.pdp_channel; channel != -1) {
    if (channel < 0 || channel >= pdp::kNumCores) {
      return InvalidArgumentErrorBuilder() << "PDP: the specified pdp channel should be in range [0, "
                                           << pdp::kNumCores - 1 << "], if it is not -1 (unspecified)";
    }
    if (cores[channel] == nullptr && std::ranges::count(candidates, channel) != 0) return channel;
    StatusBuilder error = InvalidArgumentErrorBuilder();
    error << "PDP: the specified pdp channel to use: " << channel;
    // An occupied core is reported as such even if it could not have met the requirement either.
    if (cores[channel] != nullptr) return error << " is already acquired by other context";
    return error << " can't support the requirement: " << routing;
  }

  for (const int32_t channel : candidates) {
    if (cores[channel] == nullptr) return channel;
  }
  // ResourceExhausted, unlike the InvalidArgument above, means that the request is valid and may
  // succeed once a suitable core is released.
  StatusBuilder error = ResourceExhaustedErrorBuilder();
  error << "PDP: Failed to allocate processing context: width: " << routing.bayer_size.width
        << " height: " << routing.bayer_size.height << " with PD to Z3AA enabled: " << routing.enable_pd_output_to_z3aa;
  for (int32_t i = 0; i < pdp::kNumCores; ++i) error << ", context " << i << " acquired: " << (cores[i] != nullptr);
  return error;
}

Status CheckRdmaImages(const FrontEndRoutingConfig& routing, const PdpFrameImages& images) {
  if (routing.input_type == PdpInputType::kReadDma) {
    if (images.bayer == nullptr) return InvalidArgumentError("The dma image input for PDP is a nullptr.");
    RETURN_IF_ERROR(CheckImageSize("bayer", *images.bayer, routing.bayer_size));
    // The Bayer image is mandatory for a read DMA, but the phase-detection image depends on the
    // context: it may be missing only if pd_size was left at its default.
    if (images.pd != nullptr) {
      RETURN_IF_ERROR(CheckImageSize("PD", *images.pd, routing.pd_size));
    } else if (routing.pd_size != Size()) {
      return InvalidArgumentErrorBuilder() << "PDP: RDMA PD image is a nullptr, but the processing context has width "
                                           << routing.pd_size.width << " height " << routing.pd_size.height;
    }
  } else if (images.bayer != nullptr || images.pd != nullptr) {
    return InvalidArgumentError("There should be no dma bayer input image for CIN or STRGEN");
  }
  // The output image and the routing flag must agree in both directions, so an image that nothing
  // would write is refused as well.
  if (routing.enable_pdstats_output_to_wdma && images.pd_stats_output == nullptr)
    return InvalidArgumentError("PDP: wdma output is nullptr while pdstats output to wdma is true");
  if (!routing.enable_pdstats_output_to_wdma && images.pd_stats_output != nullptr)
    return InvalidArgumentError("PDP: wdma output is not nullptr while pdstats output to wdma is false");
  return OkStatus();
}

}  // namespace rezaz
