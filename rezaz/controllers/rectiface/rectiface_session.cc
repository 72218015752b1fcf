#include "rezaz/controllers/rectiface/rectiface_session.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status SetTeleStabilization(bool enabled, MurNodeWrapper& eis_node) {
  RETURN_IF_ERROR(eis_node.SetProperty("persist.vendor.camera.eis.use_digital_zoom_only", enabled));
  return eis_node.SetProperty(kForceTeleProperty, enabled);
}

}  // namespace rezaz
