#include "rezaz/core/proxy_camera/sdr_to_hlg_node.h"

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/core/proxy_camera/convert_bt709_to_bt2100.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using rezaz_api::DynamicRangeProfile;

constexpr ColorSpace kSdr = {ColorSpace::Standard::kBt709, ColorSpace::Transfer::kSmpte170M, ColorSpace::Range::kFull};
constexpr ColorSpace kHlg = {ColorSpace::Standard::kBt2020, ColorSpace::Transfer::kHlg, ColorSpace::Range::kLimited};

}  // namespace

Status SdrToHlgNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, sdr_input_);
  const Image* const sdr = run.Get(sdr_input_);
  return run.Finish(sdr != nullptr ? Convert(run, *sdr) : OkStatus());
}

Status SdrToHlgNode::Convert(NodeRun& run, const Image& sdr) {
  if (sdr.GetHalPixelFormat() != HalPixelFormat::YCBCR_420_888) {
    return InvalidArgumentErrorBuilder() << "unsupported format " << sdr.format().DebugStr();
  }
  const Image::Sideband& input = sdr.GetSideband();
  if (input.dynamic_range_profile.value_or(DynamicRangeProfile::kStandard) != DynamicRangeProfile::kStandard) {
    return InvalidArgumentError("received HDR input frame");
  }
  if (input.data_space && *input.data_space != DataSpace(kSdr)) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Expected " << DataSpaceToString(kSdr) << ", actual "
                                << DataSpaceToString(*input.data_space);
  }
  OutputImages outputs(*GetAllocator(), "SdrToHlgNode::ProcessInput");
  ASSIGN_OR_RETURN(const auto hlg, outputs.Allocate({sdr.format(), kAllocDefault},
                                                    {.crop_region = input.crop_region,
                                                     .start_of_exposure = input.start_of_exposure,
                                                     .data_space = kHlg,
                                                     .dynamic_range_profile = DynamicRangeProfile::kHlg10}));
  RETURN_IF_ERROR(outputs.Complete(ConvertBT709ToBT2100(sdr, *hlg)));
  run.Send(hlg_output_, hlg);
  return OkStatus();
}

}  // namespace rezaz
