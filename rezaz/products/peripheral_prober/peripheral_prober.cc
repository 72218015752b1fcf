#include "rezaz/products/peripheral_prober/peripheral_prober.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/products/peripheral_prober/probe_report.pb.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;

constexpr size_t kFilesKept = 10;

// `newest` stays whatever its time says: the clock may have been set back since the last run.
Status RemoveOldestFiles(const fs::path& newest) {
  std::vector<std::pair<fs::file_time_type, fs::path>> files;
  std::error_code error;
  for (fs::directory_iterator it(newest.parent_path(), error), end; !error && it != end; it.increment(error)) {
    std::error_code entry_error;
    if (it->is_regular_file(entry_error) && it->path() != newest) {
      files.emplace_back(it->last_write_time(entry_error), it->path());
    }
    if (entry_error) LOG(WARNING) << "Checking file type failed for " << it->path() << ": " << entry_error.message();
  }
  if (error) return InternalError("Error while iterating directory: " + error.message());

  std::ranges::sort(files);
  for (size_t i = 0; i + kFilesKept <= files.size(); ++i) {
    fs::remove(files[i].second, error);
    if (error) return InternalError("Removing the oldest file failed: " + error.message());
  }
  return OkStatus();
}

// Takes every step whatever came of those before, so that the device ends up off. Returns the first failure.
Status ProbeOnce(const ProbeSpec& spec, QmisClient& client) {
  Status first_failure;
  const auto note = [&](std::string_view step, const Status& status) {
    if (status.ok() || !first_failure.ok()) return;
    first_failure = InternalErrorBuilder()
                    << "Device " << client.GetDeviceName() << " failed to " << step << ": " << status;
  };
  note("enable", client.DeviceEnable());
  note("resume", client.DeviceResume());
  SleepFor(spec.settle_delay);
  const StatusOr<uint64_t> value = client.RegisterRead(0, RegisterDescriptor{"", "AddressRead", spec.register_address});
  note("read register", value.status());
  if (first_failure.ok() && spec.expected_value && *value != *spec.expected_value) {
    first_failure = FailedPreconditionError(StrCat("Device ", client.GetDeviceName(), " has unexpected readout value ",
                                                   *value, ", expected ", *spec.expected_value));
  }
  note("suspend", client.DeviceSuspend());
  client.DeviceDisable();
  return first_failure;
}

ProbeResult Probe(const ProbeSpec& spec, const RealDeviceFactory& factory, int32_t attempts) {
  const auto client = QmisClient::Create(factory, spec.device_name, O_RDWR);
  if (!client.ok()) {
    LOG(ERROR) << "Cannot open qmis client for device " << spec.device_name;
    return {.device_name = spec.device_name};
  }
  ProbeResult result = {.device_name = (*client)->GetDeviceName()};
  for (; std::cmp_less(result.attempts, attempts); ++result.attempts) {
    const Status status = ProbeOnce(spec, **client);
    if (status.ok()) continue;
    LOG(ERROR) << status;
    ++result.failures;
  }
  return result;
}

}  // namespace

Status ProbeResultWriter::WriteResults(Span<const ProbeResult> results) {
  peripheral_prober::Report report;
  for (const ProbeResult& result : results) {
    peripheral_prober::Result& entry = *report.add_results();
    entry.set_device_name(result.device_name);
    entry.set_attempts(result.attempts);
    entry.set_failures(result.failures);
  }
  const std::string directory = DevicePath(directory_);
  const std::string path = JoinPath(directory, GetResultFileName());
  RETURN_IF_ERROR(RecursivelyCreateDir(directory));
  RETURN_IF_ERROR(WriteBinaryProto(path, report));
  return RemoveOldestFiles(path);
}

std::string ProbeResultWriter::GetResultFileName() const {
  return "camera_peripheral_probe_result-" + absl::FormatTime("%Y-%m-%d_%H-%M-%E6S", Now(), absl::UTCTimeZone()) +
         ".binpb";
}

std::vector<ProbeResult> PeripheralProber::ProbeDevices(int32_t attempts) {
  std::vector<ProbeResult> results;
  for (const ProbeSpec& spec : specs_) results.push_back(Probe(spec, factory_, attempts));
  if (const Status status = writer_->WriteResults(results); !status.ok()) {
    LOG(ERROR) << "Failed to store results: " << status;
  }
  return results;
}

}  // namespace rezaz
