// Decides which requests are dumped, and where to. Three things can ask for a dump: the session's parameters (mode 1),
// the properties that force files (modes 2 and 3), and a photo (every mode).
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/core/data_types/request_payload.h"

namespace rezaz {

enum class DumpMode : uint32_t {
  kOff = 0,
  kResults = 1,
  kFiles = 2,
  kFilesAndResults = 3,
};

// Which requests mode 1 dumps.
enum class DumpIntent : int32_t {
  kNone = 0,
  kNextRequests = 1,
  kRecording = 2,
  kPhotos = 3,  // takes every request for a photo, in the other modes too
};

// Held by all that is still to be done for a run of frames. Its end tells, in the log, that the files are there.
struct DumpRun {
  DumpRun() = default;
  ~DumpRun();
  DumpRun(const DumpRun&) = delete;
  DumpRun& operator=(const DumpRun&) = delete;
};

struct DumpTarget {
  std::string folder;  // ends in "/"; empty when no folder was made, and then there are no files
  std::string prefix;  // when the request was handled; no two requests of the process have the same
  int32_t sequence_length = 0;
  std::shared_ptr<const DumpRun> run = {};
};

struct DumpScheduleConfig {
  bool photo_by_tag_only = false;              // the still-capture intent alone does not make a photo
  bool photo_by_still_capture_intent = false;  // but then it does
  int32_t video_stream_id = -1;
  std::string dump_directory = "/data/vendor/camera/";
  DumpMode mode = DumpMode::kOff;
  int32_t limit = 1;  // of mode 1: how many frames; 0 is no limit
  DumpIntent intent = DumpIntent::kNone;
};

// Used by one thread at a time.
class DumpSchedule {
 public:
  explicit DumpSchedule(DumpScheduleConfig config);

  // Null: the request is not dumped. A folder that cannot be made is logged and costs the dump.
  std::optional<DumpTarget> Decide(int64_t frame_number, const RequestPayload& request);

  // The next request begins new sequences. A limit that was reached stays reached.
  void Reset();

 private:
  bool IsPhoto(uint8_t capture_intent, const CameraMetadata& settings) const;
  std::optional<DumpTarget> DumpPhoto();
  bool IsWithinRecording(uint8_t capture_intent, int32_t limit, const RequestPayload& request, int32_t& count);
  bool IsWithinDynamicSequence();
  std::optional<DumpTarget> ContinueSessionDump(int64_t frame_number, uint8_t capture_intent,
                                                const RequestPayload& request);
  std::optional<DumpTarget> ContinueFileDump(int64_t frame_number, uint8_t capture_intent,
                                             const RequestPayload& request);
  std::optional<DumpTarget> ContinueRecordDump(int64_t frame_number, const CameraMetadata& settings);
  std::string GetBaseFolder() const;
  bool StartFolder(const std::string& prefix);
  // A run of that length ends with its last frame; 0: not by its length.
  DumpTarget MakeTarget(int64_t frame_number, int32_t count, int32_t length, std::string prefix);

  const DumpScheduleConfig config_;
  const bool records_always_;
  const bool dumps_photos_;
  const int32_t static_frames_;  // of each recording
  const int32_t frame_interval_;
  const int32_t decimation_factor_;  // below 2: none

  DumpMode mode_;  // off once a limited sequence of mode 1 has ended
  std::string folder_;
  std::shared_ptr<const DumpRun> run_;  // null: the next frame begins one
  int32_t dynamic_frames_ = 0;
  int32_t frame_count_ = 0;  // of the sequence
  int32_t session_count_ = 0;
  int32_t session_recording_count_ = 0;
  bool recording_ = false;
};

}  // namespace rezaz
