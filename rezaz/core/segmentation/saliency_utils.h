// Finishes the saliency data that a segmentation model has drawn.
#pragma once

#include <cstdint>
#include <span>

#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/status/status.h"
#include "rezaz/fabric/frame/frame.h"

namespace rezaz {

// Gives the data the start of exposure of its frame. Without one (null, dropped or failed) it stays as it is. The
// notification must be stamped.
Status SetSaliencyTimestampFromShutter(const Frame* shutter, SaliencyData& data);

// Makes the two small maps of the full ones.
Status FillSimplifiedSaliencyMaps(SaliencyData& data);

// Resamples a map of bytes by nearest neighbour and packs it, row after row without a gap and from the low bits on. Of
// 2, 4 or 8 bits an element keeps its top ones; a single bit says that it is at least 153 of 255.
Status SimplifyMap(std::span<const uint8_t> source, Size source_size, Size target_size, uint8_t bits_per_element,
                   std::span<uint8_t> target);

}  // namespace rezaz
