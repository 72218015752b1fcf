#include "rezaz/silo/hardware/socs/ruz/controllers/multicam/ruz_pro_multicam_controller.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

using CameraSet = MulticamController::CameraSet;
using Streams = std::vector<HwlStreamInfo>;

constexpr Property<float> kTeleTransition{"vendor.camera.debug.tele_transition_zoom_ratio", 4.84f,
                                          "the zoom ratio at which the tele takes over"};
constexpr Property<int32_t> kForceCameras{
    "vendor.camera.debug.st_force_cameras", 0,
    "bits of the fields of view between which the zoom switches, for logical cameras that have any of them"};
constexpr Property<int32_t> kZoomHistory{"vendor.camera.debug.ftr_params.zoom_history_max", 25,
                                         "requests in which turns of the zoom are counted"};

MulticamControllerParams ChipParams(float tele, const std::vector<ClientPriority>& further_clients) {
  using enum CameraFov;
  using enum ActivationVoteClientId;
  MulticamControllerParams params = {
      .maximum_active_sensor = 2,
      .fov_transition_points_map =
          {
              {kUltrawide, kWide, 0.998f, 0.001f},
              {kUltrawide, kWideVirtual, 2, 0.001f},
              {kUltrawide, kTele, tele, 11},
              {kUltrawide, kTeleVirtual, 2 * tele, 11},
              {kWide, kUltrawide, 0.998f, 0.3f},
              {kWide, kWideVirtual, 2, 0},
              {kWide, kTele, tele, 11},
              {kWide, kTeleVirtual, 2 * tele, 11},
              {kWideVirtual, kUltrawide, 2, 0.3f},
              {kWideVirtual, kWide, 2, 0},
              {kWideVirtual, kTele, tele, 1},
              {kWideVirtual, kTeleVirtual, 2 * tele, 1},
              {kTele, kUltrawide, tele, 2},
              {kTele, kWide, tele, 2.74f},
              {kTele, kWideVirtual, tele, 2.74f},
              {kTele, kTeleVirtual, 2 * tele, 0},
              {kTeleVirtual, kUltrawide, 2 * tele, 2},
              {kTeleVirtual, kWide, 2 * tele, 2},
              {kTeleVirtual, kWideVirtual, 2 * tele, 2},
              {kTeleVirtual, kTele, 2 * tele, 0},
              {kFrontVirtual, kFrontWide, 0.99f, 0},
              {kFrontWide, kFrontVirtual, 0.99f, 0},
          },
      .tele_transition_zoom_ratio = tele,
      .tele_virtual_transition_zoom_ratio = 2 * tele,
      .priority_map = {{kSystemProperty, 0},
                       {kPlatformRestriction, 1},
                       {kThermalThrottling, 2},
                       {kMacroMode, 3},
                       {k3ARestriction, 3},
                       {kDeviceState, 3},
                       {kMulticamContext, 4},
                       {kAdaptiveStream, 5},
                       {kVideoBokeh, 5},
                       {kToggleZoom, 6},
                       {k3A, 7},
                       {kFovTransition, 8},
                       {kFrameworkRequest, 9}},
  };
  params.priority_map.insert(params.priority_map.end(), further_clients.begin(), further_clients.end());
  return params;
}

bool IsStreamAspectRatio(float ratio, const HwlStreamInfo& stream) {
  return stream.height != 0 && std::abs(ratio - static_cast<float>(stream.width) / stream.height) < 0.02f;
}

bool IsOutput(const HwlStreamInfo& stream) { return stream.stream_type == rezaz_api::StreamType::kOutput; }
bool IsVideo(const HwlStreamInfo& stream) { return IsOutput(stream) && IsVideoUseCase(stream.use_case, stream.usage); }
bool IsRawOutput(const HwlStreamInfo& stream) { return IsOutput(stream) && IsRawFormat(stream.format); }

bool IsStreamOf(const CameraId& camera, const HwlStreamInfo& stream) {
  return stream.is_framework_physical_stream && stream.physical_camera_id == NumberOf(camera);
}

bool IsRearTwin(const CameraId& camera) {
  return IsVirtual(camera) && camera.GetModuleSpec().position == CameraPosition::kRear;
}

// Those of which each request may ask for pictures, whichever one leads.
CameraSet FindCamerasWithOwnStreams(const CameraSet& cameras, const CameraMetadata* session, const Streams& streams) {
  CameraSet found;
  if (HasPlaceholderStreams(session, streams)) return found;
  for (const CameraId& camera : cameras) {
    const auto is_own = [&](const HwlStreamInfo& s) { return IsOutput(s) && IsStreamOf(camera, s) && s.group_id < 0; };
    if (std::ranges::any_of(streams, is_own)) found.insert(camera);
  }
  return found;
}

// The twins that would bring nothing to these streams, or that cannot deliver them.
CameraSet FindTwinsUnfitForStreams(const CameraSet& cameras, const CameraSet& with_own_streams,
                                   const Streams& streams) {
  constexpr Size kLargestSmallStream = {1280, 720};
  CameraSet twins, unfit;
  bool twin_has_stream = false, real_has_raw = false, reject_all = false;
  for (const CameraId& real : cameras) {
    if (real.GetModuleSpec() != kWideModule && real.GetModuleSpec() != kTeleModule) continue;
    const auto twin = std::ranges::find_if(
        cameras, [&](const CameraId& camera) { return IsVirtual(camera) && AreSiblings(camera, real); });
    if (twin == cameras.end()) continue;
    twins.insert(*twin);
    bool twin_raw_4x3 = false, real_raw_16x9 = false;
    for (const HwlStreamInfo& stream : streams) {
      twin_has_stream |= IsStreamOf(*twin, stream);
      if (!IsRawFormat(stream.format)) continue;
      if (!stream.is_framework_physical_stream &&
          !OffersRaw(*twin->GetCameraCharacteristics(), stream.stream_type, {stream.width, stream.height})) {
        unfit.insert(*twin);
      }
      real_has_raw |= IsStreamOf(real, stream);
      real_raw_16x9 |= IsStreamOf(real, stream) && IsStreamAspectRatio(16.0f / 9, stream);
      twin_raw_4x3 |= IsStreamOf(*twin, stream) && IsStreamAspectRatio(4.0f / 3, stream);
      reject_all |= IsStreamOf(*twin, stream) && IsStreamAspectRatio(16.0f / 9, stream);
    }
    reject_all |= twin_raw_4x3 && real_raw_16x9;
    // They share a sensor, which the real one needs whenever the twin could lead.
    if (with_own_streams.contains(real) && !with_own_streams.contains(*twin)) unfit.insert(*twin);
  }
  const bool large_stream = std::ranges::any_of(streams, [&](const HwlStreamInfo& stream) {
    return stream.width > kLargestSmallStream.width || stream.height > kLargestSmallStream.height;
  });
  return reject_all || (!twin_has_stream && (real_has_raw || !large_stream)) ? twins : unfit;
}

// Those that take the place of their real camera, as they need its sensor for pictures of their own with each request;
// the next wider camera leads where they can't. But RAW pictures of the logical camera are always the real one's.
CameraSet FindTwinsInPlaceOfRealOnes(const CameraSet& with_own_streams, const CameraSet& unfit_twins,
                                     const Streams& streams) {
  CameraSet twins;
  const auto is_logical_raw = [](const HwlStreamInfo& s) { return IsRawOutput(s) && !s.is_framework_physical_stream; };
  if (std::ranges::any_of(streams, is_logical_raw)) return twins;
  for (const CameraId& twin : with_own_streams) {
    if (!IsRearTwin(twin) || unfit_twins.contains(twin)) continue;
    const auto needs_sensor = [&](const CameraId& real) { return AreSiblings(real, twin); };
    if (std::ranges::none_of(with_own_streams, needs_sensor)) twins.insert(twin);
  }
  return twins;
}

// Why the session does without this camera; null when it takes part.
const char* FindObjection(const CameraId& camera, const CameraSet& unfit_twins, const CameraSet& replacing_twins,
                          const CameraMetadata* session, const Streams& streams) {
  const auto any_stream = [&](auto predicate) { return std::ranges::any_of(streams, predicate); };
  if (std::ranges::any_of(replacing_twins, [&](const CameraId& twin) { return AreSiblings(twin, camera); })) {
    return "beside pictures of its virtual twin.";
  }
  if (IsRearTwin(camera) && !replacing_twins.contains(camera)) {
    if (GetAeTargetFpsRange(session).max == 60) return "in session with FPS max target: 60";
    if (!any_stream(IsRawOutput) && any_stream(IsVideo)) {
      return any_stream([](const HwlStreamInfo& s) { return IsVideo(s) && IsStreamAspectRatio(3.0f / 4, s); })
                 ? "in immersive video mode."
                 : "in ZIR video mode with video stream resolution: any max fps: any";
    }
    if (unfit_twins.contains(camera)) return "for the stream configuration.";
    if (any_stream([](const HwlStreamInfo& s) { return s.use_case == rezaz_api::StreamUseCase::kVideoCall; }) ||
        IsSessionSwitchOn(session, rezaz_vendor_tags::kVideoBokehRequest) ||
        IsSessionSwitchOn(session, rezaz_vendor_tags::kVideoTelephony)) {
      return "in a video call.";
    }
  }
  const CameraFov fov = GetCameraFov(camera);
  if (fov != CameraFov::kTele && fov != CameraFov::kTeleVirtual && fov != CameraFov::kWideVirtual) return nullptr;
  if (IsPortraitSceneMode(session)) {
    if (!any_stream([&](const HwlStreamInfo& s) { return IsStreamOf(camera, s); })) return "in portrait mode.";
    LOG(WARNING) << CameraIdToString(camera)
                 << " is not supported in portrait mode, but a stream is configured for it. Therefore this camera is "
                    "kept as a participant, but this is not an officially supported camera configuration.";
  }
  return IsContinuousBokehMode(session) ? "in video bokeh mode." : nullptr;
}

}  // namespace

RuzProMulticamController::RuzProMulticamController(std::shared_ptr<ModelSpecificDataController> model_data,
                                                   const std::vector<ClientPriority>& further_clients)
    : MulticamControllerBase(std::move(model_data), ChipParams(kTeleTransition.Get(), further_clients)),
      tele_transition_zoom_ratio_(kTeleTransition.Get()) {}

CameraSet RuzProMulticamController::GetFovTransitionParticipants(const CameraId& logical_camera,
                                                                 const CameraMetadata* session_params,
                                                                 const Streams& streams,
                                                                 const std::shared_ptr<InternalCameraIdMap>&) {
  const StatusOr<Span<const CameraId>> physical = model_data().GetPhysicalCameraIds(logical_camera);
  if (const uint32_t forced = kForceCameras.Get(); forced != 0) {
    CameraSet cameras;
    for (int32_t fov = 0; fov < static_cast<int32_t>(CameraFov::kUnknown); ++fov) {
      const std::optional<CameraId> camera = GetCameraIdByFov(static_cast<CameraFov>(fov));
      if (!camera || !physical.ok() || (forced >> fov & 1) == 0) continue;
      if (std::ranges::find(*physical, *camera) != physical->end()) cameras.insert(*camera);
    }
    if (!cameras.empty()) return cameras;
    LOG(WARNING) << kForceCameras.name << " names no camera of " << CameraIdToString(logical_camera);
  }
  if (const std::optional<CameraId> only = GetCommonCamera(streams); only && !model_data().IsLogicalCamera(*only)) {
    return {*only};
  }

  CHECK(physical.ok()) << "Could not find logical camera id " << NumberOf(logical_camera);
  CameraSet cameras(physical->begin(), physical->end());
  const CameraSet with_own_streams = FindCamerasWithOwnStreams(cameras, session_params, streams);
  const CameraSet unfit_twins = FindTwinsUnfitForStreams(cameras, with_own_streams, streams);
  const CameraSet replacing_twins = FindTwinsInPlaceOfRealOnes(with_own_streams, unfit_twins, streams);
  absl::erase_if(cameras, [&](const CameraId& camera) {
    const char* const objection = FindObjection(camera, unfit_twins, replacing_twins, session_params, streams);
    if (objection != nullptr) LOG(INFO) << CameraIdToString(camera) << " is not supported " << objection;
    return objection != nullptr;
  });
  return cameras;
}

float RuzProMulticamController::GetSmoothTransitionParam(SmoothTransitionParam param) const {
  switch (param) {
    case SmoothTransitionParam::kTeleRequired: return 8;
    case SmoothTransitionParam::kTeleRequiredAtNight: return 15;
    case SmoothTransitionParam::kTeleTransition:
    case SmoothTransitionParam::kSmoothTransitionZoom: return tele_transition_zoom_ratio_;
    default: LOG(ERROR) << "Undefined behavior for smooth transition param " << static_cast<int32_t>(param); return 0;
  }
}

uint32_t RuzProMulticamController::GetZoomHistoryMax() const { return std::max(kZoomHistory.Get(), 0); }

}  // namespace rezaz
