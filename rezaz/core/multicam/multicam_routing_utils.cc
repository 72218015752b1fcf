/*
 * Names the groups and ports of the routing between cameras, and finds out which cameras a frame's
 * request involved. A state that the frame itself carries comes first; a request frame without one
 * falls back to the record in its settings. Both ways return a copy with the offset added to its
 * frame number, so the frame stays unchanged.
 */
#include "rezaz/core/multicam/multicam_routing_utils.h"

#include <fmt/format.h>

#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/frame/payload_frame.h"

namespace rezaz {
namespace {

// Indexed by the value of the enumerator, so the order must be that of the enum.
constexpr std::string_view kNodeNames[] = {
    "TestFeatureNodeGroup0",
    "TestFeatureNodeGroup1",
    "TestFeatureNodeGroup2",
    "<request>",
    "adaptive_stream",
    "awb_lead_to_follower",
    "awb_follower_to_lead",
    "awb_lead_to_lead",
    "ae_lead_to_follower",
    "ae_follower_to_lead",
    "ae_lead_to_lead",
    "af_lead_to_follower",
    "af_follower_to_lead",
    "af_lead_to_lead",
    "video_bokeh",
    "autocal",
    "rectiface",
    "eis",
    "eis_lead_to_lead",
    "proto_stream",
    "rectiface_lead_to_lead",
};
// Catches a name that is missing or one too many as long as kRectifaceLeadToLead is the last
// enumerator. Two names in the wrong order would still compile.
static_assert(std::size(kNodeNames) == static_cast<size_t>(MulticamInputPortGroupId::kRectifaceLeadToLead) + 1);

// The two outputs are set together or not at all.
void TakePreRoutingFrameNumber(const Frame& frame, int64_t& frame_number, bool& has_frame_number) {
  const StatusOr<const MulticamRoutingInfo*> routing = frame.GetMulticamRoutingInfo();
  if (!routing.ok() || !(*routing)->pre_routing_info.has_value()) return;
  frame_number = (*routing)->pre_routing_info->absolute_frame_number;
  has_frame_number = true;
}

}  // namespace

std::string_view MulticamInputPortGroupIdToNodeName(MulticamInputPortGroupId id) {
  const auto index = static_cast<uint32_t>(id);
  if (index >= std::size(kNodeNames)) {
    LOG(FATAL) << "Node name not defined for enum element MulticamInputPortGroupId:" << index;
  }
  return kNodeNames[index];
}

bool IsMulticamRoutingEnabled() { return kEnableMulticamRouting.Get(); }

// Port 1 has no name of its own and becomes "1"; 26 becomes "1a". The hexadecimal digits are lower
// case, so port 10, "a", differs from port 3, "A".
std::string MulticamRoutingPortName(uint64_t index) {
  switch (index) {
    case 0: return "request";
    case 2: return "dpm_mode";
    case 3: return "A";
    case 4: return "B";
    default: return fmt::format("{:x}", index);
  }
}

Frame::MulticamState ToFrameMulticamState(const MulticamState& record, int32_t frame_number_offset) {
  Frame::MulticamState state{
      .lead_camera_id = record.lead_camera_id,
      .follower_camera_id = record.first_follower(),
      .multicam_frame_number = record.multicam_frame_number + static_cast<uint32_t>(frame_number_offset)};
  // The record's list may have gaps and repeated cameras; the gaps are skipped here.
  for (const uint32_t camera : record.requested_camera_ids) {
    if (camera != MulticamState::kNoCamera) state.active_camera_ids.insert(camera);
  }
  return state;
}

std::optional<Frame::MulticamState> GetCarriedMulticamState(const Frame& frame, int32_t frame_number_offset) {
  const StatusOr<const Frame::MulticamState*> carried = frame.GetMulticamState();
  if (!carried.ok()) return std::nullopt;
  Frame::MulticamState state = **carried;
  state.multicam_frame_number += frame_number_offset;
  return state;
}

StatusOr<Frame::MulticamState> ExtractMulticamStateFromRequestFrame(const Frame& frame, int32_t frame_number_offset) {
  if (auto carried = GetCarriedMulticamState(frame, frame_number_offset)) return *std::move(carried);
  // A frame whose payload cannot be had as a request is treated like one without settings and ends
  // in the error below.
  const RequestPayload* const request = frame.GetPayload<RequestPayload>().value_or(nullptr);
  if (request != nullptr && request->request_metadata() != nullptr) {
    const StatusOr<MulticamState> record = GetMulticamState(*request->request_metadata());
    if (record.ok()) return ToFrameMulticamState(*record, frame_number_offset);
  }
  return UnavailableError("Unable to extract multicam state from the request frame.");
}

StatusOr<Frame::MulticamState> ExtractMulticamStateFromDpmFrame(const Frame& frame, int32_t frame_number_offset) {
  if (auto carried = GetCarriedMulticamState(frame, frame_number_offset)) return *std::move(carried);
  return UnavailableError("Unable to extract multicam state from DPM frame.");
}

// The three containers must have the same size and at least one entry, and the frames must not be
// null. Lead and Follower end the process when an entry is missing.
void GetPreRoutingFrameNumbers(const MulticamDataContainer<std::shared_ptr<Frame>>& frames,
                               MulticamDataContainer<int64_t>& frame_numbers,
                               MulticamDataContainer<bool>& has_frame_number) {
  TakePreRoutingFrameNumber(*frames.Lead(), frame_numbers.Lead(), has_frame_number.Lead());
  for (size_t i = 0; i + 1 < frames.size(); ++i) {
    TakePreRoutingFrameNumber(*frames.Follower(i), frame_numbers.Follower(i), has_frame_number.Follower(i));
  }
}

}  // namespace rezaz
