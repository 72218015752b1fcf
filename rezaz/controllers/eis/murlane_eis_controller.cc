/*
 * Makes the per-camera contexts that stabilise frames, and the library node they share.
 * CreateContext gathers what the library must know of a camera, finds or makes the session under
 * mutex_, then registers the camera under the session's own mutex. The controller keeps just a
 * weak pointer, so the contexts keep the session alive: once it is gone, the next CreateContext
 * builds a new node. GetStaticInfo stands apart, with a short-lived node and no session.
 */
#include "rezaz/controllers/eis/murlane_eis_controller.h"

#include <array>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/eis/camera_fov_records.h"
#include "rezaz/controllers/eis/murlane_eis_context.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

constexpr MurNodeType kNodeType = MurNodeType::kEisNode;

constexpr Property<bool> kImageHomography{"persist.vendor.camera.eis.fluxscope.use_image_homography", true,
                                          "false: the switch between cameras follows their calibration alone"};
constexpr Property<int32_t> kHomographyDamping{
    "persist.vendor.camera.eis.fluxscope.use_image_homography.default_damping", 2,
    "how slowly the switch between cameras follows the images"};

constexpr char kDebugDirectory[] = "/data/vendor/camera/eis";
constexpr char kFrameDelay[] = "vendor.debug.camera.eis.framedelay";
constexpr char kIs4kVideo[] = "is_4k_video";
constexpr char kUltraHold[] = "persist.vendor.camera.eis.ultrahold";
constexpr uint32_t kUltraHoldMode = 3;
constexpr uint32_t kLookaheadFrames = 22;
constexpr uint32_t kReducedLookaheadFrames = 10;

// Both sides must reach their limit: 3840x2160 passes, 3840x2159 does not, and neither does
// 2160x3840, as width and height are not swapped.
bool Is4k(Size size) { return size.width >= 3840 && size.height >= 2160; }

using Properties = std::vector<std::pair<std::string, MurPropertyValue>>;

// Stops at the first property the node refuses; those before it stay set. The visit calls
// SetProperty with the type each value holds, so the type written in a list of properties matters.
Status SetProperties(const Properties& properties, MurNodeWrapper& node) {
  for (const auto& [name, value] : properties) {
    RETURN_IF_ERROR(std::visit([&, &n = name](auto v) { return node.SetProperty(n, v); }, value));
  }
  return OkStatus();
}

// Has no way to fail: a camera that does not face the rear keeps the default library_id, and a
// failed InitStaticPropertyData is only logged, so CreateContext goes on with what was filled in.
EisCamera DescribeCamera(const EisContextOptions& options) {
  const ModuleSpec& module = options.camera_id.GetModuleSpec();
  EisCamera camera = {.position_scale = options.lens_position_scale};
  if (module.position == CameraPosition::kRear) {
    camera.library_id = AmurControllerUtils::ToMurlaneCameraId(module);
  } else {
    LOG(ERROR) << "Unsupported camera id by EIS";
  }
  const Status status = AmurControllerUtils::InitStaticPropertyData(module,
                                                                    {.input_frame_size = options.input_frame_size,
                                                                     .active_array_size = options.active_array_size,
                                                                     .crop = options.sensor_mode_crop,
                                                                     .binning_factor = options.binning_factor,
                                                                     .gyro_mapping = options.gyro_mapping,
                                                                     .focal_length_mm = options.focal_length_mm,
                                                                     .sensor_width_mm = options.sensor_width_mm},
                                                                    &camera.properties);
  if (!status.ok()) LOG(ERROR) << "InitStaticPropertyData failed: " << status;
  camera.lens_distortion = AmurControllerUtils::FindLensDistortion(options.lens_distortion);
  return camera;
}

}  // namespace

MurlaneEisController::MurlaneEisController(const Settings& settings)
    : settings_(settings),
      is_bypassed_(NodeBypassSettings::FromProperties().bypass_eis),
      is_debugged_(kEisDebug.Get()),
      logs_modes_(kEnableAutoFeatureParityValidation.Get()) {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

StatusOr<std::unique_ptr<EisContext>> MurlaneEisController::CreateContext(const EisContextOptions& options) {
  const EisCamera camera = DescribeCamera(options);
  const uint32_t number = NumberOf(options.camera_id);
  // How the cameras map to one another matters only to a logical camera, and is known only there.
  const bool has_fov_record = settings_.camera_data_enabled && options.num_cameras > 1;
  CameraFovRecord fov_record = {.sensor_width_mm = options.sensor_width_mm, .focal_length_mm = options.focal_length_mm};
  const ModuleSpec& module = options.camera_id.GetModuleSpec();
  const bool is_rear_wide = module.position == CameraPosition::kRear && module.lens_type == LensType::kWide &&
                            module.instance == SensorInstance::kReal;
  // Only the real rear wide camera brings a mapping; other records carry just sensor width and
  // focal length. It is built before a lock is taken or a session made, so a failure here leaves
  // nothing behind.
  if (has_fov_record && is_rear_wide && options.multicam_controller != nullptr) {
    ASSIGN_OR_RETURN(fov_record.mapping,
                     BuildFovMapping(*options.multicam_controller, options.logical_camera_id, options.camera_id));
  }

  // Held to the end, so that two cameras created at once cannot both find no session and make a
  // node each.
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(std::shared_ptr<EisSession> session, GetOrMakeSession(options));
  {
    const MutexLock session_lock(session->mutex);
    // A camera made again keeps its first entry in the session, though the new context gets the
    // fresh description.
    session->cameras.try_emplace(number, camera);
    if (has_fov_record) session->fov_records.try_emplace(GetFovRecordId(module), std::move(fov_record));
    // The records go out together once the whole logical camera is known: of three cameras, the
    // first two calls just store theirs and the third sends the map. A bypassed session has no
    // node to send to.
    if (has_fov_record && session->cameras.size() == options.num_cameras && session->node != nullptr) {
      RETURN_IF_ERROR(
          AmurControllerUtils::SendPerCameraSpecData(kCameraFovProperty, session->fov_records, *session->node));
    }
  }
  return std::make_unique<MurlaneEisContext>(std::move(session), camera, options.mesh_size,
                                             options.multicam_sync_enabled);
}

// The first camera's options shape the session and its node; while that session lives, later calls
// get it back and their options go unused here.
StatusOr<std::shared_ptr<EisSession>> MurlaneEisController::GetOrMakeSession(const EisContextOptions& options) {
  if (std::shared_ptr<EisSession> session = session_.lock()) return session;
  auto session = std::make_shared<EisSession>(options, is_bypassed_, logs_modes_);
  if (!is_bypassed_) {
    const MutexLock lock(session->mutex);
    ASSIGN_OR_RETURN(session->node, MakeNode(options));
  }
  // Reached only when the node was made or is bypassed, so after a failure session_ stays expired
  // and the next call tries again.
  session_ = session;
  return session;
}

// What is only a default gives way to the phone's own setting.
StatusOr<std::unique_ptr<MurNodeWrapper>> MurlaneEisController::MakeNode(const EisContextOptions& options) const {
  auto node = std::make_unique<MurNodeWrapper>(kNodeType);
  // The type of a value picks the variant's alternative, hence uint32_t{2} and not a plain 2,
  // which is an int.
  Properties properties = {
      {kFrameDelay, settings_.reduced_lookahead ? kReducedLookaheadFrames : kLookaheadFrames},
      {"vendor.camera.debug.fovc_mode", uint32_t{2}},
      {"persist.vendor.camera.eis.fps_upperbound", options.max_frame_rate},
      {"persist.vendor.camera.eis.preview_eis_strength.video_stream_on", 1.0f},
  };
  if (options.foreground_mask_enabled) properties.emplace_back("vendor.camera.blur_refine.fg_enable", true);
  RETURN_IF_ERROR(SetProperties(properties, *node));
  RETURN_IF_ERROR(node->UpdateSystemProperties());

  const int32_t mesh_size[] = {options.mesh_size.width, options.mesh_size.height};
  RETURN_IF_ERROR(node->SetProperty("mesh_size", MetadataType::Int32, std::size(mesh_size), mesh_size));
  // Without a video stream the 4K flag is false; has_value() must be asked first, as it guards the
  // dereference.
  RETURN_IF_ERROR(SetProperties({{kIs4kVideo, options.video_size.has_value() && Is4k(*options.video_size)},
                                 {kUltraHold, options.eis_mode == kUltraHoldMode},
                                 {std::string(kImageHomography.name), kImageHomography.Get()},
                                 {std::string(kHomographyDamping.name), kHomographyDamping.Get()}},
                                *node));
  if (is_debugged_) {
    constexpr std::string_view kPath = kDebugDirectory;
    // size() leaves out the closing null, so the path goes over as 23 bytes.
    RETURN_IF_ERROR(node->SetProperty("debug_path", MetadataType::Byte, kPath.size(), kPath.data()));
    // A directory that cannot be made is logged and the node still gets made, whereas a refused
    // property fails the call.
    if (const Status status = RecursivelyCreateDir(DevicePath(kPath)); !status.ok()) {
      LOG(ERROR) << GetName() << " creating " << kPath << " failed. (" << status << ")";
    }
  }
  const Properties defaults = {
      {"persist.vendor.camera.eis.fluxscope", options.fluxscope_enabled},
      {"persist.vendor.camera.eis.zoomeis", true},
      {"persist.vendor.camera.eis.useopt", true},
      {"persist.vendor.camera.eis.useldc", true},
      {"persist.vendor.camera.eis.useperlinefov", false},
      {"persist.vendor.camera.eis.modeswitch", true},
      {"persist.vendor.camera.eis.trans_correction", false},
      {"persist.vendor.camera.eis.vcmdelay", int32_t{0}},
      {"persist.vendor.camera.eis.offlinevcmdelay", int32_t{-3}},
      {"persist.vendor.camera.eis.stabmode", options.stabilization_mode},
  };
  // Goes through UpdateSystemProperty, unlike the values above; set with SetProperty, these would
  // no longer be mere defaults.
  for (const auto& [name, value] : defaults) RETURN_IF_ERROR(node->UpdateSystemProperty(name, value));

  node->SetupFrameDimension(std::array{ToPortDimension("frame_in", options.input_frame_size)});
  return node;
}

// Needs no context: it asks a node of its own for the margin of frame 0 and drops the node on
// return. Size and mode are set before the margin is asked for, so that the answer fits them.
StatusOr<EisStaticInfo> MurlaneEisController::GetStaticInfo(Size size, uint32_t eis_mode) {
  const bool holds_still = eis_mode == kUltraHoldMode;
  if (holds_still && logs_modes_) LOG(INFO) << "Enter active mode";
  MurNodeWrapper node(kNodeType);
  RETURN_IF_ERROR(node.UpdateSystemProperties());
  RETURN_IF_ERROR(
      SetProperties({{kFrameDelay, kLookaheadFrames}, {kIs4kVideo, Is4k(size)}, {kUltraHold, holds_still}}, node));
  float margin = 0;
  RETURN_IF_ERROR(node.ReceiveData(mur_tags::kEisCropMargin, /*frame=*/0, &margin));
  // With a margin of 0.125, 3840x2160 gets a pre_crop_margin of 0 and a post_crop_margin of 0.125;
  // with one row fewer both are 0.125.
  return EisStaticInfo{.pre_crop_margin = Is4k(size) ? 0 : margin, .post_crop_margin = margin};
}

bool MurlaneEisController::SupportsLensPositionInput() const { return kChipRevision >= ChipRevision{8}; }

bool MurlaneEisController::IsForegroundMaskSupported() const { return IsPro(kChipRevision); }

StatusOr<AllocationSpec> MurlaneEisController::GetForegroundMaskAllocationSpec() const {
  constexpr Size kMaskSize = {32, 32};
  // A row has 32 one-byte pixels, so this alignment makes the stride 64 bytes.
  constexpr int kStrideAlignment = 64;
  if (!IsForegroundMaskSupported()) return UnimplementedError("Foreground mask is not supported on this device");
  ASSIGN_OR_RETURN(const ImageFormat format,
                   ImageFormat::Make(kMaskSize, HalImageFormat(HalPixelFormat::Y8, kStrideAlignment)));
  return AllocationSpec(format, kAllocGpuAccess);
}

}  // namespace rezaz
