#include "rezaz/silo/hardware/socs/ruz/controllers/facestab/ruz_facestab_controller.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/utils/node_bypass_settings.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;

constexpr MurNodeType kNodeType = MurNodeType::kFacestabNode;
constexpr int kTraceLevel = 5;
constexpr float kDefaultCroppingRatio = 0.1f;
constexpr char kDebugDirectory[] = "/data/vendor/camera/facestab";

constexpr Property<bool> kLookahead{"vendor.camera.debug.force_facestab_framedelay_on", true,
                                    "face stabilisation looks ahead, which holds the video back"};
constexpr Property<bool> kPreprocessing{"vendor.camera.debug.force_facestab_preproc_on", true,
                                        "face stabilisation sees the previews too, if it looks ahead"};
constexpr Property<bool> kDebug{"persist.vendor.camera.faceeis.debug", false,
                                "the face-stabilising algorithm writes debug files"};

using Node = SharedMurNode<FacestabSession>;

// Between disjoint regions lies their gap.
Rect Intersect(const Rect& a, const Rect& b) {
  return OrderedRect(std::max(a.left(), b.left()), std::max(a.top(), b.top()), std::min(a.right(), b.right()),
                     std::min(a.bottom(), b.bottom()));
}

class RuzFacestabContext : public FacestabContext {
 public:
  struct Camera {
    StaticPropertyData properties;
    uint32_t library_id = 0;
    float cropping_ratio = 0;
    Size mesh_size;
    bool sees_previews = false;
  };

  // Without a node the pictures stay as they are.
  RuzFacestabContext(const Camera& camera, std::shared_ptr<Node> node)
      : camera_(camera),
        whole_view_mesh_(MakeUncroppingMesh(camera.mesh_size, camera.cropping_ratio)),
        node_(std::move(node)) {}

  void Process(const FacestabControllerInput& input, const FacestabControllerOutput& output) override {
    const PerfTrace trace(kTraceLevel, "RuzFacestabContext::Process");
    const MutexLock lock(node_->mutex);
    const bool is_preview = input.stream_kind == FacestabFrameKind::kPreview;
    if (is_preview) node_->state.is_stabilized = input.is_stabilized;
    std::vector<float> mesh = node_->state.is_stabilized
                                  ? std::vector<float>(WarpMesh::ExpectedMeshVectorSize(camera_.mesh_size))
                                  : whole_view_mesh_;

    const int64_t frame = node_->GetFrameIndex(input.request_id);
    int64_t& last_frame = is_preview ? last_preview_frame_ : last_video_frame_;
    if (frame <= last_frame) {
      LOG(WARNING) << "Received out-of-order " << (is_preview ? "preview" : "video")
                   << " request id: " << input.request_id << " cam: " << input.physical_camera_id
                   << " frame_id: " << frame << " last frame_id: " << last_frame;
    } else if (node_->node != nullptr) {
      last_frame = frame;
      const Status status = is_preview ? RunPreview(frame, input) : RunVideo(frame, input, mesh);
      if (!status.ok()) {
        LOG_EVERY_N_SEC(ERROR, 2) << "RuzFacestabController process error on " << (is_preview ? "preview" : "video")
                                  << " frame " << frame << ", status: " << status;
      }
    }
    if (output.warp_mesh != nullptr) {
      output.warp_mesh->SetMesh(std::move(mesh));
      output.warp_mesh->Signal(OkStatus());
    }
    if (output.eis_result != nullptr) PublishCrops(input, *output.eis_result);
  }

  std::optional<SampleQueryWindow> GenerateSampleTemporalInterval(const FrameTiming& timing,
                                                                  std::optional<Duration> margin) override {
    const MutexLock lock(node_->mutex);
    const auto window = node_->state.utils.GetGyroQueryWindow(timing, camera_.properties, true, margin);
    return window.ok() ? std::optional(*window) : std::nullopt;
  }

 private:
  Status RunPreview(int64_t frame, const FacestabControllerInput& input) ABSL_EXCLUSIVE_LOCKS_REQUIRED(node_->mutex) {
    const PerfTrace trace(kTraceLevel, "RuzFacestabController::ProcessPreview");
    AmurControllerUtils& utils = node_->state.utils;
    AmurControllerUtils::Items items;
    utils.ConvertMetadata({tags::kCameraId, tags::kFocalLengthMm, tags::kSensorWidthMm, tags::kActiveSensorArraySize,
                           tags::kGyroAxisToCamera, tags::kGyroSignToCamera},
                          camera_.properties, &camera_.library_id, items);
    const MurCropMetadata crops = {.scaler_crop_region = ToMurRect(Intersect(input.crop_region, input.raw_to_yuv_crop)),
                                   .fd_buffer_crop = ToMurRect(input.image_crop),
                                   .sensor_crop = ToMurRect(input.raw_to_yuv_crop)};
    utils.ConvertCropMetadata({tags::kScalerCropRegion, tags::kSensorFdBufferCropInfo, tags::kSensorCropInfo}, crops,
                              items);
    const uint8_t has_video = input.video_stream_requested;
    const uint32_t is_stabilized = input.is_stabilized;
    items.push_back(MurItem(tags::kVideoStreamOn, has_video));
    items.push_back(MurItem(tags::kVideoStabilizationMode, is_stabilized));
    if (input.face_detect_data != nullptr) {
      utils.ConvertFaces({tags::kFaceIds, tags::kFaceRects, tags::kFace3dPose, tags::kFaceNumLandmarks,
                          tags::kFaceLandmarksXy, tags::kFaceLandmarksZ},
                         input.face_detect_data->face_data(), /*keep_previous=*/false, items);
    }
    const MurExposureMetadata exposure(input.timing.start_of_exposure, input.timing.exposure_time,
                                       input.timing.rolling_shutter_skew);
    utils.ConvertExposureMetadata({tags::kSoeAlignedTimestamp, tags::kExposureTime, tags::kRollingShutterSkew},
                                  exposure, items);
    if (input.gyro_samples != nullptr) {
      utils.ConvertGyroData(
          {tags::kGyroTimestamp, tags::kGyroAzimuth, tags::kGyroPitch, tags::kGyroRoll, tags::kGyroArrivalTimestamp},
          *input.gyro_samples, items);
    }
    RETURN_IF_ERROR(node_->node->SendData(items, frame));
    if (!camera_.sees_previews || input.image == nullptr) return OkStatus();
    return Run(frame, *input.image);
  }

  Status RunVideo(int64_t frame, const FacestabControllerInput& input, std::vector<float>& mesh)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(node_->mutex) {
    const PerfTrace trace(kTraceLevel, "RuzFacestabController::ProcessVideo");
    if (input.image != nullptr) {
      RETURN_IF_ERROR(Run(frame, *input.image));
    } else {
      MurNodeHALCallProcessFrame(node_->node->node(), frame);
    }
    std::vector<float> received(mesh.size());
    RETURN_IF_ERROR(node_->node->ReceiveData(tags::kVideoGridTransform, frame, received));
    mesh = std::move(received);
    return OkStatus();
  }

  Status Run(int64_t frame, const Image& image) ABSL_EXCLUSIVE_LOCKS_REQUIRED(node_->mutex) {
    ASSIGN_OR_RETURN(const HeldMurFrame held, ConvertYuvImageToMurFrame(image), "Convert Mur frame error");
    RETURN_IF_ERROR(node_->node->BindFrame("frame_in", frame, &held.frame)) << "Mur bind frame error";
    MurNodeHALCallProcessFrame(node_->node->node(), frame);
    return OkStatus();
  }

  void PublishCrops(const FacestabControllerInput& input, EisResult& result) const {
    const Rect region = Intersect(input.crop_region, input.raw_to_yuv_crop);
    RectF shown = ToOrderedRectF(input.crop_region);
    if (input.is_stabilized) {
      const float ratio = camera_.cropping_ratio;
      const auto width = static_cast<float>(region.width());
      const auto height = static_cast<float>(region.height());
      const float left = static_cast<float>(region.left()) + ratio * width;
      const float top = static_cast<float>(region.top()) + ratio * height;
      shown = OrderedRect(left, top, left + (1 - 2 * ratio) * width, top + (1 - 2 * ratio) * height);
    }
    result.SetCropRoi({.crop_window = shown, .tracked_point = shown, .margin = ToOrderedRectF(region)});
    result.result_fence.Signal(OkStatus());
    result.kernel_fence.Signal(UnavailableError("Face stabilisation makes no kernels"));
  }

  const Camera camera_;
  const std::vector<float> whole_view_mesh_;
  const std::shared_ptr<Node> node_;
  int64_t last_preview_frame_ ABSL_GUARDED_BY(node_->mutex) = -1;
  int64_t last_video_frame_ ABSL_GUARDED_BY(node_->mutex) = -1;
};

}  // namespace

RuzFacestabController::RuzFacestabController()
    : has_lookahead_(kLookahead.Get()),
      sees_previews_(has_lookahead_ && kPreprocessing.Get()),
      is_debugged_(kDebug.Get()),
      is_bypassed_(GetNodeBypassSettings().bypass_facestab) {
  if (is_bypassed_) return;
  Status status = MurNodeWrapper::UpdateStaticSystemProperties(kNodeType);
  if (status.ok()) status = MurNodeWrapper::InitStatic(kNodeType);
  if (status.ok()) return;
  is_bypassed_ = true;
  LOG(ERROR) << "RuzFacestabController Can't initialize MurNodeWrapper, bypass the murlane processing. " << status;
}

void RuzFacestabController::SetFov(uint32_t camera_number, float focal_length, float sensor_width,
                                   float sensor_height) {
  const float diagonal = std::hypot(sensor_width, sensor_height);
  const float fov = std::atan(0.5f * diagonal / focal_length) * 360 / std::numbers::pi_v<float>;
  float ratio = kDefaultCroppingRatio;
  const MutexLock lock(mutex_);
  if (!is_bypassed_) {
    const Status status = MurNodeWrapper::SetStaticProperty(kNodeType, "diagonal_fov", MetadataType::Float, 1, &fov);
    if (!status.ok()) LOG(ERROR) << GetName() << " Can't set fov: " << status;
    const char* const name = has_lookahead_ ? "cropping_ratio_lookahead" : "cropping_ratio";
    if (!MurNodeWrapper::GetStaticProperty(kNodeType, name, MetadataType::Float, 1, &ratio).ok())
      ratio = kDefaultCroppingRatio;
  }
  cropping_ratios_[camera_number] = ratio;
}

float RuzFacestabController::GetCroppingRatio(uint32_t camera_number) const {
  const MutexLock lock(mutex_);
  const auto found = cropping_ratios_.find(camera_number);
  return found != cropping_ratios_.end() ? found->second : kDefaultCroppingRatio;
}

StatusOr<std::unique_ptr<FacestabContext>> RuzFacestabController::CreateContext(
    const FacestabRequirements& requirements) {
  const ModuleSpec& module = requirements.camera_id.GetModuleSpec();
  const uint32_t number = NumberOf(requirements.camera_id);
  const MutexLock lock(mutex_);
  const auto ratio = cropping_ratios_.find(number);
  if (ratio == cropping_ratios_.end())
    return InvalidArgumentErrorBuilder() << "no cropping_ratio for camera : " << number;
  if (module.position == CameraPosition::kRear) {
    return InvalidArgumentErrorBuilder() << "Unsupported camera for facestab : "
                                         << CameraIdToString(requirements.camera_id);
  }
  RuzFacestabContext::Camera camera = {.library_id = AmurControllerUtils::ToMurlaneCameraId(module),
                                       .cropping_ratio = ratio->second,
                                       .mesh_size = GetMeshSize(),
                                       .sees_previews = sees_previews_};
  const Status described =
      AmurControllerUtils::InitStaticPropertyData(module,
                                                  {.input_frame_size = requirements.input_frame_size,
                                                   .active_array_size = requirements.active_array_size,
                                                   .crop = requirements.sensor_mode_crop,
                                                   .binning_factor = requirements.binning_factor,
                                                   .focal_length_mm = requirements.focal_length_mm,
                                                   .sensor_width_mm = requirements.sensor_width_mm},
                                                  &camera.properties);
  if (!described.ok()) LOG(ERROR) << "InitStaticPropertyData failed: " << described;

  std::shared_ptr<Node> node = node_.lock();
  if (node == nullptr) {
    node = std::make_shared<Node>();
    if (!is_bypassed_) {
      auto wrapper = std::make_unique<MurNodeWrapper>(kNodeType);
      RETURN_IF_ERROR(SetUpNode(requirements, *wrapper));
      const MutexLock node_lock(node->mutex);
      node->node = std::move(wrapper);
    }
    node_ = node;
  }
  return std::make_unique<RuzFacestabContext>(camera, std::move(node));
}

Status RuzFacestabController::SetUpNode(const FacestabRequirements& requirements, MurNodeWrapper& node) const {
  RETURN_IF_ERROR(node.UpdateSystemProperties());
  const int32_t mesh_size[] = {GetMeshSize().width, GetMeshSize().height};
  RETURN_IF_ERROR(node.SetProperty("mesh_size", MetadataType::Int32, std::size(mesh_size), mesh_size));
  RETURN_IF_ERROR(node.SetProperty("persist.vendor.camera.facestab.framedelay", has_lookahead_));
  RETURN_IF_ERROR(node.SetProperty("enable_preprocessing", sees_previews_));
  if (is_debugged_) {
    constexpr std::string_view kPath = kDebugDirectory;
    RETURN_IF_ERROR(node.SetProperty("debug_path", MetadataType::Byte, kPath.size(), kPath.data()));
    if (const Status status = RecursivelyCreateDir(DevicePath(kPath)); !status.ok())
      LOG(ERROR) << GetName() << " creating " << kPath << " failed. (" << status << ")";
  }
  node.SetupFrameDimension(std::array{ToPortDimension("frame_in", requirements.input_frame_size)});
  return OkStatus();
}

}  // namespace rezaz
