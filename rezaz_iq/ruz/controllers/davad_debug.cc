/*
 * Steers the lens shading from a text file while the camera runs. BeginFrame() comes first in a
 * frame: it rereads the file if the latch moved and picks the frame's set, on which the caller can
 * then use ApplyDebugOverrides(). Dumping draws on a counter in the same parsed config. Failures
 * end in the log or are dropped.
 */
#include "rezaz_iq/ruz/controllers/davad_debug.h"

#include <numeric>
#include <string>
#include <utility>

#include <fmt/format.h>
#include <google/protobuf/text_format.h>

#include "absl/time/clock.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugEnable{"vendor.camera.debug.davad.debug_enable", false,
                                      "dynamic lens shading logs, and follows /data/vendor/camera/debug_config.txt"};
constexpr Property<int32_t> kDebugLatch{"vendor.camera.debug.davad.debug_latch", 0,
                                        "any new value has /data/vendor/camera/debug_config.txt read again"};

constexpr std::string_view kConfigPath = "/data/vendor/camera/debug_config.txt";
constexpr std::string_view kDumpDirectory = "/data/vendor/camera/debug_dump/";

}  // namespace

void DavadDebug::BeginFrame(int64_t frame_number) {
  // Cleared before anything else, so that a frame with debugging off or a bad file has no
  // parameters, and no pointer into config_ outlives a new parse.
  parameters_ = nullptr;
  enabled_ = kDebugEnable.Get();
  if (!enabled_) return;
  const int32_t latch = kDebugLatch.Get();
  // The new latch is stored even if reading fails, so a missing file is reported once and not on
  // each frame. As latch_ starts at 0, the file is not read until the property differs from 0.
  Status status = std::exchange(latch_, latch) != latch ? ReadConfig() : OkStatus();
  if (status.ok()) status = SelectParameters(frame_number);
  if (!status.ok()) LOG(ERROR) << status;
}

Status DavadDebug::ReadConfig() {
  const StatusOr<std::string> text = ReadFile(DevicePath(kConfigPath));
  if (!text.ok()) return FailedPreconditionError(fmt::format("Cannot open debug config at: {}", kConfigPath));
  if (google::protobuf::TextFormat::ParseFromString(*text, &config_)) return OkStatus();
  return FailedPreconditionError("Cannot parse debug config.");
}

Status DavadDebug::SelectParameters(int64_t frame_number) {
  const auto& durations = config_.duration_frames();
  // Sets and durations are paired by index, so their counts must agree. Both empty, as before the
  // first read, is no error and leaves the frame without parameters.
  if (config_.debug_parameters_size() != durations.size())
    return FailedPreconditionError("Debug config has wrong data.");
  if (durations.empty()) return OkStatus();
  const int64_t period = std::accumulate(durations.begin(), durations.end(), int64_t{0});
  int index = 0;
  // If all durations are 0, the first set holds for good, and the division by 0 is avoided.
  if (period > 0) {
    // With durations 3 and 2, frame 8 has phase 3; taking off the first 3 leaves 0, which falls in
    // the second set. A set with duration 0 is passed over.
    for (int64_t phase = frame_number % period; phase >= durations[index]; ++index) phase -= durations[index];
  }
  parameters_ = &config_.debug_parameters(index);
  return OkStatus();
}

void DavadDebug::DumpLscStats(const rezaz_api::CommonPixelGridStatistics& stats, int64_t frame_number,
                              std::string_view camera_name) {
  if (!enabled_ || config_.dump_counter() <= 0) return;
  // Counted before anything is written, so a dump that fails uses up its turn too. Reading the
  // file again sets the counter anew.
  config_.set_dump_counter(config_.dump_counter() - 1);
  const std::string directory = DevicePath(kDumpDirectory);
  if (!RecursivelyCreateDir(directory).ok()) return;

  std::string records;
  for (size_t i = 0; i < stats.GetNumRegions(); ++i) {
    const rezaz_api::RggbRegionStatsV2 region = stats.GetRggbRegionStatsV2(i);
    // Records are the struct's raw bytes, back to back without a header; the file name carries
    // their count and size for whoever reads them.
    records.append(reinterpret_cast<const char*>(&region), sizeof(region));
  }
  const absl::Time now = absl::Now();
  const std::string path =
      JoinPath(directory,
               fmt::format("{}{:03}_{}_{}_stats_{}x{}.bin",
                           absl::FormatTime("%Y%m%d_%H%M%S_", now, absl::UTCTimeZone()), absl::ToUnixMillis(now) % 1000,
                           frame_number, camera_name, stats.GetNumRegions(), sizeof(rezaz_api::RggbRegionStatsV2)));
  LOG(INFO) << path;
  WriteFileAtomically(path, records).IgnoreError();
}

// Only fields that the set contains change the block; the others keep their tuned values. The
// block is changed in place.
void ApplyDebugOverrides(const ::davad::DebugParameters& overrides, LscTuningBlock& block) {
  if (overrides.has_enable_alsc()) block.SetEnableAlsc(overrides.enable_alsc());
  if (overrides.has_enable_davad()) block.SetEnableDavad(overrides.enable_davad());
  if (overrides.has_enable_amberlyn_compensation()) {
    block.MutableLscAmberlynCompensation()->set_enable(overrides.enable_amberlyn_compensation());
  }
  if (overrides.has_enable_af_compensation()) {
    block.MutableLscAfCompensation()->set_enable(overrides.enable_af_compensation());
  }

  zeruzeve::DavadStaticParam& statics = *block.MutableDavadStaticParam();
  if (overrides.has_filter_residuals()) statics.set_filter_residuals(overrides.filter_residuals());
  if (overrides.has_enable_temporal_filter()) statics.set_enable_temporal_filter(overrides.enable_temporal_filter());
  if (overrides.has_sat_ratio_threshold()) statics.set_sat_ratio_threshold(overrides.sat_ratio_threshold());
  if (overrides.has_davad_version()) statics.set_davad_version(overrides.davad_version());

  zeruzeve::DavadDynamicParam& dynamic = *block.MutableDavadDynamicParam();
  if (overrides.has_gradient_threshold()) dynamic.set_gradient_threshold(overrides.gradient_threshold());
  if (overrides.has_limiter_threshold()) dynamic.set_limiter_threshold(overrides.limiter_threshold());
  if (overrides.has_prj_delta_threshold()) dynamic.set_prj_delta_threshold(overrides.prj_delta_threshold());
  if (overrides.has_tint_update_gain()) dynamic.set_tint_update_gain(overrides.tint_update_gain());

  // Replaced before the strength is applied, so that the strength also scales tables from the
  // debug file.
  if (overrides.has_base_tables()) *block.MutableLscTables() = overrides.base_tables();
  if (!overrides.has_lsc_correction_strength()) return;
  for (LscChannel* gains : MutableChannelsOf(*block.MutableLscTables())) {
    // Scales the distance from 1: at strength 0.5 a gain of 1.8 becomes 1.4, and at 0 every gain
    // is 1.
    for (float& gain : *gains) gain = (gain - 1) * overrides.lsc_correction_strength() + 1;
  }
}

}  // namespace rezaz
