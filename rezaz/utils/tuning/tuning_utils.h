// A frame is tuned for one output stream of its request. These functions choose that stream and its colour space.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/status/status.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {

// Of the tunable outputs that are coded like the requested ones: one that records, else the largest video preview, else
// the largest; without any, the largest other output. With `use_case`, the largest tunable output that has it. Among
// equals the lowest id wins. NotFound without a stream; InvalidArgument for a request of both Display P3 and HDR.
StatusOr<StreamInfo> GetTuningStream(const GraphConfiguration& configuration,
                                     const GraphConfiguration::StreamIds& request_stream_ids,
                                     std::optional<uint8_t> capture_intent, std::optional<uint8_t> af_mode,
                                     std::optional<rezaz_api::StreamUseCase> use_case = std::nullopt);

// Of the outputs among `streams`.
StatusOr<StreamInfo> GetLargestStreamForUseCase(std::span<const StreamInfo* const> streams,
                                                rezaz_api::StreamUseCase use_case);

struct TuningStreamConfig {
  rezaz_api::ColorSpace color_space;
  rezaz_api::DynamicRangeProfile dynamic_range_profile = rezaz_api::DynamicRangeProfile::kStandard;

  friend bool operator==(const TuningStreamConfig&, const TuningStreamConfig&) = default;
};

TuningStreamConfig GetTuningStreamConfig(const StreamInfo& stream, rezaz_api::StreamMode stream_mode);

// For a stream that names none. Depends on the chip's revision.
rezaz_api::ColorSpace GetDefaultColorSpace(rezaz_api::StreamMode stream_mode, rezaz_api::DynamicRangeProfile profile);

// Each enumerator is one less than that of the message zeruzeve.YuvColorSpace.
struct YuvColorSpaceInfo {
  enum class Primaries : uint32_t { kBt709, kDisplayP3, kBt2020 };
  enum class TransferFunction : uint32_t { kIdentity, kBt709, kGamma2_2, kSrgb, kHlg };
  enum class RgbToYuv : uint32_t { kBt601, kBt709, kBt2020 };

  Primaries primaries = Primaries::kBt709;
  TransferFunction transfer_function = TransferFunction::kIdentity;
  RgbToYuv rgb_to_yuv = RgbToYuv::kBt601;
  bool is_full_range = false;

  friend bool operator==(const YuvColorSpaceInfo&, const YuvColorSpaceInfo&) = default;
};

// With a stream mode only the primaries are those of `color_space`, and the rest is the mode's default. InvalidArgument
// for a standard or a transfer that the pipeline cannot make.
StatusOr<YuvColorSpaceInfo> ToYuvColorSpace(const rezaz_api::ColorSpace& color_space,
                                            rezaz_api::DynamicRangeProfile profile,
                                            std::optional<rezaz_api::StreamMode> stream_mode = std::nullopt);

}  // namespace rezaz
