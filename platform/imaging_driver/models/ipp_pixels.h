// What the pre-processor's registers do to a frame.
#pragma once

#include <array>
#include <cstdint>

#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/row_loops/raw_rows.h"

namespace imaging_driver {

// One set of the shading tables, as its two ports were written: Gb and Gr in the first, B and R in the second.
using ShadingTables = std::array<std::array<uint32_t, kShadingColumns * kShadingRows>, 2>;

// Black level, shading and white balance; the result has 14 bits. The other blocks change no pixel.
RawFramePtr CorrectRawFrame(const RawFrame& frame, const RegisterBank& registers, const ShadingTables& shading);

bool WritesPyramid(const RegisterBank& registers);

// Stores the levels 2 to 5 of the corrected frame's luma, and an alias map of zeros, at the addresses for that frame
// of the batch. From a job of the pre-processor's engine thread.
void StorePyramid(DeviceHost& host, const RawFrame& corrected, const RegisterBank& registers, int frame_in_batch);

}  // namespace imaging_driver
