// Register accesses that the kernel repeats on its own timer. Results come in events or in shared memory.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "rezaz/api/time/time.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/qmis_buffer.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

struct PeriodicIo {
  int32_t batch_size = 1;  // rounds for each success event
  Duration period;         // at least 0.38 ms
  IoEntryVec entries;
  EventId emit_success_event_id;  // with the periodic flag
  EventId emit_error_event_id;    // with the periodic and the error flag
};

struct SharedMemoryPeriodicIo {
  Duration period;
  IoEntryVec entries;
  uint64_t user_word = 0;  // for the driver
};

struct SharedMemoryPeriodicIoResult {
  int64_t periodic_io_id = 0;
  uint64_t user_word = 0;  // as in the request
  std::array<uint64_t, 2> driver_words{};
  std::shared_ptr<QmisBuffer> results;  // the latest values; releasing it ends the periodic I/O
  IoEntryVec entries;                   // as in the request
};

}  // namespace rezaz
