#include "rezaz/core/fe/common_fe.h"

#include "absl/algorithm/container.h"
#include "fmt/format.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

bool IsFrontEndEventLogEnabled() { return kEnableFrontEndEventLog.Get(); }

FrameTypePattern MakePowerModePattern() { return FrameTypePattern::ForControlType(DpmFrame::control_type_id()); }

FrameTypePattern MakeRawImageSetPattern(BufferTransport transport, rezaz_api::ExposureMode mode) {
  return FrameTypePattern::ForImageSet(mode).AddTransport(transport);
}

HalPixelFormat GetRawPixelFormat(rezaz_api::CsiDataType type) {
  return CsiDataTypeToHalPixelFormat(type).value_or(HalPixelFormat::RAW10);
}

bool AreAllRequestedStreamsIn(const RequestPayload* request, const absl::flat_hash_set<int32_t>& stream_ids) {
  return request != nullptr && !request->requested_output_streams().empty() &&
         absl::c_all_of(request->requested_output_streams(), [&](int32_t id) { return stream_ids.contains(id); });
}

void UseMulticamStateOfRequest(NodeRun& run, const InputPort& request) {
  const RequestPayload* const payload = run.Get<RequestPayload>(request);
  if (payload == nullptr || payload->request_metadata() == nullptr ||
      !payload->request_metadata()->Exists(rezaz_vendor_tags::kMulticamState)) {
    return;
  }
  if (auto state = ExtractMulticamStateFromRequestFrame(*run.GetFrame(request)); state.ok()) {
    run.SetMulticamState(*std::move(state));
  }
}

SensorTarget GetSensorTarget(const SensorProperties& properties) {
  return {properties.sensor_frame_count, properties.frame_duration, properties.settings_time_ns};
}

SensorExposure GetSensorExposure(const SensorProperties& p, rezaz_api::ExposureMode mode, size_t exposure) {
  if (exposure == 0) return {p.exposure_time, p.analog_gain, p.digital_gain, p.isp_gain};
  if (exposure + 1 < GetExposureCount(mode)) {
    return {p.mid_exposure_time, p.mid_analog_gain, p.mid_digital_gain, p.mid_isp_gain};
  }
  return {p.long_exposure_time, p.long_analog_gain, p.long_digital_gain, p.long_isp_gain};
}

StatusOr<uint8_t> ReadModeByte(const CameraMetadata& settings, Tag<uint8_t> tag, std::string_view missing) {
  ASSIGN_OR_RETURN(const auto values, GetMetadataEntryValue<uint8_t>(tag, settings), missing);
  return values[0];
}

void SignalImages(std::span<const std::shared_ptr<Image>> images, const Status& status) {
  for (const std::shared_ptr<Image>& image : images) {
    if (image != nullptr) image->SignalFences(status);
  }
}

std::string MakeDumpName(const CameraId& camera, std::string_view stage, int64_t frame_number) {
  return fmt::format("cam_{}_{}_frame_{}", camera.GetVorivuCameraHalIdDeprecated(), stage, frame_number);
}

void AddExposureDumps(const ExposureSetBase<std::shared_ptr<Image>>& images, std::string_view name,
                      std::string_view ending, bool by_exposure, CamDataDump& dump) {
  for (const auto& named : images.GetNamedExposures()) {
    if (*named.exposure == nullptr) continue;
    dump.image_dumps.push_back(
        {by_exposure ? fmt::format("{}_{}_exp{}", name, named.name, ending) : fmt::format("{}{}", name, ending),
         *named.exposure, /*detailed_name=*/true});
  }
}

}  // namespace rezaz
