// Runs lists of register accesses against the models: at once for a command, from a copy for a transaction or a
// periodic I/O. Errors are negative errno values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/imaging_driver/qmis_uapi.h"

namespace imaging_driver {

class DeviceNode;

// Reads land in the entries and their buffers. Stops at the first error unless those are skipped. The model sees the
// entries between two waits as one step.
int RunEntries(DeviceNode& node, std::span<qmis_io_entry> entries, bool skip_errors = false);

// What the runs of a program brought.
class IoResults {
 public:
  std::span<std::byte> AddRead(const qmis_io_entry& entry, size_t size);  // to be filled before the next call
  void CountEntry() { ++entries_run_; }

  std::vector<std::byte> EventPayload(int64_t id, int error) const;
  std::span<const std::byte> bytes() const { return bytes_; }  // of all reads, back to back

 private:
  int32_t entries_run_ = 0;
  std::vector<qmis_read_result> reads_;
  std::vector<std::byte> bytes_;
};

// Entries with their own copy of the bytes to write, for running after the submission has returned.
class IoProgram {
 public:
  IoProgram() = default;
  IoProgram(IoProgram&&) = default;
  IoProgram& operator=(IoProgram&&) = default;

  int Load(uint64_t entries_address, int64_t count);
  int Run(DeviceNode& node, IoResults& results) const;
  bool MayWait() const;
  uint64_t results_size() const { return results_size_; }  // of one run, in an event's payload

 private:
  std::vector<qmis_io_entry> entries_;
  std::vector<std::vector<std::byte>> written_bytes_;  // the entries point into them
  uint64_t results_size_ = 0;
};

}  // namespace imaging_driver
