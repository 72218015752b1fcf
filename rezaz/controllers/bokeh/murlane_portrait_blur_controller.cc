#include "rezaz/controllers/bokeh/murlane_portrait_blur_controller.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {

MurlanePortraitBlurController::MurlanePortraitBlurController(const PortraitBlurOptions& options)
    : options_(options), is_bypassed_(NodeBypassSettings::FromProperties().bypass_portrait_blur) {
  if (!is_bypassed_) InitializeBokehLibrary();
}

StatusOr<std::unique_ptr<BokehContext>> MurlanePortraitBlurController::CreateContext(const BokehCamera& camera) {
  auto node = nodes_.GetOrMake(0, [&](SharedBokehNode& made) {
    if (!is_bypassed_) MakeBokehNode(made);
  });
  return std::make_unique<MurlaneBokehContext>(std::move(node), camera);
}

StatusOr<Size> MurlanePortraitBlurController::GetSizeForAspectRatio(bool is_4_3) const {
  if (is_4_3 && options_.size_4_3) return *options_.size_4_3;
  if (options_.size_16_9) return *options_.size_16_9;
  return NotFoundErrorBuilder() << "Aspect ratio " << (is_4_3 ? "4:3" : "16:9")
                                << " is not supported in current portrait blur device context.";
}

}  // namespace rezaz
