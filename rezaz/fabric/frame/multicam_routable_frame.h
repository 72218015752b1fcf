// The form that any frame takes when it travels between the cameras of a logical camera.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "rezaz/fabric/frame/frame.h"

namespace rezaz {

// A frame of class F that also tells where it comes from and for which camera it is.
template <typename F>
class MulticamRoutableFrame : public F {
 public:
  // The further arguments are those of F. The frame's own stamp becomes its pre_routing_info.
  template <typename... Args>
  MulticamRoutableFrame(uint32_t marker, std::optional<Frame::MulticamState> state,
                        std::optional<MulticamRole> multicam_role, std::shared_ptr<TimeDomain> time_domain,
                        Args&&... args)
      : F(std::move(time_domain), std::forward<Args>(args)...),
        routing_info_{this->stamp_, std::move(state), multicam_role, marker} {}

  template <typename... Args>
  explicit MulticamRoutableFrame(MulticamRoutingInfo routing_info, Args&&... args)
      : F(std::forward<Args>(args)...), routing_info_(std::move(routing_info)) {}

  // What CloneWithMulticamState of every class F does.
  static std::shared_ptr<Frame> Clone(const F& source, const std::optional<Frame::MulticamState>& state,
                                      std::optional<MulticamRole> multicam_role,
                                      const std::optional<FrameStamp>& new_stamp, bool flag) {
    const uint32_t marker = flag ? MulticamRoutingInfo::kFlaggedMarker : 0;
    auto clone = std::make_shared<MulticamRoutableFrame>(
        MulticamRoutingInfo{source.stamp(), state, multicam_role, marker}, source);
    if (new_stamp.has_value()) clone->stamp_ = *new_stamp;
    return clone;
  }

  std::shared_ptr<Frame> CloneWithMulticamState(const std::optional<Frame::MulticamState>& state,
                                                std::optional<MulticamRole> multicam_role,
                                                const std::optional<FrameStamp>& new_stamp, bool flag) const override {
    return Clone(*this, state.has_value() ? state : routing_info_.multicam_state,
                 multicam_role.has_value() ? multicam_role : routing_info_.multicam_role, new_stamp, flag);
  }

  StatusOr<const Frame::MulticamState*> GetMulticamState() const override {
    if (!routing_info_.multicam_state.has_value()) return UnavailableError("MulticamState not populated.");
    return &*routing_info_.multicam_state;
  }
  StatusOr<const MulticamRoutingInfo*> GetMulticamRoutingInfo() const override { return &routing_info_; }
  uint32_t GetMulticamMarker() const override { return routing_info_.marker; }

 private:
  const MulticamRoutingInfo routing_info_;
};

}  // namespace rezaz
