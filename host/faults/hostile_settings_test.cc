// Whatever an application puts into a setting, its request or its session is refused or ends, and the next is good.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "host/request_settings.h"
#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "platform/camera_framework/vendor_tag_manager.h"

namespace host {
namespace {

using android::OK;
using Spoil = std::function<void(hal::HalCameraMetadata&)>;

// With these the camera reads settings that it decides on itself otherwise.
const std::vector<std::string> kManualSettings = {
    "android.control.aeMode=0",         "android.control.awbMode=0",
    "android.control.afMode=0",         "android.sensor.exposureTime=10000000",
    "android.sensor.sensitivity=200",   "android.sensor.frameDuration=33333333",
    "android.colorCorrection.mode=0",   "android.colorCorrection.gains=2,1,1,2",
    "android.tonemap.mode=0",           "android.colorCorrection.transform=1,0,0,0,1,0,0,0,1",
    "android.tonemap.curveRed=0,0,1,1", "android.tonemap.curveGreen=0,0,1,1",
    "android.tonemap.curveBlue=0,0,1,1"};

struct Setting {
  uint32_t tag = 0;
  int type = 0;
  size_t usual_count = 1;
  std::string name;
};

struct Variant {
  const std::string& Describe() const { return name; }

  std::string name;
  Spoil spoil;
};

template <typename T>
const std::vector<T> kValues = [] {
  using Limits = std::numeric_limits<T>;
  std::vector<T> values = {Limits::lowest(), Limits::max(), static_cast<T>(-1)};
  for (const int value : {0, 1, 2, 3, 4, 5, 6, 7, 10, 20, 100}) values.push_back(static_cast<T>(value));
  if (std::is_floating_point_v<T>) {
    values.insert(values.end(), {Limits::infinity(), Limits::quiet_NaN(), Limits::denorm_min()});
  }
  return values;
}();

template <>
const std::vector<camera_metadata_rational_t> kValues<camera_metadata_rational_t> = {
    {INT32_MIN, -1}, {INT32_MAX, 1}, {-1, 1}, {0, 1}, {1, 1}, {0, 0}, {1, 0}};

template <typename T>
std::string Describe(const T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    return fmt::format(" {}", value);
  } else {
    return fmt::format(" {}/{}", value.numerator, value.denominator);
  }
}

template <typename T>
void AddVariants(const Setting& setting, std::vector<Variant>& variants) {
  const auto add = [&](const std::vector<T>& values) {
    std::string name = fmt::format("{} ({})", setting.name, values.size());
    for (const T& value : std::span(values).first(std::min<size_t>(values.size(), 9))) name += Describe(value);
    variants.push_back({name, [tag = setting.tag, values](hal::HalCameraMetadata& settings) {
                          CHECK_EQ(settings.Set(tag, std::span<const T>(values)), OK);
                        }});
  };
  variants.push_back(
      {setting.name + " absent", [tag = setting.tag](hal::HalCameraMetadata& settings) { settings.Erase(tag); }});
  add({});
  add(std::vector<T>(1000));
  for (const T& value : kValues<T>) add(std::vector<T>(setting.usual_count, value));
  // Ranges, rectangles, regions and matrices.
  std::mt19937 random(setting.tag);
  for (const size_t count : {2, 2, 2, 3, 4, 4, 4, 4, 4, 5, 5, 5, 5, 9, 9}) {
    std::vector<T> mix(count);
    std::ranges::generate(mix, [&] { return kValues<T>[random() % kValues<T>.size()]; });
    add(mix);
  }
}

constexpr void (*kAddVariants[NUM_TYPES])(const Setting&, std::vector<Variant>&) = {
    AddVariants<uint8_t>, AddVariants<int32_t>, AddVariants<float>,
    AddVariants<int64_t>, AddVariants<double>,  AddVariants<camera_metadata_rational_t>};

// With the tablet's rear camera.
class Application {
 public:
  Application() : tablet_(kTablet, {"vendor.camera.sim.timeout_scale=10"}) {
    tablet_.warnings().Tolerate("");
    std::string error;
    manual_settings_ = ParseSettings(kManualSettings, &error);
    CHECK(manual_settings_ != nullptr) << error;
    session_ = Open();
  }

  // What the camera lists, the defaults hold or a vendor has added.
  std::vector<Setting> ListSettings() {
    std::unique_ptr<hal::HalCameraMetadata> defaults;
    session_->Submit([&](auto& request) { defaults = hal::HalCameraMetadata::Clone(request.settings.get()); });
    std::map<uint32_t, size_t> usual_counts;
    camera_metadata_ro_entry_t entry;
    for (size_t i = 0; defaults->GetByIndex(i, &entry) == OK; ++i) usual_counts[entry.tag] = entry.count;
    for (const uint32_t keys : {ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS, ANDROID_REQUEST_AVAILABLE_SESSION_KEYS}) {
      for (const int32_t tag : tablet_.camera(0).characteristics().Get<int32_t>(keys)) usual_counts.try_emplace(tag, 1);
    }
    for (const hal::VendorTagSection& section : hal::VendorTagManager::GetInstance().sections()) {
      for (const hal::VendorTag& tag : section.tags) usual_counts.try_emplace(tag.tag_id, 1);
    }
    std::vector<Setting> settings;
    for (const auto& [tag, count] : usual_counts) {
      settings.push_back(
          {tag, get_camera_metadata_tag_type(tag), std::max<size_t>(count, 1),
           fmt::format("{}.{}", get_camera_metadata_section_name(tag), get_camera_metadata_tag_name(tag))});
    }
    return settings;
  }

  // Each in two requests, of which the second sets by hand what is automatic in the first.
  void TryRequests(std::span<const Variant> variants) {
    for (const Variant& variant : variants) {
      session_->Submit([&](auto& request) { variant.spoil(*request.settings); });
      session_->Submit([&](auto& request) {
        request.settings->Append(manual_settings_->GetRawCameraMetadata());
        variant.spoil(*request.settings);
      });
    }
    ExpectGoodPicture();
  }

  // All in one session, and if that is refused, each in one of its own.
  void TrySessions(std::span<const Variant> variants) {
    const Spoil spoil = [&](hal::HalCameraMetadata& settings) {
      for (const Variant& variant : variants) variant.spoil(settings);
    };
    session_.reset();
    session_ = Open({.spoil_settings = spoil, .may_be_refused = true});
    for (int i = 0; i < 2; ++i) session_->Submit();
    // They may have to wait for more, as where a session asks for batches.
    if (!session_->AllEndWithin(std::chrono::seconds(10))) session_->Flush();
    const bool was_refused = session_->counts().accepted == 0;
    session_.reset();
    session_ = Open();
    ExpectGoodPicture();
    for (size_t i = 0; was_refused && variants.size() > 1 && i < variants.size(); ++i) {
      TrySessions(variants.subspan(i, 1));
    }
  }

 private:
  std::unique_ptr<WatchedSession> Open(SessionOptions options = {}) {
    return std::make_unique<WatchedSession>(
        tablet_.camera(0), tablet_.MakeStreams(0, {"yuv:1920x1080,preview", "jpeg:1920x1080"}), std::move(options));
  }

  void ExpectGoodPicture() {
    session_->WaitUntilAllEnded();
    const int good_before = session_->counts().good;
    EXPECT_EQ(session_->Submit(), OK);
    session_->WaitUntilAllEnded();
    EXPECT_EQ(session_->counts().good, good_before + 1);
  }

  LoadedDevice tablet_;
  std::unique_ptr<hal::HalCameraMetadata> manual_settings_;
  std::unique_ptr<WatchedSession> session_;
};

std::vector<Variant> ListVariants() {
  const std::string path = testing::TempDir() + "settings";
  EXPECT_TRUE(RunInChild([&] {
    std::ofstream settings(path);
    for (const auto& [tag, type, usual_count, name] : Application().ListSettings()) {
      settings << tag << " " << type << " " << usual_count << " " << name << "\n";
    }
  }));
  std::vector<Variant> variants;
  std::ifstream settings(path);
  for (Setting setting; settings >> setting.tag >> setting.type >> setting.usual_count >> setting.name;) {
    kAddVariants[setting.type](setting, variants);
  }
  EXPECT_FALSE(variants.empty());
  return variants;
}

void TryInBatches(size_t sample, size_t batch_size, void (Application::*attempt)(std::span<const Variant>)) {
  const std::vector<Variant> variants = TakeSample(ListVariants(), sample);
  std::vector<std::span<const Variant>> batches;
  std::vector<std::string> names;
  for (size_t i = 0; i < variants.size(); i += batch_size) {
    batches.push_back(std::span(variants).subspan(i, std::min(batch_size, variants.size() - i)));
    names.emplace_back();
    for (const Variant& variant : batches.back()) names.back() += variant.name + "\n";
  }
  RunCases(names, [&](const NextCase& next) {
    Application application;
    while (const std::optional<size_t> index = next()) (application.*attempt)(batches[*index]);
  });
}

TEST(HostileSettingsTest, ARequestIsRefusedOrEnds) { TryInBatches(60, 12, &Application::TryRequests); }

TEST(HostileSettingsTest, ASessionIsRefusedOrItsRequestsEnd) { TryInBatches(24, 6, &Application::TrySessions); }

}  // namespace
}  // namespace host
