#include "rezaz/core/cam_data_dump/dump_schedule.h"

#include <algorithm>
#include <atomic>
#include <string_view>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"
#include "rezaz/utils/timestamp_string.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kAlwaysWhenRecording{"vendor.camera.debug.cam_data_dump.always_when_recording_video", false,
                                              "recordings are dumped as a whole; also with \"persist.\""};
constexpr Property<bool> kPhotos{"vendor.camera.debug.cam_data_dump.photo_on", true, "photos may be dumped"};
constexpr Property<int32_t> kDynamicFrames{"vendor.camera.debug.force_cam_data_dump_on.dynamic", 0,
                                           "frames that are dumped from now on; read again after the last"};
constexpr Property<int32_t> kFrameInterval{"vendor.camera.debug.cam_data_dump.frame_interval", 1,
                                           "a recording's every n-th frame is dumped; also with \"persist.\""};
constexpr Property<int32_t> kDecimationFactor{
    "vendor.camera.debug.cam_data_dump.decimation_factor", 1,
    "of a recording, only frames whose numbers are multiples of it are dumped; also with \"persist.\""};
constexpr Property<std::string> kPath{"vendor.camera.debug.cam_data_dump_path", "", "the base folder of dumps"};

constexpr uint8_t kPhotoState = 1;  // of tags::kCaptureState

// Two cameras may handle a request in the same millisecond, and write into the same folder.
std::string MakeUniquePrefix() {
  static std::atomic<int64_t> last_ms = 0;
  const int64_t now = ToUnixMillis(Now());
  int64_t last = last_ms;
  int64_t unique = 0;
  do {
    unique = std::max(now, last + 1);
  } while (!last_ms.compare_exchange_weak(last, unique));
  return GetTimestampString(UnixEpoch() + Milliseconds(unique));
}

bool CreateFolder(const std::string& folder) {
  const Status status = RecursivelyCreateDir(DevicePath(folder));
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 1) << "create folder fail: " << folder << ": " << status;
  return status.ok();
}

}  // namespace

DumpRun::~DumpRun() { LOG(INFO) << "CamDataDumpNode: asynchronous dump is complete."; }

DumpSchedule::DumpSchedule(DumpScheduleConfig config)
    : config_(std::move(config)),
      records_always_(kAlwaysWhenRecording.GetWithPersistFallback()),
      dumps_photos_(kPhotos.Get()),
      static_frames_(kForceCamDataDumpStatic.Get()),
      frame_interval_(std::max(kFrameInterval.GetWithPersistFallback(), 1)),
      decimation_factor_(kDecimationFactor.GetWithPersistFallback()),
      mode_(config_.mode) {
  if (mode_ != DumpMode::kFiles && mode_ != DumpMode::kFilesAndResults) return;
  const int32_t dynamic_frames = kDynamicFrames.Get();
  if (kCamDataDumpDebug.Get()) {
    LOG(INFO) << fmt::format(
        "Dump to File enabled, Static Record Frames: {:d}, Dynamic Frames: {:d}, Continuous Record Dump: {}",
        static_frames_, dynamic_frames, records_always_);
  }
  if (static_frames_ > 0 && dynamic_frames > 0) {
    LOG(ERROR) << "Can not enable static and dynamic dump concurrently, please disable one";
  }
}

std::optional<DumpTarget> DumpSchedule::Decide(int64_t frame_number, const RequestPayload& request) {
  if (mode_ == DumpMode::kOff) return std::nullopt;
  const std::shared_ptr<const CameraMetadata>& settings = request.request_metadata();
  if (settings == nullptr) return std::nullopt;
  const std::optional<uint8_t> capture_intent = settings->GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT);
  if (!capture_intent.has_value()) return std::nullopt;

  const bool is_photo = IsPhoto(*capture_intent, *settings);
  if (is_photo && !dumps_photos_) {
    LOG(INFO) << "CamDataDumpNode: Photo capture detected, but photo dump is disabled by setprop.";
    return std::nullopt;
  }
  if (is_photo || *capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT ||
      config_.intent == DumpIntent::kPhotos) {
    return DumpPhoto();
  }
  switch (mode_) {
    case DumpMode::kResults: return ContinueSessionDump(frame_number, *capture_intent, request);
    case DumpMode::kFiles:
    case DumpMode::kFilesAndResults:
      return records_always_ ? ContinueRecordDump(frame_number, *settings)
                             : ContinueFileDump(frame_number, *capture_intent, request);
    default: return std::nullopt;  // an application may ask for any number
  }
}

void DumpSchedule::Reset() {
  folder_.clear();
  run_.reset();
  dynamic_frames_ = 0;
  frame_count_ = 0;
  session_count_ = 0;
  session_recording_count_ = 0;
  recording_ = false;
}

bool DumpSchedule::IsPhoto(uint8_t capture_intent, const CameraMetadata& settings) const {
  if (settings.GetFirst<uint8_t>(tags::kCaptureState) == kPhotoState) return true;
  return capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE &&
         (config_.photo_by_still_capture_intent || !config_.photo_by_tag_only);
}

std::optional<DumpTarget> DumpSchedule::DumpPhoto() {
  const std::string folder = GetBaseFolder();
  if (!CreateFolder(folder)) return std::nullopt;
  folder_ = folder;
  LOG(INFO) << "CamDataDumpNode: dumping photo snapshot to : " << folder_;
  frame_count_ = 0;
  run_.reset();
  return DumpTarget{folder_, MakeUniquePrefix(), std::max(static_frames_, dynamic_frames_),
                    std::make_shared<DumpRun>()};
}

// ---- Asked for by the session

std::optional<DumpTarget> DumpSchedule::ContinueSessionDump(int64_t frame_number, uint8_t capture_intent,
                                                            const RequestPayload& request) {
  if (config_.intent == DumpIntent::kNone || config_.limit < 0) return std::nullopt;
  if (config_.limit == 0) return MakeTarget(frame_number, ++session_count_, config_.limit, MakeUniquePrefix());
  if (config_.intent == DumpIntent::kNextRequests) {
    if (session_count_ < config_.limit)
      return MakeTarget(frame_number, ++session_count_, config_.limit, MakeUniquePrefix());
    mode_ = DumpMode::kOff;
    return std::nullopt;
  }
  if (config_.intent != DumpIntent::kRecording) return std::nullopt;
  if (IsWithinRecording(capture_intent, config_.limit, request, session_recording_count_)) {
    return MakeTarget(frame_number, ++session_recording_count_, config_.limit, MakeUniquePrefix());
  }
  if (session_recording_count_ == config_.limit) mode_ = DumpMode::kOff;
  return std::nullopt;
}

// ---- Forced by properties

std::optional<DumpTarget> DumpSchedule::ContinueFileDump(int64_t frame_number, uint8_t capture_intent,
                                                         const RequestPayload& request) {
  const bool is_wanted = static_frames_ > 0 ? IsWithinRecording(capture_intent, static_frames_, request, frame_count_)
                                            : IsWithinDynamicSequence();
  if (!is_wanted) return std::nullopt;
  std::string prefix = MakeUniquePrefix();
  if (frame_count_ == 0 && !StartFolder(prefix)) return std::nullopt;
  return MakeTarget(frame_number, ++frame_count_, static_frames_ > 0 ? static_frames_ : dynamic_frames_,
                    std::move(prefix));
}

// A recording keeps its state until a request says otherwise.
std::optional<DumpTarget> DumpSchedule::ContinueRecordDump(int64_t frame_number, const CameraMetadata& settings) {
  const bool was_recording = recording_;
  if (const auto state = settings.GetFirst<int32_t>(tags::k3aVideoMetadataMode)) recording_ = *state != 0;
  if (!recording_) {
    run_.reset();
    return std::nullopt;
  }
  if (!was_recording) frame_count_ = 0;
  std::string prefix = MakeUniquePrefix();
  if (frame_count_ == 0 && !StartFolder(prefix)) return std::nullopt;  // the next request tries again
  const bool is_wanted =
      frame_count_ % frame_interval_ == 0 && (decimation_factor_ < 2 || frame_number % decimation_factor_ == 0);
  ++frame_count_;
  if (!is_wanted) return std::nullopt;
  return MakeTarget(frame_number, frame_count_, /*length=*/0, std::move(prefix));
}

// Whether the request is one of the first `limit` of a recording. Any other request ends the recording.
bool DumpSchedule::IsWithinRecording(uint8_t capture_intent, int32_t limit, const RequestPayload& request,
                                     int32_t& count) {
  if (capture_intent == ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD &&
      request.requested_output_streams().contains(config_.video_stream_id)) {
    return count < limit;
  }
  count = 0;
  run_.reset();
  return false;
}

// The property is live, but asked only when the sequence is over.
bool DumpSchedule::IsWithinDynamicSequence() {
  if (frame_count_ < dynamic_frames_) return true;
  dynamic_frames_ = kDynamicFrames.Get();
  if (dynamic_frames_ == 0) frame_count_ = 0;
  return false;
}

std::string DumpSchedule::GetBaseFolder() const {
  std::string folder = kPath.Get();
  if (folder.empty()) folder = config_.dump_directory;
  if (!folder.ends_with('/')) folder += '/';
  return folder;
}

bool DumpSchedule::StartFolder(const std::string& prefix) {
  const std::string folder = StrCat(GetBaseFolder(), prefix, "/");
  if (!CreateFolder(folder)) return false;
  folder_ = folder;
  LOG(INFO) << "CamDataDumpNode: created folder: " << folder_;
  return true;
}

DumpTarget DumpSchedule::MakeTarget(int64_t frame_number, int32_t count, int32_t length, std::string prefix) {
  LOG(INFO) << fmt::format("CamDataDump: frm:{:d} dumping the {:d}th continuous frame.", frame_number, count);
  if (run_ == nullptr) run_ = std::make_shared<DumpRun>();
  DumpTarget target = {folder_, std::move(prefix), std::max(static_frames_, dynamic_frames_), run_};
  if (count == length) run_.reset();
  return target;
}

}  // namespace rezaz
