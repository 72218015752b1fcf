#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "rezaz_hwl/zch.h"

namespace rezaz {

struct ZslFrame {
  size_t index;  // among the request's input buffers and their metadata
  int64_t timestamp;
  int64_t readout_timestamp;
};

// The newest of the request's input frames that was taken as the request asks: without flash, with the same exposure
// lock and within 5 % of the zoom. Nothing when there is none, or when the request may need the flash.
std::optional<ZslFrame> SelectZslFrame(const zch::CaptureRequest& request);

}  // namespace rezaz
