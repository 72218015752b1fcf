// Small helpers of the nodes between the sensor and the first YUV image.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/csi_data_type.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// A sensor does not wait for these nodes.
inline constexpr SchedulingParams kFrontEndScheduling{.thread_config = {.priority = Priority::kHigh}};

bool IsFrontEndEventLogEnabled();

// Windows of all frames of a batch, and of its first only.
inline WindowParams WholeBatch(int32_t batch_size, bool asynchronous = false) {
  return {.size = batch_size, .skip = batch_size, .asynchronous = asynchronous};
}
inline WindowParams FirstOfBatch(int32_t batch_size, bool asynchronous = false) {
  return {.size = 1, .skip = batch_size, .asynchronous = asynchronous};
}

FrameTypePattern MakePowerModePattern();
FrameTypePattern MakeRawImageSetPattern(BufferTransport transport, rezaz_api::ExposureMode mode);

// RAW10 for a type that names no format.
HalPixelFormat GetRawPixelFormat(rezaz_api::CsiDataType type);

// The highest rate at which the mode can run, in whole frames per second.
inline uint32_t GetMaxFps(const rezaz_api::SensorModeInfo& mode) {
  return static_cast<uint32_t>(mode.frame_rate_range.max);
}

// False for a null request and for one that asks for no stream.
bool AreAllRequestedStreamsIn(const RequestPayload* request, const absl::flat_hash_set<int32_t>& stream_ids);

// What the run sends carries the multi-camera state of the request, where that has one.
void UseMulticamStateOfRequest(NodeRun& run, const InputPort& request);

SensorTarget GetSensorTarget(const SensorProperties& properties);

// What the sensor did for one exposure of a frame.
struct SensorExposure {
  Duration exposure_time;
  double analog_gain;
  double digital_gain;
  double isp_gain;
};
SensorExposure GetSensorExposure(const SensorProperties& properties, rezaz_api::ExposureMode mode, size_t exposure);

// Gives each exposure its own; null leaves them without. InvalidArgument when there are fewer than exposures.
template <typename ExposureInputs>
Status AddTuningPoints(const TuningPointSet* points, ExposureInputs& inputs) {
  if (points == nullptr) return OkStatus();
  if (points->size() < inputs.size()) {
    return InvalidArgumentErrorBuilder() << points->size() << " tuning points for " << inputs.size() << " exposures";
  }
  for (size_t exposure = 0; exposure < inputs.size(); ++exposure) {
    inputs[exposure].tuning_point = points->set().begin()[exposure];
  }
  return OkStatus();
}

// One mode of a request. InvalidArgument, with `missing` appended, when the settings lack it.
StatusOr<uint8_t> ReadModeByte(const CameraMetadata& settings, Tag<uint8_t> tag, std::string_view missing);

// Skips null entries.
void SignalImages(std::span<const std::shared_ptr<Image>> images, const Status& status);

// "cam_2_sensor_raw_output_frame_57", to which the caller adds the ending.
std::string MakeDumpName(const CameraId& camera, std::string_view stage, int64_t frame_number);

// Adds the images that are not null as "<name><ending>" or, `by_exposure`, as "<name>_short_exp<ending>".
void AddExposureDumps(const ExposureSetBase<std::shared_ptr<Image>>& images, std::string_view name,
                      std::string_view ending, bool by_exposure, CamDataDump& dump);

}  // namespace rezaz
