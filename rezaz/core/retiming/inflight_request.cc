#include "rezaz/core/retiming/inflight_request.h"

#include <algorithm>
#include <string_view>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using Stage = ResponseState::Stage;

bool IsSending(const ResponseState& state) { return state.stage == Stage::kSending; }
bool IsUndecided(const ResponseState& state) { return !state.IsDecided(); }
bool IsOutstanding(const ResponseState& state) { return state.stage != Stage::kSent; }
bool HasFailed(const ResponseState& state) { return state.HasFailed(); }
bool WasSentAsError(const ResponseState& state) { return state.stage == Stage::kSent && state.HasFailed(); }

ResponseError ErrorIf(bool failed, ResponseError error) { return failed ? error : ResponseError::kNone; }

int32_t SizeOf(const std::shared_ptr<const CameraMetadata>& metadata) {
  return metadata != nullptr ? static_cast<int32_t>(metadata->GetDataSize()) : 0;
}

std::ostream& operator<<(std::ostream& out, const ResponseState& state) {
  const char* const outcome = state.HasFailed() ? "error" : "ok";
  switch (state.stage) {
    case Stage::kNotReceived: return out << "not Received";
    case Stage::kReceived:
      return out << (state.HasFailed() ? "received frame drop" : "received frame, is done, not drop");
    case Stage::kSending: return out << "sending to framework as: " << outcome << ", not completely sent yet";
    case Stage::kSent: return out << "sent to framework as: " << outcome;
  }
  return out;
}

}  // namespace

InflightRequest::InflightRequest(RequestPayload request, int64_t frame_number, bool has_early_metadata,
                                 const absl::flat_hash_set<int32_t>& image_streams)
    : request_(std::move(request)), frame_number_(frame_number), has_early_metadata_(has_early_metadata) {
  metadata_sizes.settings = SizeOf(request_.request_metadata());
  for (const int32_t stream_id : request_.requested_output_streams()) {
    if (image_streams.contains(stream_id)) images_.emplace_back(stream_id, ResponseState());
  }
  std::ranges::sort(images_, {}, [](const auto& image) { return image.first; });
}

void InflightRequest::AcceptShutter(std::optional<ShutterInfo> shutter, std::deque<ShutterResponse>& out,
                                    std::deque<ImageResponse>& images_out) {
  DecideShutter(std::move(shutter), out);
  for (auto& [stream_id, image] : std::exchange(waiting_images_, {})) {
    AcceptImage(stream_id, std::move(image), images_out);
  }
}

void InflightRequest::DecideShutter(std::optional<ShutterInfo> shutter, std::deque<ShutterResponse>& out) {
  const bool lost = flushed_ || !shutter.has_value();
  if (!lost && !early_.HasFailed() && !final_.HasFailed()) {
    shutter_ = {Stage::kSending};
    out.push_back({&shutter_, request_.request_id(), *std::move(shutter)});
    return;
  }
  // The error of the metadata ends the request. Only when that went out whole does the session have to hear of this.
  const bool report = lost && final_.IsDecided() && !final_.HasFailed();
  shutter_ = {report ? Stage::kSending : Stage::kSent, ResponseError::kShutter};
  if (report) out.push_back({&shutter_, request_.request_id(), ShutterInfo()});
}

void InflightRequest::AcceptEarlyMetadata(std::shared_ptr<const CameraMetadata> metadata,
                                          std::deque<MetadataResponse>& out) {
  if (flushed_) metadata = nullptr;
  metadata_sizes.early_metadata = SizeOf(metadata);
  early_ = {Stage::kSending, ErrorIf(metadata == nullptr, ResponseError::kEarlyMetadata)};
  out.push_back({&early_, request_.request_id(), /*partial_result=*/1, std::move(metadata)});
  if (final_.stage == Stage::kReceived) DecideFinalMetadata(out);
}

void InflightRequest::AcceptFinalMetadata(std::shared_ptr<const CameraMetadata> metadata,
                                          std::deque<MetadataResponse>& out) {
  final_ = {Stage::kReceived, ErrorIf(metadata == nullptr, ResponseError::kFinalMetadata)};
  final_metadata_ = std::move(metadata);
  if (!has_early_metadata_ || early_.IsDecided()) DecideFinalMetadata(out);
}

void InflightRequest::DecideFinalMetadata(std::deque<MetadataResponse>& out) {
  std::shared_ptr<const CameraMetadata> metadata = std::move(final_metadata_);
  if (flushed_ || shutter_.HasFailed() || early_.HasFailed()) metadata = nullptr;
  if (metadata != nullptr && !request_.requested_output_streams().empty() &&
      metadata->GetEntryData<int64_t>(ANDROID_SENSOR_TIMESTAMP).empty()) {
    constexpr std::string_view kText = "No timestamp found in metadata, dropping";
    if (requested_power_mode == PowerMode::kStandby) {
      LOG(INFO) << kText;  // the sensor may have stopped before its frame
    } else {
      LOG(WARNING) << kText;
    }
    metadata = nullptr;
  }
  metadata_sizes.final_metadata = SizeOf(metadata);
  final_ = {Stage::kSending, ErrorIf(metadata == nullptr, ResponseError::kFinalMetadata)};
  if (!has_early_metadata_) early_ = {Stage::kSent, final_.error};
  out.push_back({&final_, request_.request_id(), has_early_metadata_ ? 2u : 1u, std::move(metadata)});
}

void InflightRequest::AcceptImage(int32_t stream_id, std::optional<FilledImage> image, std::deque<ImageResponse>& out) {
  const auto it = std::ranges::find(images_, stream_id, [](const auto& entry) { return entry.first; });
  if (it == images_.end()) return;  // not asked for
  if (IsReportedAsLost()) image.reset();
  if (image.has_value() && !shutter_.IsDecided()) {
    // A flush may still take the shutter, and a lost request has no pictures.
    it->second.stage = Stage::kReceived;
    waiting_images_.emplace_back(stream_id, *std::move(image));
    return;
  }
  it->second = {Stage::kSending, ErrorIf(!image.has_value(), ResponseError::kImage)};
  out.push_back({&it->second, request_.request_id(), frame_number_, stream_id, std::move(image)});
}

// Without a good shutter a request is lost as a whole. These are the cases in which there was none or will be none.
bool InflightRequest::IsReportedAsLost() const {
  if (shutter_.IsDecided()) return shutter_.HasFailed();
  return flushed_ || early_.HasFailed() || final_.HasFailed();
}

template <typename Predicate>
bool InflightRequest::AnyMetadataState(Predicate predicate) const {
  return predicate(final_) || predicate(early_) || predicate(shutter_);
}

template <typename Predicate>
bool InflightRequest::AnyImageState(Predicate predicate) const {
  return std::ranges::any_of(images_, [&](const auto& image) { return predicate(image.second); });
}

bool InflightRequest::HasResponsesBeingSent() const { return AnyMetadataState(IsSending) || AnyImageState(IsSending); }

bool InflightRequest::IsAnswered() const { return !AnyMetadataState(IsUndecided) && !AnyImageState(IsUndecided); }

bool InflightRequest::IsComplete() const { return !AnyMetadataState(IsOutstanding) && !AnyImageState(IsOutstanding); }

bool InflightRequest::HadError() const { return AnyMetadataState(HasFailed) || AnyImageState(HasFailed); }

ResponseError InflightRequest::GetErrorType(const absl::flat_hash_set<int32_t>& tolerated_streams) const {
  if (!HadError()) return ResponseError::kNone;
  if (flushed_) return ResponseError::kFlushed;
  if (request_.requested_output_streams().empty()) return ResponseError::kNone;
  // Nobody awaits a picture of a sensor that is sent to rest.
  if (requested_power_mode == PowerMode::kStandby) return ResponseError::kFlushed;
  for (const ResponseState* state : {&final_, &early_, &shutter_}) {
    if (state->HasFailed()) return state->error;
  }
  const auto counts = [&](const auto& image) {
    return image.second.HasFailed() && !tolerated_streams.contains(image.first);
  };
  return ErrorIf(std::ranges::any_of(images_, counts), ResponseError::kImage);
}

void InflightRequest::DumpMetadataStates(std::ostream& out) const {
  out << " Framework request id: " << request_.request_id() << "\n";
  out << " - Early Metadata : " << early_ << "\n";
  out << " - Metadata : " << final_ << "\n";
  out << " - Shutter : " << shutter_ << "\n";
  DumpSummary(AnyMetadataState(WasSentAsError), out);
}

void InflightRequest::DumpImageStates(std::ostream& out) const {
  out << " Framework request id: " << request_.request_id() << "\n";
  for (const auto& [stream_id, state] : images_) out << " - Image stream id " << stream_id << " : " << state << "\n";
  DumpSummary(AnyImageState(WasSentAsError), out);
}

void InflightRequest::DumpSummary(bool errors_reported, std::ostream& out) const {
  out << " Any errors reported to framework: " << (errors_reported ? "yes" : "no") << "\n";
  out << " Flushed: " << (flushed_ ? "yes" : "no") << "\n";
}

}  // namespace rezaz
