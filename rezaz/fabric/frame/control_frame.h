// The base of frames that steer nodes instead of carrying data, such as those of the power mode.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/fabric/frame/frame.h"
#include "rezaz/fabric/frame/multicam_routable_frame.h"

namespace rezaz {

// Always done, and never dropped: every node must see it, also during a flush. Derived classes add what they tell, and
//   CloneWithMulticamState(...) { return MulticamRoutableFrame<Derived>::Clone(*this, ...); }
class ControlFrame : public Frame {
 public:
  Fence* GetPayloadFence() const override { return nullptr; }
  const FrameType* GetFrameType() const override { return &frame_type_; }
  PayloadStorageKind GetStorageKind() const override { return PayloadStorageKind::kNone; }
  const void* GetPayloadBase() const override { return nullptr; }
  PayloadTypeId GetPayloadTypeId() const override { return nullptr; }

  // The frame itself. Another number than its own is logged and ignored.
  std::shared_ptr<Frame> MakeDropFrame(std::optional<int64_t> frame_number = std::nullopt) override;

  // Logs an error and returns null.
  std::shared_ptr<Frame> CloneToTimeDomain(const FrameStamp& stamp) const override;

  // Unimplemented.
  StatusOr<std::shared_ptr<const CameraMetadata>> AsMetadata() const override;
  StatusOr<absl::flat_hash_set<uint32_t>> GetMetadataTags() const override;

 protected:
  ControlFrame(ControlTypeId control_type_id, std::shared_ptr<TimeDomain> time_domain, int64_t frame_number);

 private:
  const FrameType frame_type_;
};

}  // namespace rezaz
