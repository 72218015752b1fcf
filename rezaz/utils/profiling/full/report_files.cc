#include "rezaz/utils/profiling/full/report_files.h"

#include <cstdlib>
#include <filesystem>
#include <map>
#include <optional>
#include <system_error>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;

constexpr char kTimeFormat[] = "%Y-%m-%d_%H-%M-%S";
constexpr size_t kTimeLength = 19;
constexpr Duration kMaxAge = Hours(7 * 24);
constexpr size_t kMaxMulticamTimes = 100;

// Empty for a file that is not named like a report with this prefix.
std::optional<Time> GetReportTime(const std::string& name, std::string_view prefix) {
  if (!name.starts_with(StrCat(prefix, "-")) || !name.ends_with(".cpa")) return std::nullopt;
  const std::string stamp = name.substr(prefix.size() + 1, kTimeLength);
  Time time;
  if (!absl::ParseTime(kTimeFormat, stamp, absl::LocalTimeZone(), &time, nullptr)) return std::nullopt;
  return time;
}

void Remove(const fs::path& path, std::string_view kind) {
  std::error_code error;
  fs::remove(path, error);
  if (error) {
    LOG(ERROR) << "[CPA] Failed to remove old " << kind << " file with error code: " << error.value();
  } else {
    LOG(INFO) << "[CPA] Removed old " << kind << " file located at " << path.string();
  }
}

void RemoveOldReportFiles(const fs::path& new_report, std::string_view prefix) {
  std::map<Time, std::vector<fs::path>> reports;
  std::error_code error;
  for (fs::directory_iterator entry(new_report.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const std::optional<Time> time = GetReportTime(entry->path().filename(), prefix);
    if (std::error_code gone; time && fs::is_regular_file(entry->symlink_status(gone)) && entry->path() != new_report) {
      reports[*time].push_back(*entry);
    }
  }
  if (error) LOG(ERROR) << "[CPA] Cannot open directory:" << new_report.parent_path().string();

  for (; !reports.empty(); reports.erase(reports.begin())) {
    const auto& [time, paths] = *reports.begin();
    const bool is_old = Now() - time >= kMaxAge;
    if (!is_old && (prefix != kMulticamReportPrefix || reports.size() <= kMaxMulticamTimes)) return;
    for (const fs::path& path : paths) Remove(path, is_old ? "CPA" : "multicam CPA");
  }
}

}  // namespace

std::string FormatSessionSuffix(uint64_t id) {
  return fmt::format("{:06}", std::abs(static_cast<int64_t>(id) % 1'000'000));
}

StatusOr<std::string> WriteReportFile(std::string_view prefix, std::string_view suffix,
                                      const CameraPerformanceDataFile& report) {
  const std::string directory = DevicePath(kReportDirectory);
  RETURN_IF_ERROR(RecursivelyCreateDir(directory));
  std::string content;
  if (!report.SerializeToString(&content)) return InternalError("Failed to serialize the performance report");

  const std::string time = absl::FormatTime(kTimeFormat, Now(), absl::LocalTimeZone());
  const std::string stem = JoinPath(directory, StrCat(prefix, "-", time, "-", suffix));
  for (int copy = 1;; ++copy) {
    const std::string path = copy == 1 ? StrCat(stem, ".cpa") : StrCat(stem, "-", copy, ".cpa");
    const Status status = WriteFileAtomically(path, content, /*overwrite=*/false);
    if (status.code() == StatusCode::kAlreadyExists) continue;
    if (!status.ok()) return InternalError(StrCat("Failed to open file: ", path, " (", status.message(), ")"));
    RemoveOldReportFiles(path, prefix);
    return path;
  }
}

}  // namespace rezaz
