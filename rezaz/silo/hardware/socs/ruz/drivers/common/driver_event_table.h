// The names of a block's events, generated from the layout of its interrupt registers. For the drivers' event
// handlers, logs and history dumps.
//
//   constexpr EventBit kBits[] = {{0, "FrameStart"}, {1, "FrameEnd"}, {.bit = 8, .name = "LaneError", .numbered = 4}};
//   static const DriverEventTable& table = NewDriverEventTable({{"Isp.Context{}", 0x100, 0x20, 3, kBits}});
//   table.at(HwEvent(0x129)).name;  // "Isp.Context1LaneError1"
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

// One event that every instance of a group has.
struct EventBit {
  uint32_t bit = 0;  // added to the instance's first code
  std::string_view name;
  bool enabled = true;    // whether the driver switches it on
  uint32_t numbered = 0;  // not 0: so many consecutive bits, whose names end in 0, 1, ...
  uint32_t flags = QMIS_EVENT_HW;
};

// Equal instances (contexts, links, engines). An event's code is base + stride x instance + bit, and its name is the
// prefix and the bit's name, with the instance's number for "{}" in either.
struct EventGroup {
  std::string_view prefix;
  uint32_t base = 0;
  uint32_t stride = 0;
  uint32_t instances = 1;
  std::span<const EventBit> bits;
};

struct DriverEventInfo {
  std::string name;
  uint32_t instance = 0;
  bool enabled = true;
};

using DriverEventTable = absl::flat_hash_map<EventId, DriverEventInfo>;

// Never destroyed, since event threads may outlive static objects: keep it in a static reference. Fatal when two events
// have the same id.
const DriverEventTable& NewDriverEventTable(std::initializer_list<EventGroup> groups);

// Null when the table does not have it.
const DriverEventInfo* FindEvent(const DriverEventTable& table, const EventId& id);

// The enabled events of one instance, or of all, by ascending code.
std::vector<EventId> GetEnabledEvents(const DriverEventTable& table, std::optional<uint32_t> instance = std::nullopt);

}  // namespace rezaz
