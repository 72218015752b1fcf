/*
 * Measures one frame and writes the results to the addresses that the registers name.
 * MeasureBayerFrame finds the samples, in the sensor's frame or in memory, and hands them to a
 * BayerMeasurement that lives for that frame. Its Run goes through kStatistics, then makes the
 * scaled pictures and the sparse phase pixels, and all of these reach memory through Write, which
 * also serves batches. Corrected tiles are made on first use and shared from then on.
 * ListBayerInterrupts reads the same table, so the interrupts match the enabled statistics.
 * MeasurePhase is independent of this and makes up its cells from a disparity alone.
 */
#include "platform/imaging_driver/models/z3aa/measurement.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "platform/imaging_driver/models/z3aa/z3aa_fields.h"
#include "platform/imaging_driver/row_bands.h"

namespace imaging_driver::z3aa {
namespace {

namespace motion = wbg_bds_motion;
namespace batch = batch_mode_bayer_addresses;

using Bytes = std::span<std::byte>;

// The windows' sizes, and their places in the buffer of a batch.
constexpr uint32_t kAeSize = 295008;
// The shading statistics take as much. 64 x 48 cells of 64 bytes are 196608 bytes and the grid
// header 64 more; the last 32 bytes are left as they were.
constexpr uint32_t kAwbSize = 196704;
constexpr uint32_t kHistogramSize = 8224;
constexpr uint32_t kFlickerSize = 18080;
constexpr uint32_t kSparsePdBatchSize = 6921440;
constexpr uint32_t kBilateralSize = 12288;
// A header of 64 bytes, then 11 planes of 8-byte values: 16896 bytes for 16 x 12 cells and 704 for
// 8 windows.
constexpr uint32_t kCdafSize = 17664;
constexpr uint32_t kMotionSize = 98368;
constexpr uint32_t kPdafSize = 531456;
constexpr uint32_t kAwbPlace = 0;
// Each place is the end of the window before it, so a changed size moves all the later ones:
// shading statistics lie at 196704, the first histogram at 393408, flicker at 418080.
constexpr uint32_t kLscPlace = kAwbPlace + kAwbSize;
constexpr uint32_t kHistogramPlace = kLscPlace + kAwbSize;
constexpr uint32_t kFlickerPlace = kHistogramPlace + 3 * kHistogramSize;
constexpr uint32_t kAePlace = kFlickerPlace + kFlickerSize;
constexpr uint32_t kSparsePdPlace = kAePlace + kAeSize;
constexpr uint32_t kPreLscAePlace = kSparsePdPlace + 2 * kSparsePdBatchSize;
constexpr uint32_t kBilateralPlace = kPreLscAePlace + kAeSize;

constexpr size_t kShortHeaderSize = 32;
constexpr size_t kGridHeaderSize = 64;
constexpr int kMaxGridColumns = 64;
constexpr int kMaxGridRows = 48;
constexpr int kFractionBits = 7;

template <typename T>
void Store(Bytes bytes, size_t offset, const T& value) {
  // A value that would cross the end of the window is dropped whole, so the writers need not check
  // their offsets against the mapped size.
  if (offset + sizeof(T) <= bytes.size()) std::memcpy(&bytes[offset], &value, sizeof(T));
}

// In pixels; the cells in 128ths.
struct Grid {
  int columns;
  int rows;
  int left;
  int top;
  int cell_width;
  int cell_height;

  // In tiles of 2 x 2 pixels, hence the halving. The size is the distance between two rounded
  // edges, so that neighbours meet without gap or overlap even if the cells have a fraction. With
  // a width of 5184, which is 40.5 pixels, and a start at 0, the edges are 0, 20, 40, 60 and 81:
  // three cells of 20 tiles and one of 21.
  TileArea Cell(int column, int row) const {
    const auto edge = [](int start, int index, int size) { return (start + (index * size >> kFractionBits)) / 2; };
    const int x = edge(left, column, cell_width);
    const int y = edge(top, row, cell_height);
    return {x, y, edge(left, column + 1, cell_width) - x, edge(top, row + 1, cell_height) - y};
  }

  // Calls visit(column, row, area), on several threads.
  void ForEachCell(int max_columns, int max_rows, auto visit) const {
    // The tiles under one row of cells, as four pixels make a tile. A grid without size still
    // passes one. As bands run at the same time, a visitor may write to nothing but its own cell's
    // place.
    const int pixels_per_row = columns * (cell_width >> kFractionBits) * (cell_height >> kFractionBits) / 4;
    ForEachRowBand(std::max(pixels_per_row, 1), std::min(rows, max_rows), [&](int first_row, int end_row) {
      for (int row = first_row; row < end_row; ++row) {
        for (int column = 0; column < std::min(columns, max_columns); ++column) visit(column, row, Cell(column, row));
      }
    });
  }

  void StoreHeader(Bytes bytes, uint32_t frame_id) const {
    Store(bytes, 20, frame_id);
    const int sizes[] = {columns, rows, cell_width >> kFractionBits, cell_height >> kFractionBits};
    // Four 16-bit values at bytes 40, 42, 44 and 46. The cell sizes lose their fraction here, so
    // 5184 is stored as 40.
    for (size_t offset = 40; const int size : sizes) Store<uint16_t>(bytes, std::exchange(offset, offset + 2), size);
  }
};

void WriteAeGrid(const TileImage& image, GroupView group, Bytes bytes) {
  using namespace ae_stats;
  constexpr size_t kCellSize = 96;
  constexpr size_t kLevelSize = 24;  // four sums, then four counts
  // Grid wants 128ths in both cases: the fractional fields are taken as they are, while a whole
  // width of 40 pixels is shifted to 5120.
  const bool fractional = group(kAeStatsRoiUseFracCellSize);
  const Grid grid = {
      group(kAeStatsParamRoiGridWidth),
      group(kAeStatsParamRoiGridHeight),
      group(kAeStatsParamRoiStartX),
      group(kAeStatsParamRoiStartY),
      fractional ? group(kAeStatsRoiCellFracWidth) : group(kAeStatsParamRoiCellWidth) << kFractionBits,
      fractional ? group(kAeStatsRoiCellFracHeight) : group(kAeStatsParamRoiCellHeight) << kFractionBits};
  const Thresholds thresholds = {group(kAeStatsParamDarkThreshold), group(kAeStatsParamSaturationThreshold)};
  grid.StoreHeader(bytes, group.Word(kAeStatsFrameId));
  grid.ForEachCell(kMaxGridColumns, kMaxGridRows, [&](int column, int row, const TileArea& area) {
    const CellSums cell = SumSamples(image, area, thresholds);
    // Rows are always 64 cells apart, however narrow the grid is. Column 2 of row 1 is cell 66 and
    // starts at byte 64 + 66 * 96 = 6400.
    const size_t offset = kGridHeaderSize + (row * kMaxGridColumns + column) * kCellSize;
    for (int level = 0; level < kNumSampleLevels; ++level) {
      Store(bytes, offset + level * kLevelSize, cell.sums[level]);
      Store(bytes, offset + level * kLevelSize + sizeof(cell.sums[level]), cell.counts[level]);
    }
  });
}

// The group of the shading statistics has the same layout.
void WriteAwbGrid(const TileImage& image, GroupView group, Bytes bytes) {
  using namespace awb_stats;
  constexpr size_t kCellSize = 64;
  const Grid grid = {group(kAwbStatsParamRoiGridWidth),
                     group(kAwbStatsParamRoiGridHeight),
                     group(kAwbStatsParamRoiStartX),
                     group(kAwbStatsParamRoiStartY),
                     group(kAwbStatsParamRoiCellWidth) << kFractionBits,
                     group(kAwbStatsParamRoiCellHeight) << kFractionBits};
  const Thresholds thresholds = {group(kAwbStatsParamDarkThreshold), group(kAwbStatsParamSaturationThreshold)};
  grid.StoreHeader(bytes, group.Word(kAwbStatsFrameId));
  grid.ForEachCell(kMaxGridColumns, kMaxGridRows, [&](int column, int row, const TileArea& area) {
    // Unlike the exposure grid, this one judges a tile as a whole, so a single count for a level
    // is stored below, that of the first colour.
    const CellSums cell = SumWholeTiles(image, area, thresholds);
    // The same fixed pitch of 64 columns as for exposure, but with 64 bytes to a cell: column 2 of
    // row 1 starts at byte 4288.
    const size_t offset = kGridHeaderSize + (row * kMaxGridColumns + column) * kCellSize;
    Store(bytes, offset, cell.sums);
    for (int level = 0; level < kNumSampleLevels; ++level) Store(bytes, offset + 48 + 2 * level, cell.counts[level][0]);
    Store(bytes, offset + 56, cell.luma_steps);
  });
}

void WriteHistogram(const TileImage& image, GroupView group, Bytes bytes) {
  using namespace histogram;
  // The registers give the first and the last pixel, both inside the region, while the area wants
  // a start and a size in tiles. From 0 to 4031 that is 4031 / 2 + 1 - 0 = 2016 tiles.
  const int left = group(kHistogramParamRoiStartX) / 2;
  const int top = group(kHistogramParamRoiStartY) / 2;
  Histograms histograms;
  CountLevels(image,
              {left, top, group(kHistogramParamRoiLastX) / 2 + 1 - left, group(kHistogramParamRoiLastY) / 2 + 1 - top},
              group(kHistogramParamNumBinsLog2), histograms);
  Store(bytes, kShortHeaderSize, histograms);
}

void WriteFlicker(const TileImage& image, GroupView, Bytes bytes) {
  // One sum for each line of tiles over the full width, whatever the registers say. The window has
  // room for 4512 lines after its header; Store drops those beyond.
  for (int y = 0; y < image.height(); ++y)
    Store<uint32_t>(bytes, kShortHeaderSize + y * sizeof(uint32_t), SumLuma(image, {0, y, image.width(), 1}));
}

void WriteMotion(const TileImage& image, GroupView group, Bytes bytes) {
  constexpr int kColumns = 256;
  // The product is taken before the shift. A downscale of 8 gives 16 pixels, or 2048 in 128ths,
  // and so cells of 8 x 8 tiles.
  const int cell = 2 * group(motion::kMotionDownscale) << kFractionBits;
  const Grid grid = {group(motion::kMotionRoiGridWidth),
                     group(motion::kMotionRoiGridHeight),
                     group(motion::kMotionRoiX),
                     group(motion::kMotionRoiY),
                     cell,
                     cell};
  grid.StoreHeader(bytes, group.Word(motion::kMotionFrameId));
  // Stores the mean luma of a cell's tiles. The divisor is at least 1, because a cell without area
  // would otherwise divide by zero.
  grid.ForEachCell(kColumns, 192, [&](int column, int row, const TileArea& area) {
    Store<uint16_t>(bytes, kGridHeaderSize + (row * kColumns + column) * sizeof(uint16_t),
                    SumLuma(image, area) / std::max(area.width * area.height, 1));
  });
}

// Whatever the filters are: four planes of contrast, and the luma in the tenth.
void WriteContrast(const TileImage& image, GroupView group, Bytes bytes) {
  using namespace cdaf_stats;
  constexpr int kColumns = 16, kRows = 12, kWindows = 8, kPlanes = 11, kLumaPlane = 9;
  // The values lie plane by plane, not cell by cell, so `entries` is the distance between two
  // planes. In the grid, column 1 of row 2 is entry 33 of 192, and its luma goes to byte 64 + (9 *
  // 192 + 33) * 8 = 14152. Planes that get no value are written as zeros, which clears what an
  // earlier frame left.
  const auto store = [&](size_t origin, int entries, int entry, const TileArea& area) {
    std::array<uint64_t, kPlanes> values = {};
    std::ranges::copy(SumContrast(image, area), values.begin());
    values[kLumaPlane] = SumLuma(image, area);
    for (int plane = 0; plane < kPlanes; ++plane)
      Store(bytes, origin + (plane * entries + entry) * sizeof(uint64_t), values[plane]);
  };
  const Grid grid = {group(kCdafStatsGridWidth),
                     group(kCdafStatsGridHeight),
                     group(kCdafStatsRoiX),
                     group(kCdafStatsRoiY),
                     group(kCdafStatsCellWidth) << kFractionBits,
                     group(kCdafStatsCellHeight) << kFractionBits};
  grid.StoreHeader(bytes, group.Word(kCdafStatsFrameId));
  grid.ForEachCell(kColumns, kRows, [&](int column, int row, const TileArea& area) {
    store(kGridHeaderSize, kColumns * kRows, row * kColumns + column, area);
  });
  for (int i = 0; i < std::min(group(kCdafStatsNumWin), kWindows); ++i) {
    // The windows follow the whole grid, at byte 16960, with planes of 8 entries each. Windows
    // beyond the eighth are ignored, since their entries would run into the next plane.
    store(kGridHeaderSize + kPlanes * kColumns * kRows * sizeof(uint64_t), kWindows, i,
          {group(kCdafStatsWinX, i), group(kCdafStatsWinY, i), group(kCdafStatsWinWidth, i),
           group(kCdafStatsWinHeight, i)});
  }
}

// Where a window lies: at its group's base, or in a batch at an offset from an entry of an address table.
struct Destination {
  // Used for single frames, from the statistic's own group.
  Field base;
  // Used for batches, from kBatchModeBayerAddresses, with the slot as the index.
  Field batch_base;
  uint32_t batch_offset = 0;
  // Picks one of several bases in the group, such as a colour plane's or chroma's. Batches ignore
  // it and tell the planes apart by batch_offset.
  int base_index = 0;
};

struct Statistic {
  uint32_t group;
  Field enable;
  // Raised at the end of the frame or batch, in this order.
  std::initializer_list<int> interrupts;
  Destination destination;
  uint32_t size;
  void (*write)(const TileImage&, GroupView, Bytes);
  // Whether the statistic is to see the tiles without lens shading.
  bool before_shading = false;
};

constexpr Destination InBatchBuffer(Field base, uint32_t place) { return {base, batch::kStatsOutputBase, place}; }

// The order of the rows is the order of their interrupts, as ListBayerInterrupts appends them from
// top to bottom. The pictures, the bilateral grid and the sparse phase pixels have no row: they
// raise no interrupt of their own and are written by Run after the table.
const Statistic kStatistics[] = {
    {kCdafStats,
     cdaf_stats::kCdafStatsEnable,
     {2, 3},
     {cdaf_stats::kCdafTapoutBase, batch::kCdafOutputBase},
     kCdafSize,
     WriteContrast},
    {kPostLscAeStats,
     ae_stats::kAeStatsEnable,
     {4},
     InBatchBuffer(ae_stats::kAeTapoutBase, kAePlace),
     kAeSize,
     WriteAeGrid},
    {kAwbStats,
     awb_stats::kAwbStatsEnable,
     {5},
     InBatchBuffer(awb_stats::kAwbTapoutBase, kAwbPlace),
     kAwbSize,
     WriteAwbGrid},
    {kLscStats,
     lsc_stats::kLscStatsEnable,
     {6},
     InBatchBuffer(lsc_stats::kLscTapoutBase, kLscPlace),
     kAwbSize,
     WriteAwbGrid,
     true},
    {kFlickerStats,
     flicker_stats::kFlickerStatsEnable,
     {7},
     InBatchBuffer(flicker_stats::kFlickerStatsBase, kFlickerPlace),
     kFlickerSize,
     WriteFlicker},
    {kHistogram0,
     histogram::kHistogramEnable,
     {8},
     InBatchBuffer(histogram::kHistogramTapoutBase, kHistogramPlace),
     kHistogramSize,
     WriteHistogram},
    {kHistogram1,
     histogram::kHistogramEnable,
     {9},
     InBatchBuffer(histogram::kHistogramTapoutBase, kHistogramPlace + kHistogramSize),
     kHistogramSize,
     WriteHistogram},
    {kHistogram2,
     histogram::kHistogramEnable,
     {10},
     InBatchBuffer(histogram::kHistogramTapoutBase, kHistogramPlace + 2 * kHistogramSize),
     kHistogramSize,
     WriteHistogram},
    {kPreLscAeStats,
     ae_stats::kAeStatsEnable,
     {11},
     InBatchBuffer(ae_stats::kAeTapoutBase, kPreLscAePlace),
     kAeSize,
     WriteAeGrid,
     true},
    {kWbgBdsMotion,
     motion::kMotionMeteringEnable,
     {12},
     {motion::kMotionTapoutAddrBase, batch::kMotionOutputBase},
     kMotionSize,
     WriteMotion},
};

// 13 x 17 groups of 2 x 2 nodes, each node with four gains of 15 bits.
ShadingGrid ReadShadingGrid(const ShadowSet& set) {
  constexpr int kGroupsPerRow = 17;
  const GroupView group = set[kLscConfig];
  ShadingGrid grid;
  // The offsets are negated because the first cell may begin left of and above the picture. The
  // cell sizes are kept at 1 or more, even while the registers are still zero.
  grid.first_cell = {-group(lsc::kLscOffsetX), -group(lsc::kLscOffsetY), std::max(group(lsc::kLscGridCellWidth), 1),
                     std::max(group(lsc::kLscGridCellHeight), 1)};
  for (int row = 0; row < ShadingGrid::kRows; ++row) {
    for (int column = 0; column < ShadingGrid::kColumns; ++column) {
      // A group takes 32 bytes, and its 16 gains are packed without gaps, so they cross word
      // borders. Node (3, 5) is in group 1 * 17 + 2 = 19, at byte 608 of the table; there it is
      // node 3, with gains 12 to 15 from bit 180 on. A gain of 4096 means 1.
      const GroupView nodes = set[kLscLut + (row / 2 * kGroupsPerRow + column / 2) * 32];
      for (int k = 0; k < 4; ++k)
        grid.gains[row][column][k] = nodes({0, 15, 15}, (row % 2 * 2 + column % 2) * 4 + k) / 4096.0f;
    }
  }
  return grid;
}

// Black level and digital gain are switched separately, and a disabled one keeps the defaults of
// TileCorrections. The Bayer order is taken from the gain's group even if the gain is off. A gain
// of 65536 means 1. Shading is left to the caller.
TileCorrections ReadCorrections(const ShadowSet& set, float scale) {
  TileCorrections corrections = {.bayer_type = set[kDgConfig](dg::kDgBayerType), .scale = scale};
  constexpr Field kOffsets[] = {blc::kBlcParamOffsetR, blc::kBlcParamOffsetGr, blc::kBlcParamOffsetGb,
                                blc::kBlcParamOffsetB};
  for (int k = 0; k < 4; ++k) {
    if (set[kBlcConfig](blc::kBlcEnable)) corrections.offsets[k] = set[kBlcConfig](kOffsets[k]);
    if (set[kDgConfig](dg::kDgEnable)) corrections.gains[k] = set[kDgConfig](dg::kDgainChannel, k) / 65536.0f;
  }
  return corrections;
}

// The work on one frame. It keeps references and a bare pointer to the pixels, so the host, the
// tile memory, the shadow set and the samples must outlive it.
class BayerMeasurement {
 public:
  BayerMeasurement(DeviceHost& host, TileMemory& memory, const ShadowSet& set, int batch_size, const uint16_t* pixels,
                   int width, int height, float scale)
      : host_(host),
        memory_(memory),
        set_(set),
        batch_size_(batch_size),
        pixels_(pixels),
        width_(width),
        height_(height),
        scale_(scale) {}

  void Run() {
    for (const Statistic& statistic : kStatistics) {
      const GroupView group = set_[statistic.group];
      if (!group(statistic.enable)) continue;
      // The tiles are asked for inside the callback, so none are made for a statistic whose window
      // can't be mapped.
      Write(group, statistic.destination, statistic.size,
            [&](Bytes bytes) { statistic.write(Tiles(statistic.before_shading), group, bytes); });
    }
    WriteRgbAndBilateralGrid();
    for (int output = 0; output < 3; ++output) WriteYuv(output);
    WriteSparsePd(0, sparse_pd::kSparsePdLeftTapoutBase, sparse_pd::kSparsePdLeftBitmap);
    WriteSparsePd(1, sparse_pd::kSparsePdRightTapoutBase, sparse_pd::kSparsePdRightBitmap);
  }

 private:
  uint32_t Address(GroupView group, const Destination& to, int slot) const {
    if (batch_size_ == 1) return group.Word(to.base, to.base_index);
    return set_[kBatchModeBayerAddresses].Word(to.batch_base, slot) + to.batch_offset;
  }

  void Write(GroupView group, const Destination& to, size_t size, auto fill) {
    // Fills the first slot and copies it to the last one of a batch; slots between them are not
    // touched. If the first can't be mapped, nothing is computed and the last is not written
    // either.
    const Bytes first = host_.Dma(Address(group, to, 0), size);
    if (first.empty()) return;
    TouchEnds(first);
    fill(first);
    if (batch_size_ == 1) return;
    const Bytes last = host_.Dma(Address(group, to, batch_size_ - 1), size);
    // The registers decide where both slots lie, so they may overlap, which memcpy would not
    // allow.
    if (!last.empty()) std::memmove(last.data(), first.data(), size);
  }

  // The side of a downscaled pixel, in tiles: 1, 2 or 4 for a register value of 0, 1 or 2.
  int TilesPerBdsPixel() const { return 1 << set_[kWbgBdsMotion](motion::kBdsParamDownscale); }

  // Only contrast, and pictures that are hardly scaled down, need every tile.
  const TileImage& Tiles(bool before_shading) {
    const bool has_shading = set_[kLscConfig](lsc::kLscEnable);
    // With shading off, both kinds of request end at the same image, index 0, and the correction
    // runs once. With it on, index 1 is the shaded image and index 0 the one from before.
    const bool shaded = has_shading && !before_shading;
    if (tiles_[shaded]) return *tiles_[shaded];
    const bool needs_all = set_[kCdafStats](cdaf_stats::kCdafStatsEnable) || TilesPerBdsPixel() == 1;
    // True just for the unshaded image beside a shaded one. It then takes the second memory, so
    // that the two images never share a buffer; the fully corrected image has the first, whether
    // shading is on or off.
    const bool is_second = shaded != has_shading;  // every second tile does for that
    TileImage& image = tiles_[shaded].emplace(width_ / 2, height_ / 2, !needs_all || is_second, memory_[is_second]);
    TileCorrections corrections = ReadCorrections(set_, scale_);
    std::optional<ShadingGrid> shading;
    // The corrections point into `shading`, which is therefore declared outside the condition and
    // lives until the rows are done.
    if (shaded) corrections.shading = &shading.emplace(ReadShadingGrid(set_));
    ForEachRowBand(4 * image.held_width(), image.held_height(), [&](int first_row, int end_row) {
      CorrectTileRows(pixels_, width_, corrections, first_row, end_row, image);
    });
    return image;
  }

  // The margins are in pixels of a scaler's source, which is the downscaler's output, perhaps `halved`.
  ScaledView MakeView(bool halved, int source_width, int source_height, std::array<int, 4> margins, int width,
                      int height) {
    // Tiles to a pixel of the scaler's source. With a downscale value of 1 and `halved`, that is 2
    // << 1 = 4; a source 1000 wide with margins of 10 and 20 then starts at tile 40 and spans 970
    // * 4 = 3880 tiles.
    const int tiles = TilesPerBdsPixel() << halved;
    const auto [left, right, top, bottom] = margins;
    ScaledView view = {
        &Tiles(false),
        {left * tiles, top * tiles, (source_width - left - right) * tiles, (source_height - top - bottom) * tiles},
        width,
        height};
    constexpr Field kGains[] = {wbg::kWbgParamGainR, wbg::kWbgParamGainGr, wbg::kWbgParamGainGb, wbg::kWbgParamGainB};
    // With white balance off the loop doesn't run, and the view keeps its default gains. A
    // register value of 4096 means 1.
    for (int k = 0; k < 4 && set_[kWbgBdsMotion](wbg::kWbgEnable); ++k)
      view.gains[k] = set_[kWbgBdsMotion](kGains[k]) / 4096.0f;
    return view;
  }

  void WriteRgbAndBilateralGrid() {
    using namespace rgb_scaler;
    const bool wants_image = set_[kRgbTapout](rgb_tapout::kRgbTapoutEnable);
    const GroupView bilateral = set_[kBilateralGridStat];
    // This register is a bypass, so zero asks for the grid. The grid is made from the scaled
    // picture, which is thus needed even if the picture itself is not written.
    const bool wants_grid = !bilateral(bilateral_grid_stat::kBilateralGridStatBypass);
    if (!wants_image && !wants_grid) return;
    const GroupView group = set_[kRgbScaler];
    const ScaledView view = MakeView(
        group(kBinningEnable), group(kScaleSrcWidthRgb), group(kScaleSrcHeightRgb),
        {group(kRgbScalerCropLeft), group(kRgbScalerCropRight), group(kRgbScalerCropTop), group(kRgbScalerCropBottom)},
        group(kScaleDstWidthRgb), group(kScaleDstHeightRgb));
    // Red, green and blue one after the other, each of width * height samples; the writing below
    // and the bilateral grid rely on that order.
    std::vector<uint16_t> planes(3 * view.width * view.height);
    ScaleRgbRows(view, 0, view.height, planes.data());

    const size_t plane_size = view.width * view.height * sizeof(uint16_t);
    const GroupView table = set_[kBatchModeBayerAddresses];
    // In a batch the planes share one base and red lies right at it. A single frame has a base for
    // each colour, chosen by the last member of the destination.
    const uint32_t batch_offsets[] = {0, table.Word(batch::kLinearRgbP1Offset), table.Word(batch::kLinearRgbP2Offset)};
    for (int color = 0; wants_image && color < 3; ++color) {
      Write(set_[kRgbTapout], {rgb_tapout::kRgbTapoutBase, batch::kLinearRgbBase, batch_offsets[color], color},
            plane_size,
            [&](Bytes bytes) { std::memcpy(bytes.data(), &planes[color * view.width * view.height], plane_size); });
    }
    if (!wants_grid) return;
    Write(bilateral, InBatchBuffer(bilateral_grid_stat::kBilateralGridStatTapoutBase, kBilateralPlace), kBilateralSize,
          [&](Bytes bytes) { WriteBilateralGrid(planes, view.width, view.height, bytes); });
  }

  // Each cell of 16 x 16 pixels counts them in ten bins of lightness.
  static void WriteBilateralGrid(const std::vector<uint16_t>& planes, int width, int height, Bytes bytes) {
    constexpr int kCell = 16, kColumns = 16, kRows = 12, kBins = 10;
    // A cell has 32 counters, though ten are used, which makes 192 * 64 = 12288 bytes, the size of
    // the window. A count reaches 256 at most and fits.
    std::array<std::array<uint16_t, 32>, kColumns * kRows> cells = {};
    const int area = width * height;
    // Pixels beyond 256 x 192 have no cell and are left out.
    for (int y = 0; y < std::min(height, kRows * kCell); ++y) {
      for (int x = 0; x < std::min(width, kColumns * kCell); ++x) {
        const uint16_t* const red = &planes[y * width + x];
        // The other colours of a pixel lie one and two planes further on. Green counts twice. The
        // encoded value has 8 bits, so 128 falls into bin 1280 / 256 = 5 and 255 into bin 9, the
        // last.
        const int lightness = EncodeSrgbSample((red[0] + 2 * red[area] + red[2 * area]) / 4);
        ++cells[y / kCell * kColumns + x / kCell][lightness * kBins / 256];
      }
    }
    Store(bytes, 0, cells);
  }

  TileColorMatrix ReadColorMatrix() const {
    using namespace ccm;
    constexpr Field kEntries[] = {kCcmParamMatrixRR, kCcmParamMatrixRG, kCcmParamMatrixRB,
                                  kCcmParamMatrixGR, kCcmParamMatrixGG, kCcmParamMatrixGB,
                                  kCcmParamMatrixBR, kCcmParamMatrixBG, kCcmParamMatrixBB};
    constexpr Field kOffsets[] = {kCcmParamOffsetR, kCcmParamOffsetG, kCcmParamOffsetB};
    const GroupView group = set_[kCcm];
    TileColorMatrix matrix;
    // A disabled matrix returns the defaults of TileColorMatrix. Otherwise 2048 means 1 in the
    // entries, while the offsets are taken unscaled.
    if (!group(kCcmEnable)) return matrix;
    std::ranges::transform(kEntries, matrix.rows.begin(), [&](Field field) { return group(field) / 2048.0f; });
    std::ranges::transform(kOffsets, matrix.offsets.begin(), group);
    return matrix;
  }

  // The formats other than 4:2:0 and 4:2:2 get their luma alone.
  void WriteYuv(int i) {
    using namespace scaler;
    using namespace output_formatter;
    constexpr uint32_t kFormatters[] = {kOutputFormatter0, kOutputFormatter1, kOutputFormatter2};
    constexpr Field kBatchBases[] = {batch::kOutput0Base, batch::kOutput1Base, batch::kOutput2Base};
    constexpr int kYuv422 = 1, kYuv420 = 2;
    const GroupView group = set_[kScaler];
    if (!group(kInputScale, i)) return;
    const ScaledView view = MakeView(group(kYuvDownsample), group(kScaleSrcWidth), group(kScaleSrcHeight),
                                     {group(kYuvScalerCropLeft, i), group(kYuvScalerCropRight, i),
                                      group(kYuvScalerCropTop, i), group(kYuvScalerCropBottom, i)},
                                     group(kScaleDstWidth, i), group(kScaleDstHeight, i));
    const GroupView formatter = set_[kFormatters[i]];
    const int format = formatter(kOutputFormatterFormFormat);
    // A stride below the picture's width is raised to it, so that lines can't overlap. Chroma
    // needs an even number of bytes, two for every two pixels: a width of 101 gives 102.
    ScaledYuvPlanes planes = {.luma_stride = std::max(formatter(kImageOutStride, 0), view.width),
                              .chroma_stride = std::max(formatter(kImageOutStride, 1), view.width + 1 & ~1),
                              .chroma_row_shift = format == kYuv420};
    const TileColorMatrix matrix = ReadColorMatrix();
    const auto fill = [&](Bytes luma, Bytes chroma) {
      planes.luma = reinterpret_cast<uint8_t*>(luma.data());
      planes.chroma = reinterpret_cast<uint8_t*>(chroma.data());
      ForEachRowBand(8 * view.width, view.height,
                     [&](int first, int end) { ScaleYuvRows(view, matrix, first, end, planes); });
    };
    // Luma and chroma come out of the same pass, so the chroma window is mapped from within luma's
    // callback. If it can't be mapped, `fill` is not called and luma stays unwritten too. Formats
    // without chroma pass an empty window, which leaves a null pointer for its plane.
    Write(formatter, {kImageOutBase, kBatchBases[i]}, planes.luma_stride * view.height, [&](Bytes luma) {
      if (format != kYuv420 && format != kYuv422) return fill(luma, {});
      const uint32_t batch_offset = set_[kBatchModeBayerAddresses].Word(batch::kOutputP1Offset, i);
      // Rounded up for 4:2:0, where 101 lines need 51 of chroma; for 4:2:2 the shift is 0 and all
      // 101 remain.
      const int rows = (view.height + planes.chroma_row_shift) >> planes.chroma_row_shift;
      Write(formatter, {kImageOutBase, kBatchBases[i], batch_offset, 1}, planes.chroma_stride * rows,
            [&](Bytes chroma) { fill(luma, chroma); });
    });
  }

  // The pattern's pixels, line by line. The highest bit of a row is its leftmost pixel.
  void WriteSparsePd(int side, Field base, Field bitmap) {
    constexpr int kPatternSize = 32;
    constexpr size_t kLineAlignment = 16;  // samples
    const GroupView group = set_[kSparsePd];
    if (!group(sparse_pd::kSparsePdEnable)) return;
    // Starts with the 16 zero samples that make up the header.
    std::vector<uint16_t> samples(kShortHeaderSize / sizeof(uint16_t));
    const int offset_x = group(sparse_pd::kSparsePdOffsetX);
    for (int y = 0; y < height_; ++y) {
      const uint32_t bits = group.Word(bitmap, (y + group(sparse_pd::kSparsePdOffsetY)) % kPatternSize);
      for (int x = 0; bits != 0 && x < width_; ++x) {
        // The left shift brings the pixel's bit to the top and the right shift leaves it alone, as
        // 0 or 1. Samples come straight from the frame and are scaled, but not corrected.
        if (bits << (x + offset_x) % kPatternSize >> 31) samples.push_back(pixels_[y * width_ + x] * scale_);
      }
      // Pads the line with zeros. The header is 16 samples itself, so this aligns every line: 250
      // samples are filled up to 256, while a line without any adds nothing.
      samples.resize((samples.size() + kLineAlignment - 1) / kLineAlignment * kLineAlignment);
    }
    Write(group, InBatchBuffer(base, kSparsePdPlace + side * kSparsePdBatchSize), samples.size() * sizeof(uint16_t),
          [&](Bytes bytes) { std::memcpy(bytes.data(), samples.data(), bytes.size()); });
  }

  DeviceHost& host_;
  TileMemory& memory_;
  const ShadowSet& set_;
  const int batch_size_;
  const uint16_t* const pixels_;
  const int width_;
  const int height_;
  const float scale_;                              // of the pixels, to 15 bits
  std::array<std::optional<TileImage>, 2> tiles_;  // without and with lens shading
};

}  // namespace

// With just exposure after shading and white balance enabled this gives 4, 5, 1: the end of the
// frame comes last in spite of its low number.
std::vector<int> ListBayerInterrupts(const ShadowSet& set) {
  constexpr int kEndOfFrame = 1;
  std::vector<int> interrupts;
  for (const Statistic& statistic : kStatistics) {
    if (set[statistic.group](statistic.enable)) interrupts.insert(interrupts.end(), statistic.interrupts);
  }
  interrupts.push_back(kEndOfFrame);
  return interrupts;
}

std::vector<int> ListPdafInterrupts(const ShadowSet& set) {
  constexpr int kEarly = 14, kEndOfFrame = 15;
  // An early window of zero means that there is no early interrupt.
  if (set[kPdafStatsConfig](pdaf_stats::kPdafEarlyWindow) == 0) return {kEndOfFrame};
  return {kEarly, kEndOfFrame};
}

void MeasureBayerFrame(DeviceHost& host, const ShadowSet& set, int batch_size, const RawFrame* sensor_frame,
                       TileMemory& memory) {
  if (sensor_frame != nullptr) {
    // Less than two pixels either way hold no whole tile.
    if (sensor_frame->width < 2 || sensor_frame->height < 2) return;
    // The sensor frame's own size counts here, not the one in the registers. A factor of 32 takes
    // a sample of 1023 to 32736; the half used for memory takes 65535 to 32767, so both end up in
    // 15 bits.
    return BayerMeasurement(host, memory, set, batch_size, sensor_frame->pixels.data(), sensor_frame->width,
                            sensor_frame->height, 32)
        .Run();
  }
  const GroupView input = set[kFrameConfig];
  const int width = input(frame::kPicWidth);
  const int height = input(frame::kPicHeight);
  if (width < 2 || height < 2) return;
  // The samples are used in place, without a copy.
  const Bytes samples = host.Dma(input.Word(frame::kFrameInBase), sizeof(uint16_t) * width * height);
  if (samples.empty()) return;
  BayerMeasurement(host, memory, set, batch_size, reinterpret_cast<const uint16_t*>(samples.data()), width, height,
                   0.5f)
      .Run();
}

void MeasurePhase(DeviceHost& host, const ShadowSet& set, int batch_size, int disparity) {
  constexpr int kPeak = 4096, kSlope = 1024;
  // Indices into a cell of 64 values, 512 bytes: values start at 25 and the twelve numerators at
  // 28.
  constexpr size_t kFirstValue = 200 / sizeof(uint64_t), kFirstNumerator = 224 / sizeof(uint64_t), kDisparities = 12;
  const GroupView group = set[kPdafStatsConfig];
  if (!group(pdaf_stats::kPdafStatsEnable)) return;
  std::array<uint64_t, 64> cell = {};
  // Fills everything from the first value on; the numerators are then overwritten, so this has to
  // come before the loop.
  std::fill(cell.begin() + kFirstValue, cell.end(), kPeak);
  for (size_t i = 0; i < kDisparities; ++i) {
    // A triangle around the disparity: 4096 at it, 3072 one step away and 0 from four steps on.
    // With a range from -6 and a disparity of -2 the peak is at entry 4. A disparity far outside
    // the range leaves all twelve at zero.
    const int distance = std::abs(group(pdaf_stats::kPdafDisparityRangeStart) + static_cast<int>(i) - disparity);
    cell[kFirstNumerator + i] = std::max(kPeak - kSlope * distance, 0);
  }
  // Visits the first and the last slot: 0 and 3 for a batch of 4. The step is at least 1, as a
  // single frame would otherwise never leave the loop.
  for (int slot = 0; slot < batch_size; slot += std::max(batch_size - 1, 1)) {
    const uint32_t address = batch_size == 1
                                 ? group.Word(pdaf_stats::kPdafTapoutBase)
                                 : set[kBatchModePdafAddresses].Word(batch_mode_pdaf_addresses::kPdafOutputBase, slot);
    const Bytes bytes = host.Dma(address, kPdafSize);
    // The window holds exactly 1038 cells. One that can't be mapped is empty and ends the loop at
    // once.
    for (size_t offset = 0; offset < bytes.size(); offset += sizeof(cell)) Store(bytes, offset, cell);
  }
}

}  // namespace imaging_driver::z3aa
