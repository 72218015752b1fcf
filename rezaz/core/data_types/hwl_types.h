// The records and observers that pass between the hardware layer (rezaz_hwl/) and the provider,
// device and session managers.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "platform/camera_framework/hal_types.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/image/data_space.h"
#include "rezaz/api/image/image_format.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/camera_sensor.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

using android::vorivu_camera_hal::StreamGroupState;

enum class ThrottlingSeverity : uint32_t {
  kNone = 0,
  kLight,
  kModerate,
  kSevere,
  kCritical,
  kEmergency,
  kShutdown,
};

// What the thermal service last said of the phone's skin.
struct ThermalThrottlingState {
  ThrottlingSeverity severity = ThrottlingSeverity::kNone;
  float temperature = 0;  // degrees Celsius
  Time update_time;
};

enum class RezazTorchModeStatus : uint32_t {
  kNotAvailable = 0,
  kAvailableOff = 1,
  kAvailableOn = 2,
};

// One stream that the framework configured, in the program's own vocabulary.
struct HwlStreamInfo {
  int32_t stream_id = -1;
  uint32_t physical_camera_id = 0;
  rezaz_api::StreamType stream_type{};
  rezaz_api::StreamUseCase use_case{};
  uint64_t usage = 0;       // the base library's usage bits
  HalPixelFormat format{};  // the session manager replaces the implementation-defined one
  bool is_implementation_defined_format = false;
  uint32_t rotation = 0;
  int32_t width = 0;
  int32_t height = 0;
  DataSpace data_space{};
  bool is_framework_physical_stream = false;
  rezaz_api::DynamicRangeProfile dynamic_range_profile{};
  bool intended_for_max_resolution_mode = false;
  int32_t group_id = -1;  // below 0: in no stream group
  // Several streams of its group may deliver for one frame. Elsewhere called concurrent_multi_resolution.
  bool framework_stream_flag = false;
};

// The session manager's answer to a stream: how its buffers have to be made.
struct HalStreamInfo {
  int32_t id = -1;
  int32_t max_buffers = 0;
  DataSpace override_data_space{};
  uint64_t producer_usage = 0;
  uint64_t consumer_usage = 0;
  HalPixelFormat override_format{};
};

// One capture request, without its buffers.
struct CaptureRequestRecord {
  uint32_t frame_number = 0;
  uint32_t camera_id = 0;
  std::shared_ptr<const CameraMetadata> settings;
  absl::flat_hash_set<int32_t> output_stream_ids;
  absl::flat_hash_set<int32_t> input_stream_ids;
  ThermalThrottlingState throttling_state;
  absl::flat_hash_set<int32_t> removed_buffer_fds;  // of buffers that the framework has freed
  absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>> physical_settings;
};

// Hears of cameras that come and go. Implemented by `CameraProviderHwlImpl`.
class DeviceStatusObserver {
 public:
  virtual ~DeviceStatusObserver() = default;

  virtual void OnDeviceStatusChanged(uint32_t camera_id, rezaz_api::CameraDeviceStatus status) = 0;
  virtual void OnPhysicalDeviceStatusChanged(uint32_t logical_camera_id, uint32_t physical_camera_id,
                                             rezaz_api::CameraDeviceStatus status) = 0;
};

// Implemented by `CameraDeviceHwlImpl`.
class TorchStatusObserver {
 public:
  virtual ~TorchStatusObserver() = default;

  // 0 or a negative errno value.
  virtual int32_t OnTorchStatusChanged(RezazTorchModeStatus status) = 0;
};

// Hears what the graph produces for each request. Implemented by `FrameworkReporter` and called from graph threads.
class FrameDoneObserver {
 public:
  virtual ~FrameDoneObserver() = default;

  // Nanoseconds of the boot clock; both 0 for a dropped frame.
  virtual Status OnShutterNotify(uint32_t frame_number, uint32_t camera_id, int64_t soe_timestamp,
                                 int64_t readout_timestamp, const std::vector<StreamGroupState>& stream_groups) = 0;

  // The final part carries the camera's partial result count.
  virtual Status OnMetadataFrameDone(
      bool is_dropped, uint32_t frame_number, uint32_t camera_id, std::shared_ptr<const CameraMetadata> metadata,
      uint32_t partial_result,
      const absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>>& physical_metadata) = 0;

  // `buffer_metadata` is kept with the buffer, for its consumer.
  virtual Status OnImageFrameDone(bool is_dropped, uint32_t frame_number, int32_t stream_id, std::vector<int32_t> fds,
                                  std::optional<int64_t> buffer_metadata) = 0;

  // Names the streams of each group that produce an image for the frame.
  virtual void OnOverridePendingBuffer(uint32_t frame_number, uint32_t camera_id,
                                       const std::vector<StreamGroupState>& stream_groups,
                                       bool return_unused_buffers) = 0;
};

}  // namespace rezaz
