// The sensors by which the phone's sensor service tells when each camera starts a frame.
#pragma once

#include <chrono>
#include <cstdint>

namespace imaging_driver {

inline constexpr int32_t kFirstVsyncHandle = 1000;  // plus the id; above those of the service's own sensors

// `id` is the number in the sensor's name.
void InstallVsyncSensor(int id);

void ReportVsync(int id, uint64_t counter, std::chrono::nanoseconds boot_time);

}  // namespace imaging_driver
