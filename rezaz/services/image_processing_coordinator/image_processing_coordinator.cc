/*
 * Turns a client's scaling or compression order into jobs on a scaler. The coordinator checks the
 * configuration, takes a scaler context and hands out a session that carries what later calls
 * need. Both ways of processing end in HandleRequests, which checks every request and picks its
 * crop in a first pass, and submits them only in a second. A synchronous call then waits for the
 * fences of all outputs, while an asynchronous one leaves them to the caller. A boosted session
 * also owns a rule of the DynamicBoostManager, which is deleted with the session.
 */
#include "rezaz/services/image_processing_coordinator/image_processing_coordinator.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "absl/memory/memory.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_manager.h"
#include "rezaz/controllers/scaler/scaler_controller.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/services/image_processing_coordinator/instant_dynamic_boost_rule.h"

namespace rezaz {
namespace {

// Read once, when a coordinator is constructed, and copied into its sessions, so a change shows
// only in coordinators made later.
constexpr Property<bool> kAutoCrop{"vendor.camera.debug.enable_image_processing_coordinator_auto_crop", false,
                                   "every image is cropped to the middle of its upper half"};
// Read, like the time below, for each boosted session as it is created; a session keeps the values
// it started with.
constexpr Property<float> kBoostFactor{"vendor.camera.debug.image_processing_hal_dynamic_boost_factor", 2,
                                       "how much faster the clocks run while a boosted session processes"};
constexpr Property<int32_t> kBoostMilliseconds{"vendor.camera.debug.image_processing_hal_dynamic_boost_time_in_ms", 33,
                                               "how long image_processing_hal_dynamic_boost_factor holds"};

// For a whole call of Process(), not for each of its images.
constexpr Duration kProcessingLimit = Milliseconds(100);
constexpr int32_t kFrameRate = 480;       // for which the scaler's clock is chosen
constexpr int32_t kLongestSide = 0xFFFF;  // that the scalers' registers hold
constexpr BoostReason kReason = BoostReason::kOnDemandImageProcessingHal;

// Of all sessions.
std::atomic<int32_t> next_scaling_number = 0;
std::atomic<int32_t> next_compression_number = 0;

// The upper bound also turns away values such as INT32_MAX before a scaler context is asked for.
bool IsSize(const Size& size) {
  return size.width > 0 && size.height > 0 && size.width <= kLongestSide && size.height <= kLongestSide;
}

Status CheckConfig(const SingleFrameProcessingConfig& config) {
  if (const auto* blending = std::get_if<BlendingConfig>(&config.config)) {
    // A missing mode is the client's mistake, hence another code than for a real mode, which no
    // session can serve.
    if (blending->blending_mode == BlendingMode::kNone)
      return InvalidArgumentError("BlendingConfig must have a valid BlendingMode.");
    return FailedPreconditionError("CinematicRenderingController is not available on this platform.");
  }
  if (const auto* compression = std::get_if<CompressionConfig>(&config.config)) {
    if (IsSize(compression->input_size)) return OkStatus();
    return InvalidArgumentErrorBuilder() << "CompressionConfig has an impossible size: " << compression->input_size;
  }
  const auto& scaling = std::get<ScalingConfig>(config.config);
  if (scaling.output_sizes.empty()) return InvalidArgumentError("ScalingConfig must have one output size.");
  if (scaling.output_sizes.size() > 1) return InvalidArgumentError("ScalingConfig only supports one output size.");
  if (!IsSize(scaling.input_size) || !IsSize(scaling.output_sizes.front())) {
    return InvalidArgumentErrorBuilder() << "ScalingConfig has an impossible size: " << scaling.input_size << " to "
                                         << scaling.output_sizes.front();
  }
  return OkStatus();
}

// Looks only at the first image on each side, since the session uses no other. ChooseCrop and
// HandleRequests dereference these without a further check.
Status CheckImages(const SingleFrameRequest& request, const SingleFrameResponse& response) {
  if (request.images.empty()) return InvalidArgumentError("Input frame must have at least one image.");
  if (response.images.empty()) return InvalidArgumentError("Output frame must have at least one image.");
  if (request.images.front() == nullptr) return InvalidArgumentError("Input image is null.");
  if (response.images.front() == nullptr) return InvalidArgumentError("Output image is null.");
  return OkStatus();
}

// Registers the rule for one session and returns the number by which the session's destructor
// deletes it. With kRefused the session runs without a boost.
int64_t AddBoostRule() {
  return DynamicBoostManager::GetInstance().AddRule(
      std::make_unique<InstantDynamicBoostRule>(kBoostFactor.Get(), kReason, Milliseconds(kBoostMilliseconds.Get())),
      /*mandatory_cooldown=*/false);
}

}  // namespace

ImageProcessingCoordinatorSession::~ImageProcessingCoordinatorSession() {
  if (boost_rule_ != DynamicBoostManager::kRefused) {
    DynamicBoostManager::GetInstance().DeleteRule(boost_rule_).IgnoreError();
  }
}

Status ImageProcessingCoordinatorSession::Process(const std::vector<SingleFrameRequest>& requests,
                                                  const std::vector<SingleFrameResponse>& responses) {
  RETURN_IF_ERROR(HandleRequests(requests, responses, /*async=*/false)) << "Failed to process image";
  return OkStatus();
}

Status ImageProcessingCoordinatorSession::ProcessAsync(const std::vector<SingleFrameRequest>& requests,
                                                       const std::vector<SingleFrameResponse>& responses) {
  RETURN_IF_ERROR(HandleRequests(requests, responses, /*async=*/true)) << "Failed to submit async process request";
  return OkStatus();
}

Status ImageProcessingCoordinatorSession::HandleRequests(const std::vector<SingleFrameRequest>& requests,
                                                         const std::vector<SingleFrameResponse>& responses,
                                                         bool async) {
  if (requests.empty()) return InvalidArgumentError("At least one SingleFrameRequest must be provided.");
  if (responses.empty()) return InvalidArgumentError("At least one SinglerameResponse must be provided.");
  if (requests.size() != responses.size()) {
    return InvalidArgumentErrorBuilder() << requests.size() << " requests come with " << responses.size()
                                         << " responses";
  }
  std::vector<Rect> crops;
  for (size_t i = 0; i < requests.size(); ++i) {
    // Comes first, because the next two steps dereference the front images.
    RETURN_IF_ERROR(CheckImages(requests[i], responses[i]));
    ASSIGN_OR_RETURN(crops.emplace_back(), ChooseCrop(requests[i]));
    RETURN_IF_ERROR(CheckReduction(crops.back(), responses[i].images.front()->GetSize()));
  }
  // Waits until all requests are known to be good, so that refused ones trigger no boost. The
  // reason is the one that the session's rule reacts to, and a failure to boost does not stop the
  // processing.
  if (boost_rule_ != DynamicBoostManager::kRefused) {
    DynamicBoostManager::GetInstance().ApplyRules({.parameter = 30, .instant_reasons = {kReason}}).IgnoreError();
  }

  // Plain pointers suffice, since the caller's responses own the images until this returns.
  std::vector<const FencedObject*> written;
  for (size_t i = 0; i < requests.size(); ++i) {
    const std::shared_ptr<Image>& output = responses[i].images.front();
    ScalerProcessOutputs outputs = {.images = {{output}}};
    const Status status = scaler_context_->Process(
        async, compresses_ ? next_compression_number++ : next_scaling_number++,
        {.input_images = {requests[i].images.front()}, .requested_roi = crops[i], .compress = compresses_}, outputs);
    // Whoever waits on the fences of this output learns of the failure instead of waiting for a
    // job that does not run.
    if (!status.ok()) output->SignalFences(status);
    RETURN_IF_ERROR(status) << "Failed to scaler_context_->Process()";
    written.push_back(output.get());
  }
  // One limit covers the whole batch. If it passes, the caller gets DeadlineExceeded and outputs
  // may still be unsignaled.
  return async ? OkStatus() : Fence::WaitWithTimeout(written, Stretched(kProcessingLimit));
}

StatusOr<Rect> ImageProcessingCoordinatorSession::ChooseCrop(const SingleFrameRequest& request) const {
  const auto [width, height] = input_size_;
  Rect crop(0, 0, width, height);
  // Compression takes the whole configured size, and ignores extras of whatever type.
  if (!compresses_ && !request.input_extras.empty()) {
    const Rect* const wanted = std::get_if<Rect>(&request.input_extras.front());
    if (wanted == nullptr) return InvalidArgumentError("InputExtra has an invalid type");
    crop = *wanted;
  }
  // Replaces even a crop that the client gave. Integer division rounds down: an input of 7 x 5
  // gives left 1, right 1 + 3 = 4 and bottom 2.
  if (auto_crop_ && !compresses_) crop = Rect(width / 4, 0, width / 4 + width / 2, height / 2);

  // The real image counts, not the configured size. An image of 62 x 48 fails in a session for 64
  // x 48, while a larger one passes this check.
  const Size image = request.images.front()->GetSize();
  // Compares edges and never a width, as right minus left can overflow: the distance from
  // INT32_MIN to INT32_MAX does not fit an int32_t. Past this check the crop has at least one
  // pixel, and CheckReduction can use its width.
  if (crop.left() < 0 || crop.top() < 0 || crop.right() > image.width || crop.bottom() > image.height ||
      crop.left() >= crop.right() || crop.top() >= crop.bottom()) {
    return InvalidArgumentErrorBuilder() << "The crop " << crop << " does not lie in the image of " << image;
  }
  return crop;
}

// A scaler that cannot reduce that far would show the middle of the crop.
Status ImageProcessingCoordinatorSession::CheckReduction(const Rect& crop, Size output) const {
  const std::vector<ScalerSpec> scalers = scaler_controller_->GetScalerSpecs();
  const auto can_reduce = [&](const ScalerSpec& scaler) {
    // With a least ratio of 1/64, a crop 2048 wide may become 32 wide, and one of 2052 may not, as
    // it needs 32.06. One scaler that manages both sides is enough.
    const float least = scaler.supported_scale_ratio.min;
    return output.width >= least * crop.width() && output.height >= least * crop.height();
  };
  if (std::ranges::any_of(scalers, can_reduce)) return OkStatus();
  return InvalidArgumentErrorBuilder() << "The crop " << crop << " cannot be reduced to " << output;
}

StatusOr<std::shared_ptr<ImageProcessingCoordinator>> ImageProcessingCoordinator::Create(
    const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(auto scaler_controller, device_context.GetController<ScalerController>(),
                   "Failed to get ScalerController");
  return std::shared_ptr<ImageProcessingCoordinator>(new ImageProcessingCoordinator(std::move(scaler_controller)));
}

ImageProcessingCoordinator::ImageProcessingCoordinator(std::shared_ptr<ScalerController> scaler_controller)
    : scaler_controller_(std::move(scaler_controller)), auto_crop_(kAutoCrop.Get()) {}

StatusOr<std::shared_ptr<ImageProcessingCoordinatorSession>> ImageProcessingCoordinator::CreateSession(
    const SingleFrameProcessingConfig& config) {
  RETURN_IF_ERROR(CheckConfig(config));
  // The constructor is private, so std::make_shared cannot call it; this class can, as a friend.
  const std::shared_ptr<ImageProcessingCoordinatorSession> session =
      absl::WrapUnique(new ImageProcessingCoordinatorSession);
  const auto* const compression = std::get_if<CompressionConfig>(&config.config);
  session->compresses_ = compression != nullptr;
  session->input_size_ =
      compression != nullptr ? compression->input_size : std::get<ScalingConfig>(config.config).input_size;
  session->auto_crop_ = auto_crop_;
  session->scaler_controller_ = scaler_controller_;
  const bool is_boosted = config.priority == ProcessingPriority::kBoosted;
  LOG(INFO) << "Acquiring " << (session->compresses_ ? "compression" : "scaling") << " config";
  ASSIGN_OR_RETURN(session->scaler_context_, scaler_controller_->AcquireContext({
                                                 .dpm_mode = PowerMode::kNormal,
                                                 .pipeline_info = {.pipeline_ips = {PipelineInfo::IpType::kScaler},
                                                                   .pipeline_use_case = PipelineUseCase::kRealtime,
                                                                   .priority = PipelineInfo::Priority::kLow},
                                                 .input_size = session->input_size_,
                                                 .max_frame_rate = kFrameRate,
                                                 .snapshot_mode = is_boosted,
                                             }));
  // Follows the acquisition, so that a session which gets no context never registers a rule.
  if (is_boosted) session->boost_rule_ = AddBoostRule();
  return session;
}

}  // namespace rezaz
