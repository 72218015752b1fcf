/*
 * Picks the stream that stands for a request and works out its colour encoding. GetTuningStream
 * reduces the requested ids to a Coding, keeps the tunable outputs with the same Coding, and lets
 * FindCandidates and Largest decide among them. The ids do not limit the choice, so a stream that
 * was not requested can win. GetTuningStreamConfig then takes the stream's own colour space or the
 * default of its mode, and ToYuvColorSpace translates a colour space through two tables. The lists
 * hold pointers into the configuration, while the chosen stream is returned as a copy.
 */
#include "rezaz/utils/tuning/tuning_utils.h"

#include <algorithm>
#include <iterator>
#include <variant>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;
using rezaz_api::DynamicRangeProfile;
using rezaz_api::StreamMode;
using rezaz_api::StreamUseCase;
using Standard = ColorSpace::Standard;
using Transfer = ColorSpace::Transfer;
using Range = ColorSpace::Range;
using Yuv = YuvColorSpaceInfo;
using StreamList = absl::InlinedVector<const StreamInfo*, 8>;

// Revision 10 itself counts as new.
constexpr ChipRevision kFirstChipWithSrgbVideo{10};

bool IsOutput(const StreamInfo& stream) { return stream.stream_type == rezaz_api::StreamType::kOutput; }

// A stream can stand for a request only when both are coded alike.
struct Coding {
  bool hdr = false;
  bool jpeg_r = false;
  bool display_p3 = false;

  friend bool operator==(const Coding&, const Coding&) = default;
};

Coding CodingOf(const StreamInfo& stream) {
  // Null when the data space is a custom one such as JPEG_R, so a single stream is never both
  // JPEG_R and Display P3.
  const auto* const color_space = std::get_if<ColorSpace>(&stream.data_space);
  return {.hdr = stream.dynamic_range_profile != DynamicRangeProfile::kStandard,
          .jpeg_r = stream.data_space == DataSpace(rezaz_api::CustomDataSpace::kJpegR),
          .display_p3 = color_space != nullptr && color_space->standard == Standard::kDciP3};
}

// The first requested stream says whether the request is HDR.
Coding CodingOf(const GraphConfiguration& configuration, const GraphConfiguration::StreamIds& requested) {
  Coding coding;
  // Must come before std::ranges::min, which may not be given an empty range.
  if (requested.empty()) return coding;
  // The lowest id counts as the first and decides alone: if stream 0 is standard and stream 1 is
  // HLG10, a request for both is not HDR.
  coding.hdr = configuration.GetDynamicRangeProfile(std::ranges::min(requested)) != DynamicRangeProfile::kStandard;
  for (const int32_t id : requested) {
    const StreamInfo* const stream = configuration.FindStream(id);
    // Unknown ids and outputs that cannot be tuned add no flags, though one with the lowest id has
    // already decided hdr above. Input streams do count.
    if (stream == nullptr || (IsOutput(*stream) && !stream->is_tunable)) continue;
    coding.jpeg_r |= CodingOf(*stream).jpeg_r;
    coding.display_p3 |= CodingOf(*stream).display_p3;
  }
  return coding;
}

// In the order of their ids, so that the choice among equals does not change from frame to frame.
StreamList ListOutputs(const GraphConfiguration& configuration, bool tunable) {
  StreamList outputs;
  for (const auto& [id, stream] : configuration.streams()) {
    if (IsOutput(stream) && stream.is_tunable == tunable) outputs.push_back(&stream);
  }
  std::ranges::sort(outputs, {}, &StreamInfo::stream_id);
  return outputs;
}

// There must be one.
const StreamInfo& Largest(const StreamList& streams) {
  // max_element returns the first of several equals, which is the lowest id as long as the list
  // keeps the order of ListOutputs.
  return **std::ranges::max_element(streams, {}, [](const auto* stream) { return stream->width * stream->height; });
}

// Ranks streams by the tuning mode they would have under this intent and AF mode. An empty result
// means that none has a mode, and the caller then falls back on the coding alone.
StreamList FindCandidates(const StreamList& streams, std::optional<uint8_t> capture_intent,
                          std::optional<uint8_t> af_mode) {
  StreamList preferred;
  StreamList others;
  for (const StreamInfo* stream : streams) {
    const StatusOr<StreamMode> mode =
        GetStreamTuningMode(stream->use_case, stream->format, stream->usage, capture_intent, af_mode);
    if (!mode.ok()) continue;
    // The first recording stream ends the search whatever its size, and drops previews already
    // collected: a recorder 200 wide beats a stream 400 wide.
    if (*mode == StreamMode::kVideoRecording) return {stream};
    (*mode == StreamMode::kVideoPreview ? preferred : others).push_back(stream);
  }
  return preferred.empty() ? others : preferred;
}

// As for a session of RAW streams alone.
StatusOr<StreamInfo> FindUntunedStream(const GraphConfiguration& configuration, size_t requested_count) {
  LOG_EVERY_N_SEC(INFO, 1) << "Unable to get output streams. Number of requested streams: " << requested_count;
  if (configuration.streams().empty()) return NotFoundError("Graph has no steram configured.");
  // Only outputs that cannot be tuned are left to consider: by now no tunable output is coded like
  // the request, and none has the default use case.
  const StreamList outputs = ListOutputs(configuration, /*tunable=*/false);
  if (outputs.empty()) return NotFoundError("No valid streams found for tuning.");
  LOG_EVERY_N_SEC(INFO, 1) << "Using maximum output size raw stream from the graph.";
  return Largest(outputs);
}

struct YuvStandard {
  Standard standard;
  Yuv::Primaries primaries;
  Yuv::RgbToYuv rgb_to_yuv;
};
// The BT.601 variants share one encoding, with BT.709 primaries. Display P3 has its own primaries
// but uses the BT.709 matrix.
constexpr YuvStandard kYuvStandards[] = {
    {Standard::kBt709, Yuv::Primaries::kBt709, Yuv::RgbToYuv::kBt709},
    {Standard::kBt601_625, Yuv::Primaries::kBt709, Yuv::RgbToYuv::kBt601},
    {Standard::kBt601_625Unadjusted, Yuv::Primaries::kBt709, Yuv::RgbToYuv::kBt601},
    {Standard::kBt601_525, Yuv::Primaries::kBt709, Yuv::RgbToYuv::kBt601},
    {Standard::kBt601_525Unadjusted, Yuv::Primaries::kBt709, Yuv::RgbToYuv::kBt601},
    {Standard::kBt2020, Yuv::Primaries::kBt2020, Yuv::RgbToYuv::kBt2020},
    {Standard::kDciP3, Yuv::Primaries::kDisplayP3, Yuv::RgbToYuv::kBt709},
};

struct YuvTransfer {
  Transfer transfer;
  Yuv::TransferFunction function;
};
// A transfer without a row here, such as kSt2084, makes ToYuvColorSpace fail.
constexpr YuvTransfer kYuvTransfers[] = {
    {Transfer::kLinear, Yuv::TransferFunction::kIdentity}, {Transfer::kSrgb, Yuv::TransferFunction::kSrgb},
    {Transfer::kSmpte170M, Yuv::TransferFunction::kBt709}, {Transfer::kGamma2_2, Yuv::TransferFunction::kGamma2_2},
    {Transfer::kHlg, Yuv::TransferFunction::kHlg},
};

}  // namespace

StatusOr<StreamInfo> GetTuningStream(const GraphConfiguration& configuration,
                                     const GraphConfiguration::StreamIds& request_stream_ids,
                                     std::optional<uint8_t> capture_intent, std::optional<uint8_t> af_mode,
                                     std::optional<StreamUseCase> use_case) {
  const StreamList tunable = ListOutputs(configuration, /*tunable=*/true);
  // A given use case replaces the whole selection below: coding, intent and AF mode are not looked
  // at, and there is no fallback to another use case.
  if (use_case.has_value()) {
    if (StatusOr<StreamInfo> stream = GetLargestStreamForUseCase(tunable, *use_case); stream.ok()) return stream;
    return NotFoundError("No tunable output stream with use case " + ToString(*use_case) + " was found");
  }

  const Coding coding = CodingOf(configuration, request_stream_ids);
  // Since hdr comes from the lowest id, this happens when that stream is HDR and any requested
  // stream that counts is Display P3.
  if (coding.display_p3 && coding.hdr) {
    return InvalidArgumentError("Display-P3 and HDR in the same request is not supported");
  }
  StreamList alike;
  // Copying keeps the order by id, on which Largest relies for ties.
  std::ranges::copy_if(tunable, std::back_inserter(alike),
                       [&](const StreamInfo* stream) { return CodingOf(*stream) == coding; });
  const StreamList candidates = FindCandidates(alike, capture_intent, af_mode);
  if (!candidates.empty()) return Largest(candidates);

  // The intent fits no stream, as that of a preview and a photo's use case. The coding must fit all the same.
  if (!alike.empty()) return Largest(alike);
  // No tunable output is coded like the request, so from here on the coding is given up: an HDR
  // request can end with a standard stream.
  if (StatusOr<StreamInfo> stream = GetLargestStreamForUseCase(tunable, StreamUseCase::kDefault); stream.ok()) {
    return stream;
  }
  return FindUntunedStream(configuration, request_stream_ids.size());
}

StatusOr<StreamInfo> GetLargestStreamForUseCase(std::span<const StreamInfo* const> streams, StreamUseCase use_case) {
  StreamList matching;
  for (const StreamInfo* stream : streams) {
    // The span may come from any caller, so inputs are filtered out here. Among equals the first
    // in the span wins.
    if (IsOutput(*stream) && stream->use_case == use_case) matching.push_back(stream);
  }
  if (matching.empty()) return NotFoundError("No stream found for the use case: " + ToString(use_case));
  return Largest(matching);
}

TuningStreamConfig GetTuningStreamConfig(const StreamInfo& stream, StreamMode stream_mode) {
  // Has to come first: JPEG_R holds no ColorSpace and would otherwise get the default of the mode.
  // The profile is replaced as well, so a JPEG_R stream marked kStandard still yields HLG10.
  if (CodingOf(stream).jpeg_r)
    return {{Standard::kBt2020, Transfer::kHlg, Range::kLimited}, DynamicRangeProfile::kHlg10};
  const auto* const color_space = std::get_if<ColorSpace>(&stream.data_space);
  // A colour space named by the stream beats the mode: a Display P3 stream stays Display P3 even
  // when it records.
  return {color_space != nullptr ? *color_space : GetDefaultColorSpace(stream_mode, stream.dynamic_range_profile),
          stream.dynamic_range_profile};
}

ColorSpace GetDefaultColorSpace(StreamMode stream_mode, DynamicRangeProfile profile) {
  constexpr ColorSpace kStill = {Standard::kBt601_625, Transfer::kSrgb, Range::kFull};
  const bool new_chip = kChipRevision >= kFirstChipWithSrgbVideo;
  // Only HLG10 selects the HLG results. Any other profile, HDR or not, takes the standard ones.
  const bool hlg = profile == DynamicRangeProfile::kHlg10;
  switch (stream_mode) {
    case StreamMode::kStillPreview:
    case StreamMode::kVideoPreview:
      if (hlg) return {Standard::kBt2020, Transfer::kHlg, new_chip ? Range::kFull : Range::kLimited};
      return {Standard::kBt709, new_chip ? Transfer::kSrgb : Transfer::kGamma2_2, Range::kFull};
    case StreamMode::kStillSnapshot:
    case StreamMode::kVideoLiveshot: return hlg ? ColorSpace{Standard::kBt2020, Transfer::kHlg, Range::kFull} : kStill;
    case StreamMode::kVideoRecording:
    case StreamMode::kRawish:
      // HLG recording has limited range on every chip. Without HLG the revision changes transfer
      // and range together: limited sRGB from revision 10, full-range SMPTE 170M before.
      if (hlg) return {Standard::kBt2020, Transfer::kHlg, Range::kLimited};
      if (new_chip) return {Standard::kBt709, Transfer::kSrgb, Range::kLimited};
      return {Standard::kBt709, Transfer::kSmpte170M, Range::kFull};
    // Unlike the still modes above, this ignores the profile, so HLG10 gets the same result.
    case StreamMode::kProtected: return kStill;
  }
  // The switch has no default label, so this is reached only by a value that matches no enumerator
  // listed there.
  LOG(FATAL) << "Unexpected StreamMode value: " << static_cast<uint32_t>(stream_mode);
  return {};
}

StatusOr<YuvColorSpaceInfo> ToYuvColorSpace(const ColorSpace& color_space, DynamicRangeProfile profile,
                                            std::optional<StreamMode> stream_mode) {
  constexpr ColorSpace kJfif = {Standard::kBt601_625, Transfer::kSmpte170M, Range::kFull};
  // Looked up from the caller's colour space even when a mode is given, because the primaries come
  // from it. An unknown standard therefore fails in either case.
  const auto* const given = std::ranges::find(kYuvStandards, color_space.standard, &YuvStandard::standard);
  if (given == std::end(kYuvStandards)) {
    return InvalidArgumentError("Unsupported ColorSpace::Standard: " + ColorSpace::ToString(color_space.standard));
  }

  // Without a mode, this one combination is treated as a still. With a standard profile its
  // transfer thus becomes sRGB instead of BT.709, while matrix and range stay the same.
  if (!stream_mode.has_value() && color_space == kJfif) stream_mode = StreamMode::kStillSnapshot;
  // From here on the caller's transfer and range matter only if there is no mode.
  const ColorSpace effective = stream_mode.has_value() ? GetDefaultColorSpace(*stream_mode, profile) : color_space;
  const auto* const transfer = std::ranges::find(kYuvTransfers, effective.transfer, &YuvTransfer::transfer);
  if (transfer == std::end(kYuvTransfers)) {
    return InvalidArgumentError("Unexpected ColorSpace::Transfer::" + ColorSpace::ToString(effective.transfer));
  }
  // The second lookup is dereferenced unchecked. That holds because the effective standard is
  // either the one found above or a default, and the defaults use only BT.709, BT.2020 and BT.601
  // 625. A new default standard needs a row in kYuvStandards first.
  return YuvColorSpaceInfo{
      .primaries = given->primaries,
      .transfer_function = transfer->function,
      .rgb_to_yuv = std::ranges::find(kYuvStandards, effective.standard, &YuvStandard::standard)->rgb_to_yuv,
      .is_full_range = effective.range == Range::kFull};
}

}  // namespace rezaz
