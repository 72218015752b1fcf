#include "platform/algorithms/z3a/auto_focus.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/algorithms/z3a/blank_telemeter.h"
#include "platform/algorithms/z3a/camera_trace.h"
#include "platform/algorithms/z3a/focus_stats_configs.h"
#include "platform/algorithms/z3a/metadata_access.h"
#include "rezaz/api/algo/data_types/ranging_results.h"
#include "rezaz/api/algo/data_types/software_focus_value.h"
#include "rezaz/api/memory/exposure_set.h"

namespace rezaz::z3a {
namespace {

// The scene has changed when its contrast has for some frames, by more than noise mostly does.
constexpr double kSceneChange = 0.12;
constexpr int kSceneChangeFrames = 5;
constexpr Duration kSway = Seconds(2);  // in which leaves and water mostly show all their looks
constexpr int kMostPatience = 5;        // searches; films and children at play seldom look duller for longer

// A frame that got so many times the exposure that was chosen since may be too bright to show detail. After so many of
// them in a row the sensor can't get any darker, so they count.
constexpr double kOverexposed = 1.1;
constexpr int kLongestWait = 15;

// A frame whose subject is much brighter than usual may be too bright to show detail. After some ten frames, when the
// exposure has followed it, the light is the usual one.
constexpr double kTooBright = 2;
constexpr double kNewLightWeight = 0.05;

// Of the image width. A region that moves by less than the first stays where it is, and one that moves by less than the
// second, half of what is measured, shows the same subject.
constexpr float kJitter = 0.02F;
constexpr float kStride = 0.08F;

// Dioptres. Phase detection tells whole pixels, so it errs by up to the first where it is sure. It sees only so far, so
// after a jump that is longer than the second it is asked again.
constexpr float kPhaseError = 0.7F;
constexpr float kLastJump = 1.5F;
constexpr int kMostJumps = 5;
constexpr float kConfident = 0.5F;  // at least, of phase detection and of the laser

constexpr int kMostMeasurements = 16;  // that an application waits for; a subject that stays mostly needs fewer
constexpr int kMostOfAll = 48;         // that a search makes; water or a flickering screen never look the same twice
constexpr int kLongestSeries = 30;     // of pictures; whoever takes more shows them as the preview
constexpr float kDepthOfField = 0.2F;  // dioptres to either side
constexpr float kSamePlace = 2 * kDepthOfField;  // so far apart the same subject may be found twice
constexpr float kFinestMove = 0.001F;            // lens positions; less than the actuator can tell
constexpr uint32_t kPhaseSources = kAfStatsHwPdaf | kAfStatsSwPdaf | kAfStatsSparsePdaf;
constexpr size_t kTelemetryLists = 30;

struct Sight {
  double contrast;  // relative to the brightness, so that light and exposure do not pass for focus
  double light;     // the brightness per unit of exposure
  bool is_overexposed;
};

// Of the newest frame, at the subject.
std::optional<Sight> MeasureSight(const AfInput& input) {
  if (input.synchronized_input.empty()) return std::nullopt;
  const AfSynchronizedInput* frame = input.synchronized_input.back().input.get();
  if (frame == nullptr || frame->cdaf_roi_stats == nullptr) return std::nullopt;
  const rezaz_api::CdafCommonStatistics* stats = frame->cdaf_roi_stats->GetPrimaryExposure().get();
  if (stats == nullptr || stats->GetNumRegions() == 0) return std::nullopt;

  constexpr size_t kHorizontalMid = 1;  // noise counts for less there than in the finest detail
  constexpr size_t kVerticalMid = 3;
  double contrast = 0;
  double brightness = 0;
  for (size_t region = 0; region < stats->GetNumRegions(); ++region) {
    const rezaz_api::CdafStatsV1 cell = stats->GetCdafStatsV1(region);
    contrast += static_cast<double>(cell.values[kHorizontalMid]) + cell.values[kVerticalMid];
    brightness += static_cast<double>(cell.extended[0].value_or(0)) + cell.extended[1].value_or(0);
  }
  const rezaz_api::SensorPerFrameProperties* sensor = frame->sensor_properties.get();
  const double exposure = sensor != nullptr ? sensor->GetTotalExposureMs() : 0;
  const ExposureConfig* next = frame->ae_exposure_config.get();
  return Sight{
      .contrast = brightness > 0 ? contrast / brightness : 0,
      .light = exposure > 0 ? brightness / exposure : brightness,
      .is_overexposed = next != nullptr && exposure > kOverexposed * next->exposure_time_ns / 1e6 * next->total_gain};
}

// In the actuator's codes; above 0 the lens is focused too close. Of the newest frame, at the subject.
std::optional<float> MeasureDefocus(const AfInput& input) {
  if (input.synchronized_input.empty()) return std::nullopt;
  const AfSynchronizedInput* const frame = input.synchronized_input.back().input.get();
  if (frame == nullptr) return std::nullopt;
  for (const auto& results : {frame->hw_pdaf_stats, frame->sw_pdaf_stats, frame->sparse_pdaf_stats}) {
    if (results == nullptr) continue;
    const std::vector<rezaz_api::PdafDefocusValue>& values = results->primary_results->GetDefocusValues();
    const rezaz_api::PdafDefocusValue* value = values.empty() ? nullptr : &values.front();
    if (!results->window_results.empty()) value = &results->window_results.front().value;
    if (value != nullptr && value->confidence >= kConfident) return value->defocus;
  }
  return std::nullopt;
}

// Counts the frames in a row that are off to the same side; below 0: to the lower one. Noise is off to either.
void CountFrames(double error, int& frames) {
  const int side = error == 0 ? 0 : error < 0 ? -1 : 1;
  frames = side * frames > 0 ? frames + side : side;
}

// In dioptres, by the laser, which also sees in the dark, but only the middle of the picture. 0 where it sees nothing.
float MeasureRange(const AfInput& input) {
  constexpr float kMillimetersPerMeter = 1000;
  if (input.ldaf_data == nullptr || !input.ldaf_data->multi_target.valid) return 0;
  const RangingResults::MultiTarget& grid = input.ldaf_data->multi_target;
  std::vector<float> distances;
  for (size_t zone = 0; zone < grid.zones.size(); ++zone) {
    const size_t first = zone * grid.targets_per_zone;
    if (grid.zones[zone].target_count == 0 || first >= grid.targets.size()) continue;
    const RangingResults::MultiTarget::Target& target = grid.targets[first];
    if (target.confidence >= kConfident && target.distance > 0) distances.push_back(target.distance);
  }
  if (distances.empty()) return 0;
  const auto median = distances.begin() + std::ssize(distances) / 2;
  std::ranges::nth_element(distances, median);
  return kMillimetersPerMeter / *median;
}

bool IsContinuous(uint8_t mode) {
  return mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO || mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE;
}

bool IsScan(uint8_t state) {
  return state == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN || state == ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
}

PointF MiddleOf(Size image_size) { return {image_size.width / 2.0F, image_size.height / 2.0F}; }

// In software the same region is measured, in a small image.
std::shared_ptr<SwfvConfig> MakeSwfvConfig(const CdafStatsConfigV1& cdaf, Size image_size) {
  const auto share = [](int32_t position, int32_t length) { return static_cast<float>(position) / length; };
  return std::make_shared<SwfvConfig>(
      SwfvConfig{.enabled = true,
                 .pyramid_level = 1,
                 .iir_pre_pixels = 16,
                 .focus_region = {share(cdaf.start_x, image_size.width), share(cdaf.start_y, image_size.height),
                                  share(cdaf.start_x + cdaf.grid_width * cdaf.cell_width, image_size.width),
                                  share(cdaf.start_y + cdaf.grid_height * cdaf.cell_height, image_size.height)}});
}

PointF FindSubject(const AfAlgoInput& regions, Size image_size) {
  if (!regions.touch_region) return MiddleOf(image_size);
  const RectF& touch = regions.touch_region->rect;
  return {std::midpoint(touch.left(), touch.right()), std::midpoint(touch.top(), touch.bottom())};
}

}  // namespace

Status AutoFocus::ConfigureForSession(const AfConfigData& config, const AfSessionInfo& info) {
  if (config.sensor_mode == nullptr) return InvalidArgumentError("Auto-focus needs a sensor mode");
  const Size raw_size = config.isp_input_raw_image_size;
  session_.emplace(Session{.image_size = raw_size == Size() ? config.sensor_mode->output.image.size : raw_size,
                           .lens = ThinLens::Of(config.camera_characteristics),
                           .batch_size = static_cast<int>(std::max(config.batch_size, 1U)),
                           .settling_frames = static_cast<int>(config.pipeline_delay),
                           .telemetry = config.telemetry_enabled});
  session_->subject = MiddleOf(session_->image_size);
  if (config.calibration) {
    session_->codes_of_travel =
        static_cast<float>(config.calibration->macro_select_dac - config.calibration->infinity_select_dac);
  }
  MoveLens(info.lens_position.value_or(kInfinityLensPosition));
  return OkStatus();
}

StatusOr<std::vector<AutoFocusResult>> AutoFocus::Process(AfInput& input, ResultMetadata metadata) {
  if (!session_) return FailedPreconditionError("Auto-focus has no session");
  if (IsTraced()) TraceCounter("focus_frame", input.camera_id, input.frame_number);
  Session& session = *session_;
  const std::optional<LensRoles> roles = ReadLensRoles(input.multicam_state);
  const std::optional<Focus> others = FindFocusToKeep(roles);
  if (others) Adopt(*others);
  const bool follows = others && !roles->is_seen();
  if (input.processing_mode != AfProcessingMode::kStandby) {
    ++session.frames_since_move;
    ++session.frames_since_touch;
    FollowRequest(input, /*has_adopted=*/others.has_value());
    if (!follows) Measure(input);
  }

  WriteValue(metadata, ANDROID_CONTROL_AF_STATE, session.states.GetAfState());
  WriteValue(metadata, ANDROID_CONTROL_AF_MODE, session.states.GetAfMode());
  WriteValue(metadata, ANDROID_CONTROL_AF_TRIGGER,
             ReadValue<uint8_t>(input.settings_view, ANDROID_CONTROL_AF_TRIGGER).value_or(0));
  WriteLens(metadata);
  if (IsTraced()) Trace(input.camera_id);
  if (session.lens) {
    // At its closest a lens may look sharpest though the subject is nearer, so another one must search for itself.
    lead_lens_->Report(roles, {session.lens->FocusDistanceOf(session.position), session.memory.range_error,
                               session.position > kFinestMove ? session.finding : std::nullopt, session.states,
                               session.lock_is_due, roles ? roles->current_camera_id : 0});
  }
  EchoRegions(input.settings_view, ANDROID_CONTROL_AF_REGIONS, metadata);
  return std::vector{MakeResult()};
}

std::shared_ptr<AfSessionInfo> AutoFocus::ReleaseCamera(uint32_t camera_id, std::shared_ptr<AfSessionState>) {
  lead_lens_->Forget(camera_id);
  if (!session_) return nullptr;
  return std::make_shared<AfSessionInfo>(AfSessionInfo{.lens_position = session_->position});
}

StatusOr<std::unique_ptr<AlgorithmTelemeter>> AutoFocus::QueryAfInstance(uint32_t) {
  return std::make_unique<BlankTelemeter>(kTelemetryLists);
}

void AutoFocus::FollowRequest(const AfInput& input, bool has_adopted) {
  Session& session = *session_;
  AfStateMachine& states = session.states;
  const CameraMetadata* settings = input.settings_view;
  const uint8_t mode = ReadAlgorithmMode(settings, ANDROID_CONTROL_AF_MODE, states.GetAfMode());
  const uint8_t trigger = ReadValue<uint8_t>(settings, ANDROID_CONTROL_AF_TRIGGER).value_or(0);
  const bool is_asked = trigger != ANDROID_CONTROL_AF_TRIGGER_IDLE;
  const bool is_picture = HoldForPicture(settings) && trigger != ANDROID_CONTROL_AF_TRIGGER_START;
  if (!is_picture) FollowSubject(input, has_adopted, is_asked || mode != states.GetAfMode());

  // The state machine takes a new mode alone. An application that touches to focus sends both in one request.
  if (mode != states.GetAfMode()) {
    states.ProcessNewMetadata(mode, ANDROID_CONTROL_AF_TRIGGER_IDLE, false).IgnoreError();
    session.lock_is_due = false;
  }
  if (trigger == ANDROID_CONTROL_AF_TRIGGER_CANCEL) {
    states.ProcessNewMetadata(mode, trigger, false).IgnoreError();
    session.lock_is_due = false;
  }
  // The search that is due begins before a trigger is heard, which must not lock what is known to be blurred.
  const bool scan_is_due = states.GetAfState() == ANDROID_CONTROL_AF_STATE_INACTIVE ||
                           (states.GetAfState() == ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED && !session.finding);
  if (IsContinuous(mode) && scan_is_due) states.OnNewSweep(/*focused=*/false).IgnoreError();
  if (trigger == ANDROID_CONTROL_AF_TRIGGER_START) {
    // A photograph waits for the search that is under way; a video does not.
    session.lock_is_due = mode == ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE &&
                          states.GetAfState() == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
    if (!session.lock_is_due) states.ProcessNewMetadata(mode, trigger, IsSharp()).IgnoreError();
  }
  StartOrStopSearch();

  const std::optional<float> diopters = ReadValue<float>(settings, ANDROID_LENS_FOCUS_DISTANCE);
  if (mode == ANDROID_CONTROL_AF_MODE_OFF && session.lens && diopters >= 0.0F)
    MoveLens(session.lens->PositionOf(std::min(*diopters, 1 / session.lens->min_focus_distance_m)));
}

// A picture shows the subject as the preview did, whatever the mode and regions of its own request. The lens moves
// before a request's frame is exposed, so it also waits for some requests after it. False once there have been so many
// pictures that they must be the preview.
bool AutoFocus::HoldForPicture(const CameraMetadata* settings) {
  Session& session = *session_;
  const uint8_t intent = ReadValue<uint8_t>(settings, ANDROID_CONTROL_CAPTURE_INTENT).value_or(0);
  const bool is_still =
      intent == ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE || intent == ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT;
  session.stills_in_a_row = is_still ? session.stills_in_a_row + 1 : 0;
  const bool is_picture = is_still && session.stills_in_a_row <= kLongestSeries;
  session.frames_to_hold = is_picture ? session.settling_frames : std::max(session.frames_to_hold - 1, 0);
  return is_picture;
}

// A subject that moves through the picture is followed. Another one must be searched for, since what was measured says
// nothing about it; but a search first finishes its own unless the application asks anew, so that a wandering region
// cannot keep it going. For a lens that has adopted its focus it is the same subject, seen elsewhere.
void AutoFocus::FollowSubject(const AfInput& input, bool has_adopted, bool is_asked) {
  if (input.parsed_af == nullptr) return;
  Session& session = *session_;
  const PointF subject = FindSubject(*input.parsed_af, session.image_size);
  const float distance = DistanceFrom(subject);
  if (distance <= kJitter) return;
  const bool is_another = is_asked || distance > kStride;
  if (is_another && !is_asked && session.search) {
    session.search->is_awaited = true;
    return;
  }
  session.subject = subject;
  if (!is_another) return;
  session.frames_since_touch = 0;
  session.usual_light = 0;
  session.search.reset();
  if (!has_adopted) Forget(Cause::kOtherRegion);
}

// From the subject, as a part of the image width.
float AutoFocus::DistanceFrom(PointF point) const {
  const PointF subject = session_->subject;
  return std::hypot(point.x - subject.x, point.y - subject.y) / session_->image_size.width;
}

void AutoFocus::StartOrStopSearch() {
  Session& session = *session_;
  const uint8_t state = session.states.GetAfState();
  if (!IsScan(state)) session.search.reset();
  if (!IsScan(state) || session.search) return;
  // Only an application that asks for it gets a second search where the first has found nothing.
  if (IsSharp() || (session.finding && state == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN)) return FinishScan();
  if (session.frames_to_hold > 0) return;
  if (session.finding) Forget(Cause::kTrigger);
  session.search = Search{
      .cause = session.cause, .start = session.position, .climb = ClimbFrom(session.position, /*is_near=*/false)};
}

bool AutoFocus::IsSharp() const { return !session_->lens || (session_->finding && session_->finding->is_sharp); }

void AutoFocus::MoveLens(float position) {
  if (std::abs(std::exchange(session_->position, position) - position) <= kFinestMove) return;
  session_->frames_since_move = 0;
  if (!session_->search) Forget(Cause::kNothingKnown);
}

void AutoFocus::Forget(Cause cause) {
  session_->finding.reset();
  session_->memory = {};
  session_->cause = cause;
}

// None where a lens that cannot focus was seen in between: the application may have asked for something else since.
std::optional<AutoFocus::Focus> AutoFocus::FindFocusToKeep(const std::optional<LensRoles>& roles) const {
  const std::optional<Focus> others = lead_lens_->FindOther(roles);
  if (!others) return std::nullopt;
  const uint32_t expected = roles->is_seen() ? roles->previous_lead_camera_id : roles->lead_camera_id;
  return others->camera_id == expected ? others : std::nullopt;
}

// A lens that is not seen focuses as the one that is, and has measured nothing when it takes over.
void AutoFocus::Adopt(const Focus& focus) {
  Session& session = *session_;
  if (!session.lens) return;
  session.states = focus.states;
  session.lock_is_due = focus.lock_is_due;
  session.search.reset();
  MoveLens(session.lens->PositionOf(focus.diopters));
  Forget(Cause::kNothingKnown);
  session.memory.range_error = focus.range_error;
  if (!focus.finding || focus.finding->is_in_doubt()) return;
  const bool can_reach = std::abs(session.lens->FocusDistanceOf(session.position) - focus.diopters) < kDepthOfField;
  session.finding = Finding{.is_sharp = focus.finding->is_sharp && can_reach};
}

// A distance in lens positions, near enough.
float AutoFocus::TravelOf(float diopters) const {
  return diopters * session_->lens.value_or(ThinLens()).min_focus_distance_m;
}

// For how many frames the lens and the grid have been where they are.
int AutoFocus::FramesOfThisView() const { return std::min(session_->frames_since_move, session_->frames_since_touch); }

void AutoFocus::Measure(const AfInput& input) {
  std::optional<Search>& search = session_->search;
  const bool has_trigger =
      session_->lock_is_due || session_->states.GetAfState() == ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
  if (search) {
    ++search->frames;
    if (has_trigger || search->is_awaited) ++search->frames_awaited;
    const int frames_to_measure = session_->settling_frames + 1;
    if (search->frames > kMostOfAll * frames_to_measure ||
        search->frames_awaited > kMostMeasurements * frames_to_measure) {
      MoveLens(search->climb.result());
      return FinishSearch(input);
    }
  }
  if (input.processing_mode != AfProcessingMode::kEarly) return;  // there are no statistics
  const std::optional<double> contrast = MeasureContrast(input);
  if (contrast && IsTraced()) TraceCounter("focus_contrast_ppm", input.camera_id, *contrast * 1e6);
  if (FramesOfThisView() < session_->settling_frames) return;
  if (!search) return WatchScene(input, contrast);
  if (!GoWherePhaseSays(input) && contrast) Climb(input, *contrast);
}

// None while the subject is much brighter than usual, or the frame than it should be, until the exposure has followed.
std::optional<double> AutoFocus::MeasureContrast(const AfInput& input) {
  const std::optional<Sight> sight = MeasureSight(input);
  if (!sight || session_->frames_since_touch < session_->settling_frames) return std::nullopt;
  session_->frames_overexposed = sight->is_overexposed ? session_->frames_overexposed + 1 : 0;
  if (0 < session_->frames_overexposed && session_->frames_overexposed < kLongestWait) return std::nullopt;
  if (sight->light == 0) return 0;  // a black picture does not tell which light is usual
  double& usual_light = session_->usual_light;
  if (usual_light == 0) usual_light = sight->light;
  const bool is_too_bright = sight->light > kTooBright * usual_light;
  usual_light = std::lerp(usual_light, sight->light, kNewLightWeight);
  return is_too_bright ? std::nullopt : std::optional(sight->contrast);
}

bool AutoFocus::HasPhaseDetection(const AfInput& input) const {
  return (input.stats_sources & kPhaseSources) != 0 && session_->codes_of_travel != 0;
}

// Its results come a frame later than the contrast.
bool AutoFocus::IsPhaseFresh() const { return FramesOfThisView() > session_->settling_frames; }

// The lens position for the subject, to half a step of phase detection; below 0 when that is nearer than the lens can
// focus. Only where phase detection is sure.
std::optional<float> AutoFocus::FindSubjectByPhase(const AfInput& input) const {
  const std::optional<float> defocus = HasPhaseDetection(input) ? MeasureDefocus(input) : std::nullopt;
  return defocus ? std::optional(session_->position + *defocus / session_->codes_of_travel) : std::nullopt;
}

// True while phase detection leads. Afterwards the contrast decides: beside the place where phase detection sees the
// subject, for as long as it sees it there, or anywhere while phase detection is not sure or has led nowhere.
bool AutoFocus::GoWherePhaseSays(const AfInput& input) {
  Session& session = *session_;
  Search& search = *session.search;
  if (!HasPhaseDetection(input) || search.jumps == kMostJumps) return false;
  const std::optional<float> subject = FindSubjectByPhase(input);
  if (search.is_near && (!subject || std::abs(*subject - *search.phase) < TravelOf(kLastJump))) return false;
  if (!IsPhaseFresh()) return true;
  if (!subject) return false;
  const float target = std::clamp(*subject, 0.0F, 1.0F);
  search.phase = subject;
  search.is_near = std::abs(target - session.position) < TravelOf(kLastJump);
  search.climb = ClimbFrom(target, search.is_near);
  if (target == session.position) return false;
  MoveLens(target);
  ++search.jumps;
  return true;
}

// In dioptres, by the laser. 0 where it sees nothing, or the subject is not in the middle.
float AutoFocus::MeasureRangeOfSubject(const AfInput& input) const {
  return DistanceFrom(MiddleOf(session_->image_size)) <= kStride ? MeasureRange(input) : 0;
}

ContrastSearch AutoFocus::ClimbFrom(float position, bool is_near) const {
  return ContrastSearch(position, is_near ? TravelOf(kPhaseError) : 1);
}

void AutoFocus::Climb(const AfInput& input, double contrast) {
  Search& search = *session_->search;
  search.climb.Advance(contrast);
  // Something so far from the start, as a hand, was new there. Should it leave before the search ends and the lens
  // return, its looks from there must not be known, or it would stay blurred when it comes again.
  if (std::abs(search.climb.result() - search.start) > TravelOf(kLastJump)) session_->memory = {};
  MoveLens(search.climb.position());
  if (!search.climb.done()) return;
  if (search.climb.found_peak() || !search.phase || FindSubjectByPhase(input)) return FinishSearch(input);
  // What phase detection had seen is gone, so the subject may be anywhere.
  search.phase.reset();
  search.is_near = false;
  search.climb = ClimbFrom(session_->position, /*is_near=*/false);
}

// Where nothing has contrast, phase detection's word is enough unless it has led nowhere, or else the laser's.
void AutoFocus::FinishSearch(const AfInput& input) {
  Session& session = *session_;
  const Search& search = *session.search;
  const float reach = TravelOf(kPhaseError);
  const bool is_too_near = search.phase.value_or(0) < -reach && session.position < reach;
  const bool has_found = search.climb.found_peak() || (search.phase && search.jumps < kMostJumps);
  Finding finding = {.is_sharp = has_found && !is_too_near};
  const float range = MeasureRangeOfSubject(input);
  if (!has_found && range > 0) {
    MoveLens(session.lens->PositionOf(std::min(range, 1 / session.lens->min_focus_distance_m)));
    finding.is_sharp = std::abs(session.lens->FocusDistanceOf(session.position) - range) < kPhaseError;
  }
  const float moved = std::abs(session.position - search.start);
  if (!finding.is_sharp || moved > TravelOf(kSamePlace)) session.memory = {};
  if (moved > TravelOf(kDepthOfField)) session.memory.patience = 0;
  finding.contrast = finding.recent_contrast = search.climb.contrast().value_or(0);
  if (search.climb.contrast()) Remember(finding.contrast);
  session.finding = finding;
  session.search.reset();
  FinishScan();
}

void AutoFocus::FinishScan() {
  Session& session = *session_;
  session.states.OnSweepDone(IsSharp()).IgnoreError();
  if (!std::exchange(session.lock_is_due, false)) return;
  session.states.ProcessNewMetadata(session.states.GetAfMode(), ANDROID_CONTROL_AF_TRIGGER_START, IsSharp())
      .IgnoreError();
}

// False for a look that is new.
bool AutoFocus::Recognize(double contrast) {
  bool is_known = false;
  for (Look& look : session_->memory.looks) {
    if (std::abs(contrast - look.contrast) > kSceneChange * look.contrast) continue;
    look.contrast += (contrast - look.contrast) / ++look.frames;
    is_known = true;
  }
  return is_known;
}

void AutoFocus::Remember(double contrast) {
  if (!Recognize(contrast)) session_->memory.looks.push_back({contrast});
}

// Who sees nothing in a frame neither confirms a change nor denies it.
void AutoFocus::CountChanges(const AfInput& input, std::optional<double> contrast, std::optional<float> subject,
                             std::optional<float> range_error) {
  Finding& finding = *session_->finding;
  if (subject) {
    const float place = std::clamp(*subject, 0.0F, 1.0F);
    const float moved = finding.phase_frames > 0 ? place - finding.phase : 0;
    CountFrames(std::abs(moved) > TravelOf(kPhaseError) ? moved : 0, finding.frames_of_other_phase);
    finding.phase += (place - finding.phase) / ++finding.phase_frames;
  }
  if (range_error) {
    float& known_error = session_->memory.range_error;
    bool is_other = std::min(std::abs(*range_error), std::abs(*range_error - known_error)) > kSamePlace;
    // Where phase detection at once sees the subject in focus, a laser that disagrees looks past it.
    if (is_other && finding.phase_frames == 1 && subject &&
        std::abs(*subject - session_->position) < TravelOf(kPhaseError)) {
      known_error = *range_error;
      is_other = false;
    }
    CountFrames(is_other ? *range_error : 0, finding.frames_of_other_range);
  }
  if (contrast) {
    const bool is_other = !Recognize(*contrast) || HasFaded(input, *contrast);
    CountFrames(is_other ? *contrast - finding.contrast : 0, finding.frames_of_other_contrast);
  }
}

std::optional<AutoFocus::Cause> AutoFocus::FindCauseToSearch() const {
  const Finding& finding = *session_->finding;
  if (std::abs(finding.frames_of_other_contrast) >= kSceneChangeFrames) return Cause::kOtherContrast;
  if (std::abs(finding.frames_of_other_range) >= kSceneChangeFrames) return Cause::kOtherRange;
  const bool has_moved = std::abs(finding.frames_of_other_phase) >= kSceneChangeFrames;
  return has_moved || HasMissedSubject() ? std::optional(Cause::kOtherPhase) : std::nullopt;
}

// Blur can give a subject the contrast of another look that is known. But whatever sways has as much contrast as before
// in the mean, and who has less may have moved. Where the lens was right twice nevertheless, it must last longer the
// next time.
bool AutoFocus::HasFaded(const AfInput& input, double contrast) {
  Finding& finding = *session_->finding;
  const auto& sensor = input.synchronized_input.back().input->sensor_properties;
  const Duration frame = sensor != nullptr ? sensor->frame_duration : Milliseconds(33);
  const int frames_of_sway = std::max<int>(kSway / (session_->batch_size * frame), 1);
  finding.frames = std::min(finding.frames + 1, frames_of_sway);
  finding.recent_contrast += (contrast - finding.recent_contrast) / finding.frames;
  if (finding.frames < frames_of_sway || finding.recent_contrast > finding.contrast)
    finding.contrast = finding.recent_contrast;
  const bool is_faded = finding.recent_contrast < (1 - kSceneChange) * finding.contrast;
  finding.frames_faded = is_faded ? finding.frames_faded + 1 : 0;
  return is_faded && finding.frames_faded > (session_->memory.patience - 1) * frames_of_sway;
}

// Phase detection should see the subject where the lens is, or as far from there as after the search before, since age
// puts it off everywhere. Otherwise the subject had moved while it was searched for.
bool AutoFocus::HasMissedSubject() const {
  const Finding& finding = *session_->finding;
  const float error = finding.phase - session_->position;
  return finding.phase_frames >= kSceneChangeFrames &&
         std::min(std::abs(error), std::abs(error - session_->phase_error)) > TravelOf(kPhaseError);
}

void AutoFocus::WatchScene(const AfInput& input, std::optional<double> contrast) {
  if (!session_->finding) return;
  Session& session = *session_;
  Finding& finding = *session.finding;
  const std::optional<float> subject = IsPhaseFresh() ? FindSubjectByPhase(input) : std::nullopt;
  const float range = MeasureRangeOfSubject(input);
  if (!contrast && !subject && range == 0) return;  // the next frame may tell
  if (contrast && session.memory.looks.empty()) {
    finding.contrast = finding.recent_contrast = finding.is_sharp ? *contrast : 0;
    Remember(finding.contrast);
  }

  const float diopters = session.lens->FocusDistanceOf(session.position);
  const std::optional<float> range_error =
      range > 0 ? std::optional(std::min(range, 1 / session.lens->min_focus_distance_m) - diopters) : std::nullopt;
  CountChanges(input, contrast, subject, range_error);
  const std::optional<Cause> cause = FindCauseToSearch();
  if (!cause) return;
  if (!finding.is_sharp) session.memory = {};
  if (cause == Cause::kOtherContrast) {
    int& patience = session.memory.patience;
    if (Recognize(*contrast)) patience = std::min(patience + 1, kMostPatience);
    Remember(*contrast);
  }
  if (finding.phase_frames > 0) session.phase_error = finding.phase - session.position;
  if (range_error) session.memory.range_error = *range_error;
  session.finding.reset();
  session.cause = *cause;
}

void AutoFocus::WriteLens(ResultMetadata metadata) const {
  const Session& session = *session_;
  const float diopters = session.lens ? session.lens->FocusDistanceOf(session.position) : 0;
  WriteValue(metadata, ANDROID_LENS_FOCUS_DISTANCE, diopters);
  if (!session.lens) return;
  const float sharp[] = {diopters + kDepthOfField, std::max(diopters - kDepthOfField, 0.0F)};
  WriteValues(metadata, ANDROID_LENS_FOCUS_RANGE, CameraMetadata::Entry<float>(std::size(sharp), sharp));
  WriteValue<uint8_t>(
      metadata, ANDROID_LENS_STATE,
      session.frames_since_move < session.settling_frames ? ANDROID_LENS_STATE_MOVING : ANDROID_LENS_STATE_STATIONARY);
}

void AutoFocus::Trace(uint32_t camera_id) const {
  const Session& session = *session_;
  if (!session.lens) return;
  TraceCounter("focus_millidiopters", camera_id, 1000 * session.lens->FocusDistanceOf(session.position));
  TraceCounter("focus_search", camera_id, session.search ? static_cast<int>(session.search->cause) : 0);
}

AutoFocusResult AutoFocus::MakeResult() const {
  const Size image_size = session_->image_size;
  const std::vector phase_window = {MakePhaseWindowAround(session_->subject, image_size)};
  const auto pdaf = std::make_shared<rezaz_api::PdafStatsConfig>(MakeDefaultPdafConfig(image_size));
  pdaf->rois = {pdaf->rois.front(), phase_window.front()};
  const auto cdaf = std::make_shared<CdafStatsConfigV1>(MakeCdafConfigAround(session_->subject, image_size));
  return {.lens_position = session_->position,
          .target_position = session_->position,
          .cdaf_settings = cdaf,
          .hw_pdaf_settings = pdaf,
          .sw_pdaf_settings = std::make_shared<rezaz_api::SwPdafSettings>(rezaz_api::SwPdafSettings{phase_window}),
          .sparse_pdaf_settings = std::make_shared<rezaz_api::SparsePdafSettings>(
              rezaz_api::SparsePdafSettings{phase_window, rezaz_api::SparsePdafSettings::Setting()}),
          .swfv_config = MakeSwfvConfig(*cdaf, image_size),
          .telemetry = session_->telemetry ? std::make_shared<TelemetryData>() : nullptr,
          .metering_rois = {{RectF(cdaf->start_x, cdaf->start_y, cdaf->start_x + cdaf->grid_width * cdaf->cell_width,
                                   cdaf->start_y + cdaf->grid_height * cdaf->cell_height),
                             /*weight=*/1}}};
}

}  // namespace rezaz::z3a
