// Tells people from what is behind them, for the nodes that mark or blur.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/algorithms/murlane/mapped_frame.h"

namespace rezaz::murlane {

// In pixels of the active array.
struct Area {
  bool operator==(const Area&) const = default;

  float left = 0;
  float top = 0;
  float width = 1;
  float height = 1;
};

// Lies over a whole picture, whatever its size and shape: 255 on people, 0 elsewhere, and soft between.
struct PeopleMask {
  static constexpr int kColumns = 128;
  static constexpr int kRows = 96;

  void ScaleTo(uint8_t* plane, int stride, int width, int height) const;
  void ScaleTo(const MappedFrame& grey) const;

  std::array<uint8_t, kColumns * kRows> cells{};
};

// `faces` has the left, top, right and bottom of each, as the platform's tags do: squares from the brows to the chin,
// in pixels of the active array, of which the 8-bit picture shows `shown`. The people are upright. Takes a millisecond.
PeopleMask MarkPeople(const MappedFrame& picture, std::span<const float> faces, const Area& shown);

}  // namespace rezaz::murlane
