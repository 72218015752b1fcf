// How often exposure goes wrong, and in which way, in a world of rooms, windows, lamps and shadows: on random walks,
// and when people do what they do every day.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include <fmt/format.h>

#include "platform/algorithms/z3a/exposure_camera_test_util.h"
#include "platform/test_support/random_sequences.h"

namespace rezaz::z3a {
namespace {

using Color = MeteredFrame::Color;

constexpr int kEvents = 8;
constexpr int kSettlingFrames = 15;  // after the last event
constexpr int kJudgedFrames = 30;    // after those

// In stops.
constexpr double kTolerated = 0.5;
constexpr double kPulse = 0.1;
constexpr double kPlain = 1;  // to see for anybody

// Of full scale.
constexpr float kLight = 0.3F;        // less looks grey
constexpr float kDarkStreet = 0.01F;  // less looks black

class Dice {
 public:
  explicit Dice(uint32_t seed) : random_(seed) {}

  int Pick(int count) { return static_cast<int>(random_() % count); }
  float Between(float low, float high) { return low + (high - low) * static_cast<float>(random_() / 0x1p32); }
  float BetweenStops(float low, float high) { return std::exp2(Between(low, high)); }

 private:
  std::mt19937 random_;
};

// What stands around the camera, in dots of which a cell has two by two. Most of it is lit as its neighbours are.
class Panorama {
 public:
  explicit Panorama(Dice& dice) : painter_(dice) {
    float room = 1;
    for (int left = 0; left < kWidth;) {
      const int right = std::min(left + 6 + dice.Pick(20), kWidth);
      if (dice.Pick(4) == 0) room = dice.BetweenStops(-5, 5);
      Fill(dice, left, right, room);
      left = right;
    }
  }

  float At(float column, float row) const { return dots_[FindColumn(column, row)][static_cast<int>(2 * row)]; }

  // As the sensor sees it: green is washed out first, but for some things.
  Color ColorAt(float column, float row) const { return colors_[FindColumn(column, row)][static_cast<int>(2 * row)]; }

 private:
  static constexpr int kWidth = 160, kHeight = 2 * MeteredFrame::kRows;

  static int FindColumn(float column, float row) {
    const float shift = 0.37F * row;  // so that what comes into view does so dot by dot
    const int x = static_cast<int>(std::floor(2 * column + shift)) % kWidth;
    return (x + kWidth) % kWidth;
  }

  void Fill(Dice& dice, int left, int right, float light) {
    const float contrast = dice.Pick(3) == 0 ? 0.1F : 3;  // a wall, or things
    const int grain = 1 + dice.Pick(4);
    for (int x = left; x < right; ++x) {
      for (int y = 0; y < kHeight; ++y) {
        const bool begins = (x - left) % grain == 0 && y % grain == 0;
        dots_[x][y] =
            begins ? light * dice.BetweenStops(-contrast, contrast / 3) : dots_[x - (x - left) % grain][y - y % grain];
        colors_[x][y] = begins ? Paint() : colors_[x - (x - left) % grain][y - y % grain];
      }
    }
    switch (dice.Pick(5)) {
      case 0: return Scale(dice, left, right, 4, dice.BetweenStops(3, 7));    // a window
      case 1: return Scale(dice, left, right, 4, dice.BetweenStops(-6, -3));  // a shadow
      case 2:
        for (int i = dice.Pick(6); i >= 0; --i) Scale(dice, left, right, 1, dice.BetweenStops(5, 9));  // lamps
    }
  }

  // A rectangle, whose sides are at least so long.
  void Scale(Dice& dice, int left, int right, int side, float factor) {
    const int begin = left + dice.Pick(right - left), top = dice.Pick(kHeight);
    const int end = std::min(begin + side + dice.Pick(3 * side), right);
    const int bottom = std::min(top + side + dice.Pick(2 * side), kHeight);
    for (int x = begin; x < end; ++x) {
      for (int y = top; y < bottom; ++y) dots_[x][y] *= factor;
    }
  }

  Color Paint() { return {0.55F * painter_.BetweenStops(-0.7F, 0.7F), 1, 0.55F * painter_.BetweenStops(-0.7F, 0.7F)}; }

  Dice painter_;  // of its own, so that brightness does not depend on it
  std::array<std::array<float, kHeight>, kWidth> dots_;
  std::array<std::array<Color, kHeight>, kWidth> colors_;
};

// Somebody who walks about with a camera, and what happens in front of it.
class Walk {
 public:
  Walk(uint32_t seed, std::ostream* frames) : frames_(frames), dice_(seed), panorama_(dice_) {
    camera_.view = [this](float column, float row) {
      return IsHidden(column, row) ? passer_light_ : panorama_.At(place_ + column, row);
    };
    camera_.light = dice_.BetweenStops(-5, 6);
    Play("opens", 20);
  }

  platform::Faults Judge() {
    for (int event = 1; event < kEvents; ++event) {
      PlayEvent();
      // What the view wants now may still be followed when the last event begins.
      knows_right_ = frames_ != nullptr || event == kEvents - 1;
      lowest_ = highest_ = exposure_;
      Play("waits", 1 + dice_.Pick(20));
    }
    too_dark_ = too_bright_ = 0;
    PlayEvent();
    Play("settles", kSettlingFrames);
    const bool is_off = IsOff();
    bool is_falsely_converged = false;
    float up = 0, down = 0;
    for (int i = 0; i < kJudgedFrames; ++i) {
      const float before = exposure_;
      Play("rests", 1);
      up += std::max(exposure_ - before, 0.0F);
      down += std::max(before - exposure_, 0.0F);
      is_falsely_converged |= has_converged_ && IsOff();
    }
    const bool pulsates = std::min(up, down) > kPulse;
    const bool searches = !has_converged_;
    return {{"wrong_%", 100 * (is_off || pulsates || is_falsely_converged || searches)},
            {"half_a_stop_off_%", 100 * is_off},
            {"pulsates_%", 100 * pulsates},
            {"falsely_converged_%", 100 * is_falsely_converged},
            {"still_searches_%", 100 * searches},
            {"went_astray_%", 100 * IsAstray()}};
  }

  // By day after a night or a lamp, or the other way round.
  platform::Faults JudgeOpening() {
    const float dark = dice_.BetweenStops(-6, -1), bright = dice_.BetweenStops(1, 7);
    return dice_.Pick(2) == 0 ? OpenAnew(dark, bright) : OpenAnew(bright, dark);
  }

  // By day after a night. A light sensor tells, but is off by a stop or two, and sometimes below a hand.
  platform::Faults JudgeMorning() {
    senses_light_ = true;
    const float night = dice_.BetweenStops(-7, -6);
    return OpenAnew(night, night * dice_.BetweenStops(12, 14));
  }

  // Snow or sand in the sun, and somebody before it. The picture is to show it light, but not burnt out.
  platform::Faults JudgeSnow() {
    const float snow = dice_.Between(3, 5);  // times as light as middle grey
    camera_.light = dice_.BetweenStops(6.7F, 7.7F);
    camera_.ambient_light = 4 * camera_.light;  // in which the lightest snow is white
    SeeThings(snow, dice_.Between(0.2F, 2), /*dots_for_each=*/5);
    const float level = FindLevel(snow);
    return {{"grey_%", 100 * (level < kLight)}, {"burnt_out_%", 100 * (level > 1)}};
  }

  // Lit signs in a dark street. They are to be legible, and the street still to be seen.
  platform::Faults JudgeStreet() {
    const float sign = dice_.BetweenStops(5, 7);  // times as bright as the street
    camera_.light = dice_.BetweenStops(-6, -3);
    SeeThings(1, sign, /*dots_for_each=*/20);
    return {{"signs_too_bright_stops", std::max(std::log2(FindLevel(sign)), 0.0F)},
            {"street_too_dark_%", 100 * (FindLevel(1) < kDarkStreet)}};
  }

  // With a stop more than usual, which washes more out. The preview dips or flashes if it gets plainly darker or
  // brighter than was right at any time.
  platform::Faults JudgePreview(bool pans) {
    SeeColors();
    camera_.Set<int32_t>(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, AutoExposure::kCompensationStepsPerStop);
    Play("before", 60);
    BeginToJudge();
    pans ? Pan(10 + dice_.Pick(30)) : LetPass(10 + dice_.Pick(30));
    Play("after", 20);
    return {{"dips_%", 100 * (too_dark_ > kPlain)}, {"flashes_%", 100 * (too_bright_ > kPlain)}};
  }

 private:
  // In other light, and a photo is taken soon. The preview blinks if it is plainly too bright and plainly too dark on
  // its way.
  platform::Faults OpenAnew(float light_before, float light) {
    constexpr int kFramesToPhoto = 10;
    constexpr int kFramesOfFirstSecond = 30;
    SeeColors();
    ComeTo(light_before);
    Play("before", 60);
    ComeTo(light);
    place_ = dice_.Between(0, 80);
    camera_.Open();
    BeginToJudge();
    Play("opens", kFramesToPhoto);
    const float photo = exposure_ - right_;
    Play("opened", kFramesOfFirstSecond - kFramesToPhoto);
    return {{"photo_too_dark_%", 100 * (photo < -kPlain)},
            {"photo_too_bright_%", 100 * (photo > kPlain)},
            {"blinks_%", 100 * (too_dark_ > kPlain && too_bright_ > kPlain)},
            {"frames_off", frames_off_}};
  }

  void ComeTo(float light) {
    constexpr float kBelowHand = 0.01F;
    camera_.light = light;
    if (!senses_light_) return;
    camera_.ambient_light = light * dice_.BetweenStops(-2, 2) * (dice_.Pick(10) == 0 ? kBelowHand : 1);
  }

  // `advance` gets the share that is over.
  void Play(const char* name, int frames, const std::function<void(float)>& advance = nullptr) {
    for (int i = 1; i <= frames; ++i) {
      if (advance) advance(1.0F * i / frames);
      const ExposureCamera::Frame frame = camera_.Step();
      exposure_ = std::log2(static_cast<float>(frame.total));
      shown_total_ = static_cast<float>(frame.shown_total);
      has_converged_ = frame.state == ANDROID_CONTROL_AE_STATE_CONVERGED;
      if (!knows_right_) continue;
      if (i == 1 || advance) right_ = std::log2(static_cast<float>(camera_.FindRightTotal()));
      lowest_ = std::min(lowest_, right_);
      highest_ = std::max(highest_, right_);
      too_dark_ = std::max(too_dark_, lowest_ - exposure_);
      too_bright_ = std::max(too_bright_, exposure_ - highest_);
      frames_off_ += IsOff();
      if (frames_ != nullptr) {
        *frames_ << fmt::format("{:>12}: exposure {:6.2f}, right {:6.2f}, off by {:5.2f}{}{}{}{}\n", name, exposure_,
                                right_, exposure_ - right_, has_converged_ ? ", converged" : "",
                                IsAstray() ? ", astray" : "", camera_.head ? ", head" : "",
                                camera_.touched ? ", touched" : "");
      }
    }
  }

  void PlayEvent() {
    const int frames = 1 + dice_.Pick(dice_.Pick(2) == 0 ? 3 : 30);
    switch (dice_.Pick(12)) {
      case 0:
      case 1: return Pan(frames);
      case 2:
      case 3:
        return Play("turns", 1 + frames / 3,
                    [&, from = place_, by = dice_.Between(-40, 40)](float share) { place_ = from + share * by; });
      case 4: return ChangeLight("clouds", frames, camera_.light * dice_.BetweenStops(-3, 3));
      case 5: return ChangeLight("dark or day", frames, dice_.BetweenStops(-5, 6));
      case 6: return LetPass(5 + frames);
      case 7: camera_.head = PickRegion(camera_.head); return Play("face", 1);
      case 8: camera_.touched = PickRegion(camera_.touched); return Play("touch", 1);
      case 9:
        camera_.Set<int32_t>(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, dice_.Pick(2) == 0 ? 0 : dice_.Pick(25) - 12);
        return Play("compensation", 1);
      case 10:
        camera_.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_LOCK_ON);
        ChangeLight("locked", frames, camera_.light * dice_.BetweenStops(-3, 3));
        return camera_.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_LOCK_OFF);
      default:
        if (dice_.Pick(2) == 0) {
          camera_.Open();
          return Play("opens anew", 1);
        }
        constexpr std::array<int32_t, 2> kFpsRanges[] = {{15, 15}, {15, 30}, {30, 30}, {60, 60}, {240, 240}};
        camera_.SetFps(kFpsRanges[dice_.Pick(std::size(kFpsRanges))]);
        return Play("frame rate", 1);
    }
  }

  void Pan(int frames) {
    Play("pans", frames, [&, from = place_, by = dice_.Between(-8, 8)](float share) { place_ = from + share * by; });
  }

  void LetPass(int frames) {
    passer_width_ = dice_.Between(1, 6);
    passer_light_ = panorama_.At(place_, 3) * dice_.BetweenStops(-3, 1);
    Play("passer", frames, [&, is_back = dice_.Pick(2) == 0](float share) {
      passer_ = std::lerp(-passer_width_, 1.0F * MeteredFrame::kColumns, is_back ? 1 - share : share);
    });
  }

  void ChangeLight(const char* name, int frames, float to) {
    Play(name, frames, [&, from = camera_.light](float share) { camera_.light = from * std::pow(to / from, share); });
  }

  // None where one was before.
  std::optional<RectF> PickRegion(const std::optional<RectF>& last) {
    if (last) return std::nullopt;
    const float left = dice_.Between(0, 0.8F), top = dice_.Between(0, 0.8F);
    return RectF{left, top, std::min(left + dice_.Between(0.1F, 0.5F), 1.0F),
                 std::min(top + dice_.Between(0.1F, 0.5F), 1.0F)};
  }

  // One of so many dots shows the things.
  void SeeThings(float background, float things, int dots_for_each) {
    std::vector<float> dots(4 * MeteredFrame::kColumns * MeteredFrame::kRows);
    for (float& dot : dots)
      dot = (dice_.Pick(dots_for_each) == 0 ? things : background) * dice_.BetweenStops(-0.1F, 0.1F);
    camera_.view = [dots = std::move(dots)](float column, float row) {
      return dots[static_cast<int>(2 * column) + 2 * MeteredFrame::kColumns * static_cast<int>(2 * row)];
    };
    Play("settles", 60);
  }

  // How bright the picture shows what is so bright, of full scale.
  float FindLevel(float brightness) const { return shown_total_ * camera_.light * brightness * 6000 / 55 / 32768; }

  void SeeColors() {
    camera_.colors = [this](float column, float row) {
      return IsHidden(column, row) ? Color{0.55F, 1, 0.55F} : panorama_.ColorAt(place_ + column, row);
    };
    camera_.white_balance = {.r = 1 / 0.55F, .b = 1 / 0.55F};
  }

  // From the next frame on.
  void BeginToJudge() {
    knows_right_ = true;
    lowest_ = std::numeric_limits<float>::infinity();
    highest_ = -lowest_;
  }

  // By the passer.
  bool IsHidden(float column, float row) const {
    return passer_ <= column && column < passer_ + passer_width_ && row >= 1;
  }

  bool IsOff() const { return std::abs(exposure_ - right_) > kTolerated; }
  bool IsAstray() const { return std::max(too_dark_, too_bright_) > kTolerated; }

  std::ostream* const frames_;
  Dice dice_;
  Panorama panorama_;
  ExposureCamera camera_;
  float place_ = 0;  // in the panorama, in cells
  bool senses_light_ = false;
  float passer_ = -100, passer_width_ = 1, passer_light_ = 0;
  bool knows_right_ = false;  // which takes long to find

  float shown_total_ = 0;  // the exposure that the picture is to look as if it had

  // In stops.
  float exposure_ = 0;
  float right_ = 0;
  float lowest_ = 0, highest_ = 0;       // right of late
  float too_dark_ = 0, too_bright_ = 0;  // at most, by which exposure has left that

  bool has_converged_ = false;
  int frames_off_ = 0;  // by more than is tolerated
};

void Exposure(benchmark::State& state) {
  platform::PlaySequences(state, 10000, [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).Judge(); });
}
BENCHMARK(Exposure)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureAfterOpening(benchmark::State& state) {
  platform::PlaySequences(state, 2000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgeOpening(); });
}
BENCHMARK(ExposureAfterOpening)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureByDayAfterANight(benchmark::State& state) {
  platform::PlaySequences(state, 2000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgeMorning(); });
}
BENCHMARK(ExposureByDayAfterANight)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureOfSnow(benchmark::State& state) {
  platform::PlaySequences(state, 1000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgeSnow(); });
}
BENCHMARK(ExposureOfSnow)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureOfStreetsAtNight(benchmark::State& state) {
  platform::PlaySequences(state, 1000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgeStreet(); });
}
BENCHMARK(ExposureOfStreetsAtNight)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureOfBrightPans(benchmark::State& state) {
  platform::PlaySequences(state, 2000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgePreview(true); });
}
BENCHMARK(ExposureOfBrightPans)->Iterations(1)->Unit(benchmark::kSecond);

void ExposureOfBrightPassers(benchmark::State& state) {
  platform::PlaySequences(state, 2000,
                          [](uint32_t seed, std::ostream* frames) { return Walk(seed, frames).JudgePreview(false); });
}
BENCHMARK(ExposureOfBrightPassers)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace rezaz::z3a
