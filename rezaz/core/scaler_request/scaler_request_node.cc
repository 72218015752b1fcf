/*
 * Turns each capture request into one plan for every scaler, with crop, rotation and the outputs
 * to make, and sends the crop in pixels beside them. A second input group takes the crops that
 * come back in results and converts them for the framework. The two are tied by a set of frame
 * numbers under mutex_: planning notes a frame of maximum resolution, and its result looks the
 * number up and removes it. A frame must therefore be planned before its result arrives.
 */
#include "rezaz/core/scaler_request/scaler_request_node.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_manager.h"
#include "rezaz/core/node_utils/thumbnail_size.h"
#include "rezaz/core/scaler_request/rotation.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr Property<bool> kZoomDynamicBoost{"vendor.camera.debug.enable_zoom_dynamic_boost", false,
                                           "the boost rules hear when the zoom changes"};

constexpr std::string_view kRequestGroup = "request_group";
constexpr std::string_view kResultGroup = "result_group";
constexpr uint32_t kQuadPixelRatio = 4;

// As large as the thumbnail at least, but of the photo's shape: of the sensor's, it would show what the photo leaves
// out. The scalers make only sides of whole fours. The compressor cuts and shrinks it to size.
Size CoverThumbnail(Size thumbnail, Size photo) {
  // An empty size makes PlanOutput drop the thumbnail.
  if (thumbnail.width == 0 || thumbnail.height == 0) return {};
  const auto side = [](int64_t own, int64_t other, int64_t photo_own, int64_t photo_other) {
    // Rounds up, so that the side never falls short. For a 320 x 240 thumbnail of a 4000 x 2250
    // photo the width is max(320, 427), aligned to 428, and the height max(240, 180) = 240. A
    // photo side of zero leaves the thumbnail's own size.
    const int64_t covering = photo_other > 0 ? (other * photo_own + photo_other - 1) / photo_other : 0;
    return static_cast<int32_t>(AlignUp(std::max(own, covering), 4));
  };
  return {side(thumbnail.width, thumbnail.height, photo.width, photo.height),
          side(thumbnail.height, thumbnail.width, photo.height, photo.width)};
}

std::optional<ScalerOutputSpec> PlanOutput(ScalerOutputSpec output, const RequestPayload& request) {
  constexpr int32_t kInternal = ScalerOutputSpec::kInternalStreamId;
  // Cleared in this copy of the spec, as the decision is made here.
  const bool always_produced = std::exchange(output.allocate_internal_buffer, false);
  if (output.stream_id != kInternal && !request.requested_output_streams().contains(output.stream_id)) {
    if (!always_produced) return std::nullopt;
    // Nobody asked for the stream, so its id and stream mode are left behind, and no buffer of the
    // framework is taken for it.
    return ScalerOutputSpec{.size = output.size, .format = output.format, .allocation_flags = output.allocation_flags};
  }
  if (!output.jpeg_thumbnail && !output.jpeg_input) return output;
  // The thumbnail size is read from each request, unlike crop and rotation, so it may differ
  // within a batch.
  if (output.jpeg_thumbnail) {
    output.size = CoverThumbnail(ReadThumbnailSize(request.request_metadata().get()).value_or(Size()), output.size);
  }
  if (output.size.width == 0 || output.size.height == 0) return std::nullopt;
  // The stream id has served to tell whether the photo is wanted. The picture itself is only
  // material for the compressor and must not take the stream's buffer.
  output.stream_id = kInternal;
  return output;
}

Rect Scaled(const Rect& rect, int32_t numerator, int32_t denominator) {
  // Multiplies first, since 1 / 2 alone would be 0. The division drops fractions: an edge at 101
  // halves to 50.
  const auto scale = [&](int32_t edge) { return edge * numerator / denominator; };
  return {scale(rect.left()), scale(rect.top()), scale(rect.right()), scale(rect.bottom())};
}

}  // namespace

// The constructor checks nothing, so nodes should be made here. A width of zero would later be a
// divisor in ConvertResultCrops.
StatusOr<std::shared_ptr<ScalerRequestNode>> ScalerRequestNode::Make(std::string_view name, const Config& config) {
  const PerfTrace trace(0, "ScalerRequestNode::Make");
  if (config.construction_specs.empty()) return InvalidArgumentError("construction_specs cannot be empty");
  if (config.active_array_size.width <= 0 || config.active_array_size.height <= 0) {
    return InvalidArgumentErrorBuilder() << "The active array cannot be " << config.active_array_size;
  }
  return std::make_shared<ScalerRequestNode>(name, config);
}

ScalerRequestNode::ScalerRequestNode(std::string_view name, const Config& config)
    : Node(name),
      config_(config),
      enable_zoom_dynamic_boost_(kZoomDynamicBoost.Get()),
      request_("request",
               MetadataAccessList({ANDROID_SCALER_CROP_REGION, ANDROID_SENSOR_PIXEL_MODE, ANDROID_JPEG_THUMBNAIL_SIZE,
                                   ANDROID_SCALER_ROTATE_AND_CROP, rezaz_vendor_tags::kMulticamState}),
               batch_) {
  std::vector<OutputPort*> outputs = {&scaler_crop_};
  for (const ConstructionSpec& spec : config_.construction_specs) {
    // Counts the named scalers too: an unnamed one after a single named one becomes
    // scaler_request_1.
    std::string port_name = spec.name.empty() ? StrCat("scaler_request_", scalers_.size()) : spec.name;
    // The input group keeps pointers to these ports, so elements of scalers_ must not move when it
    // grows.
    outputs.push_back(&scalers_.emplace_back(spec, std::move(port_name), request_).port);
  }
  AddNamedInputGroup(kRequestGroup,
                     EnabledInputs({{&request_}, {&processing_signal_input_, config.use_processing_signal}}), outputs);
  // The same switch decides whether frame numbers are noted, so the set fills only when there is a
  // group to empty it.
  if (config.handle_maximum_resolution) {
    AddNamedInputGroup(kResultGroup, {&scaler_result_crop_}, {&fwk_scaler_result_crop_});
  }
}

Status ScalerRequestNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kResultGroup) {
    NodeRun run(*this, inputs, scaler_result_crop_);
    ConvertResultCrops(run);
    return run.Finish();
  }
  NodeRun run(*this, inputs, request_);
  return run.Finish(PlanRequests(run));
}

void ScalerRequestNode::Flush(const FlushMarks&) {
  const MutexLock lock(mutex_);
  // Flushed frames may never get a result to remove their numbers. A result that comes after this
  // is passed on unscaled.
  maximum_resolution_frame_numbers_.clear();
}

Status ScalerRequestNode::StopImpl() {
  Flush({});
  // Otherwise the first frame after a restart could count as a zoom against a crop from before.
  last_zoom_crop_.reset();
  return OkStatus();
}

// Crop and rotation of a batch are those of its first request.
Status ScalerRequestNode::PlanRequests(NodeRun& run) {
  const RequestPayload* const first = run.Get(request_);
  if (first == nullptr) return OkStatus();
  if (first->request_metadata() == nullptr) return InvalidArgumentError("Request metadata is null");
  const CameraMetadata& settings = *first->request_metadata();

  const bool maximum_resolution = NoteMaximumResolution(settings, run.frame_number());
  // NoteMaximumResolution returns true only when this size is set, so it can be dereferenced.
  const Size array = maximum_resolution ? *config_.active_array_size_maximum_resolution : config_.active_array_size;
  const NormalizedCrop crop = ReadCropRegion(settings, array);
  Rect pixels = NormalizedRect::ToPixelRect(crop, array);
  // With quad pixels the crop goes out in binned pixels: 0, 0, 8000, 6000 becomes 0, 0, 4000,
  // 3000. The plans keep the normalized crop, which needs no change.
  if (maximum_resolution && config_.maximum_resolution_pixel_ratio == kQuadPixelRatio) pixels = Scaled(pixels, 1, 2);
  if (enable_zoom_dynamic_boost_) BoostWhileZooming(crop, run.frame_number());
  const uint32_t rotation = GetRotateAndCropDegrees(settings);
  LOG(VERBOSE) << *this << ": framework_request_id: " << first->request_id() << ", rotation: " << rotation;

  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const RequestPayload* const request = run.Get(request_, index);
    if (request == nullptr) continue;
    for (Scaler& scaler : scalers_) {
      // A scaler that does not zoom gets the default crop, though the crop port still carries the
      // zoom.
      ScalerRequest plan = {.crop = scaler.spec.apply_zoom ? crop : NormalizedCrop(),
                            .rotation = rotation,
                            .framework_request_id = request->request_id()};
      plan.requested_outputs.reserve(scaler.sizes.size());
      for (size_t i = 0; i < scaler.sizes.size(); ++i) {
        ScalerOutputSpec output = scaler.spec.output_specs[i];
        // A size assigned to the port wins over the spec's; it is set before PlanOutput, which
        // takes the photo's shape from it.
        if (scaler.sizes[i].IsAssigned()) output.size = scaler.sizes[i].Get();
        // An output that is not wanted stays as an empty entry, so that the others keep their
        // index.
        plan.requested_outputs.push_back(PlanOutput(output, *request));
      }
      run.Send(scaler.port, std::move(plan), index);
    }
    run.Send(scaler_crop_, PixelCropRect(pixels), index);
  }
  return OkStatus();
}

bool ScalerRequestNode::NoteMaximumResolution(const CameraMetadata& settings, int64_t frame_number) {
  // A request without a pixel mode is unequal as well and counts as default resolution.
  if (!config_.handle_maximum_resolution ||
      settings.GetFirst<uint8_t>(ANDROID_SENSOR_PIXEL_MODE) != ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION) {
    return false;
  }
  if (!config_.active_array_size_maximum_resolution) {
    LOG_EVERY_N_SEC(WARNING, 1)
        << "Request with maximum_resolution ROI on a camera that does not support maximum_resolution stream";
    return false;
  }
  const MutexLock lock(mutex_);
  maximum_resolution_frame_numbers_.insert(frame_number);
  return true;
}

void ScalerRequestNode::BoostWhileZooming(const NormalizedCrop& crop, int64_t frame_number) {
  // Must be worked out before the exchange below overwrites the last crop. The first frame has
  // none to compare with and is no zoom.
  const bool zooming = last_zoom_crop_.has_value() && *last_zoom_crop_ != crop;
  if (std::exchange(last_zoom_crop_, crop) != crop) {
    LOG(VERBOSE) << *this << " zoom normalized crop region: " << crop << "; ~ zoom value: " << 1 / crop.width()
                 << "; frame number: " << frame_number;
  }
  if (zooming) LOG(VERBOSE) << "Apply DynamicBoost for Zoom";
  // Called for frames without a zoom too, so that the rules learn when it has ended. A failure
  // costs only a warning.
  const StatusOr<float> factor =
      DynamicBoostManager::GetInstance().ApplyRules({.active = zooming, .parameter = config_.zoom_boost_parameter});
  if (!factor.ok()) LOG(WARNING) << "Failed to apply zoom dynamic boost: " << factor.status();
}

void ScalerRequestNode::ConvertResultCrops(NodeRun& run) {
  int32_t factor = 1;
  // The erase stands before the ratio check so that the number goes whatever the ratio is; the
  // other way round the set would grow with each such frame.
  if (const MutexLock lock(mutex_); maximum_resolution_frame_numbers_.erase(run.frame_number()) != 0 &&
                                    config_.maximum_resolution_pixel_ratio == kQuadPixelRatio) {
    // Undoes the halving for the framework: widths of 8000 and 4000 give 2, and an edge at 300
    // goes back to 600. Other frames keep a factor of 1.
    factor = config_.active_array_size_maximum_resolution->width / config_.active_array_size.width;
  }
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    if (const ScalerCrop* const crop = run.Get(scaler_result_crop_, index)) {
      run.Send(fwk_scaler_result_crop_, ScalerCrop(Scaled(crop->region(), factor, 1)), index);
    }
  }
}

}  // namespace rezaz
