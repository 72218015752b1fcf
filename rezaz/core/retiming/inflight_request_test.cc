#include "rezaz/core/retiming/inflight_request.h"

#include <gtest/gtest.h>

#include <string_view>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using enum ResponseError;

constexpr int32_t kYuvStream = 0;
constexpr int32_t kToleratedStream = 1;
constexpr int32_t kForeignStream = 2;

std::shared_ptr<const CameraMetadata> MakeMetadata(bool with_timestamp) {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  if (with_timestamp) UpdateMetadataOrDie(ANDROID_SENSOR_TIMESTAMP, int64_t{1}, metadata.get());
  return metadata;
}

// A letter stands for a response: Shutter, Early and Final metadata, the images Y and R. Capitals are good, small ones
// lost. Arriving, N is final metadata without a timestamp, and ! a flush.
std::string Play(InflightRequest& request, std::string_view arrivals, bool has_early_metadata) {
  std::deque<ShutterResponse> shutters;
  std::deque<MetadataResponse> metadata;
  std::deque<ImageResponse> images;
  std::string sent;
  const auto send = [&](auto& queue, auto letter_of) {
    for (const auto& response : std::exchange(queue, {})) {
      sent += letter_of(response);
      response.state->stage = ResponseState::Stage::kSent;
    }
  };
  for (const char& arrival : arrivals) {
    EXPECT_FALSE(request.IsComplete());
    const bool good = std::isupper(arrival);
    const auto image = good ? std::optional(FilledImage()) : std::nullopt;
    switch (std::toupper(arrival)) {
      case 'S': request.AcceptShutter(good ? std::optional(ShutterInfo{1, 2}) : std::nullopt, shutters, images); break;
      case 'E': request.AcceptEarlyMetadata(good ? MakeMetadata(false) : nullptr, metadata); break;
      case 'F': request.AcceptFinalMetadata(good ? MakeMetadata(true) : nullptr, metadata); break;
      case 'N': request.AcceptFinalMetadata(MakeMetadata(false), metadata); break;
      case 'Y': request.AcceptImage(kYuvStream, image, images); break;
      case 'R': request.AcceptImage(kToleratedStream, image, images); break;
      default: request.MarkFlushed();
    }
    EXPECT_EQ(request.IsAnswered(), &arrival == &arrivals.back()) << "also while the last response is on its way";
    send(shutters, [](const ShutterResponse& r) { return r.shutter.IsDrop() ? 's' : 'S'; });
    send(images, [](const ImageResponse& r) { return (r.image ? "YR" : "yr")[r.stream_id]; });
    send(metadata,
         [&](const MetadataResponse& r) { return (r.metadata ? "EF" : "ef")[r.partial_result - has_early_metadata]; });
  }
  EXPECT_TRUE(request.IsComplete());
  return sent;
}

TEST(InflightRequestTest, DecidesEachResponseOnce) {
  const struct {
    const char* what;
    absl::flat_hash_set<int32_t> streams;
    std::string_view arrivals;
    const char* sent;
    ResponseError error;
  } cases[] = {
      {"in order", {kYuvStream}, "SEFY", "SEFY", kNone},
      {"final waits for early", {kYuvStream}, "FSEY", "SEFY", kNone},
      {"a picture waits for the shutter", {kYuvStream, kToleratedStream}, "YrSEF", "rSYEF", kNone},
      {"no partial results", {kYuvStream}, "FSY", "FSY", kNone},
      {"an image that was not asked for", {kYuvStream}, "RSFY", "SFY", kNone},
      {"a stream of another node", {kForeignStream}, "SF", "SF", kNone},

      {"shutter lost first", {kYuvStream}, "sEFY", "Efy", kFinalMetadata},
      {"shutter lost last", {kYuvStream}, "EFsY", "EFsy", kShutter},
      {"shutter lost after the picture", {kYuvStream}, "YsEF", "yEf", kFinalMetadata},
      {"early lost", {kYuvStream}, "SeFY", "SefY", kFinalMetadata},
      {"early lost before the shutter", {kYuvStream}, "eSFY", "efy", kFinalMetadata},
      {"lost final still waits", {kYuvStream}, "fSEY", "Efy", kFinalMetadata},
      {"no timestamp", {kYuvStream}, "SNY", "SfY", kFinalMetadata},
      {"no timestamp, no images", {}, "SN", "SF", kNone},
      {"no images, no frame drop", {}, "Sf", "Sf", kNone},

      {"image lost", {kYuvStream, kToleratedStream}, "SFyr", "SFyr", kImage},
      {"tolerated image lost", {kYuvStream, kToleratedStream}, "SFYr", "SFYr", kNone},

      {"flushed at once", {kYuvStream}, "!SEFy", "efy", kFlushed},
      {"flushed while final waits", {kYuvStream}, "SF!EY", "SefY", kFlushed},
      {"flushed before the shutter", {kYuvStream}, "EF!SY", "EFsy", kFlushed},
      {"flushed before the shutter, though the picture gets done", {kYuvStream}, "!SYEF", "yef", kFlushed},
      {"flushed between the picture and the shutter", {kYuvStream}, "EFY!S", "EFsy", kFlushed},
      {"flushed too late to matter", {kYuvStream}, "SF!Y", "SFY", kNone},
  };
  for (const auto& [what, streams, arrivals, sent, error] : cases) {
    SCOPED_TRACE(what);
    const bool has_early_metadata = arrivals.find_first_of("Ee") != std::string_view::npos;
    const auto param = std::make_shared<GraphRequestParam>(GraphRequestParam{.requested_output_streams = streams});
    InflightRequest request(RequestPayload(param), 0, has_early_metadata, {kYuvStream, kToleratedStream});
    EXPECT_EQ(Play(request, arrivals, has_early_metadata), sent);
    EXPECT_EQ(request.GetErrorType({kToleratedStream}), error);
    request.requested_power_mode = PowerMode::kStandby;
    EXPECT_EQ(request.GetErrorType({}), request.HadError() && !streams.empty() ? kFlushed : kNone) << "in standby";
  }
}

}  // namespace
}  // namespace rezaz
