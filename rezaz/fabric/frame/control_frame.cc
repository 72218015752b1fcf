/*
 * Gives frames that carry no data their fixed answers: a request for a drop gets the frame itself
 * back, and copying to another time domain or reading metadata fails.
 */
#include "rezaz/fabric/frame/control_frame.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

// The one number serves as both the absolute and the original number of the stamp.
ControlFrame::ControlFrame(ControlTypeId control_type_id, std::shared_ptr<TimeDomain> time_domain, int64_t frame_number)
    : Frame({std::move(time_domain), frame_number, frame_number}, /*is_frame_drop=*/false),
      frame_type_(FrameType::ForControlType(control_type_id)) {}

std::shared_ptr<Frame> ControlFrame::MakeDropFrame(std::optional<int64_t> frame_number) {
  if (frame_number.has_value() && *frame_number != GetAbsoluteFrameNumber()) {
    LOG(ERROR) << "ControlFrame doesn't support frame number adjustments, org: " << GetAbsoluteFrameNumber()
               << ", new: " << *frame_number;
  }
  // The frame must already be held by a std::shared_ptr, or shared_from_this throws. The caller
  // becomes another owner of the same object.
  return shared_from_this();
}

std::shared_ptr<Frame> ControlFrame::CloneToTimeDomain(const FrameStamp&) const {
  LOG(ERROR) << "ControlFrame does not support CloneToTimeDomain";
  return nullptr;
}

StatusOr<std::shared_ptr<const CameraMetadata>> ControlFrame::AsMetadata() const {
  return UnimplementedError("ControlFrames do not support AsMetadata");
}

StatusOr<absl::flat_hash_set<uint32_t>> ControlFrame::GetMetadataTags() const {
  return UnimplementedError("ControlFrames do not support GetMetadataTags");
}

}  // namespace rezaz
