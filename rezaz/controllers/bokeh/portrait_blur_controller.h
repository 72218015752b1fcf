#pragma once

#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/controllers/bokeh/bokeh_context.h"

namespace rezaz {

// Up to which zoom ratio a camera shall lead while portraits are taken.
struct PortraitBlurVoteSettings {
  bool enable_tele_vote = false;
  float wide_vote_ratio = 1;
  float tele_vote_ratio = 1;
};

// Blurs the background of portraits. Thread-safe.
class PortraitBlurController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPortraitBlur;

  virtual StatusOr<std::unique_ptr<BokehContext>> CreateContext(const BokehCamera& camera) = 0;

  // Of the pictures that are to be blurred, for a 4:3 or a 16:9 preview. NotFound when the device has no such size.
  virtual StatusOr<Size> GetSizeForAspectRatio(bool is_4_3) const = 0;
  virtual PortraitBlurVoteSettings GetActivationVoteSettings() const = 0;
};

}  // namespace rezaz
