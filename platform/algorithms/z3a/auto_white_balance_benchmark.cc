// White balance in random days: somebody walks with the camera between places and photographs, while the light changes.
// What it makes of grey things is compared with grey.
#include "platform/algorithms/z3a/auto_white_balance.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iomanip>
#include <memory>
#include <numbers>
#include <numeric>
#include <optional>
#include <ostream>
#include <random>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/color_camera_test_util.h"
#include "platform/algorithms/z3a/exposure_meter.h"
#include "platform/test_support/random_sequences.h"
#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"

namespace rezaz::z3a {
namespace {

struct Limits {
  float least;
  float most;
};

// Where somebody may be, as bits.
enum Setting { kRoomByDay = 1, kRoomAtNight = 2, kOutside = 4, kOutsideAtNight = 8 };
constexpr int kSettings[] = {kRoomByDay, kRoomByDay, kRoomAtNight, kRoomAtNight, kOutside, kOutside, kOutsideAtNight};
constexpr int kRoom = kRoomByDay | kRoomAtNight;
constexpr int kOpenAir = kOutside | kOutsideAtNight;

struct LightKind {
  std::string_view name;
  int settings;
  Limits mired;
  Limits green;
  Limits lux;
};

constexpr LightKind kLights[] = {
    {"lamp", kRoom, {330, 380}, {-0.01F, 0.01F}, {20, 500}},
    {"white LEDs", kRoom, {200, 290}, {-0.02F, 0.04F}, {50, 1000}},
    {"tubes", kRoom, {210, 290}, {0.05F, 0.13F}, {100, 1000}},
    {"window", kRoomByDay, {140, 190}, {0, 0.02F}, {50, 2000}},
    {"window", kRoomByDay, {140, 190}, {0, 0.02F}, {50, 2000}},
    {"lamp", kRoomAtNight, {330, 380}, {-0.01F, 0.01F}, {10, 200}},
    {"candles", kRoomAtNight, {500, 540}, {0, 0}, {1, 15}},
    {"sun", kOutside, {175, 200}, {-0.01F, 0.01F}, {10'000, 90'000}},
    {"clouds", kOutside, {150, 170}, {0, 0.02F}, {1000, 15'000}},
    {"shade", kOutside, {110, 145}, {0, 0.02F}, {500, 10'000}},
    {"sunset", kOutside, {220, 320}, {-0.02F, 0.01F}, {30, 3000}},
    {"sodium lamps", kOutsideAtNight, {420, 480}, {-0.02F, 0.02F}, {2, 40}},
    {"street LEDs", kOutsideAtNight, {220, 330}, {0, 0.04F}, {2, 40}},
};

constexpr LightKind kNight = {.name = "night"};

struct PlaceKind {
  struct Thing {
    Rgb color;
    float share;
  };

  std::string_view name;
  int settings;
  std::array<Thing, 5> things;  // the rest has any colour
};

constexpr Rgb kBeige = {0.7F, 0.6F, 0.47F};
constexpr Rgb kBlack = {0.03F, 0.03F, 0.03F};
constexpr Rgb kDark = {0.002F, 0.002F, 0.002F};
constexpr Rgb kSkin = {0.5F, 0.3F, 0.21F};
constexpr Rgb kLeaves = {0.06F, 0.11F, 0.035F};
constexpr Rgb kSky = {0.28F, 0.42F, 0.75F};
constexpr Rgb kSand = {0.5F, 0.4F, 0.28F};
constexpr Rgb kBrick = {0.35F, 0.17F, 0.11F};
constexpr Rgb kAsphalt = {0.12F, 0.12F, 0.115F};

constexpr PlaceKind kPlaces[] = {
    {"room", kRoom, {{{kWhite, 0.25F}, {kBeige, 0.2F}, {kWood, 0.2F}, {kGrey, 0.1F}}}},
    {"office", kRoom, {{{kWhite, 0.35F}, {kGrey, 0.3F}, {kBlack, 0.1F}, {kWood, 0.1F}}}},
    {"table", kRoom, {{{kWood, 0.7F}, {kWhite, 0.04F}, {kOrange, 0.1F}}}},
    {"pool", kRoomByDay, {{{kWater, 0.75F}, {kWhite, 0.08F}, {kSkin, 0.05F}}}},
    {"street", kOpenAir, {{{kAsphalt, 0.35F}, {kBrick, 0.2F}, {kSky, 0.2F}, {kGrey, 0.1F}}}},
    {"lawn", kOutside, {{{kLawn, 0.75F}, {kSky, 0.15F}, {kWood, 0.04F}, {kWhite, 0.02F}}}},
    {"forest", kOutside, {{{kLeaves, 0.55F}, {kLawn, 0.2F}, {kWood, 0.2F}, {kSky, 0.05F}}}},
    {"beach", kOutside, {{{kSand, 0.4F}, {kSky, 0.3F}, {kWater, 0.25F}, {kSkin, 0.05F}}}},
    {"snow", kOutside, {{{kWhite, 0.6F}, {kSky, 0.3F}, {kLeaves, 0.08F}}}},
    {"face", kRoom | kOpenAir, {{{kSkin, 0.45F}, {kBlack, 0.15F}, {kBeige, 0.15F}}}},
    {"wall", kRoom | kOpenAir, {}},
    {"dark", kRoomAtNight | kOutsideAtNight, {{{kDark, 0.85F}, {kWhite, 0.03F}, {kGrey, 0.05F}}}},
};

// What people choose, mostly paler than this.
constexpr Rgb kPaints[] = {kRed, kOrange, kBlue, kWater, kBeige, kLawn, {0.7F, 0.55F, 0.1F}, {0.7F, 0.35F, 0.4F}};

class Dice {
 public:
  explicit Dice(uint32_t seed) : random_(seed) {}

  float Roll() { return static_cast<float>(random_()) / static_cast<float>(std::mt19937::max()); }
  float Between(const Limits& range) { return std::lerp(range.least, range.most, Roll()); }
  float BetweenStops(const Limits& range) {
    return std::exp2(Between({std::log2(range.least), std::log2(range.most)}));
  }
  bool Happens(float probability) { return Roll() < probability; }
  int Below(int count) { return std::min(static_cast<int>(Roll() * count), count - 1); }

  // One that there is in this setting.
  template <typename Kind>
  const Kind& Choose(std::span<const Kind> kinds, int setting) {
    while (true) {
      const Kind& kind = kinds[Below(kinds.size())];
      if ((kind.settings & setting) != 0) return kind;
    }
  }

 private:
  std::mt19937 random_;
};

// What a white thing gives the sensor under a light.
Rgb ResponseTo(const WhiteBalanceConfig& gains, float lux) { return {lux / gains.r, lux, lux / gains.b}; }

Rgb operator+(const Rgb& a, const Rgb& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2]}; }
Rgb operator*(const Rgb& a, const Rgb& b) { return {a[0] * b[0], a[1] * b[1], a[2] * b[2]}; }
Rgb operator*(const Rgb& a, float b) { return a * Rgb{b, b, b}; }

// In degrees, of the colour that a grey thing gets.
float ErrorUnder(const Rgb& light, const WhiteBalanceConfig& gains) {
  const Rgb seen = light * Rgb{gains.r, gains.g_even, gains.b};
  const float length = std::sqrt(seen[0] * seen[0] + seen[1] * seen[1] + seen[2] * seen[2]);
  const float cosine = (seen[0] + seen[1] + seen[2]) / (length * std::sqrt(3.0F));
  return std::acos(std::min(cosine, 1.0F)) * 180 / std::numbers::pi_v<float>;
}

// Some places side by side.
class World {
 public:
  static constexpr int kPlaceColumns = 96;
  static constexpr int kNumPlaces = 4;
  static constexpr int kColumns = kNumPlaces * kPlaceColumns;

  World(Dice& dice, const IlluminantLocus& locus) : dice_(dice), locus_(locus) {
    for (int place = 0; place < kNumPlaces; ++place) {
      kinds_[place] = &dice.Choose<PlaceKind>(kPlaces, setting_);
      Furnish(place);
      ChangeLight(place);
    }
  }

  // Half of the time it is that of the place beside.
  void ChangeLight(int place) {
    const Light& beside = lights_[(place + 1) % kNumPlaces];
    if (beside.kind != nullptr && dice_.Happens(0.5F)) {
      lights_[place] = beside;
      return;
    }
    const LightKind& kind = dice_.Choose<LightKind>(kLights, setting_);
    const Illuminant illuminant = {dice_.Between(kind.mired), dice_.Between(kind.green)};
    lights_[place] = {&kind, ResponseTo(locus_.GainsUnder(illuminant), dice_.BetweenStops(kind.lux))};
  }

  void PutOutTheLight() {
    constexpr Illuminant kMoon = {.mired = 240};
    lights_.fill({&kNight, ResponseTo(locus_.GainsUnder(kMoon), /*lux=*/0.05F)});
  }

  static int PlaceAt(int column) { return column % kColumns / kPlaceColumns; }
  const Rgb& LightAt(int column) const { return lights_[PlaceAt(column)].response; }
  const Rgb& ColorAt(int column, int row) const { return colors_[row * kColumns + column % kColumns]; }

  void Describe(int column, std::ostream& out) const {
    const int place = PlaceAt(column);
    out << kinds_[place]->name << " by " << lights_[place].kind->name;
  }

 private:
  struct Light {
    const LightKind* kind = nullptr;
    Rgb response{};
  };

  Rgb AnyColor() {
    const float paleness = dice_.Roll();
    return kPaints[dice_.Below(std::size(kPaints))] * (1 - paleness) + kWhite * paleness;
  }

  // Things lie over each other until each has its share.
  void Furnish(int place) {
    constexpr int kThings = 60;
    const Rgb any = AnyColor();
    Paint(place, {0, 0, kPlaceColumns, kGridRows}, ChooseColor(*kinds_[place], any));
    for (int i = 0; i < kThings; ++i) {
      const int width = 4 + dice_.Below(28);
      const int height = 4 + dice_.Below(20);
      Paint(place, {dice_.Below(kPlaceColumns - width), dice_.Below(kGridRows - height), width, height},
            ChooseColor(*kinds_[place], any));
    }
  }

  struct Area {
    int x, y, width, height;
  };

  Rgb ChooseColor(const PlaceKind& kind, const Rgb& any) {
    float rest = dice_.Roll();
    for (const auto& [color, share] : kind.things) {
      rest -= share;
      if (rest < 0) return Vary(color);
    }
    return Vary(kind.things[0].share == 0 ? any : AnyColor());  // a wall is all the same
  }

  // No two things are quite alike.
  Rgb Vary(const Rgb& color) {
    const auto vary = [&] { return dice_.Between({0.92F, 1.08F}); };
    return color * Rgb{vary(), vary(), vary()} * dice_.BetweenStops({0.7F, 1.2F});
  }

  void Paint(int place, const Area& area, const Rgb& color) {
    for (int y = area.y; y < area.y + area.height; ++y) {
      for (int x = area.x; x < area.x + area.width; ++x)
        colors_[y * kColumns + place * kPlaceColumns + x] = color * dice_.Between({0.9F, 1.1F});
    }
  }

  Dice& dice_;
  const IlluminantLocus& locus_;
  const int setting_ = kSettings[dice_.Below(std::size(kSettings))];
  std::array<const PlaceKind*, kNumPlaces> kinds_{};
  std::array<Light, kNumPlaces> lights_{};
  std::vector<Rgb> colors_ = std::vector<Rgb>(kColumns * kGridRows);
};

// The sensor's noise, as the means of a cell's pixels have it.
class Noise {
 public:
  explicit Noise(Dice& dice) : dice_(dice) {
    for (float& value : values_) {  // the sum of three dice has this variance
      value = 2 * (dice.Roll() + dice.Roll() + dice.Roll() - 1.5F);
    }
  }

  void AddTo(std::span<Rgb> cells, float gain) {
    constexpr float kCodes = 959;  // of full scale
    constexpr float kPixels = 500;
    const float of_light = 0.05F * gain / kCodes / kPixels;
    const float of_dark = (0.1F * gain * gain + 1) / (kCodes * kCodes * kPixels);
    size_t next = dice_.Below(values_.size());
    for (Rgb& cell : cells) {
      for (float& value : cell) {
        next = (next + 1) % values_.size();
        value = std::max(value + values_[next] * std::sqrt(of_light * std::min(value, 1.0F) + of_dark), 0.0F);
      }
    }
  }

 private:
  Dice& dice_;
  std::array<float, 4096> values_;
};

// Of frames.
struct Share {
  void Add(bool counts) {
    ++all;
    counted += counts;
  }
  double percent() const { return 100.0 * counted / std::max(all, 1); }
  Share& operator+=(const Share& other) {
    all += other.all;
    counted += other.counted;
    return *this;
  }

  int all = 0;
  int counted = 0;
};

// What somebody does with a camera, and what white balance makes of it.
class Day {
 public:
  Day(uint32_t seed, std::ostream* frames) : dice_(seed), frames_(frames) {
    characteristics_.lens_infos.emplace_back().aperture = kAperture;
    const auto [red, green, blue] = led_response_;
    if (is_led_calibrated_) led_calibration_[{CameraPosition::kRear, LensType::kNormal}] = {red / green, blue / green};
    Open();
  }

  // Somebody lights the way with the torch. Every other place has light of its own, and the things there are near or
  // far.
  platform::Faults WalkByTorch() {
    constexpr int kPlaces = 4;
    constexpr int kViews = 3;  // of each
    Rest("opens");
    bool is_dark = dice_.Happens(0.5F);
    std::array<Share, 2> wrong;
    for (int place = 0; place < kPlaces; ++place, is_dark = !is_dark) {
      world_.emplace(dice_, locus_);
      if (is_dark) world_->PutOutTheLight();
      if (place == 0) Walk();
      led_ = Led::kTorch;
      wrong_at_rest_ = {};
      for (int view = 0; view < kViews; ++view) {
        led_nearness_ = dice_.BetweenStops({0.2F, 5});
        Walk();
      }
      wrong[is_dark] += wrong_at_rest_;
    }
    return {{"wrong_in_the_dark_%", wrong[true].percent()}, {"wrong_in_other_light_%", wrong[false].percent()}};
  }

  platform::Faults Live() {
    constexpr int kEvents = 6;
    Rest("opens");
    for (int i = 0; i < kEvents; ++i) {
      switch (dice_.Below(8)) {
        case 0:
        case 1: Walk(); break;
        case 2:  // through a door
          world_.emplace(dice_, locus_);
          Walk();
          break;
        case 3:
          for (int place = 0; place < World::kNumPlaces; ++place) world_->ChangeLight(place);
          Rest("other light");
          break;
        case 4:
          transmission_ = 0.0002F;
          Stay("covered", 1);
          transmission_ = 1;
          Rest("uncovered");
          break;
        case 5:
          led_ = Led::kTorch;
          Rest("torch");
          if (dice_.Happens(0.5F)) Walk();
          led_ = Led::kOff;
          Rest("no torch");
          break;
        case 6:
          compensation_ = dice_.Between({-2, 3});
          Rest("touched");
          compensation_ = 0;
          break;
        case 7:
          Open();
          Rest("opens again");
          break;
      }
    }
    const float photo_error = TakeFlashPhoto();
    std::ranges::sort(errors_, std::greater());
    const auto mean = [&](size_t count) { return std::reduce(errors_.begin(), errors_.begin() + count) / count; };
    return {{"error_deg", mean(errors_.size())},
            {"worst_quarter_deg", mean(errors_.size() / 4)},
            {"opening_deg", std::reduce(opening_errors_.begin(), opening_errors_.end()) / opening_errors_.size()},
            {"flash_photo_deg", photo_error},
            {"wrong_at_rest_%", wrong_at_rest_.percent()},
            {"restless_%", restless_.percent()}};
  }

 private:
  enum class Led { kOff, kTorch, kPreflash, kPulse };

  static constexpr double kAperture = 1.7;
  static constexpr int kDelay = 3;  // until a frame's statistics are known

  struct Shot {
    std::unique_ptr<ParsedAwbSimpleStatistics> stats = std::make_unique<ParsedAwbSimpleStatistics>();
    double exposure_ms = 0;
    double gain = 1;
    double level = 0;  // the mean
    Led led = Led::kOff;
    bool has_led_changed = false;
  };

  // Where the camera was the last time, or elsewhere.
  void Open() {
    if (dice_.Happens(0.5F)) world_.emplace(dice_, locus_);
    column_ = dice_.Below(World::kColumns);
    (void)white_balance_.ConfigureForSession(
        {.camera_characteristics = &characteristics_, .sensor_mode = &mode_, .flash_calibration = &led_calibration_});
    first_frame_ = number_;
    requests_ = {};
  }

  void Stay(std::string_view event, float seconds) {
    const int count = seconds * fps_;
    for (int i = 0; i < count; ++i) TakeFrame(event);
  }

  // From here on the picture stays as it is. Now and then the phone is in another light than what it sees.
  void Rest(std::string_view event) {
    sensor_offset_ = dice_.Happens(0.2F) ? dice_.Below(World::kColumns) : kGridColumns / 2;
    rest_begin_ = number_;
    Stay(event, dice_.Between({0.5F, 3}));
    rest_begin_ = -1;
  }

  void Walk() {
    const float seconds = dice_.BetweenStops({0.3F, 3});
    const int columns = dice_.Below(2 * World::kPlaceColumns);
    const int count = std::max<int>(seconds * fps_, 1);
    const int begin = column_;
    for (int i = 1; i <= count; ++i) {
      column_ = begin + columns * i / count;
      TakeFrame("walks");
    }
    Rest("stands");
  }

  float TakeFlashPhoto() {
    led_ = Led::kPreflash;
    for (int i = 0; i < 15; ++i) TakeFrame("preflash");
    led_ = Led::kOff;
    is_metered_ = true;
    for (int i = 0; i < 5; ++i) TakeFrame("flash to come");
    led_ = Led::kPulse;
    return TakeFrame("flash");
  }

  Rgb LightAt(int column, Led led) const {
    return world_->LightAt(column) + led_response_ * (led == Led::kOff ? 0 : led_nearness_);
  }

  void Expose(Shot& shot) {
    constexpr double kSaturatingLuxMs = 26'700;  // of a white thing
    const float level_of_lux = shot.exposure_ms * shot.gain / kSaturatingLuxMs * transmission_;
    std::array<Rgb, kGridCells> cells;
    for (int column = 0; column < kGridColumns; ++column) {
      const Rgb light = LightAt(column_ + column, shot.led) * level_of_lux;
      for (int row = 0; row < kGridRows; ++row)
        cells[row * kGridColumns + column] = light * world_->ColorAt(column_ + column, row);
    }
    noise_.AddTo(cells, shot.gain);
    Measure(cells, *shot.stats);
    shot.level = 0;
    for (const Rgb& cell : cells) shot.level += std::min(cell[1], 1.0F) / kGridCells;
  }

  // Goes for the usual mean.
  void ChooseExposure(const Shot& seen) {
    constexpr double kUsualLevel = kTargetLevel / 30'000;
    const double wanted =
        seen.exposure_ms * seen.gain * std::exp2(compensation_) * kUsualLevel / std::max(seen.level, 0.001);
    total_ms_ = std::clamp(total_ms_ * std::pow(wanted / total_ms_, 0.3), 0.02, 64 * 1000.0 / fps_);
  }

  // Returns the error of the frame's colours.
  float TakeFrame(std::string_view event) {
    const auto shot_of = [&](int64_t number) -> Shot& { return shots_[number % shots_.size()]; };
    Shot& shot = shot_of(number_);
    Shot* const seen = number_ >= first_frame_ + kDelay ? &shot_of(number_ - kDelay) : nullptr;
    if (seen != nullptr) ChooseExposure(*seen);
    shot.exposure_ms = std::min(total_ms_, 1000.0 / fps_);
    shot.gain = total_ms_ / shot.exposure_ms;
    const bool was_lit = number_ > first_frame_ && shot_of(number_ - 1).led == Led::kTorch;
    shot.led = led_;
    shot.has_led_changed = was_lit != (led_ == Led::kTorch);
    Expose(shot);

    const WhiteBalanceConfig gains = AskWhiteBalance(seen);
    const float error = FindError(gains);
    Count(error, gains);
    if (frames_ != nullptr) Print(event, error, gains);
    ++number_;
    return error;
  }

  void Count(float error, const WhiteBalanceConfig& gains) {
    constexpr float kPlainlyWrong = 5;   // degrees
    constexpr float kPlainlyMoving = 2;  // degrees in a second
    const float speed = fps_ * ErrorUnder({1 / last_gains_.r, 1, 1 / last_gains_.b}, gains);
    last_gains_ = gains;
    if (transmission_ == 1) errors_.push_back(error);
    if (number_ < first_frame_ + fps_) opening_errors_.push_back(error);
    if (rest_begin_ < 0 || number_ < rest_begin_ + fps_) return;
    wrong_at_rest_.Add(error > kPlainlyWrong);
    restless_.Add(speed > kPlainlyMoving);
  }

  void Print(std::string_view event, float error, const WhiteBalanceConfig& gains) const {
    *frames_ << std::setw(4) << number_ << std::fixed << std::setprecision(1) << std::setw(6) << error << " degrees, "
             << std::setprecision(2) << gains.r << ' ' << gains.b << ", " << total_ms_ << " ms, " << event << ", ";
    const int last_column = column_ + kGridColumns - 1;
    world_->Describe(column_, *frames_);
    if (World::PlaceAt(column_) != World::PlaceAt(last_column)) world_->Describe(last_column, *frames_ << " and ");
    *frames_ << '\n';
  }

  // As exposure does.
  void LogRequest() {
    using enum Precapture::Led;
    requests_.NoticeFlash(number_, /*is_burning=*/led_ == Led::kPulse);
    requests_.Add({.frame_number = number_,
                   .has_torch = led_ == Led::kTorch,
                   .led = led_ == Led::kPreflash ? kPreflash
                          : led_ == Led::kPulse  ? kPulse
                                                 : kOff});
  }

  WhiteBalanceConfig AskWhiteBalance(const Shot* seen) {
    LogRequest();
    AwbControllerInput input;
    if (seen != nullptr) {
      input = MakeColorRequest(*seen->stats, number_ - kDelay, seen->exposure_ms, seen->gain);
      AwbSynchronizedInput& frame = *input.synchronized_input.back().input;
      frame.sensor_properties->frame_duration = Seconds(1) / fps_;
      using Torch = TorchAppliedResult::State;
      const bool is_lit = seen->led == Led::kTorch || seen->led == Led::kPreflash;
      frame.torch_applied_result.emplace().state = seen->has_led_changed ? Torch::kChanging
                                                   : is_lit              ? Torch::kOn
                                                                         : Torch::kOff;
      const Rgb& scene = world_->LightAt(column_ + kGridColumns / 2);
      const float led = LightAt(column_ + kGridColumns / 2, led_)[1] - scene[1];
      const float led_share = led / (led + scene[1]);
      frame.led = std::make_shared<AeLedInfluence>(AeLedInfluence{led_share});
      frame.flash_result = std::make_shared<AeFlashResult>();
      using Preflash = AeFlashResult::Preflash;
      frame.flash_result->preflash_state = led_ == Led::kPreflash ? Preflash::kOn
                                           : is_metered_          ? Preflash::kOver
                                                                  : Preflash::kNone;
      frame.shots = std::make_shared<ShotLog>(requests_);
    }
    input.frame_number = number_;
    if (has_spectral_sensor_) {
      const auto [red, green, blue] = LightAt(column_ + sensor_offset_, led_) * filter_error_;
      input.ambient_light.rear.emplace().channels = {0, red, green, blue};
    }
    return *white_balance_.Process(input, {})->front().white_balance_config;
  }

  // Where two lights are in view, both are right, and all between them.
  float FindError(const WhiteBalanceConfig& gains) const {
    const auto light_at = [&](int column) {
      const Rgb light = LightAt(column, led_);
      return light * (1 / light[1]);
    };
    const Rgb left = light_at(column_);
    const Rgb right = light_at(column_ + kGridColumns - 1);
    float least = INFINITY;
    for (const float t : {0.0F, 0.25F, 0.5F, 0.75F, 1.0F})
      least = std::min(least, ErrorUnder(left * (1 - t) + right * t, gains));
    return least;
  }

  Dice dice_;
  std::ostream* const frames_;
  const IlluminantLocus locus_{{}};
  std::optional<World> world_{std::in_place, dice_, locus_};
  Noise noise_{dice_};
  AutoWhiteBalance white_balance_{[](const ModuleSpec&) { return std::vector<WhiteBalanceCalibration>(); },
                                  std::make_shared<LeadLens<AutoWhiteBalance::Light>>()};
  CameraCharacteristics characteristics_;
  LedFlashWbCalibration led_calibration_;
  const rezaz_api::SensorModeInfo mode_ = {.output = {.image = {.size = {4096, 3072}}}};

  const int fps_ = std::array{15, 30, 30, 60}[dice_.Below(4)];
  const bool has_spectral_sensor_ = dice_.Happens(0.5F);
  const bool is_led_calibrated_ = dice_.Happens(0.8F);
  const Rgb led_response_ = ResponseTo(locus_.GainsAt(dice_.Between({4000, 6000})), dice_.BetweenStops({20, 150}));

  const Rgb filter_error_ = {dice_.Between({0.93F, 1.07F}), 1, dice_.Between({0.93F, 1.07F})};  // of that sensor

  int column_ = 0;  // the first one in view
  int sensor_offset_ = kGridColumns / 2;
  float led_nearness_ = 1;  // how much more of the LED's light falls on things than usual
  float transmission_ = 1;
  float compensation_ = 0;  // stops
  Led led_ = Led::kOff;
  bool is_metered_ = false;  // for a photo with flash
  double total_ms_ = 10;

  int64_t number_ = 0;  // of the next frame
  int64_t first_frame_ = 0;
  int64_t rest_begin_ = -1;
  std::array<Shot, kDelay + 1> shots_;
  ShotLog requests_;
  WhiteBalanceConfig last_gains_;

  std::vector<float> errors_;
  std::vector<float> opening_errors_;  // of a session's first second
  // Of the frames of a picture that has stayed the same for a second.
  Share wrong_at_rest_;
  Share restless_;  // that still change their colours
};

// In a quarter of the frames the colours are off by worst_quarter_deg. A picture is at rest a second after it stopped
// changing: then its colours should neither be wrong nor move.
void WhiteBalance(benchmark::State& state) {
  platform::PlaySequences(state, 2000, [](uint32_t seed, std::ostream* frames) { return Day(seed, frames).Live(); });
}
BENCHMARK(WhiteBalance)->Iterations(1)->Unit(benchmark::kSecond);

// How many of the pictures at rest are plainly wrong.
void WhiteBalanceByTorch(benchmark::State& state) {
  platform::PlaySequences(state, 400,
                          [](uint32_t seed, std::ostream* frames) { return Day(seed, frames).WalkByTorch(); });
}
BENCHMARK(WhiteBalanceByTorch)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace rezaz::z3a
