// Sequences of frame numbers, and positions in them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {

// One sequence of frame numbers, such as the frames of a camera. Numbers can be compared when their frames have the
// same TimeDomain object. A node where a sequence begins makes one; all ports behind it inherit it.
class TimeDomain : public Printable {
 public:
  explicit TimeDomain(std::string name) : name_(std::move(name)) {}

  // "{TimeDomain: <name>, Id: <address>}"
  std::string DebugStr() const override;
  std::string GetInstanceName() const override { return name_; }

  // Asked by a flush: up to which frame and request to drop what is queued. The node that accepts requests also ends
  // those in flight here.
  virtual std::pair<int64_t, uint32_t> GetFlushMark(int64_t frame_number, uint32_t request_number) {
    return {frame_number, request_number};
  }

  // The number by which sequencers and analyzers know the camera. 0 may be a camera, or a domain that belongs to none.
  virtual uint32_t GetId() const { return 0; }

  // Added to the number of a camera whose frames come back: other frames of the camera have their frame numbers.
  static constexpr uint32_t kReturnedFrames = 1u << 31;

  // The camera of such an id, or of any other. UINT32_MAX is no camera.
  static constexpr uint32_t CameraOf(uint32_t id) { return id == UINT32_MAX ? id : id & ~kReturnedFrames; }

  // False: flushes pass this domain by.
  virtual bool IsTracked() const { return true; }

 private:
  const std::string name_;
};

// Where a frame stands.
struct FrameStamp {
  std::shared_ptr<TimeDomain> time_domain;  // null: its port has none yet
  int64_t absolute_frame_number = 0;
  int64_t original_frame_number = 0;  // before the frame was given another number
};

// How far a flush reaches in one time domain.
struct FlushMark {
  std::shared_ptr<TimeDomain> time_domain;
  int64_t frame_number = 0;  // frames up to this one are dropped
  uint32_t request_number = 0;
};
using FlushMarks = absl::flat_hash_map<std::shared_ptr<TimeDomain>, FlushMark>;

}  // namespace rezaz
