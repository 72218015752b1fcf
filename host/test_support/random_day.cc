/*
 * Puts a simulated phone through random days and checks that its camera, once at rest, shows what
 * a camera without a past shows in the same situation. Drawer makes the events from a seed, Phone
 * carries them out, and DayTest::Run ends each hour with ComeToRest and notes the result. It
 * compares only when that phone is gone, since Expected starts a Phone of its own for a situation
 * that it has not met. After a difference, ReduceAndDescribe replays ever shorter lists of events
 * and prints those that suffice.
 */
#include "host/test_support/random_day.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "host/request_settings.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/test_support/environment.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

// With these the camera follows the scene.
const std::vector<std::string> kUsualSettings = {
    "android.control.aeLock=0", "android.control.awbLock=0",        "android.control.awbMode=1",
    "android.control.afMode=4", "android.sensor.testPatternMode=0", "android.control.aeTargetFpsRange=30,30",
    "android.flash.mode=0",
};

// In fractions of the picture, with sRGB codes.
struct Surface {
  Area area;
  int red = 0, green = 0, blue = 0;
};

struct View {
  const char* name;
  std::vector<Surface> surfaces;  // each before those above it
};

// The first surfaces of each view cover the whole picture, or black would show through. The order
// counts, as a turn from view 0 to view 3 passes 1 and 2, and the number of views affects what a
// seed draws.
const View kViews[] = {
    {"a meadow under clouds",
     {{{0, 0, 1, 0.45}, 222, 223, 225},
      {{0, 0.45, 1, 0.55}, 85, 115, 55},
      {{0.2, 0.2, 0.06, 0.5}, 90, 75, 60},
      {{0.4, 0.5, 0.3, 0.5}, 165, 163, 160},
      {{0.7, 0.25, 0.2, 0.25}, 230, 230, 226}}},
    {"a wooden desk with papers",
     {{{0, 0, 1, 1}, 140, 105, 75},
      {{0.1, 0.2, 0.35, 0.5}, 238, 238, 235},
      {{0.55, 0.1, 0.2, 0.25}, 40, 42, 45},
      {{0.6, 0.5, 0.3, 0.35}, 225, 225, 222},
      {{0.85, 0.1, 0.1, 0.15}, 60, 90, 150}}},
    {"a room with a window",
     {{{0, 0, 1, 0.7}, 200, 196, 188},
      {{0, 0.7, 1, 0.3}, 120, 100, 80},
      {{0.65, 0.1, 0.22, 0.35}, 255, 255, 255},
      {{0.1, 0.45, 0.4, 0.35}, 105, 106, 110}}},
    {"a street",
     {{{0, 0, 1, 0.3}, 190, 205, 225},
      {{0, 0.3, 1, 0.4}, 205, 200, 192},
      {{0, 0.7, 1, 0.3}, 92, 92, 94},
      {{0.3, 0.6, 0.25, 0.18}, 170, 40, 35},
      {{0.7, 0.35, 0.1, 0.2}, 60, 60, 65}}},
    {"flowers in a meadow",
     {{{0, 0, 1, 1}, 70, 105, 45}, {{0.38, 0.35, 0.2, 0.3}, 235, 90, 130}, {{0.44, 0.45, 0.08, 0.1}, 245, 205, 50}}},
    {"a sunset over the sea",
     {{{0, 0, 1, 0.5}, 235, 160, 110},
      {{0, 0.5, 1, 0.5}, 70, 75, 90},
      {{0.45, 0.4, 0.08, 0.1}, 255, 250, 220},
      {{0.1, 0.6, 0.2, 0.3}, 120, 120, 120}}},
};

// What is seen in a direction, which counts the views: between two whole numbers there is a part of each. Returns the
// file's path.
std::string Paint(float direction) {
  constexpr int kWidth = 640, kHeight = 480;
  std::vector<uint8_t> pixels(3 * kWidth * kHeight);
  const int first = static_cast<int>(direction);
  // At 2.25, view 2 is shifted left by a quarter of the width and view 3 right by three quarters,
  // so that its left edge is column 480. At 2 the second view lies wholly outside and paints
  // nothing.
  for (const int view : {first, first + 1}) {
    for (const auto& [area, red, green, blue] : kViews[view % std::size(kViews)].surfaces) {
      const auto column = [&](double x) {
        return std::clamp<int>(std::lround((x + view - direction) * kWidth), 0, kWidth);
      };
      for (int y = std::lround(area.top * kHeight); y < std::lround((area.top + area.height) * kHeight); ++y) {
        for (int x = column(area.left); x < column(area.left + area.width); ++x) {
          uint8_t* const pixel = &pixels[3 * (y * kWidth + x)];
          pixel[0] = red, pixel[1] = green, pixel[2] = blue;
        }
      }
    }
  }
  const std::string path = fmt::format("{}view-{:.3f}.ppm", testing::TempDir(), direction);
  const std::string unfinished = fmt::format("{}.{}", path, getpid());  // other processes paint the same
  // The stream is a temporary, closed at the end of this statement, so the file is complete before
  // it is renamed.
  std::ofstream(unfinished) << fmt::format("P6 {} {} 255\n", kWidth, kHeight)
                            << std::string_view(reinterpret_cast<const char*>(pixels.data()), pixels.size());
  // Renaming replaces the file in one step, so a reader never meets half a picture.
  std::filesystem::rename(unfinished, path);
  return path;
}

// All on which a picture at rest may depend.
struct Situation {
  float direction = 0;  // a view's index
  float lux = 400;
  float kelvin = 5000;
  float diopters = 1;
  float zoom = 1;
  int compensation = 0;                          // in sixths of a stop
  std::optional<std::pair<float, float>> touch;  // where, in fractions of the picture

  // Makes this a key of DayTest::expected_. Values are compared exactly, so a situation is met
  // again only if each of them is the same.
  auto operator<=>(const Situation&) const = default;

  // `other` is the copy that becomes the result, so compensation and touch, which are not mixed,
  // have their new values from the first step.
  Situation OnTheWayTo(Situation other, float part) const {
    const auto mix = [&](float Situation::* member) { other.*member = std::lerp(this->*member, other.*member, part); };
    const auto multiply = [&](float Situation::* member) {
      // Goes by equal factors: half-way from 100 to 400 is 200. Neither value may be 0.
      other.*member = this->*member * std::pow(other.*member / this->*member, part);
    };
    mix(&Situation::direction);
    mix(&Situation::kelvin);
    mix(&Situation::diopters);
    multiply(&Situation::lux);
    multiply(&Situation::zoom);
    return other;
  }

  std::string Describe() const {
    // Looks up the view without wrapping, so the direction must be a whole view's index, as it is
    // after each Change.
    return fmt::format("{}, {} lx, {} K, {} dioptres, zoom {}, compensation {}/6{}",
                       kViews[static_cast<int>(direction)].name, lux, kelvin, diopters, zoom, compensation,
                       touch ? fmt::format(", touched at {:.2f}, {:.2f}", touch->first, touch->second) : "");
  }
};

// In codes of 8 bits.
struct Look {
  double luma = 0;
  // Differences, not ratios: means of 100, 120 and 80 have red over blue 20 and green over others
  // 30.
  double red_over_blue = 0;
  double green_over_others = 0;
  double sharpness = 0;

  static Look Of(const Image& image) {
    const Patch mean = MeasurePatch(image);
    return {mean.luma, mean.red - mean.blue, mean.green - (mean.red + mean.blue) / 2, MeasureSharpness(image)};
  }

  std::string Describe() const {
    return fmt::format("luma {:.0f}, red over blue {:.0f}, green over both {:.0f}, sharpness {:.3f}", luma,
                       red_over_blue, green_over_others, sharpness);
  }
};

// As the view is painted, which is how people see it in any light.
Look LookOfView(const Situation& situation) {
  // At zoom 2 half the width is shown, from 0.25 to 0.75. Below 1 the whole painting counts, as
  // there is nothing around it.
  const double shown = 1 / std::max(situation.zoom, 1.f);
  const Image painted = ReadImage(Paint(situation.direction));
  const Patch mean = MeasurePatch(painted, {(1 - shown) / 2, (1 - shown) / 2, shown, shown});
  return {mean.luma, mean.red - mean.blue, mean.green - (mean.red + mean.blue) / 2};
}

constexpr double kLumaTolerance = 8;
constexpr double kColorTolerance = 12;
constexpr double kSharpnessTolerance = 0.2;

bool HasColorsOf(const Look& look, const Look& other) {
  // Colour differences grow with brightness: a look half as bright as the other should have half
  // its red over blue, so 40 becomes 20, and 8 to 32 will pass.
  const double light = look.luma / other.luma;
  return std::abs(look.red_over_blue - light * other.red_over_blue) <= kColorTolerance &&
         std::abs(look.green_over_others - light * other.green_over_others) <= kColorTolerance;
}

// What a person would notice. Empty: nothing. Where little is grey, what a camera saw before may have told it more of
// the light, so that it is nearer to the painted colours.
std::string Compare(const Look& look, const Look& expected, const Look& painted) {
  std::string text;
  // Written as a negated <= so that a NaN, as from 0 / 0 in sharpness, counts as a difference.
  if (!(std::abs(look.luma - expected.luma) <= kLumaTolerance)) text += " brightness";
  if (!HasColorsOf(look, expected) && !HasColorsOf(look, painted)) text += " colour";
  if (!(std::abs(look.sharpness / expected.sharpness - 1) <= kSharpnessTolerance)) text += " sharpness";
  return text;
}

// The last look of `preview` is the one that Compare measures others against.
struct Rest {
  Look painted;
  std::vector<Look> preview;
  Look photo;
};

std::string Compare(const Rest& rest, const Rest& expected) {
  // Each frame counts, so a preview that drifts or flickers is found even if it ends well.
  // Expected uses this by comparing a rest with itself.
  for (const Look& look : rest.preview) {
    const std::string difference = Compare(look, expected.preview.back(), expected.painted);
    if (!difference.empty()) {
      return fmt::format("preview:{}\n    {}\n    instead of {}", difference, look.Describe(),
                         expected.preview.back().Describe());
    }
  }
  const std::string difference = Compare(rest.photo, expected.photo, expected.painted);
  if (difference.empty()) return "";
  return fmt::format("photo:{}\n    {}\n    instead of {}", difference, rest.photo.Describe(),
                     expected.photo.Describe());
}

// A phone and who uses it.
class Phone {
 public:
  // The world is set up before the session opens, so that the first frame already sees it.
  // `options` is kept by reference and must outlive this.
  Phone(const DayOptions& options, const Situation& situation)
      : options_(options), situation_(situation), device_(options.device) {
    device_.warnings().TolerateLostFrames();
    ShowWorld();
    Open();
  }

  const Situation& situation() const { return situation_; }

  // Changes the world and what the application asks for: at one stroke, or within that many frames.
  void Change(const std::function<void(Situation&)>& change, int frames = 0) {
    const Situation before = situation_;
    Situation after = before;
    change(after);
    if (frames > 0) {
      session_->Skip(frames, [&](int index, hal::CaptureRequest& request) {
        // With 15 frames the parts run from 1/15 to 1. ShowWorld and DescribeSettings read
        // situation_, so it has to change first.
        situation_ = before.OnTheWayTo(after, (index + 1.f) / frames);
        ShowWorld();
        std::string error;
        request.settings->Append(ParseSettings(DescribeSettings(), &error)->GetRawCameraMetadata());
      });
    }
    // Set exactly, since the factors of OnTheWayTo may leave rounding errors, and Expected would
    // take those for another situation.
    situation_ = after;
    ShowWorld();
    Set(DescribeSettings());
  }
  void Set(const std::vector<std::string>& settings) { session_->Set(settings); }
  // Also ends a detour, so together with kUsualSettings it must cover each mode that a detour
  // switches. Exposure time and sensitivity may stay, as they count only while aeMode is 0.
  void SetAsUsual() {
    Set(kUsualSettings);
    Set({options_.has_flash ? "android.control.aeMode=2" : "android.control.aeMode=1"});
  }
  void Skip(int frames) {
    if (frames > 0) session_->Skip(frames);
  }
  void Trigger(uint32_t tag, uint8_t value) {
    // Goes into a single request, because repeating it would trigger again.
    session_->Skip(1, [=](int, hal::CaptureRequest& request) { request.settings->Set(tag, value); });
  }

  void Reopen() {
    // Closes the old session first; Open alone would make the new one while the old still lives.
    session_.reset();
    Open();
  }

  Look Photograph() {
    constexpr int kRequests = 4;
    Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
    EXPECT_TRUE(session_->SkipUntil([](const Photo& photo) {
      const auto state = photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE);
      return state != ANDROID_CONTROL_AE_STATE_PRECAPTURE && state != ANDROID_CONTROL_AE_STATE_SEARCHING;
    })) << "The precapture does not end";
    const std::vector<Photo> photos = session_->TakeSeries(kRequests, [](int index, hal::CaptureRequest& request) {
      const uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE;
      // Only the last of the four is a still capture, and its picture is the one returned as a
      // Look.
      if (index == kRequests - 1) request.settings->Set(ANDROID_CONTROL_CAPTURE_INTENT, intent);
    });
    return Look::Of(photos.back().image());
  }

  // Lets go of all that keeps the camera from following the scene, waits until nothing should change any more, and
  // looks for another second.
  Rest ComeToRest() {
    // At the 30 frames a second of kUsualSettings the wait is 1.5 seconds and the watch one.
    constexpr int kFramesToSettle = 45;
    constexpr int kFramesToWatch = 30;
    // Touch, zoom and compensation stay, being part of the situation.
    SetAsUsual();
    if (options_.can_focus) Trigger(ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_TRIGGER_CANCEL);
    Skip(kFramesToSettle);
    Rest rest = {.painted = LookOfView(situation_)};
    for (const Photo& photo : session_->TakeSeries(kFramesToWatch)) rest.preview.push_back(Look::Of(photo.image()));
    rest.photo = Photograph();
    return rest;
  }

 private:
  void Open() {
    session_ = device_.Open(options_.camera, {"yuv:640x480"});
    // A new session knows none of the settings made before, so both sets are given again.
    SetAsUsual();
    Set(DescribeSettings());
  }

  void ShowWorld() {
    const auto show = [&](const char* name, const std::string& value) {
      device_.SetProperty(std::string("vendor.camera.sim.") + name, value);
    };
    show("scene", Paint(situation_.direction));
    show("lux", fmt::format("{}", situation_.lux));
    show("color_temperature", fmt::format("{}", situation_.kelvin));
    show("subject_diopters", fmt::format("{}", situation_.diopters));
  }

  std::vector<std::string> DescribeSettings() {
    const auto array =
        device_.camera(options_.camera).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
    // Weight 0 stands for no region. It is sent rather than left out, so that it replaces the
    // region of an earlier touch.
    std::string region = "0,0,0,0,0";
    if (situation_.touch) {
      constexpr float kSize = 0.1f;
      // The touch is the region's upper left corner: 0.5, 0.5 on an array of 4000x3000 gives
      // 2000,1500,2400,1800. Drawer::Touch draws at most 0.8, so the far corner stays inside.
      const int left = situation_.touch->first * array[2], top = situation_.touch->second * array[3];
      region = fmt::format("{},{},{},{},1000", left, top, left + static_cast<int>(kSize * array[2]),
                           top + static_cast<int>(kSize * array[3]));
    }
    std::vector<std::string> settings = {
        fmt::format("android.control.zoomRatio={}", situation_.zoom),
        fmt::format("android.control.aeExposureCompensation={}", situation_.compensation),
        "android.control.aeRegions=" + region,
    };
    if (options_.can_focus) settings.push_back("android.control.afRegions=" + region);
    return settings;
  }

  const DayOptions& options_;
  Situation situation_;
  LoadedDevice device_;
  // Declared after device_, so that it is destroyed first, as LoadedDevice demands.
  std::unique_ptr<PhotoSession> session_;
};

// What an application does for a while.
struct Detour {
  const char* text;
  std::vector<std::string> settings;
  bool needs_focus = false;
  bool needs_flash = false;
};

const Detour kDetours[] = {
    {"exposes by hand",
     {"android.control.aeMode=0", "android.sensor.exposureTime=3000000", "android.sensor.sensitivity=100"}},
    {"exposes for long by hand",
     {"android.control.aeMode=0", "android.sensor.exposureTime=200000000", "android.sensor.sensitivity=800"}},
    {"sets white balance for a lamp", {"android.control.awbMode=2"}},
    {"shows a test pattern", {"android.sensor.testPatternMode=2"}},
    {"takes slow frames", {"android.control.aeTargetFpsRange=10,10"}},
    {"focuses by hand", {"android.control.afMode=0", "android.lens.focusDistance=9"}, true},
    {"shines with the torch", {"android.flash.mode=2"}, false, true},
};

struct Event {
  std::string text;
  // Gets the phone as an argument and holds its drawn values by copy, so the same event can be
  // replayed on another phone.
  std::function<void(Phone&)> happen;
  int frames = 0;  // until the next one
};

// The same options and seed give the same events. Each draw moves random_ on, so a draw that is
// added or left out changes what comes later in the day.
class Drawer {
 public:
  Drawer(const DayOptions& options, uint32_t seed) : options_(options), random_(seed) {}

  std::vector<Event> DrawHour() {
    std::vector<Event> events;
    if (Pick(2) == 0) events.push_back(LetGo());  // as applications do after some seconds
    // Three to six events, each followed by 0 to 40 frames, so that some come while the camera
    // still reacts to the one before.
    for (uint32_t count = 3 + Pick(4); count > 0; --count) {
      events.push_back(Draw());
      events.back().frames = PickFrom(std::array{0, 1, 3, 10, 40});
    }
    return events;
  }

 private:
  static constexpr int kTurn = 15;  // frames
  static constexpr std::array kQuickOrSlow = {0, 15};
  // Dioptres, the inverse of metres: from 5 m to 20 cm.
  static constexpr std::array kDistances = {0.2f, 1.f, 2.f, 5.f};

  uint32_t Pick(uint32_t count) { return random_() % count; }
  template <typename List>
  std::ranges::range_value_t<List> PickFrom(const List& list) {
    return list[Pick(std::size(list))];
  }
  // Spreads evenly by factors: half-way between 5 and 500 is 50. `low` must be above 0, and `high`
  // itself is not reached.
  float Between(float low, float high) { return low * std::pow(high / low, Pick(1000) / 1000.f); }

  static Event Changes(std::string text, std::function<void(Situation&)> change, int frames = 0) {
    if (frames > 0) text += fmt::format(" within {} frames", frames);
    return {std::move(text), [=](Phone& phone) { phone.Change(change, frames); }};
  }

  Event Draw() {
    using Kind = Event (Drawer::*)();
    // Of 16 entries Light has three, Pan and Zoom two each, and the others one.
    constexpr Kind kKinds[] = {&Drawer::Pan,   &Drawer::Pan,        &Drawer::Light,      &Drawer::Light,
                               &Drawer::Light, &Drawer::Zoom,       &Drawer::Zoom,       &Drawer::Touch,
                               &Drawer::Lock,  &Drawer::Compensate, &Drawer::Photograph, &Drawer::Move,
                               &Drawer::Open,  &Drawer::Walk,       &Drawer::MakeDetour, &Drawer::AbandonPrecapture};
    return (this->*PickFrom(kKinds))();
  }

  Event Pan() {
    const int view = static_cast<int>(Pick(std::size(kViews)));
    return Changes(fmt::format("turns to {}", kViews[view].name), [=](Situation& now) { now.direction = view; }, kTurn);
  }
  // A room's lamps, or daylight.
  std::pair<float, float> DrawLuxAndKelvin() {
    // Brightness and colour are drawn together, so 5000 lx never has the colour of a lamp.
    const bool is_lamp = Pick(2);
    const float lux = std::round(is_lamp ? Between(5, 500) : Between(200, 5000));
    return {lux, is_lamp ? PickFrom(std::array{2700.f, 3500.f, 4200.f}) : PickFrom(std::array{5000.f, 6500.f})};
  }
  Event Light() {
    const auto [lux, kelvin] = DrawLuxAndKelvin();
    const auto change = [lux = lux, kelvin = kelvin](Situation& now) { now.lux = lux, now.kelvin = kelvin; };
    return Changes(fmt::format("the light becomes {} lx of {} K", lux, kelvin), change, PickFrom(kQuickOrSlow));
  }
  Event Move() {
    const float diopters = PickFrom(kDistances);
    return Changes(
        fmt::format("the subject moves to {} dioptres", diopters), [=](Situation& now) { now.diopters = diopters; },
        PickFrom(kQuickOrSlow));
  }
  // To another place, where all is different.
  Event Walk() {
    const int view = static_cast<int>(Pick(std::size(kViews)));
    const auto [lux, kelvin] = DrawLuxAndKelvin();
    const float diopters = PickFrom(kDistances);
    return Changes(
        fmt::format("walks to {} at {} lx, {} K and {} dioptres", kViews[view].name, lux, kelvin, diopters),
        [=, lux = lux, kelvin = kelvin](Situation& now) {
          now.direction = view;
          now.lux = lux;
          now.kelvin = kelvin;
          now.diopters = diopters;
        },
        kTurn);
  }
  Event Zoom() {
    const float zoom = std::round(10 * Between(options_.widest_zoom, options_.longest_zoom)) / 10;
    return Changes(fmt::format("zooms to {}", zoom), [=](Situation& now) { now.zoom = zoom; }, PickFrom(kQuickOrSlow));
  }
  Event Touch() {
    const float x = std::round(10 * Between(0.1f, 0.8f)) / 10, y = std::round(10 * Between(0.1f, 0.8f)) / 10;
    return {fmt::format("touches {}, {}", x, y), [=, focuses = options_.can_focus](Phone& phone) {
              // The region and the mode are set first, for all later requests, so that the one
              // which carries the trigger has them too.
              phone.Change([&](Situation& now) { now.touch = {x, y}; });
              if (!focuses) return;
              phone.Set({"android.control.afMode=1"});
              phone.Trigger(ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_TRIGGER_START);
            }};
  }
  Event LetGo() {
    return {"touches nothing any more", [focuses = options_.can_focus](Phone& phone) {
              phone.Change([](Situation& now) { now.touch.reset(); });
              if (!focuses) return;
              phone.Set({"android.control.afMode=4"});
              phone.Trigger(ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_TRIGGER_CANCEL);
            }};
  }
  Event Lock() {
    // Drawn separately, so one may be locked without the other. The locks hold until SetAsUsual,
    // thus at the latest until the next rest.
    const bool exposure = Pick(2), white_balance = Pick(2);
    return {fmt::format("{} exposure and {} white balance", exposure ? "locks" : "unlocks",
                        white_balance ? "locks" : "unlocks"),
            [=](Phone& phone) {
              phone.Set({fmt::format("android.control.aeLock={:d}", exposure),
                         fmt::format("android.control.awbLock={:d}", white_balance)});
            }};
  }
  Event Compensate() {
    // From two stops darker to one brighter. It belongs to the situation, so it stays through
    // rests until another is drawn.
    const int sixths = PickFrom(std::array{-12, -6, 0, 0, 6});
    return Changes(fmt::format("compensates by {}/6", sixths), [=](Situation& now) { now.compensation = sixths; });
  }
  Event MakeDetour() {
    const Detour detour = PickFrom(kDetours);
    // Draws again until one suits this camera, which ends because several detours need neither
    // focus nor flash.
    if ((detour.needs_focus && !options_.can_focus) || (detour.needs_flash && !options_.has_flash)) return MakeDetour();
    const int frames = PickFrom(std::array{1, 5, 20});
    return {fmt::format("{} for {} frames", detour.text, frames), [=](Phone& phone) {
              phone.Set(detour.settings);
              phone.Skip(frames);
              phone.SetAsUsual();
            }};
  }
  Event AbandonPrecapture() {
    const int frames = PickFrom(std::array{0, 3, 10});
    const bool cancels = Pick(2);
    return {fmt::format("prepares a photo and {} it after {} frames", cancels ? "cancels" : "forgets", frames),
            [=](Phone& phone) {
              phone.Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
              phone.Skip(frames);
              if (cancels) {
                phone.Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL);
              }
            }};
  }
  Event Photograph() {
    return {"takes a photo", [](Phone& phone) { phone.Photograph(); }};
  }
  Event Open() {
    return {"closes the camera and opens it", [](Phone& phone) { phone.Reopen(); }};
  }

  const DayOptions& options_;
  std::mt19937 random_;
};

class DayTest {
 public:
  explicit DayTest(const DayOptions& options) : options_(options) {}

  void Run(uint32_t seed, int hours) {
    // Printed first, so that the day can be repeated even if it ends the process.
    fmt::print("CAMERA_SEED={}\n", seed);
    Drawer drawer(options_, seed);
    std::vector<Event> events;
    std::vector<Stop> stops;
    {
      // Lives only in this block, since just one LoadedDevice may exist and Expected starts
      // others.
      Phone phone(options_, {});
      for (int hour = 0; hour < hours; ++hour) {
        for (Event& event : drawer.DrawHour()) {
          fmt::print("{:3} {}, then {} frames\n", events.size(), event.text, event.frames);
          std::fflush(stdout);  // also when it ends the process
          event.happen(phone);
          phone.Skip(event.frames);
          events.push_back(std::move(event));
        }
        // events.size() is taken before the rest is added below, so it is the index of that rest:
        // after five events, 5.
        stops.push_back({events.size(), phone.situation(), phone.ComeToRest()});
        fmt::print("{:3} rests: {}\n      {}\n", events.size(), phone.situation().Describe(),
                   stops.back().rest.preview.back().Describe());
        // A rest may leave its mark on the camera too, so a replay of later hours has to include
        // it.
        events.push_back({"rests and takes a photo", [](Phone& again) { again.ComeToRest(); }});
      }
    }
    for (const Stop& stop : stops) {
      const std::string difference = Compare(stop.rest, Expected(stop.situation));
      if (difference.empty()) continue;
      ADD_FAILURE() << fmt::format("CAMERA_SEED={}, event {}: {}\n  {}", seed, stop.event, stop.situation.Describe(),
                                   difference);
      // Drops the rest at which the difference showed, and all after it, as Replay ends with a
      // rest of its own.
      events.erase(events.begin() + stop.event, events.end());
      ReduceAndDescribe(std::move(events));
      return;
    }
  }

 private:
  struct Stop {
    size_t event;
    Situation situation;
    Rest rest;
  };

  // Of a camera that has seen nothing else.
  const Rest& Expected(const Situation& situation) {
    const auto [found, is_new] = expected_.try_emplace(situation);
    if (!is_new) return found->second;
    found->second = Phone(options_, situation).ComeToRest();
    EXPECT_EQ(Compare(found->second, found->second), "") << situation.Describe() << ": restless without a past";
    // Compensation changes the brightness on purpose, and a touch lets one part of the picture
    // decide it, so neither has to come near the painted view.
    if (situation.compensation == 0 && !situation.touch) {
      constexpr double kPlainlyWrong = 25;
      const Look look = found->second.preview.back(), view = LookOfView(situation);
      EXPECT_TRUE(70 < look.luma && look.luma < 200 &&
                  std::abs(look.red_over_blue - view.red_over_blue * look.luma / view.luma) < kPlainlyWrong)
          << situation.Describe() << " without a past: " << look.Describe() << "; the view has " << view.Describe();
    }
    return found->second;
  }

  std::string Replay(const std::vector<Event>& events) {
    Situation situation;
    Rest rest;
    {
      Phone phone(options_, {});
      for (const Event& event : events) {
        event.happen(phone);
        phone.Skip(event.frames);
      }
      rest = phone.ComeToRest();
      situation = phone.situation();
    }
    return Compare(rest, Expected(situation));
  }

  // Leaves out what makes no difference.
  void ReduceAndDescribe(std::vector<Event> events) {
    std::string difference = Replay(events);
    // Without a difference now, the events alone do not decide it, and leaving some out would tell
    // nothing.
    if (difference.empty()) return void(fmt::print("The same events do not always show it.\n"));
    // First tries to leave out halves, then ever shorter pieces down to single events: with 12
    // events, lengths of 6, 3 and 1.
    for (size_t length = std::max<size_t>(events.size() / 2, 1); length > 0; length /= 2) {
      for (size_t start = 0; start < events.size();) {
        std::vector<Event> fewer = events;
        fewer.erase(fewer.begin() + start, fewer.begin() + std::min(start + length, fewer.size()));
        const std::string still = Replay(fewer);
        if (still.empty()) {
          // The piece is needed, so go on behind it. Otherwise `start` stays, as the next events
          // have moved there.
          start += length;
        } else {
          events = std::move(fewer);
          // Any difference counts, even another than the first; the last one is what gets printed.
          difference = still;
        }
      }
    }
    fmt::print("These events are enough for it:\n");
    for (const Event& event : events) fmt::print("  {}, then {} frames\n", event.text, event.frames);
    fmt::print("  {}\n", difference);
  }

  const DayOptions& options_;
  // Kept across days, so that a situation met again costs no new phone.
  std::map<Situation, Rest> expected_;
};

}  // namespace

void ExpectNoTraceOfRandomDays(const DayOptions& options) {
  const int hours = platform::ReadEnvironment("CAMERA_HOURS", platform::kSanitized ? 2 : 5);  // each ends with a rest
  const auto [first, last] = platform::ReadSeeds({options.seed, options.seed});
  DayTest test(options);
  for (uint32_t seed = first; seed <= last; ++seed) test.Run(seed, hours);
}

}  // namespace host
