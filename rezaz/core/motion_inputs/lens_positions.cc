/*
 * Converts the raw codes of an actuator readout into lens positions paired with timestamps, and
 * averages those that fall into a time span. The two vectors of a readout run in parallel, which
 * the averaging checks before it indexes them.
 */
#include "rezaz/core/motion_inputs/lens_positions.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status FillLensReadout(ActuatorController* actuator, const ActuatorReadoutPacket* packet, uint32_t camera_number,
                       std::optional<LensReadout>& readout) {
  if (actuator == nullptr) return InternalError("Actuator controller is nullptr");
  if (packet == nullptr) return InternalError("Actuator readout payload is nullptr");
  if (packet->readout_samples.empty()) return InternalError("readout_samples is empty");
  // Comes after the checks, and discards what an earlier call has left.
  readout.emplace();
  Status outcome;
  for (const ActuatorSample& sample : packet->readout_samples) {
    const StatusOr<RawFocusTarget> position = actuator->ConvertFocusRequest(
        {.camera_id = camera_number, .code = static_cast<int32_t>(sample.dac), .unit = kFocusUnitRaw});
    if (!position.ok()) {
      // The loop goes on, so after several failures the caller gets the status of the last one.
      outcome = position.status();
      continue;
    }
    // Both are pushed only after a successful conversion, which keeps the vectors equally long.
    readout->positions.push_back(*position);
    readout->timestamps.push_back(GetVsyncAlignedTimestamp(sample));
  }
  return outcome;
}

std::optional<float> GetMeanLensPosition(const LensReadout& readout, int64_t start, int64_t end) {
  CHECK_EQ(readout.positions.size(), readout.timestamps.size());
  float sum = 0;
  int count = 0;
  for (size_t i = 0; i < readout.positions.size(); ++i) {
    if (readout.timestamps[i] < start || readout.timestamps[i] > end) continue;
    sum += readout.positions[i].position;
    ++count;
  }
  return count > 0 ? std::optional(sum / static_cast<float>(count)) : std::nullopt;
}

}  // namespace rezaz
