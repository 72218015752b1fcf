// The records that pass between the framework and the camera library: streams, requests, results
// and messages.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "platform/android/graphics.h"
#include "platform/camera_framework/hal_camera_metadata.h"

namespace android::vorivu_camera_hal {

// The reverse of `rezaz_api::StreamType`: convert, never cast.
enum class StreamType : uint32_t { kOutput = 0, kInput = 1 };
enum class StreamRotation : uint32_t { k0 = 0, k90 = 1, k180 = 2, k270 = 3 };
enum class StreamConfigurationMode : uint32_t { kNormal = 0, kConstrainedHighSpeed = 1 };
enum class RequestTemplate : int32_t {
  kPreview = 1,
  kStillCapture,
  kVideoRecord,
  kVideoSnapshot,
  kZeroShutterLag,
  kManual,
};
enum class CameraDeviceStatus : uint32_t { kNotPresent = 0, kPresent = 1 };
enum class TorchMode : uint32_t { kOff = 0, kOn = 1 };
enum class TorchModeStatus : uint32_t { kNotAvailable = 0, kAvailableOff = 1, kAvailableOn = 2 };
enum class BufferStatus : uint32_t { kOk = 0, kError = 1 };
enum class ErrorCode : uint32_t { kErrorDevice = 1, kErrorRequest, kErrorResult, kErrorBuffer };

// A stream as the application asks for it.
struct Stream {
  int32_t id = -1;
  StreamType stream_type = StreamType::kOutput;
  uint32_t width = 0;
  uint32_t height = 0;
  ui::PixelFormat format{};
  uint64_t usage = 0;  // BufferUsage bits
  ui::Dataspace data_space = ui::Dataspace::UNKNOWN;
  StreamRotation rotation = StreamRotation::k0;
  bool is_physical_camera_stream = false;
  uint32_t physical_camera_id = 0;  // only with is_physical_camera_stream
  uint32_t buffer_size = 0;         // a BLOB stream's buffers are this many bytes by 1
  int32_t group_id = -1;            // below 0: in no stream group
  bool intended_for_max_resolution_mode = false;
  int32_t dynamic_profile = 1;  // 1 standard, 2 HLG10
  // 0 default, 1 preview, 2 still, 3 video record, 4 preview, video and still, 5 video call,
  // 6 cropped raw.
  int64_t use_case = 0;
  // Several streams of a group may produce an image for the same frame.
  bool concurrent_multi_resolution = false;
};

struct StreamConfiguration {
  std::vector<Stream> streams;
  StreamConfigurationMode operation_mode = StreamConfigurationMode::kNormal;
  std::unique_ptr<HalCameraMetadata> session_params;  // may be null
  uint64_t log_id = 0;                                // identifies the session in telemetry
};

// The camera library's answer to a `Stream`: how its buffers have to be made.
struct HalStream {
  int32_t id = -1;
  ui::PixelFormat override_format{};
  uint64_t producer_usage = 0;
  uint64_t consumer_usage = 0;
  uint32_t max_buffers = 0;
  ui::Dataspace override_data_space = ui::Dataspace::UNKNOWN;
  bool is_physical_camera_stream = false;
  uint32_t physical_camera_id = 0;
  // For the allocator, such as {"orlex.gralloc.compression", 6}.
  std::vector<std::pair<std::string, int64_t>> vendor_options;
};

// The handle and the fences belong to the framework: the library clones a fence that it keeps and
// closes none of these descriptors. Results carry no fences, since a delivered image is complete.
struct StreamBuffer {
  int32_t stream_id = -1;
  uint64_t buffer_id = 0;  // 0: no buffer
  buffer_handle_t buffer = nullptr;
  BufferStatus status = BufferStatus::kOk;
  const native_handle_t* acquire_fence = nullptr;
  const native_handle_t* release_fence = nullptr;
};

// By physical camera; a value may be null in a request.
using PhysicalMetadata = std::unordered_map<uint32_t, std::unique_ptr<HalCameraMetadata>>;

struct CaptureRequest {
  uint32_t frame_number = 0;
  std::unique_ptr<HalCameraMetadata> settings;  // null: those of the request before
  std::vector<StreamBuffer> input_buffers;
  std::vector<std::unique_ptr<HalCameraMetadata>> input_buffer_metadata;  // one per input buffer
  std::vector<StreamBuffer> output_buffers;
  PhysicalMetadata physical_camera_settings;
};

struct CaptureResult {
  uint32_t frame_number = 0;
  std::unique_ptr<HalCameraMetadata> result_metadata;  // null: buffers only
  std::vector<StreamBuffer> output_buffers;
  std::vector<StreamBuffer> input_buffers;
  uint32_t partial_result = 0;  // 0 without metadata; the last part carries the camera's count
  PhysicalMetadata physical_metadata;
};

// The streams of a group that produce an image for a frame.
struct StreamGroupState {
  int32_t group_id = -1;
  std::vector<int32_t> stream_ids;
};

struct ErrorMessage {
  uint32_t frame_number = 0;
  int32_t error_stream_id = -1;  // only kErrorBuffer names a stream
  ErrorCode error_code = ErrorCode::kErrorDevice;
};

struct ShutterMessage {
  uint32_t frame_number = 0;
  int64_t soe_timestamp = 0;  // start of exposure, nanoseconds of the boot clock
  int64_t readout_timestamp = 0;
  std::vector<StreamGroupState> stream_groups;
};

using NotifyMessage = std::variant<ErrorMessage, ShutterMessage>;

struct CameraResourceCost {
  uint32_t resource_cost = 0;
  std::vector<uint32_t> conflicting_devices;
};

using ProcessCaptureResultFunc = std::function<void(std::unique_ptr<CaptureResult>)>;
using ProcessBatchCaptureResultFunc = std::function<void(std::vector<std::unique_ptr<CaptureResult>>)>;
using NotifyFunc = std::function<void(const NotifyMessage&)>;
using NotifyBatchFunc = std::function<void(const std::vector<NotifyMessage>&)>;
using NotifyOverridePendingBufferFunc =
    std::function<void(uint32_t frame_number, const std::vector<StreamGroupState>&)>;

// How the camera library gets framework buffers on demand; installed once per session.
struct SessionCallbacks {
  // Appends `num_buffers` buffers of the stream to `*buffers`, or returns a negative errno value.
  std::function<status_t(int32_t stream_id, uint32_t num_buffers, std::vector<StreamBuffer>* buffers,
                         uint32_t frame_number)>
      buffer_request;
  // Hands buffers back unfilled.
  std::function<void(const std::vector<StreamBuffer>&)> buffer_return;
};

// Deep copies: metadata is cloned, buffer records are copied, handles are not duplicated.
StreamConfiguration CloneStreamConfiguration(const StreamConfiguration& config);
CaptureRequest CloneCaptureRequest(const CaptureRequest& request);

}  // namespace android::vorivu_camera_hal
