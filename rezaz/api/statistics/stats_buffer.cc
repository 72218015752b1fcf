/*
 * Turns a request for data that a container lacks into a logged, fatal exit.
 */
#include "rezaz/api/statistics/stats_buffer.h"

#include <cstdlib>

#include "rezaz/api/log/log.h"

namespace rezaz_api::internal {

void FailNotImplemented(std::string_view operation) {
  LOG(FATAL) << operation << " not implemented but called.";
  std::abort();
}

}  // namespace rezaz_api::internal
