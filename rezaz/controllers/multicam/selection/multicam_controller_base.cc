#include "rezaz/controllers/multicam/selection/multicam_controller_base.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/multicam/selection/multicam_context.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kActiveModeSwitch{"vendor.camera.debug.support_active_mode_camera_switch", false,
                                           "the strongest stabilisation does not tie the lead to the ultra-wide"};
constexpr Property<bool> kTwoStageProcessing{"vendor.camera.debug.multicam.enable_two_stage_processing", true,
                                             "false: a logical request is split on the caller's thread"};
constexpr Property<bool> k3aVotingInterface{"vendor.camera.debug.multicam.enable_3a_voting_interface", false,
                                            "3A casts votes on cameras instead of naming one"};
constexpr Property<bool> kDeferFenceSignal{"vendor.camera.debug.multicam.defer_fence_signal_enable", false,
                                           "the next logical request is let in some time after a shutter"};
constexpr Property<bool> kDebugLogs{"vendor.camera.debug.st_overwrite_enable_debug_logs", false,
                                    "logs why cameras are chosen"};

constexpr Property<float> kSmoothTransitionParams{
    "persist.vendor.camera.stparams", 0,
    "+ \".wide2tele\" and the like: the zoom at which one camera takes over from the other; + "
    "\".shutoffthreshold_w2t\" and the like: how far beyond it the former still streams; unset: as the product has it"};

// The names follow that of kSmoothTransitionParams and a dot.
constexpr struct {
  ModuleSpec from, to;
  std::string_view switch_point, shutoff_threshold = "";
} kSmoothTransitionParamProperties[] = {
    {kUltrawideModule, kWideModule, "uw2wide", "shutoffthreshold_uw2w"},
    {kWideModule, kUltrawideModule, "wide2uw", "shutoffthreshold_w2uw"},
    {kWideModule, kWideVirtualModule, "wide2virtual"},
    {kWideModule, kTeleModule, "wide2tele", "shutoffthreshold_w2t"},
    {kWideVirtualModule, kWideModule, "virtual2wide"},
    {kTeleModule, kWideModule, "tele2wide", "shutoffthreshold_t2w"},
    {kTeleModule, kTeleVirtualModule, "tele2vtele"},
    {kTeleVirtualModule, kTeleModule, "vtele2tele"},
    {kFrontWideModule, kFrontVirtualModule, "frontwide2frontvirtual"},
    {kFrontVirtualModule, kFrontWideModule, "frontvirtual2frontwide"},
};

template <typename T>
void Override(const Property<T>& property, T& value) {
  value = property.Find().value_or(value);
}

void OverrideTransitionParam(std::string_view name, float& value) {
  if (name.empty()) return;
  const std::string key = StrCat(kSmoothTransitionParams.name, ".", name);
  Override(Property<float>{key, 0, kSmoothTransitionParams.purpose}, value);
}

bool Matches(const std::variant<CameraFov, ModuleSpec>& key, const CameraId& camera) {
  const CameraFov* const fov = std::get_if<CameraFov>(&key);
  return fov != nullptr ? *fov == GetCameraFov(camera) : std::get<ModuleSpec>(key) == camera.GetModuleSpec();
}

std::set<CameraId> ThoseWithStreams(const MulticamController::CameraSet& cameras,
                                    const std::vector<HwlStreamInfo>& streams) {
  std::set<CameraId> kept;
  for (const CameraId& camera : cameras) {
    if (std::ranges::count(streams, NumberOf(camera), &HwlStreamInfo::physical_camera_id) != 0) kept.insert(camera);
  }
  return kept;
}

bool HasMaxResolutionStream(const std::vector<HwlStreamInfo>& streams) {
  return std::ranges::any_of(streams, &HwlStreamInfo::intended_for_max_resolution_mode);
}

SmoothTransitionParam GetSmoothTransitionParamIndex(const MulticamContextParams& params) {
  constexpr uint8_t kNightSceneMode = 102;
  if (GetSessionParameter<uint8_t>(params.session_params, ANDROID_CONTROL_SCENE_MODE) == kNightSceneMode) {
    return SmoothTransitionParam::kTeleRequiredAtNight;
  }
  return HasMaxResolutionStream(params.streams) ? SmoothTransitionParam::kTeleRequiredAtMaxResolution
                                                : SmoothTransitionParam::kTeleRequired;
}

}  // namespace

MulticamControllerBase::MulticamControllerBase(std::shared_ptr<ModelSpecificDataController> model_data,
                                               MulticamControllerParams params)
    : model_data_(std::move(model_data)),
      params_(std::move(params)),
      enable_two_stage_processing_(kTwoStageProcessing.Get()),
      st_overwrite_enable_debug_logs_(kDebugLogs.Get()),
      receiver_limit_(GetReceiverLimit()) {
  Override(kActiveModeSwitch, params_.support_active_mode_camera_switch);
  Override(k3aVotingInterface, params_.enable_3a_voting_interface);
  Override(kDeferFenceSignal, params_.defer_fence_signal_enable);

  IncompatibleCameras incompatible;
  for (const CameraId& camera : model_data_->GetCameraIds()) {
    const StatusOr<Span<const CameraId>> listed = model_data_->GetPhysicalCameraIds(camera);
    CHECK(listed.ok()) << "Failed to get physical camera IDs for logical camera " << NameAndNumber(camera);
    physical_cameras_.insert(listed->begin(), listed->end());
    if (!model_data_->IsLogicalCamera(camera)) physical_cameras_.insert(camera);

    std::vector<CameraId> behind(listed->begin(), listed->end());
    std::ranges::copy(model_data_->GetPublicPhysicalCameraIds(camera).value_or({}), std::back_inserter(behind));
    for (const CameraId& a : behind) {
      for (const CameraId& b : behind) {
        if (a == b || model_data_->ArePhysicalCamerasCompatible(camera, a, b)) continue;
        incompatible[NumberOf(a)].insert(NumberOf(b));
        incompatible[NumberOf(b)].insert(NumberOf(a));
      }
    }
  }
  activation_resolver_ = std::make_shared<MulticamActivationResolver>(params_.priority_map, std::move(incompatible),
                                                                      params_.enable_3a_voting_interface);
}

uint32_t MulticamControllerBase::GetMaxActiveSensorCount() const {
  const std::optional<int32_t> forced = kMaximumActiveSensor.Find();
  const uint32_t wanted = forced && *forced >= 0 ? *forced : params_.maximum_active_sensor;
  return std::min(wanted, receiver_limit_);
}

std::optional<CameraId> MulticamControllerBase::GetCommonCamera(const std::vector<HwlStreamInfo>& streams) const {
  if (streams.empty()) return std::nullopt;
  const uint32_t number = streams.front().physical_camera_id;
  if (std::ranges::count(streams, number, &HwlStreamInfo::physical_camera_id) != std::ssize(streams))
    return std::nullopt;
  const StatusOr<CameraId> camera = model_data_->GetCameraIdFromZchCameraId(number);
  return camera.ok() ? std::optional(*camera) : std::nullopt;
}

MulticamController::CameraSet MulticamControllerBase::GetSnapshotOnlyCameras(
    const CameraId& logical_camera, const std::vector<HwlStreamInfo>& streams) const {
  if (!HasMaxResolutionStream(streams)) return {};
  CameraSet cameras = GetMaxResolutionSnapshotParticipants(logical_camera, streams);
  if (cameras.size() == 1 && *cameras.begin() == GetCommonCamera(streams)) cameras.clear();
  return cameras;
}

MulticamController::CameraSet MulticamControllerBase::GetNonFovTransitionParticipants(
    const CameraId& logical_camera, const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams,
    const std::shared_ptr<InternalCameraIdMap>&) {
  CameraSet cameras = GetSnapshotOnlyCameras(logical_camera, streams);
  if (model_data_->HasExtraParticipants()) cameras.merge(GetExtraParticipants(session_params, streams));
  if (cameras.empty() && GetCommonCamera(streams)) return cameras;
  for (const HwlStreamInfo& stream : streams) {
    const StatusOr<CameraId> camera = model_data_->GetCameraIdFromZchCameraId(stream.physical_camera_id);
    if (stream.is_framework_physical_stream && camera.ok()) cameras.insert(*camera);
  }
  return cameras;
}

SwitchAndOffPoint MulticamControllerBase::GetTransitionPoint(const CameraId& from, const CameraId& to, bool zoom_in,
                                                             ZoomRange range) const {
  const auto& rows = params_.fov_transition_points_map;
  const auto row = std::ranges::find_if(
      rows, [&](const TransitionPoint& point) { return Matches(point.from, from) && Matches(point.to, to); });
  const std::string way = CameraIdToString(from) + " -> " + CameraIdToString(to);
  if (row == rows.end()) LOG(WARNING) << GetName() << " Unexpected transition from " << way;
  TransitionPoint point = row == rows.end() ? TransitionPoint() : *row;
  for (const auto& names : kSmoothTransitionParamProperties) {
    if (names.from != from.GetModuleSpec() || names.to != to.GetModuleSpec()) continue;
    OverrideTransitionParam(names.switch_point, point.switch_point);
    OverrideTransitionParam(names.shutoff_threshold, point.shutoff_threshold);
  }
  if (st_overwrite_enable_debug_logs_) {
    LOG(INFO) << "FOV Transition Setup: " << way << ", switch_point = " << point.switch_point
              << "| shutoff_threshold = " << point.shutoff_threshold;
  }

  const float off_point = point.switch_point + (zoom_in ? point.shutoff_threshold : -point.shutoff_threshold);
  const auto is_in_range = [&](float ratio) { return ratio > 0 && ratio < range.second; };
  const auto describe = [&](std::string_view what, float ratio) {
    return StrCat(what, " point is out of the zoom range for ", way, ". ", what, " point = ", ratio, ". zoom range = [",
                  range.first, ", ", range.second, "]");
  };
  if (!is_in_range(point.switch_point)) LOG(WARNING) << describe("Switch", point.switch_point);
  // The former lead streams on to the end of the range then, as it does from the wide to the tele.
  if (!is_in_range(off_point)) LOG(INFO) << describe("Off", off_point);

  const bool reaches_below_one =
      from.GetModuleSpec().lens_type == LensType::kWide || to.GetModuleSpec().lens_type == LensType::kWide;
  const float lowest = reaches_below_one ? 0.0f : 1.0f;
  return {std::clamp(point.switch_point, lowest, range.second), std::clamp(off_point, lowest, range.second)};
}

FovTransitionPoints MulticamControllerBase::GetFovTransitionPoints(const std::set<CameraId>& participants,
                                                                   ZoomRange zoom_range) const {
  std::vector<CameraId> cameras(participants.begin(), participants.end());
  SortCamerasByFov(cameras).IgnoreError();  // the resolver reports it
  FovTransitionPoints points;
  for (auto wider = cameras.begin(); wider != cameras.end(); ++wider) {
    for (auto narrower = wider + 1; narrower != cameras.end(); ++narrower) {
      CHECK(zoom_range.second > 1.f) << "zoom_range.max = " << zoom_range.second;
      points[{*wider, *narrower}] = GetTransitionPoint(*wider, *narrower, /*zoom_in=*/true, zoom_range);
      points[{*narrower, *wider}] = GetTransitionPoint(*narrower, *wider, /*zoom_in=*/false, zoom_range);
    }
  }
  return points;
}

StatusOr<std::unique_ptr<MulticamContext>> MulticamControllerBase::CreateContext(const MulticamContextParams& params) {
  const CameraId& logical = params.logical_camera_id;
  const std::vector<HwlStreamInfo>& streams = params.streams;
  PlatformSpecificParams platform = {
      .activation_resolver = activation_resolver_,
      .fov_transition_participants =
          ThoseWithStreams(GetFovTransitionParticipants(logical, params.session_params, streams, nullptr), streams),
      .non_fov_transition_participants =
          ThoseWithStreams(GetNonFovTransitionParticipants(logical, params.session_params, streams, nullptr), streams),
      .max_resolution_snapshot_participants = ThoseWithStreams(GetSnapshotOnlyCameras(logical, streams), streams),
      .smooth_transition_zoom_ratio = GetSmoothTransitionParam(GetSmoothTransitionParamIndex(params)),
      .tele_transition_zoom_ratio = params_.tele_transition_zoom_ratio,
      .tele_virtual_transition_zoom_ratio = params_.tele_virtual_transition_zoom_ratio,
      .zoom_history_max = GetZoomHistoryMax(),
      .support_active_mode_camera_switch = params_.support_active_mode_camera_switch,
      .enable_3a_voting_interface = params_.enable_3a_voting_interface,
      .scene_mode_3a_overwrite_check = params_.scene_mode_3a_overwrite_check,
      .enable_debug_logs = st_overwrite_enable_debug_logs_,
      .platform_votes = {.max_active_cameras = GetMaxActiveSensorCount(),
                         .front_runs_several_cameras = model_data_->FrontRunsSeveralCameras()},
      .on_destruction = [this, logical] {
        MutexLock lock(mutex_);
        camera_model_maps_.erase(logical);
      }};
  const Range<float> zoom = logical.GetCameraCharacteristics()->control.zoom_ratio_range;
  platform.fov_transition_points_map =
      GetFovTransitionPoints(platform.fov_transition_participants, {zoom.min, zoom.max});
  for (const auto& [feature, leads] : params_.thermal_throttle_zoom_ranges) {
    for (const auto& [module, range] : leads) {
      for (const CameraId& camera : platform.non_fov_transition_participants) {
        if (camera.GetModuleSpec() != module) continue;
        platform.platform_votes.thermal_throttle_zoom_ranges[feature].emplace_back(NumberOf(camera), range);
      }
    }
  }
  LOG(INFO) << "Multicam 3A voting interface enabled: " << params_.enable_3a_voting_interface;

  // Feature nodes may have voted after the last context went. Votes from the making of this session's own nodes, which
  // comes before its context, go with them.
  activation_resolver_->RemoveLogicalCamera(logical);
  ASSIGN_OR_RETURN(std::unique_ptr<MulticamContext> context, MulticamContext::Create(params, std::move(platform)));
  MutexLock lock(mutex_);
  if (params.camera_model_map != nullptr) camera_model_maps_[logical] = params.camera_model_map;
  return context;
}

Status MulticamControllerBase::SetActivationVote(const ActivationVote& vote) {
  ASSIGN_OR_RETURN(const CameraId physical, model_data_->GetCameraIdFromZchCameraId(vote.camera_id));
  for (const CameraId& camera : model_data_->GetCameraIds()) {
    if (model_data_->IsPhysicalCameraOf(camera, physical)) return SetActivationVotes({&vote, 1}, camera, false);
  }
  return NotFoundErrorBuilder() << "Unable to find logical camera id for physical camera id " << vote.camera_id;
}

Status MulticamControllerBase::SetActivationVotes(Span<const ActivationVote> votes, const CameraId& logical_camera,
                                                  bool check_latest_lead) {
  return activation_resolver_->SetActivationVotes(votes, logical_camera, check_latest_lead);
}

void MulticamControllerBase::RemoveClientVotes(ActivationVoteClientId client) {
  for (const CameraId& camera : model_data_->GetCameraIds()) {
    if (camera.GetModuleSpec().position == CameraPosition::kRear) {
      return activation_resolver_->RemoveClientVotes(camera, client);
    }
  }
}

CameraFov MulticamControllerBase::GetCameraFov(uint32_t camera_number) const {
  const auto camera = std::ranges::find(physical_cameras_, camera_number, NumberOf);
  CHECK(camera != physical_cameras_.end()) << "Camera " << camera_number << " is not found in the camera_id to fov map";
  return rezaz::GetCameraFov(*camera);
}

std::optional<CameraId> MulticamControllerBase::GetCameraIdByFov(CameraFov fov) const {
  for (const CameraId& camera : physical_cameras_) {
    if (rezaz::GetCameraFov(camera) == fov) return camera;
  }
  return std::nullopt;
}

std::shared_ptr<const CameraModelMap> MulticamControllerBase::GetCameraModelMap(const CameraId& logical_camera) const {
  MutexLock lock(mutex_);
  if (const auto found = camera_model_maps_.find(logical_camera); found != camera_model_maps_.end())
    return found->second;
  LOG(WARNING) << "Can't find camera model map for camera id " << NumberOf(logical_camera);
  return nullptr;
}

StatusOr<uint32_t> MulticamControllerBase::GetSessionIndex(const CameraId& camera) const {
  MutexLock lock(mutex_);
  if (const auto found = opened_cameras_.find(camera); found != opened_cameras_.end()) return found->second;
  return NotFoundErrorBuilder() << CameraIdToString(camera) << " is not opened";
}

void MulticamControllerBase::SetPerformanceAnalyzer(const CameraId& logical_camera, CpaHandle analyzer) {
  activation_resolver_->SetPerformanceAnalyzer(logical_camera, analyzer);
}

void MulticamControllerBase::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  MutexLock lock(mutex_);
  opened_cameras_.try_emplace(camera, opened_cameras_.size() + 1);
}

void MulticamControllerBase::NotifyCaptureSessionClose(const CameraId& camera) {
  MutexLock lock(mutex_);
  opened_cameras_.erase(camera);
}

}  // namespace rezaz
