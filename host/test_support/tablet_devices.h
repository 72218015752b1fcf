// The devices of the simulated tablet, by the names of their nodes.
#pragma once

#include <array>
#include <span>

namespace host {

inline constexpr std::array kTabletDevices = {
    // Only a stream switches these on.
    "sensor-gorlan-rear", "sensor-gorlan-front", "csi", "pdp", "ipp", "z3aa", "itp", "ztnr-align", "ztnr-merge", "mcsc",
    "scsc", "gdc0", "gdc1", "votf", "slc",
    // The others.
    "top", "dpm", "eeprom-fyrax-rear", "eeprom-fyrax-front"};
inline constexpr std::span kStreamDevices = std::span(kTabletDevices).first<15>();

}  // namespace host
