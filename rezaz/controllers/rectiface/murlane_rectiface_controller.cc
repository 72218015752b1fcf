/*
 * Creates the contexts that rectify and stabilise a camera's frames with two library nodes. The
 * constructor prepares both node types and asks a temporary node for the two crop ratios, which
 * every later context reuses. CreateContext describes the camera first, then finds or makes the
 * session for its side of the phone under the controller's mutex and adds the camera to it under
 * the session's. The session's nodes are built by the initialization task that starts when a
 * session is made, unless rectification is bypassed.
 */
#include "rezaz/controllers/rectiface/murlane_rectiface_controller.h"

#include <array>
#include <limits>
#include <string_view>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/eis/camera_fov_records.h"
#include "rezaz/controllers/rectiface/murlane_rectiface_context.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

constexpr MurNodeType kRectifaceNodeType = MurNodeType::kRectifaceNode;
constexpr MurNodeType kEisNodeType = MurNodeType::kEisNode;

constexpr Property<bool> kPhotoTele{"vendor.camera.debug.eis.enable_photo_tele", true,
                                    "photos of the tele camera are stabilised"};
constexpr Property<bool> kForceTeleEis{"vendor.camera.debug.force_rectiface_tele_eis_on", false,
                                       "the tele camera is stabilised whatever the session says"};
constexpr Property<float> kTeleMinCrop{"vendor.camera.debug.eis.tele_rm_itsc_min_crop", 0.8066667f,
                                       "the least share of its input to which the tele's image pipe crops; 0: any"};
constexpr Property<bool> kMulticamSync{"vendor.camera.debug.force_rectiface_multicam_sync_on", true,
                                       "rectification of a camera knows what its companion sees"};
constexpr Property<bool> kNoLookahead{"persist.vendor.camera.debug.force_nonlookahead_eis", false,
                                      "previews are stabilised whatever the requests say"};
constexpr Property<bool> kImageHomography{"persist.vendor.camera.liverf.fluxscope.use_image_homography", true,
                                          "false: the switch between cameras follows their calibration alone"};
constexpr Property<int32_t> kHomographyDamping{
    "persist.vendor.camera.liverf.fluxscope.use_image_homography.default_damping", 0,
    "how slowly the switch between cameras follows the images"};
constexpr Property<bool> kFluxscope{"persist.vendor.camera.liverf.fluxscope", false,
                                    "the switch between cameras is blended; unset: as the session wants it"};
constexpr Property<bool> kFollowSubject{"persist.vendor.camera.eis.roi_tracking", true,
                                        "stabilisation keeps a tracked subject in place"};

constexpr char kDebugDirectory[] = "/data/vendor/camera/photo_eis";
// QueryEisCropRatio and MakeEisNode both set this and the next two names, to the same values, so
// the margin that is queried belongs to the configuration that later runs.
constexpr char kFrameDelay[] = "vendor.debug.camera.eis.framedelay";
constexpr char kIs4kVideo[] = "is_4k_video";
constexpr char kUltraHold[] = "persist.vendor.camera.eis.ultrahold";

constexpr float kDefaultCropRatio = 0.075f;

// The crop query, Initialize and AddCamera all decide through this one test, which keeps the crop
// ratio, the node's settings and the session's request consistent with one another.
bool StabilisesTelePhotos(bool is_first_party) { return is_first_party && kPhotoTele.Get() && IsPro(kChipRevision); }

// Sets up a short-lived node much as MakeEisNode does and reads the margin back from it. The
// properties must be set before ReceiveData, since the answer is for the node as configured. The
// first step that fails ends the query with its status.
StatusOr<float> QueryEisCropRatio(bool is_first_party) {
  MurNodeWrapper node(kEisNodeType);
  RETURN_IF_ERROR(node.UpdateSystemProperties());
  RETURN_IF_ERROR(node.SetProperty(kFrameDelay, uint32_t{0}));
  RETURN_IF_ERROR(node.SetProperty(kIs4kVideo, false));
  if (StabilisesTelePhotos(is_first_party)) RETURN_IF_ERROR(SetTeleStabilization(true, node));
  RETURN_IF_ERROR(node.SetProperty(kUltraHold, false));
  float ratio = 0;
  RETURN_IF_ERROR(node.ReceiveData(mur_tags::kEisCropMargin, /*frame=*/0, &ratio));
  return ratio;
}

// Turns every failure of the query into a warning and the default, so the constructor always ends
// up with a ratio to store.
float GetEisCropRatioOrDefault(bool is_first_party) {
  const StatusOr<float> ratio = QueryEisCropRatio(is_first_party);
  if (ratio.ok()) return *ratio;
  LOG(WARNING) << "Failed to query " << (is_first_party ? "1P" : "3P") << " EIS cropping ratio: " << ratio.status();
  return kDefaultCropRatio;
}

StatusOr<std::unique_ptr<MurNodeWrapper>> MakeRectifaceNode(const RectifaceContextOptions& options) {
  auto node = std::make_unique<MurNodeWrapper>(kRectifaceNodeType);
  RETURN_IF_ERROR(node->UpdateSystemProperties());
  // Find() tells an unset property from one set to false. Unset with fluxscope_enabled true gives
  // true; set to false gives false whatever the session wants.
  RETURN_IF_ERROR(
      node->SetProperty(std::string(kFluxscope.name), kFluxscope.Find().value_or(options.fluxscope_enabled)));
  RETURN_IF_ERROR(node->SetProperty(std::string(kImageHomography.name), kImageHomography.Get()));
  RETURN_IF_ERROR(node->SetProperty(std::string(kHomographyDamping.name), kHomographyDamping.Get()));
  node->SetupFrameDimension(std::array{ToPortDimension("frame_in", options.input_frame_size)});
  return node;
}

// What is only a default gives way to the phone's own setting.
StatusOr<std::unique_ptr<MurNodeWrapper>> MakeEisNode(const RectifaceContextOptions& options, bool photo_tele) {
  auto node = std::make_unique<MurNodeWrapper>(kEisNodeType);
  RETURN_IF_ERROR(node->UpdateSystemProperties());
  const int32_t mesh_size[] = {options.mesh_size.width, options.mesh_size.height};
  RETURN_IF_ERROR(node->SetProperty("mesh_size", MetadataType::Int32, std::size(mesh_size), mesh_size));
  if (kEisDebug.Get()) {
    constexpr std::string_view kPath = kDebugDirectory;
    RETURN_IF_ERROR(node->SetProperty("debug_path", MetadataType::Byte, kPath.size(), kPath.data()));
    // Without the directory the node is still usable, so this failure is only logged, whereas a
    // refused property ends the creation of the node.
    if (const Status status = RecursivelyCreateDir(DevicePath(kPath)); !status.ok()) {
      LOG(ERROR) << "MurlaneRectifaceCoreProcessor failed to create debug path property " << kPath << ". " << status;
    }
  }
  RETURN_IF_ERROR(node->SetProperty(kFrameDelay, uint32_t{0}));
  RETURN_IF_ERROR(node->UpdateSystemProperty("persist.vendor.camera.eis.fluxscope", true));
  RETURN_IF_ERROR(node->UpdateSystemProperty("persist.vendor.camera.eis.zoomeis", true));
  RETURN_IF_ERROR(node->SetProperty("vendor.camera.debug.fovc_mode", uint32_t{2}));
  RETURN_IF_ERROR(node->SetProperty(kIs4kVideo, false));
  if (photo_tele) RETURN_IF_ERROR(SetTeleStabilization(true, *node));
  RETURN_IF_ERROR(node->SetProperty(kUltraHold, false));
  // The mode is 1 only for a session that stabilises and has no tele photos to stabilise;
  // is_rectiface_only or photo_tele alone makes it 0.
  const bool holds_still = !options.is_rectiface_only && !photo_tele;
  RETURN_IF_ERROR(node->SetProperty("persist.vendor.camera.eis.stabmode", uint32_t{holds_still}));
  RETURN_IF_ERROR(node->SetProperty(std::string(kFollowSubject.name), kFollowSubject.Get()));
  node->SetupFrameDimension(std::array{ToPortDimension("frame_in", options.input_frame_size)});
  return node;
}

// Builds both nodes before taking the session's mutex, so the lock covers only the moves, and a
// failure of either node leaves the session as it was. The nodes and photo_tele_active appear
// together to whoever holds the mutex.
Status Initialize(const RectifaceContextOptions& options, RectifaceSession& session) {
  const bool photo_tele = StabilisesTelePhotos(options.is_first_party);
  // Only reports the conflict: the options stay unchanged, and photo_tele is what the EIS node and
  // the session are given.
  if (options.is_rectiface_only && photo_tele) {
    LOG(INFO) << "is_rectiface_only is overridden due to other conditions. Requested: 1 Actual: 0";
  }
  ASSIGN_OR_RETURN(auto rectiface_node, MakeRectifaceNode(options));
  ASSIGN_OR_RETURN(auto eis_node, MakeEisNode(options, photo_tele));
  const MutexLock lock(session.mutex);
  session.rectiface_node = std::move(rectiface_node);
  session.eis_node = std::move(eis_node);
  session.photo_tele_active = photo_tele;
  return OkStatus();
}

StatusOr<RectifaceCamera> DescribeCamera(const RectifaceContextOptions& options, float crop_ratio) {
  const ModuleSpec& module = options.camera_id.GetModuleSpec();
  // Every position other than the rear counts as front here, and so gets the front lens facing
  // below.
  const bool is_front = module.position != CameraPosition::kRear;
  // A ratio of 0.5 or more is fatal rather than returned as a status. The fallback of 0.075
  // passes.
  CHECK_LT(crop_ratio, 0.5f);
  // The camera starts out with a mesh made from the crop ratio alone, so one exists before its
  // first frame has been processed.
  auto first_mesh = std::make_shared<WarpMesh>(options.mesh_size, MakeUncroppingMesh(options.mesh_size, crop_ratio));
  RectifaceCamera camera = {.id = options.camera_id,
                            .logical_id = options.logical_camera_id,
                            .library_id = AmurControllerUtils::ToMurlaneCameraId(module),
                            .rectifying_library_id = GetFovRecordId(module),
                            .crop_ratio = crop_ratio,
                            .is_first_party = options.is_first_party,
                            .position_scale = options.lens_position_scale,
                            .mesh = std::move(first_mesh)};
  RETURN_IF_ERROR(AmurControllerUtils::InitStaticPropertyData(module,
                                                              {.input_frame_size = options.input_frame_size,
                                                               .active_array_size = options.active_array_size,
                                                               .crop = options.sensor_mode_crop,
                                                               .binning_factor = options.binning_factor,
                                                               .gyro_mapping = options.gyro_mapping,
                                                               .focal_length_mm = options.focal_length_mm,
                                                               .sensor_width_mm = options.sensor_width_mm},
                                                              &camera.properties));
  camera.properties.lens_facing = is_front ? ANDROID_LENS_FACING_FRONT : ANDROID_LENS_FACING_BACK;
  // A virtual front camera keeps the default lens_distortion; for the others it is looked up from
  // the options.
  if (is_front && module.instance == SensorInstance::kVirtual) return camera;
  camera.lens_distortion = AmurControllerUtils::FindLensDistortion(options.lens_distortion);
  return camera;
}

}  // namespace

// Each node type gets its static properties before InitStatic, and both types are ready before the
// crop queries below create a node. A failure in the loop is fatal, while a failed query falls
// back to the default ratio. The bypass skips neither.
MurlaneRectifaceController::MurlaneRectifaceController(const Settings& settings)
    : settings_(settings), is_bypassed_(NodeBypassSettings::FromProperties().bypass_rectiface) {
  for (const MurNodeType type : {kRectifaceNodeType, kEisNodeType}) {
    CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(type), OkStatus());
    CHECK_EQ(MurNodeWrapper::InitStatic(type), OkStatus());
  }
  crop_ratio_ = GetEisCropRatioOrDefault(/*is_first_party=*/false);
  first_party_crop_ratio_ = GetEisCropRatioOrDefault(/*is_first_party=*/true);
}

// Yields a range only for the virtual tele camera on the rear, and only when enabled. With the
// property's default that is 0.8066667 to infinity, a lower bound alone; a property of 0 gives no
// range, like any other camera.
std::optional<std::pair<float, float>> MurlaneRectifaceController::GetTeleMinCropRange(const CameraId& camera,
                                                                                       bool enable) const {
  const ModuleSpec& module = camera.GetModuleSpec();
  const bool is_virtual_tele = module.position == CameraPosition::kRear && module.lens_type == LensType::kTele &&
                               module.instance == SensorInstance::kVirtual;
  const float least = enable && is_virtual_tele ? kTeleMinCrop.Get() : 0;
  if (least == 0) return std::nullopt;
  return std::pair(least, std::numeric_limits<float>::infinity());
}

StatusOr<std::unique_ptr<RectifaceContext>> MurlaneRectifaceController::CreateContext(
    const RectifaceContextOptions& options) {
  if (options.mesh_size.width < 2 || options.mesh_size.height < 2) {
    return InvalidArgumentErrorBuilder() << "A mesh has at least 2 x 2 vertices, not " << options.mesh_size;
  }
  // Done before the lock is taken and before a session is looked up, so a camera that cannot be
  // described leaves no trace in the controller.
  ASSIGN_OR_RETURN(RectifaceCamera camera, DescribeCamera(options, GetEisCropRatio(options.is_first_party)));
  const MutexLock lock(mutex_);
  std::shared_ptr<RectifaceSession> session = GetOrMakeSession(options);
  AddCamera(options, std::move(camera), *session);
  // The context takes over this reference to the session. The controller keeps only a weak one, so
  // the contexts decide how long the session lives.
  return std::make_unique<MurlaneRectifaceContext>(std::move(session), NumberOf(options.camera_id));
}

// Cameras at the same position share a session for as long as somebody holds it. Once the last
// holder is gone, lock() returns null and the next camera gets a new session with new nodes. The
// options of the camera that comes first shape the session and its nodes; later ones contribute
// only what AddCamera stores.
std::shared_ptr<RectifaceSession> MurlaneRectifaceController::GetOrMakeSession(const RectifaceContextOptions& options) {
  std::weak_ptr<RectifaceSession>& known = sessions_[options.camera_id.GetModuleSpec().position];
  if (std::shared_ptr<RectifaceSession> session = known.lock()) return session;
  const auto session = std::make_shared<RectifaceSession>(options, kEnableRoiTrackingLog.Get(), kMulticamSync.Get(),
                                                          kNoLookahead.Get(), kSupportSpecificStreamAspectRatio.Get());
  if (!is_bypassed_) {
    // The options are copied because the task may run after the caller's are gone. The session
    // goes in as a plain pointer, since a shared one held by its own task could keep it alive; the
    // session must therefore outlive the task.
    session->initialization.Start([options, session = session.get()] { return Initialize(options, *session); });
  }
  known = session;
  return session;
}

void MurlaneRectifaceController::AddCamera(const RectifaceContextOptions& options, RectifaceCamera camera,
                                           RectifaceSession& session) const {
  const ModuleSpec& module = options.camera_id.GetModuleSpec();
  const MutexLock lock(session.mutex);
  // A camera added again replaces its earlier entry, with its mesh back at the first one.
  session.cameras.insert_or_assign(NumberOf(options.camera_id), std::move(camera));
  const bool is_rear_tele = module.position == CameraPosition::kRear && module.lens_type == LensType::kTele;
  // The flag is only ever raised here: a tele camera that asks for stabilisation sets it for the
  // whole session, and cameras added later do not clear it.
  if (is_rear_tele && StabilisesTelePhotos(options.is_first_party) && (kForceTeleEis.Get() || options.tele_eis)) {
    session.photo_tele_requested = true;
  }
  // How the cameras map to one another matters only to a logical camera, and is known only there.
  if (settings_.camera_data_enabled && options.num_cameras > 1) {
    // Unlike the camera's entry above, a record that exists already is kept, so the first camera
    // with a given record id determines its sensor width and focal length.
    session.fov_records.try_emplace(
        GetFovRecordId(module),
        CameraFovRecord{.sensor_width_mm = options.sensor_width_mm, .focal_length_mm = options.focal_length_mm});
    session.multicam_controller = options.multicam_controller;
  }
}

}  // namespace rezaz
