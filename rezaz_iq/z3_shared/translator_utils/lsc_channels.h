// The four channels of lens-shading tables, for code that treats them alike.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {

using LscChannel = google::protobuf::RepeatedField<float>;

inline constexpr int kLscChannels = 4;

// The grid that the hardware takes.
inline constexpr int32_t kLscGridWidth = 33;
inline constexpr int32_t kLscGridHeight = 25;
inline constexpr int32_t kLscGridNodes = kLscGridWidth * kLscGridHeight;

// r, gr, gb, b
inline std::array<const LscChannel*, kLscChannels> ChannelsOf(const zeruzeve::LscTables& tables) {
  return {&tables.lsc_grid_gain_r(), &tables.lsc_grid_gain_gr(), &tables.lsc_grid_gain_gb(), &tables.lsc_grid_gain_b()};
}
inline std::array<LscChannel*, kLscChannels> MutableChannelsOf(zeruzeve::LscTables& tables) {
  return {tables.mutable_lsc_grid_gain_r(), tables.mutable_lsc_grid_gain_gr(), tables.mutable_lsc_grid_gain_gb(),
          tables.mutable_lsc_grid_gain_b()};
}

// Whether the tables have that size, and a value for each node in every channel.
inline bool HasGrid(const zeruzeve::LscTables& tables, int32_t width, int32_t height) {
  const auto is_filled = [&](const LscChannel* channel) { return channel->size() >= int64_t{width} * height; };
  return width >= 0 && height >= 0 && tables.width() == width && tables.height() == height &&
         std::ranges::all_of(ChannelsOf(tables), is_filled);
}

}  // namespace rezaz
