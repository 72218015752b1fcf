#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "absl/strings/str_replace.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

void AddEvents(const EventGroup& group, uint32_t instance, const EventBit& bit, DriverEventTable& table) {
  const std::string stem =
      absl::StrReplaceAll(std::string(group.prefix).append(bit.name), {{"{}", std::to_string(instance)}});
  for (uint32_t i = 0; i < std::max(bit.numbered, 1u); ++i) {
    const EventId id{bit.flags, group.base + group.stride * instance + bit.bit + i};
    std::string name = bit.numbered == 0 ? stem : stem + std::to_string(i);
    const auto [row, is_new] = table.try_emplace(id, DriverEventInfo{std::move(name), instance, bit.enabled});
    CHECK(is_new) << stem << " has the id of " << row->second.name;
  }
}

}  // namespace

const DriverEventTable& NewDriverEventTable(std::initializer_list<EventGroup> groups) {
  auto table = std::make_unique<DriverEventTable>();
  for (const EventGroup& group : groups) {
    for (uint32_t instance = 0; instance < group.instances; ++instance) {
      for (const EventBit& bit : group.bits) AddEvents(group, instance, bit, *table);
    }
  }
  return *table.release();
}

const DriverEventInfo* FindEvent(const DriverEventTable& table, const EventId& id) {
  const auto found = table.find(id);
  return found == table.end() ? nullptr : &found->second;
}

std::vector<EventId> GetEnabledEvents(const DriverEventTable& table, std::optional<uint32_t> instance) {
  std::vector<EventId> events;
  for (const auto& [id, info] : table) {
    if (info.enabled && info.instance == instance.value_or(info.instance)) events.push_back(id);
  }
  std::ranges::sort(events, {}, [](const EventId& id) { return std::pair(id.code, id.flags); });
  return events;
}

}  // namespace rezaz
