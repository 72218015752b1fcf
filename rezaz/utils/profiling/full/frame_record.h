// All that the full analyzer knows of one frame of one camera. Times are boot-clock nanoseconds.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"

namespace rezaz {

// What happened to a frame, in the order of arrival. Recording only appends; the report puts together what belongs
// together. The limit holds the memory of somebody who reports the same frame for ever.
template <typename T>
class FrameList {
 public:
  static constexpr size_t kMaxEntries = 4096;

  void Add(T entry) {
    if (entries_.size() < kMaxEntries) entries_.push_back(std::move(entry));
  }
  void clear() { entries_.clear(); }
  void reserve(size_t size) { entries_.reserve(size); }

  size_t size() const { return entries_.size(); }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<T> entries_;
};

// One processing call. The key and the port's name belong to the analyzer's NodeGroupTable.
struct NodeTimingEntry {
  const NodeInputGroupKey* key = nullptr;
  int64_t start_time = 0;
  int64_t end_time = 0;
  int64_t user_cpu_time = 0;
  int64_t system_cpu_time = 0;
  int64_t serialization_delay = 0;
  int64_t queue_latency = 0;
  int32_t cpu = -1;
  std::string_view ready_port = {};
};

// Something that a node has a name for.
struct NodeEvent {
  enum class Kind : uint32_t { kEventTime, kDuration, kCounter };

  const NodeInputGroupKey* key = nullptr;  // as in NodeTimingEntry
  std::string name;
  Kind kind = Kind::kEventTime;
  int64_t value = 0;
  std::optional<int64_t> start = {};  // of a duration
};

// How a request was answered, as the report numbers it.
enum class DropReason : uint32_t {
  kUnknown = 0,
  kNone = 1,
  kEarlyMetadata = 2,
  kFinalMetadata = 3,
  kImage = 4,
  kFlushed = 5,
};

struct PortEvent {
  uint64_t port_id = 0;
  int64_t time = 0;
  bool flag = false;  // dropped, or failed
};

// The lists of a frame, which keep their storage when the record is reused.
struct FrameLists {
  struct LateConfiguration {
    uint32_t stage;  // as the report numbers it
    uint32_t cause;
  };
  struct UsedSlack {
    uint64_t port_id;
    int64_t slack;
  };
  struct SequencerSignal {
    const NodeInputGroupKey* signalling_group;
    uint64_t time;
    const NodeInputGroupKey* waiting_group;
    int64_t waiting_frame;
  };
  template <typename Record>
  struct IspRecord {
    uint32_t entity;  // index into PerCameraData::isp_entities
    Record record;
  };

  void Clear();
  // Room for as much as the other has.
  void ReserveLike(const FrameLists& other);

  FrameList<NodeTimingEntry> node_calls;
  FrameList<NodeEvent> node_events;
  FrameList<PortEvent> port_sends;    // every frame that a port sent, dropped or not
  FrameList<PortEvent> port_outputs;  // and when it was done
  FrameList<UsedSlack> input_port_latencies;
  FrameList<SequencerSignal> sequencer_signals;
  FrameList<LateConfiguration> late_configurations;
  FrameList<IspRecord<IspErrorRecord>> isp_errors;
  FrameList<IspRecord<IspEventRecord>> isp_events;
  std::vector<ActuatorSample> actuator_samples;
  std::vector<BufferedMotionSample> gyro_samples;
  std::vector<OisSample> ois_samples;
};

// The way of a frame from its request to its response.
struct FrameTimeline {
  int64_t frame_number = -1;
  int64_t request_received_time = 0;
  int64_t request_accepted_time = 0;
  int64_t start_of_exposure_time = -1;
  int64_t end_of_exposure_time = -1;
  int64_t shutter_time = -1;
  int64_t preview_update_time = -1;
  int64_t framework_response_time = 0;
  int64_t sensor_duration = 0;
  uint32_t sensor_mode = 0;

  RequestAnalyzerRecord request;
  bool mode_changed = false;  // from the camera's request before
  bool role_changed = false;  // from the camera's request before

  bool has_started = false;          // the sensor, whose second frame belongs to no request
  bool follows_skip = false;         // sensor frames before it belong to no request, and are no loss
  int32_t counted_sensor_drops = 0;  // sensor frames missing before this one
  int32_t raw_sensor_drops = 0;      // with the one that is always lost after stream-on
  bool dropped = false;
  DropReason drop_reason = DropReason::kNone;
  MetadataSizes metadata_sizes;

  std::optional<LensMovementRecord> lens_movement;
  std::optional<LensPositionRecord> lens_position;
};

struct FrameRecord : FrameTimeline, FrameLists {
  void Reset();  // as new
};

}  // namespace rezaz
