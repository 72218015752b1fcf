// Plays random scenes to the focus law and counts what its user would complain of. The judge knows how far away the
// subject is, and nothing of what the law believes.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <optional>
#include <random>

#include "platform/algorithms/z3a/focus_camera_test_util.h"
#include "platform/test_support/random_sequences.h"

namespace rezaz::z3a {
namespace {

constexpr uint8_t kPassiveScan = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
constexpr uint8_t kPassiveFocused = ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
constexpr uint8_t kActiveScan = ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
constexpr uint8_t kFocusedLocked = ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED;
constexpr uint8_t kNotFocusedLocked = ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED;

// Dioptres from the subject.
constexpr float kBlurred = 0.5F;
constexpr float kSharp = 0.3F;

constexpr float kClosest = 10;  // dioptres

// What never rests, though the subject stays where it is.
enum class Unrest { kNone, kLeaves, kWater, kScreen, kDarkness, kSway, kPassersBy };

class Random {
 public:
  explicit Random(uint32_t seed) : engine_(seed) {}
  float Between(float least, float most) { return std::uniform_real_distribution(least, most)(engine_); }
  float Factor(float least, float most) { return std::exp(Between(std::log(least), std::log(most))); }
  int Below(int count) { return std::uniform_int_distribution(0, count - 1)(engine_); }
  bool Chance(float probability) { return Between(0, 1) < probability; }
  float Normal() { return normal_(engine_); }

 private:
  std::mt19937 engine_;
  std::normal_distribution<float> normal_;
};

struct Subject {
  float diopters = 1;
  float detail = 1;
  float light = 1;
};

class Sequence {
 public:
  Sequence(uint32_t seed, bool has_phase_detection, Unrest unrest, std::ostream* frames);

  // Several things happen, each followed by a rest.
  platform::Faults PlayScenes();

  // Nothing happens but the unrest, until the subject moves once.
  platform::Faults PlayUnrest();

  // Somebody shows several looks, some seconds each, and then steps nearer or back.
  platform::Faults PlayPoses();

  // Somebody stands here and there before a background, and the laser sees only that.
  platform::Faults PlayPortrait();

  // Ten minutes before somebody who plays, or a film.
  platform::Faults PlayMinutes();

  // Somebody stands still while the zoom changes the lens.
  platform::Faults PlayZoom(bool has_background);

 private:
  enum class Deed { kNone, kTouch, kTrigger, kPhoto, kZoom };

  Subject MakeSubject();
  void ChangeScene();
  void MoveTo(const Subject& subject, float seconds, float clearness);
  void WaveHand(float seconds);
  void Rest();

  void PlanDeed();
  void GoOnWithDeed();
  void TouchOrLetGo();
  void LockAndShoot();
  void Shoot();
  void Zoom();
  void SetMode(uint8_t mode);

  void Step();
  void ShowScene(FocusCamera& camera);
  void Judge(uint8_t state);
  void JudgeRest();
  float ErrorTo(float subject_diopters) const;
  bool IsVisible() const;
  const FocusCamera& camera() const { return shows_second_ ? second_lens_ : first_lens_; }
  const Subject& wanted() const { return hand_ ? *hand_ : is_touched_ ? other_ : subject_; }
  int Frames(float seconds) const { return std::lround(seconds * fps_); }
  int FramesToReact() const { return std::max(Frames(0.5F), 12 + 2 * delay_); }
  int FramesToSearch() const { return std::max(Frames(3), 45 * (delay_ + 1)); }

  std::ostream* const frames_;
  Random random_;
  const bool has_phase_detection_;
  const Unrest unrest_;
  const float fps_ = std::array{10, 15, 24, 30, 30, 60}[random_.Below(6)];
  const int delay_ = 2 + random_.Below(2);
  const std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens_ = std::make_shared<LeadLens<AutoFocus::Focus>>();
  const float second_closest_ = random_.Chance(0.3F) ? 0 : kClosest / 2;  // 0: a lens that cannot focus
  FocusCamera first_lens_{1, kClosest, lead_lens_, delay_};
  FocusCamera second_lens_{2, second_closest_, lead_lens_, delay_};
  bool shows_second_ = false;
  const float phase_error_ = random_.Chance(0.3F) ? random_.Between(-1, 1) : 0;
  const bool has_laser_ = random_.Chance(0.5F) || unrest_ == Unrest::kPassersBy;
  const bool loses_statistics_ = random_.Chance(0.1F);
  const uint8_t mode_ =
      random_.Chance(0.3F) ? ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO : ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE;
  const float grain_ = random_.Factor(0.002F, 0.015F);  // of the contrast, from frame to frame
  const float sway_ = unrest_ == Unrest::kSway ? random_.Between(0.15F, 0.4F) : random_.Between(0, 0.1F);  // dioptres
  const float unrest_size_ = random_.Between(0.1F, 0.35F);                                                 // of detail
  const float unrest_seconds_ = random_.Factor(0.5F, 5);
  const int unrest_frames_ = 2 + random_.Below(6);
  float water_ = 0;

  float light_ = 1;
  double exposure_ = 1;
  std::deque<double> exposures_ = std::deque<double>(delay_, exposure_);  // of the next frames
  Subject subject_ = MakeSubject();
  Subject other_;  // to which the user points
  bool is_touched_ = false;
  std::optional<Subject> hand_;
  std::optional<float> background_;  // dioptres, where the laser looks past the subject
  float clearness_ = 1;              // less while the camera is turned

  Deed deed_ = Deed::kNone;
  int deed_frame_ = 0;  // below 0: it is yet to begin
  int photo_frame_ = 0;
  uint8_t trigger_ = ANDROID_CONTROL_AF_TRIGGER_IDLE;

  // What the judge remembers.
  int frame_ = 0;
  uint8_t state_ = ANDROID_CONTROL_AF_STATE_INACTIVE;
  std::deque<float> places_;  // where the subject was while one could react
  int last_change_ = 0;       // of what there is to focus on, light apart
  int last_search_ = -1;
  int last_unready_ = 0;
  int blurred_frames_ = 0;
  int searching_frames_ = 0;
  int searches_ = 0;
  int frames_out_of_focus_ = 0;
  int rests_ = 0;
  float lens_before_photo_ = 0;
  int frames_of_photo_ = 0;
  platform::Faults faults_ = {{"blurred_at_rest_%", 0},     {"endless_search_%", 0}, {"needless_search_%", 0},
                              {"focused_but_blurred_%", 0}, {"late_lock_%", 0},      {"photo_worse_%", 0},
                              {"frames_to_focus", 0}};
};

Sequence::Sequence(uint32_t seed, bool has_phase_detection, Unrest unrest, std::ostream* frames)
    : frames_(frames), random_(seed), has_phase_detection_(has_phase_detection), unrest_(unrest) {
  const float phase_slope = random_.Chance(0.1F) ? random_.Between(0.7F, 1.5F) : 1;
  const float depth_of_detail = random_.Between(0.5F, 1);
  for (FocusCamera* camera : {&first_lens_, &second_lens_}) {
    camera->has_phase_detection = has_phase_detection_;
    camera->phase_slope = phase_slope;
    camera->depth_of_detail = depth_of_detail;
    camera->mode = mode_;
    camera->frame_duration = Nanoseconds(std::lround(1e9 / fps_));
  }
}

platform::Faults Sequence::PlayScenes() {
  constexpr int kScenes = 4;
  Rest();
  for (int i = 0; i < kScenes; ++i) {
    PlanDeed();
    ChangeScene();
    Rest();
  }
  faults_["frames_to_focus"] /= rests_;
  return faults_;
}

platform::Faults Sequence::PlayUnrest() {
  constexpr float kSeconds = 20;
  Rest();
  searching_frames_ = 0;
  for (int i = 0; i < Frames(kSeconds); ++i) Step();
  const float searching = searching_frames_ / (kSeconds * fps_);
  MoveTo(MakeSubject(), /*seconds=*/1, /*clearness=*/1);
  Rest();
  return {{"searching_%", 100 * searching}, {"blurred_at_rest_%", faults_["blurred_at_rest_%"]}};
}

platform::Faults Sequence::PlayPoses() {
  constexpr int kPoses = 6;
  subject_.diopters = random_.Factor(1.2F, 5);
  Rest();
  const float detail = subject_.detail;
  const int first_frame = frame_;
  searching_frames_ = 0;
  for (int i = 1; i <= kPoses; ++i) {
    subject_.detail = i == kPoses ? detail : detail * random_.Factor(0.4F, 1);
    for (int frames = Frames(random_.Factor(1, 8)); frames > 0; --frames) Step();
  }
  const float searching = 1.0F * searching_frames_ / (frame_ - first_frame);
  Subject next = subject_;
  next.diopters += random_.Chance(0.5F) ? random_.Between(0.6F, 1.2F) : -random_.Between(0.6F, 1.2F);
  MoveTo(next, /*seconds=*/1, /*clearness=*/1);
  Rest();
  return {{"searching_%", 100 * searching},
          {"blurred_at_rest_%", faults_["blurred_at_rest_%"]},
          {"seconds_to_focus", std::max(last_unready_ - last_change_, 0) / fps_}};
}

platform::Faults Sequence::PlayPortrait() {
  constexpr int kPlaces = 4;
  background_ = random_.Between(0, 0.6F);
  for (int i = 0; i < kPlaces; ++i) {
    Subject next = subject_;
    next.diopters = random_.Factor(1, 5);
    MoveTo(next, random_.Factor(0.3F, 3), /*clearness=*/1);
    Rest();
  }
  return {{"needless_search_%", faults_["needless_search_%"]},
          {"blurred_at_rest_%", faults_["blurred_at_rest_%"]},
          {"frames_to_focus", faults_["frames_to_focus"] / rests_}};
}

platform::Faults Sequence::PlayMinutes() {
  constexpr int kMinutes = 10;
  Rest();
  const float detail = subject_.detail;
  const int first_frame = frame_;
  searches_ = frames_out_of_focus_ = 0;
  while (frame_ - first_frame < Frames(60 * kMinutes)) {
    subject_.detail = detail * random_.Factor(0.4F, 1);
    for (int frames = Frames(random_.Factor(1, 8)); frames > 0; --frames) Step();
  }
  return {{"searches_a_minute", 1.0 * searches_ / kMinutes},
          {"out_of_focus_%", 100.0 * frames_out_of_focus_ / (frame_ - first_frame)}};
}

platform::Faults Sequence::PlayZoom(bool has_background) {
  constexpr int kChanges = 4;
  if (has_background) background_ = random_.Between(0, 0.6F);
  subject_.diopters = random_.Factor(1, 4);  // which both lenses can reach
  Rest();
  int changes_with_search = 0;
  for (int i = 0; i < kChanges; ++i) {
    searches_ = 0;
    Zoom();
    Rest();
    changes_with_search += searches_ > 0;
  }
  return {{"searches_again_%", 100.0 * changes_with_search / kChanges},
          {"blurred_at_rest_%", faults_["blurred_at_rest_%"]}};
}

// Half of them are farther than a metre, and some are as plain as a wall.
Subject Sequence::MakeSubject() {
  return {.diopters = random_.Chance(0.5F) ? random_.Between(0, 1) : random_.Factor(1, 9.5F),
          .detail = unrest_ == Unrest::kNone && random_.Chance(0.03F) ? 0 : random_.Factor(0.3F, 2),
          .light = random_.Factor(0.6F, 1.6F)};
}

void Sequence::ChangeScene() {
  Subject next = subject_;
  switch (random_.Below(8)) {
    case 0:  // something else comes before the camera, or the subject leaves
      return MoveTo(MakeSubject(), /*seconds=*/0, /*clearness=*/1);
    case 1:  // the camera turns
    case 2: return MoveTo(MakeSubject(), random_.Between(0.2F, 0.8F), random_.Between(0.1F, 0.6F));
    case 3:  // the subject or the camera moves
    case 4:
    case 5: next.diopters = MakeSubject().diopters; return MoveTo(next, random_.Factor(0.3F, 5), /*clearness=*/1);
    case 6: return WaveHand(random_.Between(0.5F, 4));
    default:
      light_ = random_.Factor(0.05F, 20);
      for (int i = Frames(random_.Between(0, 2)); i > 0; --i) Step();
  }
}

void Sequence::MoveTo(const Subject& subject, float seconds, float clearness) {
  const Subject from = subject_;
  const int frames = Frames(seconds) + 1;
  clearness_ = clearness;
  for (int i = 1; i <= frames; ++i) {
    const float share = 1.0F * i / frames;
    subject_ = {std::lerp(from.diopters, subject.diopters, share), std::lerp(from.detail, subject.detail, share),
                std::lerp(from.light, subject.light, share)};
    last_change_ = frame_;
    Step();
  }
  clearness_ = 1;
}

void Sequence::WaveHand(float seconds) {
  const Subject hand = {random_.Between(2, 8), random_.Factor(0.5F, 1.5F), random_.Factor(0.6F, 1.6F)};
  const int period = Frames(random_.Factor(0.2F, 2)) + 1;
  for (int i = 0; i < Frames(seconds); ++i) {
    hand_ = i / period % 2 == 0 ? std::optional(hand) : std::nullopt;
    last_change_ = frame_;
    Step();
  }
  hand_.reset();
}

void Sequence::Rest() {
  while (deed_ != Deed::kNone || frame_ - last_change_ < FramesToSearch()) Step();
  JudgeRest();
}

void Sequence::PlanDeed() {
  constexpr std::array kDeeds = {Deed::kNone,    Deed::kNone,  Deed::kTouch, Deed::kTouch,
                                 Deed::kTrigger, Deed::kPhoto, Deed::kZoom};
  deed_ = kDeeds[random_.Below(kDeeds.size())];
  deed_frame_ = -Frames(random_.Between(0, 4));
}

void Sequence::GoOnWithDeed() {
  trigger_ = ANDROID_CONTROL_AF_TRIGGER_IDLE;
  for (FocusCamera* camera : {&first_lens_, &second_lens_}) camera->intent = ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW;
  if (deed_ == Deed::kNone || deed_frame_++ < 0) return;
  switch (deed_) {
    case Deed::kNone: break;
    case Deed::kTouch: return TouchOrLetGo();
    case Deed::kTrigger: return LockAndShoot();
    case Deed::kPhoto: Shoot(); break;
    case Deed::kZoom: Zoom(); break;
  }
  deed_ = Deed::kNone;
}

void Sequence::SetMode(uint8_t mode) {
  for (FocusCamera* camera : {&first_lens_, &second_lens_}) camera->mode = mode;
}

// Either to lock there, or for continuous focus there, as on a face that is found.
void Sequence::TouchOrLetGo() {
  const bool begins = deed_frame_ == 1;
  if (!begins && deed_frame_ <= FramesToSearch()) return;
  if (begins) {
    other_ = MakeSubject();
    if (random_.Chance(0.5F)) {
      SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
      trigger_ = ANDROID_CONTROL_AF_TRIGGER_START;
    }
  } else {
    JudgeRest();
    if (first_lens_.mode != mode_) trigger_ = ANDROID_CONTROL_AF_TRIGGER_CANCEL;
    SetMode(mode_);
    deed_ = Deed::kNone;
  }
  is_touched_ = begins;
  last_change_ = frame_;
  const std::optional<MeteringRegion> region =
      begins ? std::optional(MeteringRegion{RectF(600, 600, 1000, 1000), /*weight=*/1}) : std::nullopt;
  for (FocusCamera* camera : {&first_lens_, &second_lens_}) camera->parsed_af->touch_region = region;
}

void Sequence::LockAndShoot() {
  constexpr int kFramesToEnjoy = 10;
  const bool is_locked = state_ == kFocusedLocked || state_ == kNotFocusedLocked;
  if (deed_frame_ == 1) {
    trigger_ = ANDROID_CONTROL_AF_TRIGGER_START;
    photo_frame_ = 0;
  } else if (photo_frame_ == 0 && (is_locked || deed_frame_ > FramesToSearch())) {
    if (deed_frame_ > std::max(Frames(2.5F), 20 * (delay_ + 1))) faults_["late_lock_%"] = 100;
    photo_frame_ = deed_frame_;
    Shoot();
  } else if (photo_frame_ > 0 && deed_frame_ > photo_frame_ + kFramesToEnjoy) {
    trigger_ = ANDROID_CONTROL_AF_TRIGGER_CANCEL;
    deed_ = Deed::kNone;
    last_change_ = frame_;  // what happened while focus was locked, it may notice from now on
  }
}

void Sequence::Shoot() {
  for (FocusCamera* camera : {&first_lens_, &second_lens_})
    camera->intent = ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
  const bool shows_a_still = !places_.empty() && std::ranges::max(places_) - std::ranges::min(places_) < kSharp;
  if (!shows_a_still || state_ == kPassiveScan || state_ == kActiveScan) return;
  lens_before_photo_ = camera().diopters();
  frames_of_photo_ = delay_ + 1;
}

// For a while both lenses run.
void Sequence::Zoom() {
  FocusCamera& next = shows_second_ ? first_lens_ : second_lens_;
  const uint32_t lead = shows_second_ ? 2 : 1;
  for (int i = random_.Below(10); i > 0; --i) {
    ShowScene(next);
    next.Step(lead, lead);
  }
  shows_second_ = !shows_second_;
  last_change_ = frame_;  // what the new lens can reach
  ShowScene(next);
  next.Step(3 - lead, lead);
}

void Sequence::Step() {
  GoOnWithDeed();
  exposure_ *= std::pow(1 / (light_ * subject_.light * exposure_), 0.3);
  exposures_.push_back(exposure_);
  exposures_.pop_front();
  FocusCamera& camera = shows_second_ ? second_lens_ : first_lens_;
  ShowScene(camera);
  Judge(camera.Step(trigger_));
  ++frame_;
}

void Sequence::ShowScene(FocusCamera& camera) {
  constexpr float kMiddle = 2000;
  constexpr float kTooBright = 2.5F;
  const float seconds = frame_ / fps_;
  const bool is_dark = unrest_ == Unrest::kDarkness;
  const Subject& shown = hand_ ? *hand_ : camera.measured_point().x < kMiddle ? other_ : subject_;
  camera.exposure = exposures_.front();
  camera.overexposure = camera.exposure / exposure_;
  camera.light = light_ * shown.light;
  camera.subject_diopters = shown.diopters + sway_ * std::sin(6.28F * seconds / (1 + unrest_seconds_));

  float change = 0;  // of the detail
  water_ = 0.8F * water_ + 0.6F * random_.Normal();
  if (unrest_ == Unrest::kLeaves) change = unrest_size_ * std::sin(6.28F * seconds / unrest_seconds_);
  if (unrest_ == Unrest::kWater) change = unrest_size_ / 2 * water_;
  if (unrest_ == Unrest::kScreen) change = frame_ / unrest_frames_ % 2 == 0 ? 0 : -unrest_size_;
  const float brightness = camera.light * camera.exposure;
  const float clearness = clearness_ * std::min(1.0F, kTooBright / brightness);
  const float grain = 1 + (is_dark ? unrest_size_ / 4 : grain_) * random_.Normal();
  camera.detail = shown.detail * clearness * std::max(0.1F, 1 + change) * grain;
  camera.noise = (is_dark ? 0.5F : 0.02F) * grain;

  camera.is_phase_sure = shown.detail * clearness > 0.1F && random_.Chance(is_dark ? 0.3F : 0.97F);
  camera.phase_error = phase_error_ + (is_dark ? 0.5F : 0.1F) * random_.Normal();
  const float seen_by_laser = hand_ ? hand_->diopters : background_.value_or(subject_.diopters);
  camera.laser_diopters = has_laser_ ? seen_by_laser * random_.Between(0.98F, 1.02F) : 0;
  if (unrest_ == Unrest::kPassersBy && std::sin(6.28F * seconds / unrest_seconds_) > 0.5F) camera.laser_diopters += 1;
  if (camera.laser_diopters < 0.25F) camera.laser_diopters = 0;
  camera.has_statistics = !loses_statistics_ || random_.Chance(0.8F);
}

float Sequence::ErrorTo(float subject_diopters) const {
  const float closest = shows_second_ ? second_closest_ : kClosest;
  return std::abs(camera().diopters() - std::min(subject_diopters, closest));
}

bool Sequence::IsVisible() const {
  return wanted().detail > 0 || (has_laser_ && !is_touched_ && wanted().diopters > 0.3F);
}

void Sequence::Judge(uint8_t state) {
  const bool is_searching = state == kPassiveScan || state == kActiveScan;
  const bool was_searching = state_ == kPassiveScan || state_ == kActiveScan;
  const float error = ErrorTo(wanted().diopters);
  places_.push_back(wanted().diopters);
  if (std::ssize(places_) > FramesToReact()) places_.pop_front();
  const auto is_blurred_at = [&](float place) { return ErrorTo(place) > kBlurred; };

  blurred_frames_ = state == kPassiveFocused && error > kBlurred && IsVisible() ? blurred_frames_ + 1 : 0;
  const bool locks_blurred =
      state == kFocusedLocked && state_ != kFocusedLocked && IsVisible() && std::ranges::all_of(places_, is_blurred_at);
  if (blurred_frames_ > FramesToReact() || locks_blurred) faults_["focused_but_blurred_%"] = 100;

  if (state == kPassiveScan && !was_searching) {
    if (last_search_ > last_change_ && error < kSharp) faults_["needless_search_%"] = 100;
    last_search_ = frame_;
    ++searches_;
  }
  searching_frames_ += is_searching;
  frames_out_of_focus_ += error > kBlurred && IsVisible();
  if (is_searching || error > kBlurred) last_unready_ = frame_;
  if (frames_of_photo_ > 0) {
    --frames_of_photo_;
    if (error > std::abs(lens_before_photo_ - wanted().diopters) + kSharp) faults_["photo_worse_%"] = 100;
  }
  state_ = state;
  if (frames_ == nullptr) return;
  *frames_ << fmt::format(
      "{:5} subject {:5.2f} lens {:5.2f} state {} deed {}{} detail {:.2f} light {:5.2f} phase {}{:+.1f} laser "
      "{:.1f}{}\n",
      frame_, wanted().diopters, camera().diopters(), state, static_cast<int>(deed_), is_touched_ ? " touched" : "",
      camera().detail, camera().light * camera().exposure, camera().is_phase_sure ? "" : "?", camera().phase_error,
      camera().laser_diopters, blurred_frames_ > FramesToReact() || locks_blurred ? " BLURRED" : "");
}

void Sequence::JudgeRest() {
  const bool is_locked = state_ == kFocusedLocked || state_ == kNotFocusedLocked;
  const bool is_blurred = !is_locked && IsVisible() && ErrorTo(wanted().diopters) > kBlurred;
  if (is_blurred) faults_["blurred_at_rest_%"] = 100;
  if (state_ == kPassiveScan || state_ == kActiveScan) faults_["endless_search_%"] = 100;
  ++rests_;
  faults_["frames_to_focus"] += std::max(last_unready_ - last_change_, 0);
  if (frames_ != nullptr) *frames_ << fmt::format("rest {}{}\n", rests_, is_blurred ? " BLURRED" : "");
}

void Scenes(benchmark::State& state, bool has_phase_detection) {
  platform::PlaySequences(state, 3000, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, has_phase_detection, Unrest::kNone, frames).PlayScenes();
  });
}
BENCHMARK_CAPTURE(Scenes, WithPhaseDetection, true)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Scenes, ByContrastAlone, false)->Iterations(1)->Unit(benchmark::kSecond);

void Before(benchmark::State& state, Unrest unrest) {
  platform::PlaySequences(state, 500, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, /*has_phase_detection=*/seed % 2 == 0, unrest, frames).PlayUnrest();
  });
}
BENCHMARK_CAPTURE(Before, Leaves, Unrest::kLeaves)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Before, Water, Unrest::kWater)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Before, AFlickeringScreen, Unrest::kScreen)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Before, Darkness, Unrest::kDarkness)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Before, PassersByWhomTheLaserSees, Unrest::kPassersBy)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Before, ASwayingSubject, Unrest::kSway)->Iterations(1)->Unit(benchmark::kSecond);

void Poses(benchmark::State& state, bool has_phase_detection, Unrest unrest) {
  platform::PlaySequences(state, 500, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, has_phase_detection, unrest, frames).PlayPoses();
  });
}
BENCHMARK_CAPTURE(Poses, InABrightRoom, true, Unrest::kNone)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Poses, InADimRoom, true, Unrest::kDarkness)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Poses, ByContrastAlone, false, Unrest::kNone)->Iterations(1)->Unit(benchmark::kSecond);

void Portrait(benchmark::State& state, bool has_phase_detection) {
  platform::PlaySequences(state, 500, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, has_phase_detection, Unrest::kNone, frames).PlayPortrait();
  });
}
BENCHMARK_CAPTURE(Portrait, WithPhaseDetection, true)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Portrait, ByContrastAlone, false)->Iterations(1)->Unit(benchmark::kSecond);

void Minutes(benchmark::State& state, Unrest unrest) {
  platform::PlaySequences(state, 200, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, /*has_phase_detection=*/seed % 2 == 0, unrest, frames).PlayMinutes();
  });
}
BENCHMARK_CAPTURE(Minutes, BeforeSomebodyWhoPlays, Unrest::kNone)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Minutes, BeforeAFilm, Unrest::kWater)->Iterations(1)->Unit(benchmark::kSecond);

void ZoomToAnotherLens(benchmark::State& state, bool has_phase_detection, Unrest unrest, bool has_background) {
  platform::PlaySequences(state, 1000, [&](uint32_t seed, std::ostream* frames) {
    return Sequence(seed, has_phase_detection, unrest, frames).PlayZoom(has_background);
  });
}
BENCHMARK_CAPTURE(ZoomToAnotherLens, InADimRoom, true, Unrest::kDarkness, false)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(ZoomToAnotherLens, BeforeABackgroundThatTheLaserSees, false, Unrest::kNone, true)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

}  // namespace
}  // namespace rezaz::z3a
