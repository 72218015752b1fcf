/*
 * Works as two input groups that meet outside the node. The alignment group keeps a copy of the
 * last sharp frame and, for a blurred one, sends that copy with a mesh. The warped result returns
 * through the deblurring group, which changes the picture in place and forwards it. The sharp
 * frame, the throttler, the power mode and the statistics are used by alignment alone. Deblurring
 * needs no limit of its own, as it acts only where warped pictures arrive. StartImpl creates the
 * contexts, and StopImpl drops them with the kept frame.
 */
#include "rezaz/core/blur_refinement/ml_deblur_node.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

// The constructor reads these settings once for each node, except bypass_frame_alignment and
// bypass_deblur, which StartImpl reads at every start.
constexpr Property<int32_t> kMaxSharpFrameAge{"vendor.camera.blur_refine.invalidate_prev_sharp_frame_num", 5,
                                              "requests for which a sharp frame serves to deblur others"};
constexpr Property<int32_t> kSharpFramePeriod{"vendor.camera.blur_refine.is_sharp_frame_every_n_frames", 0,
                                              "above 0: every such frame counts as sharp, and all others as blurred"};
constexpr Property<bool> kThrottling{"vendor.camera.blur_refine.enable_rolling_window_throttling", true,
                                     "only some of the frames may be deblurred"};
constexpr Property<int32_t> kWindowSize{"vendor.camera.blur_refine.rolling_window_size", 900,
                                        "the frames of which only rolling_window_max_deblur_num may be deblurred"};
constexpr Property<int32_t> kMaxDeblurNum{"vendor.camera.blur_refine.rolling_window_max_deblur_num", 112,
                                          "how many of rolling_window_size frames may be deblurred"};
constexpr Property<bool> kBypassAlignment{"vendor.camera.blur_refine.bypass_frame_alignment", false,
                                          "frames are deblurred without being aligned"};
constexpr Property<bool> kDropMesh{"vendor.camera.blur_refine.drop_frame_alignment_mesh", false,
                                   "no frame is aligned, and so none deblurred"};
constexpr Property<bool> kBypassDeblur{"vendor.camera.blur_refine.bypass_deblur", false,
                                       "frames are aligned but not deblurred"};

// ProcessInput tells the two groups apart by name, and takes whatever is not the deblurring group
// for alignment.
constexpr std::string_view kAlignmentGroup = "frame_alignement_group";
constexpr std::string_view kDeblurGroup = "deblur_group";

// Shared by both request ports, as each group hands its request's metadata on to a context.
MetadataAccessList ReadTags() {
  return MetadataAccessList({ANDROID_SCALER_CROP_REGION, rezaz_vendor_tags::kMulticamState});
}

// Copies raw bytes, buffer by buffer, so the target needs as many buffers as the source, each at
// least as large and laid out alike. The first mapping that fails ends the copy, with the target
// partly written.
Status CopyPixels(const Image& from, const Image& to) {
  for (size_t i = 0; i < from.buffers().size(); ++i) {
    const uint64_t size = from.buffers()[i]->GetSize();
    ASSIGN_OR_RETURN(const auto source, from.buffers()[i]->Map(0, size, BufferAccessMode::kRead));
    ASSIGN_OR_RETURN(const auto target, to.buffers()[i]->Map(0, size, BufferAccessMode::kWrite));
    std::copy_n(source->GetData(), size, target->GetData());
  }
  return OkStatus();
}

}  // namespace

// Both controllers are required: without either one no node is made. Contexts are left to
// StartImpl.
StatusOr<std::shared_ptr<MlDeblurNode>> MlDeblurNode::Make(std::string_view name, const MlDeblurNodeSpec& spec,
                                                           const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "MlDeblurNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<MLDeblurController>(),
                   "MlDeblurNode failed to get MLDeblurController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "MlDeblurNode failed to get PowerThrottleController");
  return std::make_shared<MlDeblurNode>(name, spec, std::move(controller), std::move(throttle), std::move(allocator));
}

// With throttling switched off the window gets size 0, for which the throttler never throttles.
// The next result's port looks one frame ahead but counts as always ready, so alignment does not
// wait for a future frame. The price is that it may deliver an older result, which IsSharp has to
// sort out.
MlDeblurNode::MlDeblurNode(std::string_view name, const MlDeblurNodeSpec& spec,
                           std::shared_ptr<MLDeblurController> controller,
                           std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controller_(std::move(controller)),
      max_sharp_frame_age_(kMaxSharpFrameAge.Get()),
      sharp_frame_period_(kSharpFramePeriod.Get()),
      drops_mesh_(kDropMesh.Get()),
      is_bypassed_(NodeBypassSettings::FromProperties().bypass_blur_refinement),
      power_mode_(spec.camera_id, std::move(throttle)),
      throttler_(kThrottling.Get() ? kWindowSize.Get() : 0, kMaxDeblurNum.Get()),
      request_("request", ReadTags()),
      next_eis_result_("next_eis_result_input", {.offset = 1, .acceptable_slack = WindowParams::kAlwaysReady}),
      deblur_request_("deblur_request", ReadTags()) {
  // The warped pictures are made from this group's outputs. In a single group the node would wait
  // for inputs that depend on what it has yet to send.
  AddNamedInputGroup(kAlignmentGroup,
                     {&request_, &eis_result_, &dpm_mode_, &full_image_align_, &scaled_image_align_, &next_eis_result_},
                     {&warp_mesh_, &prev_sharp_yuv_});
  AddNamedInputGroup(
      kDeblurGroup,
      {&deblur_request_, &full_image_deblur_, &scaled_image_deblur_, &warped_full_image_, &warped_scaled_image_},
      {&deblurred_image_, &ml_deblur_result_});
}

Status MlDeblurNode::StartImpl() {
  using enum MLDeblurRequirements::Kind;
  // Without contexts alignment sends a mesh that changes nothing, and deblurring passes pictures
  // on.
  if (is_bypassed_) return OkStatus();
  MLDeblurRequirements requirements = {.camera = spec_.camera_id,
                                       .input_size = spec_.input_image_size,
                                       .max_frame_rate_fps = spec_.max_frame_rate_fps,
                                       .use_10bit_pipeline = spec_.use_10bit_pipeline};
  // One set of requirements serves both contexts; only the kind differs.
  if (!kBypassAlignment.Get()) {
    requirements.kind = kFrameAlignment;
    ASSIGN_OR_RETURN(frame_alignment_context_, controller_->CreateContext(requirements));
  }
  if (!kBypassDeblur.Get()) {
    requirements.kind = kDeblur;
    ASSIGN_OR_RETURN(deblur_context_, controller_->CreateContext(requirements));
  }
  return OkStatus();
}

Status MlDeblurNode::StopImpl() {
  frame_alignment_context_.reset();
  deblur_context_.reset();
  power_mode_.Reset();
  // After a restart the window is empty and the full quota is available again.
  throttler_.Clear();
  // Frees the kept pictures and stops a restarted node from aligning to a frame from before the
  // stop.
  sharp_frame_.reset();
  return OkStatus();
}

Status MlDeblurNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kDeblurGroup) {
    NodeRun run(*this, inputs, deblur_request_);
    return run.Finish(Deblur(run));
  }
  NodeRun run(*this, inputs, request_);
  const StatusOr<bool> aligned = Align(run);
  // Every run of this group is pushed, also when it was skipped or failed, because the window is
  // measured in frames. It must follow Align, which asks the throttler about this very frame.
  throttler_.Push(aligned.value_or(false));
  // A mesh that leaves the picture as it is counts for the throttler only.
  if (frame_alignment_context_ != nullptr || !aligned.value_or(false)) {
    CountAlignment(run.frame_number(), aligned.value_or(false));
  }
  // The status is OK for a frame that was merely not aligned; it ends without a mesh, not as an
  // error.
  return run.Finish(aligned.status());
}

StatusOr<bool> MlDeblurNode::Align(NodeRun& run) {
  // Comes before any return, so that the power mode follows skipped frames too.
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const Image* const full = run.Get(full_image_align_);
  const std::shared_ptr<Image> scaled = run.GetShared(scaled_image_align_);
  const int64_t frame_number = run.frame_number();
  // A throttled frame returns here before it is looked at, so a sharp one is not kept either.
  // Blurred frames that follow then have to do with an older sharp frame, or none.
  if (drops_mesh_ || throttler_.IsThrottled() || mode == PowerMode::kStandby || request == nullptr || full == nullptr ||
      scaled == nullptr || power_mode_.IsBypassed(ThrottleFeature::kBlurRefinement, frame_number)) {
    return false;
  }
  // The picture serves as its own sharp frame, uncopied, under a mesh of zeros. Returning true
  // makes it use up the quota, so the throttler still limits deblurring when alignment is
  // bypassed.
  if (frame_alignment_context_ == nullptr) {
    const Size size = controller_->GetWarpMeshSize();
    const std::vector<float> unchanged(WarpMesh::ExpectedMeshVectorSize(size));
    run.Send(warp_mesh_, std::make_shared<WarpMesh>(size, unchanged));
    run.Send(prev_sharp_yuv_, run.GetShared(full_image_align_));
    return true;
  }

  // A sharp frame gets no mesh and takes nothing from the quota; it only serves later frames.
  if (IsSharp(run, eis_result_, frame_number)) {
    // Of several in a row only the last is needed.
    if (!IsSharp(run, next_eis_result_, frame_number + 1)) RETURN_IF_ERROR(KeepSharpFrame(*request, *full, scaled));
    return false;
  }
  const EisResult* const stabilisation = run.Get(eis_result_);
  // With a period set, each frame that gets this far is blurred, as the sharp ones have returned
  // above. With period 3 these are frames 1, 2, 4, 5 and so on. Otherwise stabilisation must ask
  // for deblurring, and a frame that is neither sharp nor triggered is left alone.
  const bool is_blurred = sharp_frame_period_ > 0 || (stabilisation != nullptr && stabilisation->trigger_deblur_frame);
  return is_blurred ? AlignToSharpFrame(run, *request, *scaled) : false;
}

// With a period, the frame number alone decides and results are ignored. Otherwise the result must
// belong to the frame asked about: if frame 8 asks about 9 and the port still holds the result of
// 8, the answer is no, and frame 8 is kept in case 9 is not sharp.
bool MlDeblurNode::IsSharp(const NodeRun& run, const InputPort& eis_result, int64_t frame_number) const {
  if (sharp_frame_period_ > 0) return frame_number % sharp_frame_period_ == 0;
  const auto* const result = run.Get<EisResult>(eis_result);
  // While the next frame has no result yet, its input gives an earlier one's.
  return result != nullptr && result->is_sharp_frame &&
         run.GetFrame(eis_result)->GetAbsoluteFrameNumber() == frame_number;
}

Status MlDeblurNode::KeepSharpFrame(const RequestPayload& request, const Image& full, std::shared_ptr<Image> scaled) {
  OutputImages copies(*GetAllocator(), "BlurRefinement::CopyImage");
  ASSIGN_OR_RETURN(std::shared_ptr<Image> copy, copies.Allocate({full.format(), kAllocDefault}, full.GetSideband()));
  // An error returns before sharp_frame_ is replaced, so the former sharp frame stays in use.
  RETURN_IF_ERROR(copies.Complete(CopyPixels(full, *copy)));
  // Only the full picture is copied; the scaled one is shared. Whoever still holds the former copy
  // keeps it alive through its own pointer.
  sharp_frame_ = {request.request_id(), std::move(copy), std::move(scaled)};
  return OkStatus();
}

StatusOr<bool> MlDeblurNode::AlignToSharpFrame(NodeRun& run, const RequestPayload& request, const Image& scaled) {
  // The age is counted in request ids and may equal the limit: with a limit of 5, a sharp frame of
  // request 2 serves up to request 7 and is dropped at 8. The subtraction is done in 64 bits
  // because the ids are unsigned and a negative difference would wrap to a huge age.
  if (sharp_frame_ && int64_t{request.request_id()} - sharp_frame_->request_id > max_sharp_frame_age_) {
    sharp_frame_.reset();
  }
  // Nothing to align to is no error: the frame goes on blurred.
  if (!sharp_frame_) return false;
  // A new mesh for each frame, as the one sent before may still be in use by its receiver.
  const auto mesh = std::make_shared<WarpMesh>(controller_->GetWarpMeshSize());
  // Works on the scaled pictures only and fills the mesh. On failure neither output is sent.
  RETURN_IF_ERROR(frame_alignment_context_->Process({.request_id = request.request_id(),
                                                     .camera = spec_.camera_id,
                                                     .frame_number = run.frame_number(),
                                                     .request_metadata = request.request_metadata(),
                                                     .sharp_scaled = sharp_frame_->scaled.get(),
                                                     .scaled = &scaled},
                                                    mesh.get()))
      << "Blur refinement producing frame drop due to frame alignment processing error";
  // Marks the mesh as ready, which holds only once Process has succeeded.
  mesh->Signal(OkStatus());
  run.Send(warp_mesh_, mesh);
  // Sent together with the mesh, which is meant for this picture and not for the blurred one.
  run.Send(prev_sharp_yuv_, sharp_frame_->full);
  return true;
}

void MlDeblurNode::CountAlignment(int64_t frame_number, bool aligned) {
  performance_analyzer().RecordBlurRefinement(spec_.camera_id.GetVorivuCameraHalIdDeprecated(), /*processed=*/aligned,
                                              /*option=*/true);
  const int64_t bit = frame_number % 64;
  // Frame 130 sets bit 2, for example. The flag is widened first, since shifting an int by 32 or
  // more is undefined.
  stats_ |= uint64_t{aligned} << bit;
  if (bit != 63) return;
  // The bits are only ever set, so they must be zeroed here or they would show up in the next 64
  // frames.
  LOG(INFO) << fmt::format("ML deblur stats of last 64 frames: 0x{:x}, last frame id: {}", std::exchange(stats_, 0),
                           frame_number);
}

Status MlDeblurNode::Deblur(NodeRun& run) {
  const RequestPayload* const request = run.Get(deblur_request_);
  const Image* const full = run.Get(full_image_deblur_);
  const Image* const scaled = run.Get(scaled_image_deblur_);
  // Without these there is nothing to pass on, so the run ends well but sends nothing.
  if (request == nullptr || full == nullptr || scaled == nullptr) return OkStatus();
  const Image* const sharp_full = run.Get(warped_full_image_);
  const Image* const sharp_scaled = run.Get(warped_scaled_image_);
  // The warped pictures may be missing: that is the usual case of a frame that got no mesh.
  const bool deblurs = deblur_context_ != nullptr && sharp_full != nullptr && sharp_scaled != nullptr;
  if (deblurs) {
    // Writes the result into the full picture itself. On failure that picture is not forwarded,
    // since it may be half changed.
    RETURN_IF_ERROR(deblur_context_->Process({.request_id = request->request_id(),
                                              .camera = spec_.camera_id,
                                              .frame_number = run.frame_number(),
                                              .request_metadata = request->request_metadata(),
                                              .sharp_scaled = sharp_scaled,
                                              .scaled = scaled,
                                              .sharp_full = sharp_full,
                                              .full = full},
                                             /*mesh=*/nullptr))
        << "producing frame drop due to deblur processing error";
  }
  // Forwards the incoming frame whether or not it was deblurred; the result sent next tells which.
  run.Forward(deblurred_image_, *run.GetFrame(full_image_deblur_));
  run.Send(ml_deblur_result_, MlDeblurResult{deblurs});
  return OkStatus();
}

}  // namespace rezaz
