// A camera that sees coloured things, for the tests and the benchmark of white balance.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

using Rgb = std::array<float, 3>;

// What things reflect.
inline constexpr Rgb kWhite = {0.9F, 0.9F, 0.9F};
inline constexpr Rgb kGrey = {0.3F, 0.3F, 0.3F};
inline constexpr Rgb kWood = {0.42F, 0.25F, 0.14F};
inline constexpr Rgb kLawn = {0.12F, 0.25F, 0.07F};
inline constexpr Rgb kRed = {0.45F, 0.08F, 0.06F};
inline constexpr Rgb kBlue = {0.08F, 0.12F, 0.35F};
inline constexpr Rgb kOrange = {0.75F, 0.48F, 0.21F};  // in daylight it looks as white does by a lamp
inline constexpr Rgb kWater = {0.1F, 0.32F, 0.4F};
inline constexpr Rgb kFace = {0.45F, 0.3F, 0.24F};

// The statistics of a frame are a grid, row by row.
inline constexpr int kGridColumns = 64;
inline constexpr int kGridRows = 48;
inline constexpr int kGridCells = kGridColumns * kGridRows;

// Fills in what a frame's statistics say of it when each cell has one colour; 1 saturates a channel.
void Measure(std::span<const Rgb, kGridCells> cells, ParsedAwbSimpleStatistics& stats);

// A request that comes when these are the newest statistics, of the frame of that number. They must outlive it. What
// else is known of the frame and what exposure wants goes into its only synchronized_input.
AwbControllerInput MakeColorRequest(ParsedAwbSimpleStatistics& stats, int64_t number_of_stats, double exposure_ms,
                                    double gain = 1);

}  // namespace rezaz::z3a
