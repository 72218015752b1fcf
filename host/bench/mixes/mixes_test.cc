// Random sessions out of what the cameras publish: streams of any format, size and physical camera, with any session
// parameters and settings. Each is refused or ends every request, and the camera goes on.
//
// A failure names the seed. CAMERA_FAULTS=5000 tries so many, CAMERA_SEED=17 only that one, and CAMERA_SEED=17-400 all
// of those.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"

namespace host {
namespace {

using android::OK;

// As the framework does, it draws from what the camera says of itself.
class Mix {
 public:
  Mix(LoadedDevice& bench, uint32_t seed) : random_(seed) {
    const std::vector<uint32_t>& cameras = bench.service().camera_ids();
    camera_ = &bench.camera(Happens(3, 4) ? 0 : PickFrom(cameras));
    streams_ = PickStreams();
    if (Happens(1, 8)) mode_ = hal::StreamConfigurationMode::kConstrainedHighSpeed;
    settings_ = PickSettings(ANDROID_REQUEST_AVAILABLE_SESSION_KEYS, Pick(4));
  }

  std::string Describe() const {
    std::string text = fmt::format("camera {}{}", camera_->id(), is_high_speed() ? " at high speed" : "");
    for (const hal::Stream& stream : streams_) {
      text += fmt::format("; {:#x}:{}x{}", static_cast<int>(stream.format), stream.width, stream.height);
      if (stream.usage & kVideo) text += ",video";
      if (stream.use_case != 0) text += fmt::format(" for use {}", stream.use_case);
      if (stream.is_physical_camera_stream) text += fmt::format("@{}", stream.physical_camera_id);
      if (stream.group_id >= 0) text += fmt::format(" in group {}", stream.group_id);
      if (stream.stream_type == hal::StreamType::kInput) text += " back";
    }
    for (const Setting& setting : settings_) text += "; " + setting.text;
    return text;
  }

  // False when the camera has refused all of it.
  bool Run() {
    SessionOptions options = {.mode = mode_, .may_be_refused = true};
    options.spoil_settings = [&](hal::HalCameraMetadata& settings) { Apply(settings_, settings); };
    WatchedSession session(*camera_, streams_, std::move(options));
    for (uint32_t step = 0; step < 8; ++step) {
      if (is_high_speed()) {
        session.SubmitBatch(static_cast<int>(1 + Pick(4)));
      } else {
        session.Submit([&](hal::CaptureRequest& request) { Change(request); });
      }
      if (Happens(1, 16)) session.Flush();
      if (Happens(1, 32)) {
        streams_ = PickStreams();
        fmt::print("  then {}\n", Describe());
        session.Configure(streams_);
      }
    }
    session.StopRepeating();
    session.WaitUntilAllEnded();
    return session.counts().accepted > 0;
  }

 private:
  struct Setting {
    uint32_t tag;
    std::vector<int> values;
    std::string text;
  };

  static constexpr uint64_t kVideo = 0x10000;
  static constexpr uint64_t kTexture = 0x100;

  bool is_high_speed() const { return mode_ == hal::StreamConfigurationMode::kConstrainedHighSpeed; }
  uint32_t Pick(uint32_t count) { return random_() % count; }
  bool Happens(uint32_t times, uint32_t of) { return Pick(of) < times; }
  template <typename List>
  std::ranges::range_value_t<List> PickFrom(const List& list) {
    return list[Pick(std::size(list))];
  }

  std::vector<hal::Stream> PickStreams() {
    const std::vector<uint32_t> members = camera_->device().GetPhysicalCameraIds();
    const uint32_t wanted = 1 + Pick(4);
    const int32_t group = Happens(1, 3) ? 0 : -1;
    std::vector<hal::Stream> streams;
    for (int attempt = 0; attempt < 20 && streams.size() < wanted; ++attempt) {
      StreamOption option = {PickFrom(kFormats)};
      std::vector<Size> sizes = camera_->OutputSizes(*option.format);
      if (sizes.empty()) continue;
      if (Happens(7, 8)) std::erase_if(sizes, [](const Size& size) { return size.width > 2000; });  // faster
      if (!sizes.empty()) option.size = PickFrom(sizes);
      if (!members.empty() && Happens(1, 3)) option.physical_camera = PickFrom(members);
      std::string error;
      std::optional<hal::Stream> stream = camera_->MakeStream(static_cast<int32_t>(streams.size()), option, &error);
      if (!stream) continue;  // not of that physical camera
      if (option.format == kYuv) {
        stream->usage |= PickFrom(std::array{uint64_t{0}, kTexture, kVideo});
        if (Happens(1, 2)) stream->format = android::ui::PixelFormat::IMPLEMENTATION_DEFINED;
      }
      const auto use_cases = camera_->characteristics().Get<int64_t>(ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES);
      if (!use_cases.empty() && Happens(1, 4)) stream->use_case = PickFrom(use_cases);
      if (stream->is_physical_camera_stream) stream->group_id = group;
      if (option.format == kRaw10 && Happens(1, 3)) stream->stream_type = hal::StreamType::kInput;
      streams.push_back(*stream);
    }
    return streams;
  }

  std::vector<Setting> PickSettings(uint32_t keys_tag, uint32_t count) {
    const auto keys = camera_->characteristics().Get<int32_t>(keys_tag);
    std::vector<Setting> settings;
    for (uint32_t i = 0; i < count && !keys.empty(); ++i) {
      Setting setting = {.tag = static_cast<uint32_t>(PickFrom(keys)), .values = {}, .text = {}};
      const bool is_range = setting.tag == ANDROID_CONTROL_AE_TARGET_FPS_RANGE;
      for (uint32_t value = 0; value < (is_range ? 2 : 1); ++value) {
        setting.values.push_back(is_range ? PickFrom(std::array{15, 30, 60, 120}) : static_cast<int>(Pick(5)));
      }
      setting.text = fmt::format("{}.{}={}", get_camera_metadata_section_name(setting.tag),
                                 get_camera_metadata_tag_name(setting.tag), fmt::join(setting.values, ","));
      settings.push_back(std::move(setting));
    }
    return settings;
  }

  template <typename T>
  static void Set(const Setting& setting, hal::HalCameraMetadata& settings) {
    const std::vector<T> values(setting.values.begin(), setting.values.end());
    EXPECT_EQ(settings.Set(setting.tag, std::span<const T>(values)), OK);
  }
  static void Apply(const std::vector<Setting>& changes, hal::HalCameraMetadata& settings) {
    constexpr void (*kSet[])(const Setting&, hal::HalCameraMetadata&) = {Set<uint8_t>, Set<int32_t>, Set<float>,
                                                                         Set<int64_t>, Set<double>};
    for (const Setting& change : changes) {
      const int type = get_camera_metadata_tag_type(change.tag);
      if (type >= 0 && type < std::ssize(kSet)) kSet[type](change, settings);
    }
  }

  void Change(hal::CaptureRequest& request) {
    const ZoomOption zoom = camera_->ZoomRange();
    if (Happens(1, 2)) {
      request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO,
                            std::uniform_real_distribution<float>(zoom.from, zoom.to)(random_));
    }
    if (Happens(1, 4)) Apply(PickSettings(ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS, 1 + Pick(3)), *request.settings);
    for (const uint32_t member : camera_->device().GetPhysicalCameraIds()) {
      if (Happens(1, 8))
        request.physical_camera_settings[member] = hal::HalCameraMetadata::Clone(request.settings.get());
    }
    const int32_t kept = PickFrom(streams_).id;
    std::erase_if(request.output_buffers, [&](const hal::StreamBuffer& buffer) {
      const bool is_input = streams_[buffer.stream_id].stream_type == hal::StreamType::kInput;
      return buffer.stream_id != kept && Happens(is_input ? 7 : 2, 8);
    });
  }

  static constexpr const StreamFormat* kFormats[] = {kYuv, kYuv, kYuv, kJpeg, kRaw10, &kStreamFormats[2], kUltraHdr};

  std::mt19937 random_;
  const Camera* camera_;
  std::vector<hal::Stream> streams_;
  hal::StreamConfigurationMode mode_ = hal::StreamConfigurationMode::kNormal;
  std::vector<Setting> settings_;
};

TEST(MixesTest, EachIsRefusedOrEndsEveryRequest) {
  const std::vector<std::string> seeds = PickSeeds(16);
  RunCases(seeds, [&](const NextCase& next) {
    LoadedDevice bench(kBench, {"vendor.camera.sim.timeout_scale=10"});
    bench.warnings().Tolerate("");
    int tried = 0, served = 0;
    while (const std::optional<size_t> index = next()) {
      Mix mix(bench, std::stoul(seeds[*index]));
      const std::string text = fmt::format("CAMERA_SEED={}: {}", seeds[*index], mix.Describe());
      SCOPED_TRACE(text);
      fmt::print("{}\n", text);  // also when it ends the process
      std::fflush(stdout);
      ++tried;
      served += mix.Run();
      bench.warnings().Take();
      bench.Open(0, {"yuv:640x480"})->Take();
    }
    // What it publishes, it mostly serves.
    if (tried > 4) EXPECT_GE(2 * served, tried) << "All others were refused";
  });
}

}  // namespace
}  // namespace host
