// Which formats and sizes a camera offers, derived from the size of its sensor and the switches of its product.
// Durations are in ns; no stream stalls.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

struct StreamConfigurationOptions {
  Size maximum_size;
  std::vector<Size> raw_sizes = {};                             // beside the maximum size
  std::optional<std::vector<Size>> raw16_sizes = std::nullopt;  // absent: those of RAW10
  int64_t min_frame_duration = 0;
  int64_t slow_min_frame_duration = 0;
  bool use_slow_duration = false;  // for the maximum size, sizes above the limit and all that are not 16:9
  std::optional<Size> limit_size = std::nullopt;
  std::optional<Size> extra_size1 = std::nullopt;
  std::optional<Size> extra_size2 = std::nullopt;
  bool add_p010 = false;
  bool add_7680x4320 = false;
  bool add_maximum_size = false;  // to the processed sizes
  bool add_raw12 = false;
  bool add_private_input = false;
  bool add_1080p_private_input = false;
  bool add_small_rgb = false;
};

// The raw streams, then the processed ones in every common size that fits, the largest first.
std::vector<StreamConfiguration> BuildAvailableStreamConfigurations(const StreamConfigurationOptions& options);

struct MaximumResolutionOptions {
  bool add_three_entries = false;  // a JPEG size and two small YUV sizes
  Size raw10_size;
  bool enabled1 = false;
  int64_t min_frame_duration = 0;
  bool enabled2 = false;
  std::optional<Size> second_raw10_size = std::nullopt;
};

// Empty unless both switches enable it.
std::vector<StreamConfiguration> BuildMaximumResolutionStreamConfigurations(const MaximumResolutionOptions& options);

struct ReprocessingOptions {
  Size maximum_size;
  int64_t min_frame_duration1 = 0;
  int64_t min_frame_duration2 = 0;
  bool use_second_duration = false;
  bool add_7680x4320 = false;
  bool add_raw_input = false;
  bool add_raw12 = false;
};

std::vector<StreamConfiguration> BuildReprocessingStreamConfigurations(const ReprocessingOptions& options);

struct MultiResolutionRequest {
  HalPixelFormat format{};
  rezaz_api::StreamType direction = rezaz_api::StreamType::kOutput;
  bool is_max_resolution = false;  // which of the two lists is searched
};

// The largest stream for each request, without durations. A request that nothing meets is logged and left out.
std::vector<StreamConfiguration> BuildPhysicalMultiResolutionStreamConfigurations(
    Span<const StreamConfiguration> available, Span<const StreamConfiguration> maximum_resolution,
    Span<const MultiResolutionRequest> requests);

// The small sizes in which the front end can deliver YUV.
Span<const Size> GetFrontEndYuvSizes();

}  // namespace rezaz
