// What happened to the latest 350 frames of one pipeline, for its state dump and its summary of dropped frames.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/sof_sync_record.h"

namespace rezaz {

enum class SubmissionStatus : int32_t { kOnTime, kLate, kSkipped, kMissing, kCanceled };

// Not thread-safe: it lives under its pipeline's lock.
class Z3aaEventLogger {
 public:
  Z3aaEventLogger(int64_t first_frame_number, int32_t batch_size, std::string name);

  void LogSubmission(int64_t frame_number, SubmissionStatus status, std::string_view info = "");
  void LogSof(const SofSyncRecord& record);

  // Of the frames in that closed range: all of them, or a summary of those that were stale or dropped. Answers how many
  // it has listed.
  int32_t Dump(std::ostream& out, bool full, int64_t first_frame, int64_t last_frame) const;

  // How many of those that such a summary lists had been submitted. The others belong to no request, or the sensor has
  // reported them.
  int32_t CountLostSubmissions(int64_t first_frame, int64_t last_frame) const;

 private:
  struct Entry {
    std::optional<int64_t> frame_number;
    SubmissionStatus status = SubmissionStatus::kMissing;
    std::optional<SofSyncRecord> sof;
    std::string info;

    bool is_dropped() const { return sof.has_value() && (sof->stale || !sof->valid); }
  };

  Entry& TakeEntry(int64_t frame_number);
  std::vector<const Entry*> Choose(int64_t first_frame, int64_t last_frame) const;
  int32_t DumpAll(std::ostream& out, const std::vector<const Entry*>& entries) const;
  int32_t DumpDrops(std::ostream& out, const std::vector<const Entry*>& entries) const;

  const int64_t first_frame_number_;
  const int32_t batch_size_;
  const std::string name_;
  std::array<Entry, 350> entries_;
};

}  // namespace rezaz
