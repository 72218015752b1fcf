#include "rezaz/controllers/aizoom/aizoom_controller_impl.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kLog{"vendor.camera.debug.enable_aizoom_log", false, "log each frame's tracker request"};

constexpr MurNodeType kMurNodeType = MurNodeType::kAiZoomNode;
constexpr int kTraceLevel = 5;

// How the zoom is to move.
enum GlidderMode : uint32_t {
  kGlidderDefault = 2,
  kGlidderToFocusRegion = 4,
  kGlidderWithTrackedRegion = 6,  // which the application has chosen
};

using SharedNode = SharedMurNode<std::monostate>;

const std::vector<RoiTrackingResult>* FindTrackedRegions(const AiZoomInput& input) {
  if (input.roi_tracking_outputs == nullptr) return nullptr;
  CHECK(input.roi_tracking_outputs->fence.IsSignaled());
  const auto& outputs = input.roi_tracking_outputs->payload;
  return outputs == nullptr || outputs->empty() || outputs->front() == nullptr ? nullptr : &outputs->front()->results;
}

bool IsChosenByApplication(const std::vector<RoiTrackingResult>* regions) {
  return regions != nullptr && AmurControllerUtils::IsZirInitiatedRoiTracking(*regions, /*log=*/false);
}

// Regions of the application weigh little; that of the whole picture weighs 1000.
bool HasFocusRegion(const CameraMetadata& request) {
  constexpr size_t kWeight = 4;
  const auto regions = request.GetEntryData<int32_t>(ANDROID_CONTROL_AF_REGIONS);
  return regions.size() > kWeight && (regions[kWeight] == 1 || regions[kWeight] == 2);
}

class AiZoomContextImpl : public AiZoomContext {
 public:
  AiZoomContextImpl(std::shared_ptr<SharedNode> node, uint32_t camera_id, const StaticPropertyData& camera)
      : node_(std::move(node)), camera_id_(camera_id), camera_(camera) {}

  Status ProcessFrame(const AiZoomInput& input, std::shared_ptr<RoiTrackingConfig>& output) override;

 private:
  void Convert(const AiZoomInput& input, const uint32_t& mode, std::vector<MurMetadataItem>& items);
  uint32_t ChooseMode(const AiZoomInput& input) const;

  const std::shared_ptr<SharedNode> node_;
  const uint32_t camera_id_;  // the library's
  const StaticPropertyData camera_;
  const bool enable_aizoom_log_ = kLog.Get();
  AmurControllerUtils utils_;
  int64_t last_saliency_id_ = -1;
};

uint32_t AiZoomContextImpl::ChooseMode(const AiZoomInput& input) const {
  if (IsChosenByApplication(FindTrackedRegions(input))) return kGlidderWithTrackedRegion;
  const CameraMetadata& request = *input.request_metadata;
  const bool follows_focus = !AmurControllerUtils::IsTrackingVendorTagSet(request) && HasFocusRegion(request);
  return follows_focus ? kGlidderToFocusRegion : kGlidderDefault;
}

// What cannot be converted is left out.
void AiZoomContextImpl::Convert(const AiZoomInput& input, const uint32_t& mode, std::vector<MurMetadataItem>& items) {
  utils_.ConvertMetadata({mur_tags::kInputFrameSize, mur_tags::kActiveSensorArraySize}, camera_, &camera_id_, items);
  if (input.faces != nullptr) {
    utils_.ConvertFaces({mur_tags::kFaceIds, mur_tags::kFaceRects, mur_tags::kFace3dPose, mur_tags::kFaceNumLandmarks,
                         mur_tags::kFaceLandmarksXy},
                        input.faces->face_data(), /*keep_previous=*/false, items);
  }
  if (input.saliency != nullptr) {
    utils_
        .ConvertSaliency({mur_tags::kSaliencyRoiRaw, mur_tags::kSaliencyRoiFiltered}, *input.saliency,
                         last_saliency_id_, enable_aizoom_log_, items)
        .IgnoreError();
  }
  if (const auto* regions = FindTrackedRegions(input)) {
    utils_
        .ConvertRoiTrackingOutput({mur_tags::kStabilizationTrackedPoint, mur_tags::kStabilizationTrackedRoiSize,
                                   mur_tags::kStabilizationTrackedPointConfidence},
                                  regions, {camera_.active_array_size[0], camera_.active_array_size[1]}, mode,
                                  enable_aizoom_log_, items)
        .IgnoreError();
  }
  items.push_back(MurItem(mur_tags::kStabilizationMode, mode));
}

Status AiZoomContextImpl::ProcessFrame(const AiZoomInput& input, std::shared_ptr<RoiTrackingConfig>& output) {
  const PerfTrace trace(kTraceLevel, "AiZoomContextImpl::Process");
  const uint32_t mode = ChooseMode(input);
  if (enable_aizoom_log_) LOG(INFO) << "glidder_mode = " << mode;
  std::vector<MurMetadataItem> items;
  Convert(input, mode, items);

  uint32_t tracker_state = 0;
  std::array<int32_t, 4> region{};  // left, top, width, height
  {
    const MutexLock lock(node_->mutex);
    const int64_t frame = node_->GetFrameIndex(input.request_id);
    RETURN_IF_ERROR(node_->node->SendData(items, frame));
    {
      const PerfTrace processing(kTraceLevel, "AiZoomContextImpl::ProcessFrame");
      MurNodeHALCallProcessFrame(node_->node->node(), frame);
    }
    RETURN_IF_ERROR(node_->node->ReceiveData(mur_tags::kHalTrackerState, frame, &tracker_state));
    RETURN_IF_ERROR(node_->node->ReceiveData(mur_tags::kTrackerInputRoiCoords, frame, std::span(region)));
  }
  const auto [left, right] = std::minmax({float(region[0]), float(region[0]) + region[2]});
  const auto [top, bottom] = std::minmax({float(region[1]), float(region[1]) + region[3]});
  const RectF rect(left, top, right, bottom);
  if (enable_aizoom_log_) {
    LOG(INFO) << "tracker_state = " << tracker_state << "; tracker_input_roi_rect = [" << rect
              << "]; frame_number = " << input.frame_number;
  }
  if (tracker_state == 0) return OkStatus();
  output = std::make_shared<RoiTrackingConfig>();
  output->tracking_request = rezaz_api::RoiTrackingRequest{tracker_state};
  output->tracking_roi = {{.id = 0, .roi = rect}};
  return OkStatus();
}

}  // namespace

AiZoomControllerImpl::AiZoomControllerImpl() {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kMurNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kMurNodeType), OkStatus());
}

StatusOr<std::unique_ptr<AiZoomContext>> AiZoomControllerImpl::CreateContext(const AiZoomContextConfig& config) {
  Status status;
  auto node = nodes_.GetOrMake(kMurNodeType, [&](SharedNode& made) {
    const MutexLock lock(made.mutex);
    made.node = std::make_unique<MurNodeWrapper>(kMurNodeType);
    status = made.node->UpdateSystemProperties();
  });
  RETURN_IF_ERROR(status);
  const ModuleSpec& module = config.camera.GetModuleSpec();
  StaticPropertyData camera;
  RETURN_IF_ERROR(
      AmurControllerUtils::InitStaticPropertyData(module, {.active_array_size = config.active_array_size}, &camera));
  return std::make_unique<AiZoomContextImpl>(std::move(node), AmurControllerUtils::ToMurlaneCameraId(module), camera);
}

}  // namespace rezaz
