// What the simulated statistics engine writes to memory for one valid frame, as its shadow set asks.
//
// Of the corrections it applies black level, digital gain and lens shading; the shading statistics and the exposure
// grid before shading see only the first two. The scaled images have the white-balance gains, and YUV also the colour
// matrix, the sRGB curve and BT.601. All other groups and tables are only stored.
#pragma once

#include <array>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/z3aa/shadow_set.h"
#include "platform/imaging_driver/row_loops/statistics_rows.h"

namespace imaging_driver::z3aa {

// Within the context, in the order in which they follow the start.
std::vector<int> ListBayerInterrupts(const ShadowSet& set);
std::vector<int> ListPdafInterrupts(const ShadowSet& set);

// Kept from frame to frame: for the tiles with all corrections, and for the fewer ones from before lens shading.
using TileMemory = std::array<std::vector<Tile>, 2>;

// From jobs of the engine's thread. A batch's results go to its first and its last slot. Without a frame, 16-bit
// samples are read from memory.
void MeasureBayerFrame(DeviceHost& host, const ShadowSet& set, int batch_size, const RawFrame* frame,
                       TileMemory& memory);
// Every cell has a peak at that disparity.
void MeasurePhase(DeviceHost& host, const ShadowSet& set, int batch_size, int disparity);

}  // namespace imaging_driver::z3aa
