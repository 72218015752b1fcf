/*
 * Splits a logical request into one request per camera turn and the expectation by which the
 * results are merged. Check comes first: it translates and sorts the stream ids, settles the
 * settings and fills in what the choice of cameras goes by. Split then chooses the cameras, has
 * the turns planned, builds the settings of each and shares out the streams. The latest settings,
 * the last decision and the stabiliser countdowns carry over from one request to the next, so
 * requests have to pass through in order. There is no lock here; the caller has to provide one.
 */
#include "rezaz/core/multicam/coordinator/request_splitter.h"

#include <cmath>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/physical_settings.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kOisSuppressionCamera{"vendor.camera.debug.multicam.ois_suppression.camera_id", -1,
                                                  "the only new lead for which the stabilisers pause; -1: any"};
constexpr Property<int32_t> kOisSuppressionFrames{"vendor.camera.debug.multicam.ois_suppression_frame_count", 0,
                                                  "requests for which the optical stabilisers pause after a new lead"};

constexpr uint32_t kWorstThermalSeverity = 3;

// The framework goes by the session too: one such stream lets every group deliver several images.
bool AllowsSeveralStreamsOfAGroup(const GraphConfiguration& configuration) {
  return std::ranges::any_of(configuration.streams(), [](const auto& entry) {
    return entry.second.group_id >= 0 && entry.second.concurrent_multi_resolution;
  });
}

// The adaptive stream wants the pictures of the wide and the ultra-wide side by side.
bool IsWideAndUltrawidePair(const RequestPlan& plan, const CameraMetadata& settings) {
  // In terms of LensType the wide is kNormal and the ultra-wide kWide, and both must be rear
  // modules. With a single follower, the last turn is taken for it.
  const auto has_lens = [](const CameraTurn& turn, LensType lens) {
    const ModuleSpec& module = turn.camera.GetModuleSpec();
    return module.position == CameraPosition::kRear && module.lens_type == lens;
  };
  return GetAdaptiveStreamRequest(settings) == 1 && plan.lead().state.num_followers == 1 &&
         has_lens(plan.lead(), LensType::kNormal) && has_lens(plan.turns.back(), LensType::kWide);
}

}  // namespace

// The scheduler is set up from context_ and not from the parameter, which is empty after the move.
// This relies on context_ being declared before scheduler_.
RequestSplitter::RequestSplitter(const LogicalCamera& logical, const GraphConfiguration& configuration,
                                 const InternalStreamManager& streams, std::unique_ptr<MulticamContext> context,
                                 ZoomCurveSampler* zoom_curve_sampler, uint32_t session_index)
    : logical_(logical),
      configuration_(configuration),
      streams_(streams),
      context_(std::move(context)),
      zoom_curve_sampler_(zoom_curve_sampler),
      ois_suppression_camera_id_(kOisSuppressionCamera.Get()),
      ois_suppression_frame_count_(kOisSuppressionFrames.Get()),
      concurrent_multi_resolution_enabled_(AllowsSeveralStreamsOfAGroup(configuration)),
      scheduler_(logical, context_->fov_transition_participants(), session_index) {
  if (concurrent_multi_resolution_enabled_) LOG(INFO) << "Concurrent Multi resolution stream enabled";
  const std::set<CameraId>& configured = configuration.camera_ids();
  // A decision to fall back on if the very first choice fails: the default camera alone, or the
  // first configured one if the session lacks the default. The session must therefore have at
  // least one camera.
  const uint32_t first_lead =
      NumberOf(configured.contains(logical.default_camera()) ? logical.default_camera() : *configured.begin());
  last_decision_ = {.lead_camera_id = first_lead, .active_cameras = {{first_lead, {}}}};
}

StatusOr<CheckedRequest> RequestSplitter::Check(GraphRequestParam param, uint64_t device_state) {
  // A request without settings repeats the latest ones, so it is refused only while none have been
  // given yet.
  if (param.request_settings == nullptr && latest_request_settings_ == nullptr) {
    return InvalidArgumentError("input request_settings is nullptr!");
  }
  CheckedRequest request = {realtime_request_count_, std::move(param)};
  RETURN_IF_ERROR(CheckStreams(request));
  // Counted only after the streams are accepted, so a refused request leaves no gap: if the one
  // with index 7 fails, the next gets 7 again. The latest settings are not touched by a refused
  // request either.
  ++realtime_request_count_;
  SettleSettings(request);
  request.selection.framework_request_id = request.param.frame_number;
  // Severities above 3 count as 3, while 2 stays 2.
  request.selection.thermal_severity =
      std::min(static_cast<uint32_t>(request.param.throttling_state.severity), kWorstThermalSeverity);
  request.selection.device_state = device_state;
  return request;
}

// Puts the ids that the graph was built with in place of the current ones and sorts each stream
// into one of three kinds. A logical stream must have an internal stream on at least one camera, a
// stream of a group settles the group of the request, and any other names its camera as requested.
Status RequestSplitter::CheckStreams(CheckedRequest& request) const {
  for (const int32_t current_id : std::exchange(request.param.requested_output_streams, {})) {
    ASSIGN_OR_RETURN(const int32_t id, streams_.GetOriginalStreamId(current_id));
    request.param.requested_output_streams.insert(id);
    const StreamInfo* const physical = configuration_.FindStream(id);
    if (physical == nullptr) {
      const auto serves = [&](const CameraId& camera) { return streams_.FindInternalStream(id, camera).ok(); };
      if (std::ranges::none_of(configuration_.camera_ids(), serves))
        return NotFoundErrorBuilder() << "Can't find stream " << id;
    } else if (physical->group_id >= 0) {
      std::optional<int32_t>& group = request.selection.requested_stream_group_id;
      // The first grouped stream sets the group and the rest must agree: two streams of group 2
      // pass, one of group 2 with one of group 5 fails.
      if (group.value_or(physical->group_id) != physical->group_id) {
        return InvalidArgumentErrorBuilder()
               << "Cannot support multiple stream groups per request currently, existing group: " << *group
               << ", new group: " << physical->group_id;
      }
      // The cameras of grouped streams are not noted as requested, since RemapStreamGroups may
      // fill the lead's stream instead.
      group = physical->group_id;
    } else if (!context_->ContainsStream(id)) {
      request.selection.requested_physical_cameras.insert(physical->camera_id);
    }
  }
  return OkStatus();
}

void RequestSplitter::SettleSettings(CheckedRequest& request) {
  // The application's settings are kept as they came and all changes go to a copy. A later request
  // without settings thus starts from them and not from values settled for this one.
  if (request.param.request_settings != nullptr) latest_request_settings_ = request.param.request_settings;
  const std::shared_ptr<CameraMetadata> settings = CopyOf(*latest_request_settings_);
  const Size array = logical_.ModelOf(logical_.default_camera()).size();
  if (!GetCropRegion(*settings).ok()) SetCropRegion({0, 0, array.width, array.height}, *settings);
  // NAN stands in for a missing ratio, so missing, infinite and NaN ratios are treated alike, and
  // none of them reaches the choice of cameras.
  if (!std::isfinite(settings->GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO).value_or(NAN))) {
    settings->Erase(ANDROID_CONTROL_ZOOM_RATIO);
  }
  // Comes before the ratio is read below, so that any change the sampler makes to the settings
  // counts.
  if (zoom_curve_sampler_ != nullptr) {
    request.selection.original_zoom_ratio = zoom_curve_sampler_->SampleZoomRatio(request.index, *settings);
  }
  if (const std::optional<float> zoom_ratio = settings->GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO)) {
    request.selection.zoom_ratio = *zoom_ratio;
  } else {
    LOG_EVERY_N_SEC(INFO, 5) << "Capture request don't have value in ANDROID_CONTROL_ZOOM_RATIO";
    const Rect crop = *GetCropRegion(*settings);
    // Without a ratio the crop tells the zoom: a crop of half the array's width and height is a
    // ratio of 2.
    request.selection.zoom_ratio = ComputeZoomRatio(array, {crop.width(), crop.height()});
  }
  request.selection.metadata = settings;
}

// A choice that fails, or that falls on a camera without a subgraph, leaves the cameras as they are.
MulticamConsolidatedResult RequestSplitter::ChooseCameras(const MulticamContextRequest& selection) {
  const auto is_missing = [&](const auto& entry) {
    return std::ranges::count(configuration_.camera_ids(), entry.first, NumberOf) == 0;
  };
  StatusOr<MulticamConsolidatedResult> decision = context_->ProcessRequest(selection);
  // Cameras that the session lacks are dropped before the lead is looked up. Losing a follower
  // this way keeps the decision valid; losing the lead does not.
  if (decision.ok()) std::erase_if(decision->active_cameras, is_missing);
  if (decision.ok() && decision->active_cameras.contains(decision->lead_camera_id)) return last_decision_ = *decision;

  LOG_EVERY_N_SEC(WARNING, 5) << "No cameras could be chosen for frame " << selection.framework_request_id << ": "
                              << (decision.ok() ? NotFoundError("the lead has no stream") : decision.status());
  // The cameras are those of the last good decision, but the frame and the zoom must be those of
  // this request.
  last_decision_.framework_request_id = selection.framework_request_id;
  last_decision_.zoom_ratio = selection.zoom_ratio;
  return last_decision_;
}

// Whichever stream of a group the application names, the lead's is filled.
std::set<int32_t> RequestSplitter::RemapStreamGroups(const CheckedRequest& request, const RequestPlan& plan) const {
  std::set<int32_t> ids(request.param.requested_output_streams.begin(), request.param.requested_output_streams.end());
  const std::optional<int32_t> group = request.selection.requested_stream_group_id;
  if (!group) return ids;
  const bool paired = IsWideAndUltrawidePair(plan, *request.selection.metadata);
  std::set<int32_t> of_lead, of_follower, of_group;
  for (const auto& [id, stream] : configuration_.streams()) {
    // Input streams may share the group, but they are nothing to be filled.
    if (stream.group_id != *group || stream.stream_type == rezaz_api::StreamType::kInput) continue;
    of_group.insert(id);
    if (stream.camera_id == plan.lead().camera) of_lead.insert(id);
    if (paired && concurrent_multi_resolution_enabled_ && stream.camera_id == plan.turns.back().camera)
      of_follower.insert(id);
  }
  // Say the lead has stream 10 of the group and another camera has 20. A request for 20 loses it
  // and gets 10 instead; a request for 10 stays as it is. If the lead has no stream in the group,
  // the ids stay as named, and ShareOutStreams finds out whether they can be served.
  if (!of_lead.empty() &&
      std::erase_if(ids, [&](int32_t id) { return of_group.contains(id) && !of_lead.contains(id); }) != 0) {
    ids.insert(*of_lead.begin());
  }
  // Filled only for a side-by-side pair, this adds the follower's streams even if the application
  // did not name them or the step above has just removed them.
  ids.merge(of_follower);
  return ids;
}

// Gives each stream to the request of its camera, or lists it as unserved. A stream that the
// configuration does not know is a logical one and goes to the lead under the id of its internal
// stream.
void RequestSplitter::ShareOutStreams(const std::set<int32_t>& streams, SplitRequest& split) const {
  ResultMerger::Expectation& expectation = split.expectation;
  for (const int32_t id : streams) {
    const StreamInfo* const physical = configuration_.FindStream(id);
    const CameraId& camera = physical != nullptr ? physical->camera_id : split.plan.lead().camera;
    // Noted before it is clear whether the stream can be served, because Split goes by it when it
    // decides whose results are awaited.
    if (physical != nullptr) expectation.metadata.requested_cameras.insert(camera);
    const StatusOr<int32_t> own_id =
        physical != nullptr ? StatusOr<int32_t>(id) : streams_.FindInternalStream(id, camera);
    const auto turn = std::ranges::find(split.plan.turns, camera, &CameraTurn::camera);
    // Unserved are streams without an internal counterpart, of a camera that has no turn, does not
    // stream now or is merely kept on, and those that the context holds itself.
    if (!own_id.ok() || turn == split.plan.turns.end() || !turn->streams() || turn->activity.is_always_on_only() ||
        context_->ContainsStream(id)) {
      split.unserved_streams.push_back(id);
      continue;
    }
    // Requests and turns run in parallel, so the position of the turn finds its request. Split
    // must have made all the requests before this.
    split.physical_requests[turn - split.plan.turns.begin()].requested_output_streams.insert(*own_id);
    expectation.streams.insert(*own_id);
    if (concurrent_multi_resolution_enabled_ && physical != nullptr && physical->group_id >= 0) {
      // One entry is enough, as CheckStreams admits a single group per request.
      if (expectation.stream_groups.empty()) expectation.stream_groups.push_back({physical->group_id, {}});
      auto& [group, group_streams] = expectation.stream_groups.front();
      group_streams.push_back(id);
    }
  }
}

// To be called once per turn and request, since each call uses up one step of the camera's
// countdown. The answer is taken before a new lead restarts the count, so the pause begins with
// the next request: with a count of 3 and a new lead at request 10, requests 11, 12 and 13 are
// suppressed and 14 is not. A camera seen for the first time starts at 0.
bool RequestSplitter::SuppressesStabilisation(const CameraTurn& turn, const RequestPlan& plan) {
  int32_t& countdown = ois_suppression_countdowns_[turn.camera];
  const bool suppresses = countdown > 0;
  countdown -= suppresses;
  // Only cameras that stream in the request with the new lead start to pause. If a camera id is
  // set, that lead must also be the one named.
  if (plan.has_new_lead && turn.streams() &&
      (ois_suppression_camera_id_ == -1 || std::cmp_equal(ois_suppression_camera_id_, NumberOf(plan.lead().camera)))) {
    countdown = ois_suppression_frame_count_;
  }
  return suppresses;
}

SplitRequest RequestSplitter::Split(const CheckedRequest& request) {
  const GraphRequestParam& param = request.param;
  SplitRequest split = {.plan = scheduler_.Plan(ChooseCameras(request.selection), request.index)};
  split.expectation = {.multicam_frame_number = request.index,
                       .metadata = {param.frame_number, split.plan.lead().camera, request.selection.metadata}};
  // Turns that do not stream get a request as well, but no shutter is expected of them.
  for (const CameraTurn& turn : split.plan.turns) {
    const auto own = param.physical_camera_settings.find(turn.camera);
    const std::shared_ptr<CameraMetadata> settings =
        BuildPhysicalRequestSettings(logical_, turn.camera, *request.selection.metadata, request.selection.zoom_ratio,
                                     {own != param.physical_camera_settings.end() ? own->second.get() : nullptr,
                                      SuppressesStabilisation(turn, split.plan)});
    // Written after the application's own settings for the camera, so that those cannot replace
    // the entries of the turn.
    turn.WriteTo(*settings);
    split.physical_requests.push_back({.frame_number = param.frame_number,
                                       .physical_camera_id = turn.camera,
                                       .request_settings = settings,
                                       .throttling_state = param.throttling_state,
                                       .removed_buffer_fds = param.removed_buffer_fds});
    if (turn.streams()) split.expectation.shutters.insert(turn.camera);
  }
  const std::set<int32_t> streams = RemapStreamGroups(request, split.plan);
  ShareOutStreams(streams, split);
  // Where several streams of a group may deliver, the framework awaits also the one that another has replaced.
  if (concurrent_multi_resolution_enabled_) {
    // If 20 was asked for and 10 is filled in its place, 20 is listed as unserved here.
    std::ranges::copy_if(param.requested_output_streams, std::back_inserter(split.unserved_streams),
                         [&](int32_t id) { return !streams.contains(id); });
  }

  // Of a camera that is only kept on, nobody awaits the result unless the application has asked for its pictures.
  MulticamMetadataProcessor::Request& metadata = split.expectation.metadata;
  // Has to follow ShareOutStreams, which fills in the requested cameras that the condition reads.
  for (const GraphRequestParam& physical : split.physical_requests) {
    // The offset of the request in its vector is the index of its turn.
    const CameraTurn& turn = split.plan.turns[&physical - split.physical_requests.data()];
    if (turn.streams() && (!turn.activity.is_always_on_only() || metadata.requested_cameras.contains(turn.camera)))
      metadata.active_cameras[turn.camera] = physical.request_settings;
  }
  return split;
}

}  // namespace rezaz
