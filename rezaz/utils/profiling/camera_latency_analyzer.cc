/*
 * Takes one latency profile at a time and sorts it by the words in its name. The "Overall" latency
 * is judged against the thresholds of its step, which can log, fire a trace trigger and mark the
 * session slow, and is stored in the record of its camera. A name that ends in "-Close" then ends
 * the session: a report file is written if one is due, and the camera's record goes to telemetry.
 * The slow mark and the kept profiles are shared by all cameras, and one mutex guards all of this
 * state.
 */
#include "rezaz/utils/profiling/camera_latency_analyzer.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/utils/profiling/analyzer_properties.h"

namespace rezaz {
namespace {

constexpr Property<bool> kAutoDumpLatency{
    "vendor.camera.debug.camera_performance_analyzer.auto_dump_latency", true,
    "writes how long each step took when opening, configuring or closing a camera was slow"};

// Each limit is inclusive and the three rise in this order. A close of 900 is slow (250) and
// logged as a warning (850), but fires no trigger (2000).
struct Thresholds {  // milliseconds
  float slow;        // earns the session a report
  float warning;
  float trigger;
};
constexpr Thresholds kOpenThresholds = {.slow = 300, .warning = 600, .trigger = 1000};
constexpr Thresholds kCloseThresholds = {.slow = 250, .warning = 850, .trigger = 2000};
constexpr Thresholds kReconfigurationThresholds = {.slow = 715, .warning = 900, .trigger = 1000};

// Drawn once for each open, so about one in 100,000 fires the trigger.
constexpr double kRandomSessionProbability = 0.00001;
constexpr uint32_t kRandomSessionTriggerTtlMs = 500;
constexpr size_t kMaxKeptProfiles = 1000;

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

// Cuts at the last dash, so "Camera0-Open" gives "Camera0". A name without a dash is returned
// whole.
std::string_view CameraOf(std::string_view profile_name) { return profile_name.substr(0, profile_name.rfind('-')); }

// Whether the profile was slow. `overall` is left alone when the profile has no such latency.
bool CheckOverallLatency(std::string_view name, const CameraLatencyAnalyzer::Latencies& latencies, float& overall,
                         const Thresholds& thresholds) {
  LOG(INFO) << "[CLA] " << name;
  for (const auto& [label, latency] : latencies) {
    LOG(INFO) << "[CLA] (" << name << ") " << label << " latency: " << latency;
    // The match is exact: a label "overall" is logged but neither judged nor stored.
    if (label != "Overall") continue;
    overall = latency;
    if (latency >= thresholds.warning) LOG(WARNING) << "[CLA] detected slow " << name << " latency of " << latency;
    if (latency >= thresholds.trigger) {
      CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.slow-open-close");
    }
    if (latency >= thresholds.slow) return true;
  }
  return false;
}

// A camera may be reconfigured for ever, and no session need ever earn a report.
template <typename T>
T& AppendBounded(std::vector<T>& list, T element) {
  // Drops the oldest element, so the list stays in order of arrival. The returned reference holds
  // only until the next append to the same list.
  if (list.size() == kMaxKeptProfiles) list.erase(list.begin());
  return list.emplace_back(std::move(element));
}

// Sessions that end within one second get numbered names.
Status WriteUnderNewName(const std::string& stem, std::string_view content) {
  for (int copy = 1;; ++copy) {
    const std::string path = copy == 1 ? StrCat(stem, ".cpa") : StrCat(stem, "-", copy, ".cpa");
    // Without overwriting, a taken name comes back as kAlreadyExists and the next is tried:
    // stem.cpa, stem-2.cpa, stem-3.cpa. Any other result ends the loop.
    Status status = WriteFileAtomically(path, content, /*overwrite=*/false);
    if (status.code() != StatusCode::kAlreadyExists) return status;
  }
}

Status WriteReportFile(const CameraPerformanceDataFile& report) {
  const std::string directory = DevicePath("/data/vendor/camera/profiler");
  RETURN_IF_ERROR(RecursivelyCreateDir(directory));
  const std::string time = absl::FormatTime("%Y-%m-%d_%H-%M-%S", Now(), absl::LocalTimeZone());
  const std::string stem = JoinPath(directory, StrCat("camera-ended", "-", time));
  // Used only in messages; the file that is written may have a number in its name.
  const std::string path = stem + ".cpa";
  if (access(directory.c_str(), W_OK) != 0) {
    // Saved first, because logging may change errno.
    const int error = errno;
    LOG(ERROR) << "[CPA] Failed to open file '" << path << "': " << std::strerror(error) << " (errno: " << error << ")";
    return InternalError("Failed to open file: " + path);
  }
  const Status status = WriteUnderNewName(stem, report.SerializeAsString());
  if (status.ok()) return status;
  LOG(ERROR) << "[CPA] Failed to serialize proto to stream for file: " << path << ": " << status;
  return InternalError("Failed to serialize proto to file: " + path);
}

}  // namespace

CameraLatencyAnalyzer& CameraLatencyAnalyzer::GetInstance() {
  static CameraLatencyAnalyzer instance;
  return instance;
}

CameraLatencyAnalyzer::CameraLatencyAnalyzer()
    : lite_mode_(kEnablePerformanceAnalyzerLite.Get() ||
                 SystemProperties::GetInstance().Get("ro.build.type", "") == "user"),
      random_engine_(ToUnixSeconds(Now())) {
  CameraPerfettoDataSource::Initialize();
}

void CameraLatencyAnalyzer::SetTelemetryController(std::shared_ptr<TelemetryController> controller) {
  MutexLock lock(mutex_);
  telemetry_controller_ = std::move(controller);
}

void CameraLatencyAnalyzer::Analyze(std::string_view profile_name, Latencies latencies) {
  MutexLock lock(mutex_);
  // The tests are case-sensitive and the first match wins. "Camera-close" matches none of them,
  // yet still ends the session below, where case is ignored.
  if (Contains(profile_name, "Open")) {
    AnalyzeOpen(profile_name, latencies);
  } else if (Contains(profile_name, "Close")) {
    // `|=` evaluates its right side even when the mark is already set, so the latency is recorded
    // for every close.
    slow_latency_detected_ |=
        CheckOverallLatency(profile_name, latencies, atoms_[CameraOf(profile_name)].close_latency, kCloseThresholds);
  } else if (Contains(profile_name, "Reconfiguration")) {
    // The zero goes in first, so a reconfiguration without an "Overall" latency still has its
    // entry.
    float& overall = AppendBounded(atoms_[CameraOf(profile_name)].reconfiguration_latencies, 0.0f);
    slow_latency_detected_ |= CheckOverallLatency(profile_name, latencies, overall, kReconfigurationThresholds);
  }
  // Moves the latencies away, so it must follow the checks above. It must also precede EndSession,
  // or the report would lack the closing profile.
  if (!lite_mode_) AppendBounded(latency_records_, {std::string(profile_name), std::move(latencies)});
  if (EndsWithIgnoreCase(profile_name, "-Close")) EndSession(profile_name);
}

void CameraLatencyAnalyzer::AnalyzeOpen(std::string_view profile_name, const Latencies& latencies) {
  CameraLatencyAtom& atom = atoms_[CameraOf(profile_name)];
  slow_latency_detected_ |= CheckOverallLatency(profile_name, latencies, atom.open_latency, kOpenThresholds);
  // Matches part of the label, so "ConfigureStreams" counts too. An open without such a step sets
  // 0.
  atom.configure_stream_count =
      std::ranges::count_if(latencies, [](const auto& latency) { return Contains(latency.first, "ConfigureStream"); });
  if (std::bernoulli_distribution(kRandomSessionProbability)(random_engine_)) {
    CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.random-camera-sessions",
                                                   kRandomSessionTriggerTtlMs);
  }
}

void CameraLatencyAnalyzer::EndSession(std::string_view profile_name) {
  const bool is_report_due = (slow_latency_detected_ && kAutoDumpLatency.Get()) || kWritePerformanceReports.Get();
  if (is_report_due && !lite_mode_) {
    const Status status = WriteReport();
    if (!status.ok()) LOG(ERROR) << "[CPA] Not able to write camera-ended Proto to disk" << ": " << status;
    // Cleared even after a failed write, so those profiles are lost. When no report is due they
    // stay, and a later report includes them.
    latency_records_.clear();
  }
  slow_latency_detected_ = false;

  CameraLatencyAtom& atom = atoms_[CameraOf(profile_name)];
  if (telemetry_controller_ == nullptr) {
    LOG(WARNING) << "[CLA] No telemetry controller";
  } else if (!telemetry_controller_->ReportCameraLatency(atom).ok()) {
    LOG(WARNING) << "[CLA] Unable to Log Open/Close/Reconfiguration Atom";
  }
  // The open and close times stay, and are sent again if the next session brings no new ones.
  atom.reconfiguration_latencies.clear();
}

Status CameraLatencyAnalyzer::WriteReport() const {
  CameraPerformanceDataFile report;
  StringMap<CameraLatencyData*> profiles;
  for (const auto& [name, latencies] : latency_records_) {
    if (name.empty()) continue;
    // Profiles of the same name share one entry in the report, with their steps appended in order.
    // The map can keep plain pointers because protobuf does not move message elements when a
    // repeated field grows.
    CameraLatencyData*& profile = profiles[name];
    if (profile == nullptr) profile = report.add_latencies();
    profile->set_profile_name(name);
    for (const auto& [label, latency] : latencies) {
      CameraLatencyDataType* step = profile->add_latency_data();
      step->set_label(label);
      step->set_latency(latency);
    }
  }
  return WriteReportFile(report);
}

}  // namespace rezaz
