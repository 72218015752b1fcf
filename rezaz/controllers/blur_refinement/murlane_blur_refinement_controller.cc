#include "rezaz/controllers/blur_refinement/murlane_blur_refinement_controller.h"

#include <algorithm>
#include <array>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;

constexpr Property<bool> k10BitHdr{"vendor.camera.debug.enable_10bit_hdr_blur_refinement", true,
                                   "blur refinement of 10-bit videos, where the device can"};

constexpr MurNodeType kNodeType = MurNodeType::kBlurRefinementNode;
constexpr std::string_view kName = "MurlaneBlurRefinementController";
constexpr Size kMaskWindow = {32, 32};

using SharedNode = SharedMurNode<BlurRefinementNodeState>;

Status Initialize(const BlurRefinementRequirements& requirements, SharedNode& shared) {
  const MutexLock lock(shared.mutex);
  shared.node = std::make_unique<MurNodeWrapper>(kNodeType);
  MurNodeWrapper& node = *shared.node;
  RETURN_IF_ERROR(node.SetProperty("max_frame_rate_fps", requirements.max_frame_rate_fps));
  RETURN_IF_ERROR(node.SetProperty("persist.vendor.camera.blur_refine.enable", true));
  if (requirements.fg_enable) RETURN_IF_ERROR(node.SetProperty("vendor.camera.blur_refine.fg_enable", true));
  if (requirements.use_10bit_pipeline) RETURN_IF_ERROR(node.SetProperty("use_10bit_pipeline", true));
  if (requirements.use_30in32_packed) RETURN_IF_ERROR(node.SetProperty("use_30in32_packed", true));
  RETURN_IF_ERROR(node.UpdateSystemProperties());
  node.SetupFrameDimension(std::array{ToPortDimension("frame_in", requirements.input_size),
                                      ToPortDimension("frame_out", requirements.input_size)});
  return OkStatus();
}

// The library looks at the top left corner only.
StatusOr<HeldMurFrame> ConvertMask(const Image& mask) {
  CHECK_EQ(mask.format().GetNumComponents(), 1);
  ASSIGN_OR_RETURN(HeldMurFrame held, ConvertConstImageToMurFrame(mask, 1, kMurFormatGray8));
  MurFrame& frame = held.frame;
  if (mask.GetWidth() >= kMaskWindow.width && mask.GetHeight() >= kMaskWindow.height) {
    frame.width[0] = kMaskWindow.width;
    frame.height[0] = kMaskWindow.height;
    frame.plane_size[0] = kMaskWindow.height * frame.stride[0];
  } else {
    LOG_EVERY_N_SEC(WARNING, 5) << "Foreground mask size is less than " << kMaskWindow;
  }
  frame.rows[0] = 0;
  return held;
}

class MurlaneBlurRefinementContext : public BlurRefinementContext {
 public:
  MurlaneBlurRefinementContext(std::shared_ptr<SharedNode> shared, bool is_bypassed)
      : shared_(std::move(shared)), is_bypassed_(is_bypassed) {}

  Status Process(const BlurRefinementContextInput& input) override;

 private:
  Status Run(const BlurRefinementContextInput& input);

  const std::shared_ptr<SharedNode> shared_;
  const bool is_bypassed_;
};

Status MurlaneBlurRefinementContext::Process(const BlurRefinementContextInput& input) {
  const PerfTrace trace(5, "MurlaneBlurRefinementContext::Process");
  if (input.image == nullptr) return OkStatus();
  if (input.metadata == nullptr) return InvalidArgumentError("Metadata object is null.");
  const StatusOr<MulticamState> state = GetMulticamState(*input.metadata);
  if (state.ok() && state->current_camera_id != state->lead_camera_id) return OkStatus();
  if (is_bypassed_) return OkStatus();
  RETURN_IF_ERROR(shared_->initialization.WaitAndTakeError());
  return Run(input);
}

Status MurlaneBlurRefinementContext::Run(const BlurRefinementContextInput& input) {
  const MurRect scaler_crop = ToMurRect(input.scaler_crop_region);
  const MurRect sensor_crop = ToMurRect(input.sensor_crop);
  const MutexLock lock(shared_->mutex);
  MurNodeWrapper& node = *shared_->node;
  const int64_t frame = shared_->GetFrameIndex(input.frame_number);
  const MurMetadataItem items[] = {
      MurItem(tags::kScalerCropRegion, scaler_crop), MurItem(tags::kSensorCropInfo, sensor_crop),
      MurItem(tags::kEisCropMargin, shared_->state.post_crop_margin), MurItem(tags::kDeblurKernel, input.deblur_kernel),
      MurItem(tags::kMotionBlurKernel, input.motion_blur_kernel)};
  RETURN_IF_ERROR(node.SendData(items, frame));

  AttachBuffer(shared_, *input.image->buffers().front(), kName);
  ASSIGN_OR_RETURN(const HeldMurFrame image, ConvertWritableYuvImageToMurFrame(*input.image));
  RETURN_IF_ERROR(node.BindFrame("frame_in", frame, &image.frame));
  RETURN_IF_ERROR(node.BindFrame("frame_out", frame, &image.frame));
  HeldMurFrame mask;
  if (input.foreground_mask != nullptr) {
    AttachBuffer(shared_, *input.foreground_mask->buffers().front(), kName);
    ASSIGN_OR_RETURN(mask, ConvertMask(*input.foreground_mask));
    RETURN_IF_ERROR(node.BindFrame("fg_mask", frame, &mask.frame));
  }
  const PerfTrace trace(5, "MurlaneBlurRefinementContext::ProcessFrame");
  MurNodeHALCallProcessFrame(node.node(), frame);
  return OkStatus();
}

}  // namespace

MurlaneBlurRefinementController::MurlaneBlurRefinementController(bool is_10bit_hdr_supported)
    : is_10bit_hdr_supported_(is_10bit_hdr_supported),
      is_bypassed_(NodeBypassSettings::FromProperties().bypass_blur_refinement) {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

StatusOr<std::unique_ptr<BlurRefinementContext>> MurlaneBlurRefinementController::CreateContext(
    const BlurRefinementRequirements& requirements) {
  CHECK(is_10bit_hdr_supported_ || !requirements.use_10bit_pipeline);
  CHECK(requirements.use_10bit_pipeline || !requirements.use_30in32_packed);
  auto shared = nodes_.GetOrMake(requirements.camera.GetModuleSpec().position, [&](SharedNode& made) {
    {
      const MutexLock lock(made.mutex);
      made.state.input_size = requirements.input_size;
      made.state.post_crop_margin = requirements.post_crop_margin;
    }
    if (!is_bypassed_) made.initialization.Start([requirements, &made] { return Initialize(requirements, made); });
  });
  {
    const MutexLock lock(shared->mutex);
    if (const Size known = shared->state.input_size; known != requirements.input_size) {
      return InvalidArgumentErrorBuilder()
             << "Attempted to create blur refinement context created with input size " << requirements.input_size
             << ", but previous context has input size " << known;
    }
  }
  return std::make_unique<MurlaneBlurRefinementContext>(std::move(shared), is_bypassed_);
}

bool MurlaneBlurRefinementController::IsSupported(Size size, const DynamicRangeProfiles& profiles,
                                                  const rezaz_api::Range<float>& frame_rate) const {
  constexpr Size k1080p = {1920, 1080};
  constexpr Size k4k = {3840, 2160};
  constexpr ChipRevision kFirstFor4k{8};
  if (!IsPro(kChipRevision) || frame_rate.max > 30) return false;
  return size == k1080p || (kChipRevision >= kFirstFor4k && size == k4k && profiles.empty());
}

bool MurlaneBlurRefinementController::Is10BitHdrSupported(Size size) const {
  return is_10bit_hdr_supported_ && size.width < 3840 && size.height < 2160 && k10BitHdr.Get();
}

}  // namespace rezaz
