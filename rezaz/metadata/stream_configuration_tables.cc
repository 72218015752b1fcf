/*
 * Builds the lists of streams, each a format, size, direction and shortest frame duration, that a
 * camera offers. The regular list grows in stages that append to one vector: raw, then processed,
 * then small RGB, with a common rule for the duration of the first two. The maximum-resolution and
 * reprocessing lists come from switches and fixed sizes of their own. The multi-resolution builder
 * searches finished lists, so those have to be built first and passed in.
 */
#include "rezaz/metadata/stream_configuration_tables.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum rezaz_api::StreamType;
using Configurations = std::vector<StreamConfiguration>;

// Not quite in order of area: 1920x1920 follows the smaller 2048x1536. CandidateSizes sorts, so a
// new size can go in anywhere, but it must not repeat one, as duplicates within the table are not
// removed.
constexpr Size kCommonSizes[] = {
    {4032, 3024}, {4000, 3000}, {4032, 2268}, {3840, 2160}, {4000, 2000}, {3264, 2448}, {3264, 1836}, {2560, 1920},
    {2688, 1512}, {2560, 1280}, {2048, 1536}, {1920, 1920}, {1920, 1440}, {1920, 1080}, {1920, 960},  {1792, 1008},
    {1600, 1200}, {1440, 1080}, {1344, 1008}, {1080, 1080}, {1280, 960},  {1280, 720},  {1024, 768},  {1024, 576},
    {800, 600},   {720, 480},   {640, 480},   {640, 360},   {352, 288},   {320, 240},   {176, 144},
};
// The front end pads rows to 32 bytes and the platform's buffers to 64, which is the same for these widths only.
constexpr Size kFrontEndYuvSizes[] = {{550, 310}, {640, 480}, {1024, 768}};
constexpr Size kMaximumResolutionPreviewSizes[] = {{1280, 960}, {1344, 1008}, {1792, 1008}, {1440, 1080}, {1920, 1080}};
constexpr Size k1080p = {1920, 1080};
constexpr Size k8k = {7680, 4320};
constexpr HalPixelFormat kProcessedFormats[] = {YCBCR_420_888, IMPLEMENTATION_DEFINED, BLOB};

constexpr float kWideAspectRatio = 16.0f / 9.0f;
// 16:9 is 1.778, so ratios from about 1.728 to 1.828 count as wide. 550x310 at 1.774 needs the
// tolerance, while 2:1 stays outside.
constexpr float kAspectRatioTolerance = 0.05f;

// Compares each side on its own, not the area: 3264x2448 has fewer pixels than 4032x2268 but is
// too high for it.
bool Fits(Size size, Size limit) { return size.width <= limit.width && size.height <= limit.height; }

std::vector<Size> CandidateSizes(const StreamConfigurationOptions& options) {
  std::vector<Size> sizes(std::begin(kCommonSizes), std::end(kCommonSizes));
  // One size is enough because the other two, 640x480 and 1024x768, are common sizes already.
  if (kEnableFrontEndYuvFrameworkOutput.Get()) sizes.push_back(kFrontEndYuvSizes[0]);
  if (options.add_7680x4320) sizes.push_back(k8k);
  std::ranges::sort(sizes, std::greater(), &Size::area);

  const auto maximum_size = options.add_maximum_size ? std::optional(options.maximum_size) : std::nullopt;
  // These come after the sort, so a size that is not in the list yet goes behind the smallest one.
  // The search also covers extras just added, so two equal extras give one entry.
  for (const std::optional<Size>& extra : {maximum_size, options.extra_size1, options.extra_size2}) {
    if (extra && !absl::c_linear_search(sizes, *extra)) sizes.push_back(*extra);
  }
  return sizes;
}

// One of the three conditions is enough to make a size slow, provided that use_slow_duration is
// set. Without a limit the maximum size takes its place, so the last condition adds nothing for
// sizes that fit the sensor. With a limit of 1800x1800, 1792x1008 stays fast and 1920x1080 is slow
// because of its width.
int64_t MinFrameDuration(const StreamConfigurationOptions& options, Size size) {
  const float aspect_ratio = static_cast<float>(size.width) / static_cast<float>(size.height);
  const bool is_demanding = std::abs(aspect_ratio - kWideAspectRatio) > kAspectRatioTolerance ||
                            size == options.maximum_size ||
                            !Fits(size, options.limit_size.value_or(options.maximum_size));
  return options.use_slow_duration && is_demanding ? options.slow_min_frame_duration : options.min_frame_duration;
}

void AddRawStreams(const StreamConfigurationOptions& options, Configurations& streams) {
  const Size largest = options.maximum_size;
  const int64_t duration = MinFrameDuration(options, largest);
  std::vector<HalPixelFormat> formats = {RAW10};
  // RAW16 shares the RAW10 sizes unless it has a list of its own. A list that is present but empty
  // therefore offers no RAW16 at all.
  if (!options.raw16_sizes) formats.push_back(RAW16);

  for (HalPixelFormat format : formats) streams.push_back({format, largest, kOutput, duration});
  if (options.add_private_input) {
    streams.push_back({IMPLEMENTATION_DEFINED, largest, kOutput, duration});
    streams.push_back({IMPLEMENTATION_DEFINED, largest, kInput, duration});
    // Has an effect only together with add_private_input.
    if (options.add_1080p_private_input) streams.push_back({IMPLEMENTATION_DEFINED, k1080p, kInput, duration});
  }
  if (options.add_raw12) streams.push_back({RAW12, largest, kOutput, duration});
  for (Size size : options.raw_sizes) {
    for (HalPixelFormat format : formats) streams.push_back({format, size, kOutput, MinFrameDuration(options, size)});
  }
  // These take the duration of the maximum size, whatever their own size is.
  for (Size size : options.raw16_sizes.value_or(std::vector<Size>()))
    streams.push_back({RAW16, size, kOutput, duration});
}

void AddProcessedStreams(const StreamConfigurationOptions& options, Configurations& streams) {
  for (Size size : CandidateSizes(options)) {
    if (!Fits(size, options.maximum_size)) continue;
    const int64_t duration = MinFrameDuration(options, size);
    for (HalPixelFormat format : kProcessedFormats) streams.push_back({format, size, kOutput, duration});
    if (options.add_p010) streams.push_back({YCBCR_P010, size, kOutput, duration});
  }
}

void AddSmallRgbStreams(const StreamConfigurationOptions& options, Configurations& streams) {
  // Integer division rounds down, so a width of 1099 gives 549 and rules out 550x310, while
  // 1100x620 just admits it.
  const Size half = {options.maximum_size.width / 2, options.maximum_size.height / 2};
  for (Size size : kFrontEndYuvSizes) {
    if (Fits(size, half)) streams.push_back({RGB_888, size, kOutput, options.min_frame_duration});
  }
}

// Of no area when there is none.
Size LargestSize(Span<const StreamConfiguration> streams, const MultiResolutionRequest& request) {
  Size largest;
  for (const StreamConfiguration& stream : streams) {
    const bool matches = stream.format == request.format && stream.direction == request.direction;
    // The strict comparison keeps the first of several sizes with the same area.
    if (matches && stream.size.area() > largest.area()) largest = stream.size;
  }
  return largest;
}

}  // namespace

Configurations BuildAvailableStreamConfigurations(const StreamConfigurationOptions& options) {
  Configurations streams;
  AddRawStreams(options, streams);
  AddProcessedStreams(options, streams);
  if (options.add_small_rgb) AddSmallRgbStreams(options, streams);
  return streams;
}

Configurations BuildMaximumResolutionStreamConfigurations(const MaximumResolutionOptions& options) {
  if (!options.enabled1 || !options.enabled2) return {};
  Configurations streams;
  const auto add = [&](HalPixelFormat format, Size size) {
    streams.push_back({format, size, kOutput, options.min_frame_duration});
  };
  add(RAW10, options.raw10_size);
  for (Size size : kMaximumResolutionPreviewSizes) {
    add(IMPLEMENTATION_DEFINED, size);
    add(YCBCR_420_888, size);
  }
  if (options.add_three_entries) {
    add(BLOB, {1920, 1440});
    add(YCBCR_420_888, {1024, 576});
    add(YCBCR_420_888, {640, 360});
  }
  if (options.second_raw10_size) add(RAW10, *options.second_raw10_size);
  return streams;
}

Configurations BuildReprocessingStreamConfigurations(const ReprocessingOptions& options) {
  const int64_t duration = options.use_second_duration ? options.min_frame_duration2 : options.min_frame_duration1;
  Configurations streams;
  if (options.add_7680x4320) {
    for (HalPixelFormat format : kProcessedFormats) streams.push_back({format, k8k, kOutput, duration});
  }
  if (options.add_raw_input) {
    streams.push_back({RAW10, options.maximum_size, kInput, duration});
    if (options.add_raw12) streams.push_back({RAW12, options.maximum_size, kInput, duration});
  }
  return streams;
}

Configurations BuildPhysicalMultiResolutionStreamConfigurations(Span<const StreamConfiguration> available,
                                                                Span<const StreamConfiguration> maximum_resolution,
                                                                Span<const MultiResolutionRequest> requests) {
  Configurations streams;
  for (const MultiResolutionRequest& request : requests) {
    const Size size = LargestSize(request.is_max_resolution ? maximum_resolution : available, request);
    if (size != Size()) {
      // The duration is not given and stays zero. Results keep the order of the requests, but a
      // request without a match leaves no gap, so positions in the two lists can differ.
      streams.push_back({request.format, size, request.direction});
      continue;
    }
    LOG(ERROR) << "Cannot find any stream configuration for physical multi-resolution streams, "
               << "format: " << static_cast<uint32_t>(request.format)
               << ", type: " << static_cast<uint32_t>(request.direction) << ", is_max_resolution"
               << request.is_max_resolution;
  }
  return streams;
}

Span<const Size> GetFrontEndYuvSizes() { return kFrontEndYuvSizes; }

}  // namespace rezaz
