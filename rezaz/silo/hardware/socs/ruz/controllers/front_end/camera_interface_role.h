// The camera-interface node's context: programs the receiver once the blocks behind it are ready for the frame.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_context.h"

namespace rezaz {

class CameraInterfaceRole final : public RuzFrontEndRole<CameraInterfaceContext, FrontEndRole::kCameraInterface> {
 public:
  CameraInterfaceRole(std::shared_ptr<RuzFrontEndContext> context, const CameraInterfaceRequirements&)
      : RuzFrontEndRole(std::move(context)) {}

  Status Process(std::span<const int64_t> frame_numbers, const CameraInterfaceInput& input,
                 std::span<const CameraInterfaceOutput> outputs) override;
  Status Flush(bool frame_continuity) override { return context_->hardware().Flush(frame_continuity); }

 private:
  void Inject(const CameraHardware::Use& use, const CameraInterfaceInput& input) const;
};

}  // namespace rezaz
