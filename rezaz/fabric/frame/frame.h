// The unit of data on the edges of a graph, as nodes and connectors read it. The classes that hold payloads are in
// payload_frame.h; nodes make them through their output ports.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/fabric/frame/frame_type.h"
#include "rezaz/fabric/frame/time_domain.h"

namespace rezaz {

class RelFrame;
struct MulticamRoutingInfo;
template <typename T>
class SharedPayloadFrame;

enum class MulticamRole : int32_t { kLeader = 0, kFollower = 1 };

enum class PayloadStorageKind : uint32_t {
  kNone = 0,    // drop and control frames
  kInline = 1,  // by value
  kShared = 2,  // by std::shared_ptr
};

// What a node made for one frame number, or a drop that says that there is nothing. Always held by std::shared_ptr,
// shared by all who read it and never changed. Waiting for a frame is waiting for its payload.
// Only tests call GetMutablePayload, GetMulticamPayload or GetMulticamMarker.
class Frame : public FencedObject, public std::enable_shared_from_this<Frame> {
 public:
  // The cameras that took part in the request that a frame belongs to, by number.
  struct MulticamState {
    static constexpr uint32_t kNoCamera = UINT32_MAX;

    uint32_t lead_camera_id = kNoCamera;
    uint32_t follower_camera_id = kNoCamera;  // the first one
    int64_t multicam_frame_number = 0;
    absl::flat_hash_set<uint32_t> active_camera_ids = {};
  };

  ~Frame() override;

  bool IsFrameDrop() const { return is_frame_drop_; }

  // Neither a drop nor, so far, failed. Does not wait.
  bool IsUsable() const {
    if (is_frame_drop_) return false;
    const FenceState state = WaitForDone(ZeroDuration());
    return !state.has_value() || state->ok();
  }

  const std::shared_ptr<TimeDomain>& GetTimeDomain() const { return stamp_.time_domain; }
  int64_t GetAbsoluteFrameNumber() const { return stamp_.absolute_frame_number; }
  int64_t GetOriginalFrameNumber() const { return stamp_.original_frame_number; }
  const FrameStamp& stamp() const { return stamp_; }

  // The payload, whether it is done or not; valid as long as the frame. FailedPrecondition for a drop or another type.
  template <typename T>
  StatusOr<const T*> GetPayload() const {
    if (Status status = CheckPayload(TypeIdOf<T>()); !status.ok()) return status;
    return static_cast<const T*>(GetPayloadBase());
  }

  // The same, to keep or to pass on. Not to change: others read it too.
  template <typename T>
  StatusOr<std::shared_ptr<T>> GetSharedPayload() const {
    if (Status status = CheckPayload(TypeIdOf<T>()); !status.ok()) return status;
    if (GetStorageKind() == PayloadStorageKind::kShared) {
      return static_cast<const SharedPayloadFrame<T>*>(this)->payload();
    }
    return std::shared_ptr<T>(shared_from_this(), const_cast<T*>(static_cast<const T*>(GetPayloadBase())));
  }

  // The same, to change. Fatal unless the frame was sent to an input port that asked for mutable access.
  template <typename T>
  StatusOr<std::shared_ptr<T>> GetMutablePayload() {
    CHECK(mutable_access_enabled_) << "Mutable access not enabled for this frame";
    return GetSharedPayload<T>();
  }

  // The frame of one camera in a frame for a multi-camera input.
  StatusOr<const RelFrame*> GetMulticamPayload(MulticamRole role) const;

  // The payload as metadata, whatever its type. Errors: a drop, a payload that is no MetadataSource.
  virtual StatusOr<std::shared_ptr<const CameraMetadata>> AsMetadata() const = 0;
  virtual StatusOr<absl::flat_hash_set<uint32_t>> GetMetadataTags() const = 0;

  // T must be the type of the frame's payload.
  template <typename T>
  StatusOr<const MetadataSource*> AsMetadataSource() const {
    if (Status status = CheckMetadataSource(std::derived_from<T, MetadataSource>); !status.ok()) return status;
    if constexpr (std::derived_from<T, MetadataSource>) return static_cast<const T*>(GetPayloadBase());
    return nullptr;
  }

  // Unavailable unless the frame is a MulticamRoutableFrame.
  virtual StatusOr<const MulticamState*> GetMulticamState() const;
  virtual StatusOr<const MulticamRoutingInfo*> GetMulticamRoutingInfo() const;
  virtual uint32_t GetMulticamMarker() const { return 0; }

  // A routable frame with the same payload. State and role default to this frame's own, as does the stamp. `flag` sets
  // the marker to MulticamRoutingInfo::kFlaggedMarker.
  virtual std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<MulticamState>& state,
                                                        std::optional<MulticamRole> multicam_role,
                                                        const std::optional<FrameStamp>& new_stamp,
                                                        bool flag) const = 0;

  // A frame with the same payload at another place, without routing information.
  virtual std::shared_ptr<Frame> CloneToTimeDomain(const FrameStamp& stamp) const = 0;

  // A drop of the same type and with the same routing information; by default of the same number.
  virtual std::shared_ptr<Frame> MakeDropFrame(std::optional<int64_t> frame_number = std::nullopt) = 0;

  virtual Fence* GetPayloadFence() const = 0;  // null: done
  virtual const FrameType* GetFrameType() const = 0;
  virtual PayloadStorageKind GetStorageKind() const = 0;
  virtual const void* GetPayloadBase() const = 0;      // null: none
  virtual PayloadTypeId GetPayloadTypeId() const = 0;  // null: a control frame
  Fence* GetFence() const final { return GetPayloadFence(); }

 protected:
  Frame(FrameStamp stamp, bool is_frame_drop) : stamp_(std::move(stamp)), is_frame_drop_(is_frame_drop) {}
  Frame(const Frame& other) : Frame(other.stamp_, other.is_frame_drop_) {}  // for clones

  FrameStamp stamp_;  // written only while a clone is made
  const bool is_frame_drop_;

 private:
  friend class OutputPort;  // sets mutable_access_enabled_

  Status CheckPayload(PayloadTypeId wanted) const;
  Status CheckMetadataSource(bool is_metadata_source) const;

  // Never cleared: a frame that is forwarded on a second port keeps the access that the first port's consumer needs.
  std::atomic<bool> mutable_access_enabled_ = false;
};

std::string FrameToString(const Frame& frame);

// Where a frame that travels between cameras comes from, and whose it is.
struct MulticamRoutingInfo {
  static constexpr uint32_t kFlaggedMarker = 2;

  std::optional<FrameStamp> pre_routing_info;  // where the frame stood before it was routed
  std::optional<Frame::MulticamState> multicam_state;
  std::optional<MulticamRole> multicam_role;
  uint32_t marker = 0;
};

// A frame at its position in the sequence that a connector saw.
class RelFrame {
 public:
  RelFrame(int64_t relative_frame_number, std::shared_ptr<Frame> frame)
      : relative_frame_number_(relative_frame_number), frame_(std::move(frame)) {}

  int64_t relative_frame_number() const { return relative_frame_number_; }
  const std::shared_ptr<Frame>& frame() const { return frame_; }

 private:
  int64_t relative_frame_number_;
  std::shared_ptr<Frame> frame_;
};

// The window of one input port, oldest first.
using RelFrameBundle = absl::InlinedVector<RelFrame, 2>;

// The payload that multi-camera inputs get: one frame for each camera, indexed by MulticamRole.
using MulticamFrameBundle = std::vector<RelFrame>;

}  // namespace rezaz
