#include "rezaz/controllers/face_detection/face_detection_state_tracker.h"

#include <utility>

#include "absl/time/time.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

constexpr Property<std::string> kBuildNumbers[] = {
    {"ro.vendor_dlkm.build.version.incremental", "", "the build's number, in recordings of the face detector"},
    {"ro.vendor.build.incremental", "", "the build's number where ro.vendor_dlkm.build.version.incremental is missing"},
};

}  // namespace

FaceDetectionStateTracker::Writer::Writer(FaceDetectionStateTracker& tracker) : tracker_(tracker) {
  MutexLock lock(tracker_.mutex_);
  ++tracker_.writer_count_;
}

void FaceDetectionStateTracker::Writer::Append(std::vector<FaceDetectionStateDataEntry> entries) {
  MutexLock lock(tracker_.mutex_);
  for (FaceDetectionStateDataEntry& entry : entries) *tracker_.data_.add_state_data() = std::move(entry);
}

FaceDetectionStateTracker::Writer::~Writer() {
  FaceDetectionStateData data;
  int32_t sequence_number = 0;
  {
    MutexLock lock(tracker_.mutex_);
    if (--tracker_.writer_count_ > 0) return;
    data.Swap(&tracker_.data_);
    sequence_number = tracker_.file_count_++;
  }
  if (const Status status = tracker_.WriteToDisk(data, sequence_number); !status.ok()) {
    LOG(WARNING) << "Failed to write state data file to disk: " << status;
    MutexLock lock(tracker_.mutex_);  // the next file may have more luck
    data.MergeFrom(tracker_.data_);
    tracker_.data_.Swap(&data);
  }
}

Status FaceDetectionStateTracker::WriteToDisk(const FaceDetectionStateData& data, int32_t sequence_number) const {
  const PerfTrace trace(0, "FaceDetectionStateTracker::Writer::WriteToDisk");
  const std::string directory = DevicePath(kDirectory);
  RETURN_IF_ERROR(RecursivelyCreateDir(directory));
  const std::string time = absl::FormatTime("%Y-%m-%d_%H-%M-%S", Now(), absl::UTCTimeZone());
  const std::string name = StrCat("fd_state_tracker-", time, "-", sequence_number, ".pb");
  const std::string path = JoinPath(directory, name);

  FaceDetectionStateData file = data;
  for (const Property<std::string>& property : kBuildNumbers) {
    if (const auto number = property.Find(); number && !file.has_build_no()) file.set_build_no(*number);
  }
  RETURN_IF_ERROR(WriteBinaryProto(path, file));
  LOG(INFO) << "Successfully wrote state dump file: " << path;
  return OkStatus();
}

}  // namespace rezaz
