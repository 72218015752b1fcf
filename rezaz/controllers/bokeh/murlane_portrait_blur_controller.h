#pragma once

#include <optional>
#include <string>

#include "rezaz/controllers/bokeh/murlane_bokeh_context.h"
#include "rezaz/controllers/bokeh/portrait_blur_controller.h"

namespace rezaz {

// What a device says of its portraits. Without a 4:3 size, 4:3 previews get the other.
struct PortraitBlurOptions {
  std::optional<Size> size_4_3;
  std::optional<Size> size_16_9;
  PortraitBlurVoteSettings votes;
};

// Works with the capture-pipeline library.
class MurlanePortraitBlurController : public PortraitBlurController {
 public:
  explicit MurlanePortraitBlurController(const PortraitBlurOptions& options);

  std::string GetName() const override { return "MurlanePortraitBlurController"; }
  StatusOr<std::unique_ptr<BokehContext>> CreateContext(const BokehCamera& camera) override;
  StatusOr<Size> GetSizeForAspectRatio(bool is_4_3) const override;
  PortraitBlurVoteSettings GetActivationVoteSettings() const override { return options_.votes; }

 private:
  const PortraitBlurOptions options_;
  const bool is_bypassed_;
  SharedMurNodes<int, BokehCameras> nodes_;  // one, for all contexts
};

}  // namespace rezaz
