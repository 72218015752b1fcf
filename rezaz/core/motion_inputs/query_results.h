#pragma once

#include <memory>

#include "rezaz/api/log/log.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// The samples of an answered query, never null. `result` is the input's payload: null when its frame was dropped, which
// is Internal. A sensor that has fallen silent costs a limited warning, and gives an empty packet.
template <typename Packet>
StatusOr<std::shared_ptr<Packet>> GetSamplePacketFromQueryResult(const MotionSensorQueryResult<Packet>* result) {
  if (result == nullptr) return InternalError("Sample frame is nullptr or dropped.");
  std::shared_ptr<Packet> packet = result->packet();
  if (packet == nullptr) return InternalError("Query result is nullptr or not ready.");
  if (packet->empty()) LOG_EVERY_N_SEC(WARNING, 5) << "Failed to get non empty sample packet from the sensor.";
  return packet;
}

// Null without a query, as when the camera has just started or follows another. A sensor that is still waking has no
// samples yet, which is no reason for a warning.
template <typename Packet>
std::shared_ptr<Packet> FindPacket(const MotionSensorQueryResult<Packet>* result, bool& is_awake) {
  if (result == nullptr || result->packet() == nullptr) return nullptr;
  is_awake |= !result->packet()->empty();
  return is_awake ? GetSamplePacketFromQueryResult(result).value_or(nullptr) : result->packet();
}

}  // namespace rezaz
