// What a kernel imaging device reports: interrupts, ends of transactions, errors.
#pragma once

#include <cstdint>
#include <ostream>
#include <utility>
#include <vector>

#include "fmt/ostream.h"
#include "platform/imaging_driver/qmis_uapi.h"

namespace rezaz {

// Names a kernel event by what happened. Two ids are equal when flags and code are, whatever the device, so that the
// constants of a driver find the events that arrive.
struct EventId {
  uint32_t flags = 0;   // QMIS_EVENT_...
  uint32_t code = 0;    // within the device
  int32_t device = -1;  // kernel id of the device that raised it; -1: the client's own

  constexpr bool Has(uint32_t all_of) const { return (flags & all_of) == all_of; }
  friend constexpr bool operator==(const EventId& a, const EventId& b) {
    return a.flags == b.flags && a.code == b.code;
  }
  template <typename H>
  friend H AbslHashValue(H state, const EventId& id) {
    return H::combine(std::move(state), id.flags, id.code);
  }
};
std::ostream& operator<<(std::ostream& out, const EventId& id);

constexpr EventId HwEvent(uint32_t code) { return {QMIS_EVENT_HW, code}; }                          // an interrupt
constexpr EventId TxEvent(uint32_t code) { return {QMIS_EVENT_TX, code}; }                          // a transaction ran
constexpr EventId TxErrorEvent(uint32_t code) { return {QMIS_EVENT_TX | QMIS_EVENT_ERROR, code}; }  // ... or failed
inline constexpr EventId kClientCleanupEvent{0, QMIS_CODE_CLEANUP};  // raised when the client's device is closed

// The kernel's number for the event of that device; the id's own device takes no part.
constexpr uint64_t ToKernelEventId(const EventId& id, uint32_t device_id) {
  return qmis_event_id(id.flags, device_id, id.code);
}

struct QmisEvent {
  EventId id;
  int64_t counter = 0;           // occurrences of this event so far, this one included
  int64_t timestamp_ns = 0;      // boot clock
  std::vector<uint8_t> payload;  // empty without one
};

}  // namespace rezaz

template <>
struct fmt::formatter<rezaz::EventId> : fmt::ostream_formatter {};
