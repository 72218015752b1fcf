/*
 * Writes an event id as text for logs and dumps; HwEvent(1) gives "EventId {flags: hw | device: -1
 * | code: 0x00000001}".
 */
#include "rezaz/qmis/qmis_event.h"

#include <string_view>

namespace rezaz {

std::ostream& operator<<(std::ostream& out, const EventId& id) {
  static constexpr std::pair<uint32_t, std::string_view> kFlagNames[] = {
      {QMIS_EVENT_OVERFLOW, "overflow "},
      {QMIS_EVENT_PERIODIC, "periodic "},
      {QMIS_EVENT_HW, "hw "},
      {QMIS_EVENT_ERROR, "error "},
      {QMIS_EVENT_TX, "tx "},
  };
  out << "EventId {flags: " << (id.flags == 0 ? "none " : "");
  for (const auto& [flag, name] : kFlagNames) {
    // A bit without an entry in the table prints nothing.
    if (id.Has(flag)) out << name;
  }
  return out << fmt::format("| device: {:d} | code: 0x{:08x}}}", id.device, id.code);
}

}  // namespace rezaz
