// For the nodes of a logical camera: the names of the groups in which frames are routed between cameras, and which
// cameras took part in the request that a frame belongs to.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/multicam/multicam_data_container.h"
#include "rezaz/fabric/frame/frame.h"

namespace rezaz {

// The group of the routing node that feeds a feature node.
enum class MulticamInputPortGroupId : uint32_t {
  kTestFeatureNodeGroup0,
  kTestFeatureNodeGroup1,
  kTestFeatureNodeGroup2,
  kRequest,
  kAdaptiveStream,
  kAwbLeadToFollower,
  kAwbFollowerToLead,
  kAwbLeadToLead,
  kAeLeadToFollower,
  kAeFollowerToLead,
  kAeLeadToLead,
  kAfLeadToFollower,
  kAfFollowerToLead,
  kAfLeadToLead,
  kVideoBokeh,
  kAutocal,
  kRectiface,
  kEis,
  kEisLeadToLead,
  kProtoStream,
  kRectifaceLeadToLead,
};

// Begins the names of the group's ports. Fatal for a value without an enumerator.
std::string_view MulticamInputPortGroupIdToNodeName(MulticamInputPortGroupId id);

bool IsMulticamRoutingEnabled();

// "request", "dpm_mode", "A" and "B" for the ports 0, 2, 3 and 4; else the index in hexadecimal. Not called yet.
std::string MulticamRoutingPortName(uint64_t index);

// In the next four the offset is added to the multi-camera frame number. That of a request's record has 32 bits.
Frame::MulticamState ToFrameMulticamState(const MulticamState& record, int32_t frame_number_offset = 0);
std::optional<Frame::MulticamState> GetCarriedMulticamState(const Frame& frame, int32_t frame_number_offset = 0);

// The state that the frame carries; for a request frame without one, that of its settings. Else Unavailable.
StatusOr<Frame::MulticamState> ExtractMulticamStateFromRequestFrame(const Frame& frame,
                                                                    int32_t frame_number_offset = 0);
// Only tests call this one.
StatusOr<Frame::MulticamState> ExtractMulticamStateFromDpmFrame(const Frame& frame, int32_t frame_number_offset = 0);

// For each frame that was routed: the number that it had in its own camera, and true. Other entries stay as they are.
// Only tests call it.
void GetPreRoutingFrameNumbers(const MulticamDataContainer<std::shared_ptr<Frame>>& frames,
                               MulticamDataContainer<int64_t>& frame_numbers,
                               MulticamDataContainer<bool>& has_frame_number);

}  // namespace rezaz
