/*
 * Every context made here shares one cache, keyed by camera name, so a new context can take up the
 * shading that an earlier one left for the same camera. A second controller would start with
 * nothing.
 */
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"

#include <utility>

#include "rezaz_iq/ruz/controllers/davad_context_impl.h"

namespace rezaz {

DavadControllerImpl::DavadControllerImpl(std::shared_ptr<TuningController> tuning_controller,
                                         std::shared_ptr<DebugInterceptController> debug_intercept_controller)
    : tuning_controller_(std::move(tuning_controller)),
      debug_intercept_controller_(std::move(debug_intercept_controller)),
      cache_(std::make_shared<DavadControllerCache>()) {}

StatusOr<std::shared_ptr<DavadContext>> DavadControllerImpl::CreateContext(const std::string& camera_name) {
  return std::make_shared<DavadContextImpl>(camera_name, tuning_controller_, debug_intercept_controller_, cache_);
}

}  // namespace rezaz
