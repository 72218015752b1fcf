// The control frame of dynamic power management, which the entry node of a graph sends for every frame number.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/fabric/frame/control_frame.h"
#include "rezaz/fabric/frame/multicam_routable_frame.h"

namespace rezaz {

// Tells the nodes of a graph the power mode of one frame number. They receive it on
//   InputPort("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()))
class DpmFrame : public ControlFrame {
 public:
  static ControlTypeId control_type_id() { return TypeIdOf<DpmFrame>(); }

  DpmFrame(std::shared_ptr<TimeDomain> time_domain, int64_t frame_number, PowerMode power_mode,
           const PowerModeUpdateInfo& update_info, const VirtualTransitionCameraInfo& virtual_transitions = {})
      : ControlFrame(control_type_id(), std::move(time_domain), frame_number),
        power_mode_(power_mode),
        update_info_(update_info),
        virtual_transitions_(virtual_transitions) {}

  // Fatal for any other frame, in the name of `caller`.
  static const DpmFrame& From(const Frame* frame, const char* caller) {
    CHECK(frame->GetFrameType()->GetControlTypeId() == DpmFrame::control_type_id())
        << caller << ": frame was not DpmFrame";
    return *static_cast<const DpmFrame*>(frame);
  }

  PowerMode power_mode() const { return power_mode_; }
  const PowerModeUpdateInfo& update_info() const { return update_info_; }
  const VirtualTransitionCameraInfo& virtual_transitions() const { return virtual_transitions_; }

  std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<Frame::MulticamState>& state,
                                                std::optional<MulticamRole> multicam_role,
                                                const std::optional<FrameStamp>& new_stamp, bool flag) const override {
    return MulticamRoutableFrame<DpmFrame>::Clone(*this, state, multicam_role, new_stamp, flag);
  }

 private:
  const PowerMode power_mode_;
  const PowerModeUpdateInfo update_info_;
  const VirtualTransitionCameraInfo virtual_transitions_;
};

// Each is fatal for a frame that is no DpmFrame.
inline PowerMode GetPowerModeFromFrame(const Frame& frame) { return DpmFrame::From(&frame, __func__).power_mode(); }

inline const PowerModeUpdateInfo& GetPowerModeUpdateInfo(const Frame& frame) {
  return DpmFrame::From(&frame, __func__).update_info();
}

inline const VirtualTransitionCameraInfo& GetVirtualTransitionCameraInfo(const Frame& frame) {
  return DpmFrame::From(&frame, __func__).virtual_transitions();
}

}  // namespace rezaz
