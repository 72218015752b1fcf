#include "platform/imaging_driver/models/ipp_pixels.h"

#include <algorithm>
#include <cmath>

#include "platform/imaging_driver/row_bands.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kBlcBypass = 0xB00;
constexpr uint32_t kBlcGainShift = 0xB08;
constexpr uint32_t kBlcOffsets = 0xB10;  // these two have 16 entries, two in a register
constexpr uint32_t kBlcGains = 0xB50;
constexpr uint32_t kShadingBypass = 0xC00;
constexpr uint32_t kShadingPixelOrder = 0xC0C;
constexpr uint32_t kShadingStepX = 0xC10;
constexpr uint32_t kShadingStepY = 0xC50;
constexpr uint32_t kWbBypass = 0x1900;
constexpr uint32_t kWbGains = 0x190C;  // these two by colour
constexpr uint32_t kWbShifts = 0x192C;
constexpr uint32_t kWbPixelOrder = 0x1940;

constexpr uint32_t kLumaSize = 0x2420;  // these two count tiles, and have x in the high half
constexpr uint32_t kLumaOffset = 0x2424;
constexpr uint32_t kToneCurve = 0x2480;
constexpr uint32_t kLevelDmas[] = {0x2000, 0x2200, 0x3000, 0x3500};  // the enable comes first
constexpr uint32_t kAliasMapDma = 0x3700;
constexpr uint32_t kDmaWidth = 0x20;
constexpr uint32_t kDmaHeight = 0x24;
constexpr uint32_t kDmaStride = 0x28;
constexpr uint32_t kDmaAddresses = 0x50;

enum Color { kR, kGr, kGb, kB };
constexpr Color kColorsByOrder[4][4] = {{kGr, kR, kB, kGb}, {kR, kGr, kGb, kB}, {kB, kGb, kGr, kR}, {kGb, kB, kR, kGr}};

constexpr int SignExtend(uint32_t value, int bits) { return static_cast<int32_t>(value << (32 - bits)) >> (32 - bits); }

// The corrections that repeat every four rows.
std::array<RowCorrection, 4> ReadPeriodicCorrections(const RegisterBank& registers) {
  std::array<RowCorrection, 4> rows;
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) {
      const auto entry = [&](uint32_t table) { return registers.Field(table + 4 * (2 * y + x / 2), 16 * (x % 2), 16); };
      const bool levels = registers.Field(kBlcBypass, 0, 1) == 0;
      rows[y].offsets[x] = levels ? SignExtend(entry(kBlcOffsets), 15) : 0;
      rows[y].gains[x] =
          levels ? std::ldexp(entry(kBlcGains), static_cast<int>(registers.Field(kBlcGainShift, 0, 3)) - 14) : 1;
      if (registers.Field(kWbBypass, 0, 1) != 0) continue;
      const Color color = kColorsByOrder[registers.Field(kWbPixelOrder, 0, 2)][y % 2 * 2 + x % 2];
      rows[y].gains[x] *= std::ldexp(registers.Field(kWbGains + 4 * color, 0, 12),
                                     static_cast<int>(registers.Field(kWbShifts + 4 * color, 0, 4)) - 11);
    }
    for (auto& shading : rows[y].shading) shading.fill(1);
    rows[y].shading_step = registers.Field(kShadingStepX, 0, 20);
  }
  return rows;
}

float ShadingGain(const ShadingTables& tables, Color color, int node) {
  constexpr int kBits = 12;
  const uint32_t word = tables[color == kR || color == kB][node];
  return 1 + SignExtend(color == kR || color == kGr ? word >> kBits : word, kBits) / 256.f;
}

void InterpolateShading(const ShadingTables& tables, uint32_t order, uint32_t step, int y, RowCorrection& row) {
  const float position =
      std::min<float>(std::ldexp(static_cast<double>(y) * step, -kShadingFractionBits), kShadingRows - 1);
  const int above = std::min(static_cast<int>(position), kShadingRows - 2);
  for (int parity = 0; parity < 2; ++parity) {
    const Color color = kColorsByOrder[order][y % 2 * 2 + parity];
    for (int x = 0; x < kShadingColumns; ++x) {
      const float first = ShadingGain(tables, color, above * kShadingColumns + x);
      const float second = ShadingGain(tables, color, (above + 1) * kShadingColumns + x);
      row.shading[parity][x] = first + (second - first) * (position - above);
    }
  }
}

struct Plane {
  const uint16_t* samples = nullptr;
  int stride = 0;
  int left = 0;
  int top = 0;
  int width = 0;
  int height = 0;
  int unit = 1;  // boxes are made of squares of this size
};

// Where the boxes begin that cut `length` into `count`; each has room for one unit.
std::vector<int> GetEdges(int first, int length, int count, int unit) {
  std::vector<int> edges(count + 1);
  for (int i = 0; i <= count; ++i) edges[i] = first + static_cast<int>(int64_t{i} * (length / unit) / count) * unit;
  return edges;
}

Pixels Shrink(const Plane& in, int width, int height) {
  const std::vector<int> columns = GetEdges(in.left, in.width, width, in.unit);
  const std::vector<int> rows = GetEdges(in.top, in.height, height, in.unit);
  Pixels means(static_cast<size_t>(width) * height);
  ForEachRowBand(in.width * (in.height / height + 1), height, [&](int first_row, int end_row) {
    for (int y = first_row; y < end_row; ++y) {
      BoxMeanRow(in.samples, in.stride, rows[y], std::max(rows[y + 1], rows[y] + in.unit), columns, in.unit,
                 &means[static_cast<size_t>(y) * width]);
    }
  });
  return means;
}

struct DmaPlane {
  int width = 0;
  int height = 0;
  size_t stride = 0;
  std::span<std::byte> memory;  // empty when it is off
};

DmaPlane MapDma(DeviceHost& host, const RegisterBank& registers, uint32_t dma, int frame_in_batch) {
  DmaPlane plane{.width = static_cast<int>(registers.Field(dma + kDmaWidth, 0, 14)),
                 .height = static_cast<int>(registers.Field(dma + kDmaHeight, 0, 14)),
                 .stride = registers.Get(dma + kDmaStride)};
  if (registers.Get(dma) == 0 || plane.width == 0 || plane.height == 0) return plane;
  plane.memory = host.Dma(registers.Get(dma + kDmaAddresses + 4 * frame_in_batch),
                          plane.stride * (plane.height - 1) + plane.width);
  return plane;
}

}  // namespace

RawFramePtr CorrectRawFrame(const RawFrame& frame, const RegisterBank& registers, const ShadingTables& shading) {
  auto corrected = std::make_shared<RawFrame>(RawFrame{.width = frame.width,
                                                       .height = frame.height,
                                                       .order = frame.order,
                                                       .number = frame.number,
                                                       .start = frame.start,
                                                       .end = frame.end,
                                                       .pixels = Pixels(frame.pixels.size())});
  const std::array<RowCorrection, 4> periodic = ReadPeriodicCorrections(registers);
  const bool shades = registers.Field(kShadingBypass, 0, 1) == 0;
  const uint32_t order = registers.Field(kShadingPixelOrder, 0, 2);
  const uint32_t step = registers.Field(kShadingStepY, 0, 20);
  ForEachRowBand(frame.width, frame.height, [&](int first_row, int end_row) {
    for (int y = first_row; y < end_row; ++y) {
      RowCorrection row = periodic[y % 4];
      if (shades) InterpolateShading(shading, order, step, y, row);
      const size_t start = static_cast<size_t>(y) * frame.width;
      CorrectRow(row, {&frame.pixels[start], static_cast<size_t>(frame.width)}, &corrected->pixels[start]);
    }
  });
  return corrected;
}

bool WritesPyramid(const RegisterBank& registers) {
  return registers.Get(kAliasMapDma) != 0 ||
         std::ranges::any_of(kLevelDmas, [&](uint32_t dma) { return registers.Get(dma) != 0; });
}

void StorePyramid(DeviceHost& host, const RawFrame& corrected, const RegisterBank& registers, int frame_in_batch) {
  std::ranges::fill(MapDma(host, registers, kAliasMapDma, frame_in_batch).memory, std::byte{0});

  std::array<uint8_t, 128> curve;
  for (size_t i = 0; i < curve.size(); ++i) curve[i] = registers.Field(kToneCurve + i / 4 * 4, 24 - 8 * (i % 4), 8);

  // The mean over whole tiles is the luma.
  const auto pixels = [&](uint32_t offset, int first_bit) -> int { return 2 * registers.Field(offset, first_bit, 12); };
  Plane source{corrected.pixels.data(), corrected.width, pixels(kLumaOffset, 16), pixels(kLumaOffset, 0)};
  source.width = std::min(pixels(kLumaSize, 16), corrected.width - source.left);
  source.height = std::min(pixels(kLumaSize, 0), corrected.height - source.top);
  source.unit = 2;
  if (source.width < source.unit || source.height < source.unit) return;

  Pixels luma;
  for (const uint32_t dma : kLevelDmas) {
    const DmaPlane level = MapDma(host, registers, dma, frame_in_batch);
    if (level.memory.empty()) continue;
    luma = Shrink(source, level.width, level.height);
    source = {.samples = luma.data(), .stride = level.width, .width = level.width, .height = level.height};
    for (int y = 0; y < level.height; ++y) {
      ApplyToneCurveRow(curve, {&luma[static_cast<size_t>(y) * level.width], static_cast<size_t>(level.width)},
                        reinterpret_cast<uint8_t*>(&level.memory[y * level.stride]));
    }
    TouchEnds(level.memory);
  }
}

}  // namespace imaging_driver
