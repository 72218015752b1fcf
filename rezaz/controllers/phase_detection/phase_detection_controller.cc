#include "rezaz/controllers/phase_detection/phase_detection_controller.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

void CompletePdResults(PdResultsOr results, std::string_view log, PdafStatsPayload& payload,
                       std::string_view annotation) {
  const Status status = results.status();
  if (status.ok()) {
    payload.payload = *std::move(results);
  } else if (status.code() == StatusCode::kAborted || status.code() == StatusCode::kCancelled) {
    // What a flush or a lost frame takes away is no failure of phase detection.
    LOG_EVERY_N_SEC(INFO, 1) << log << status;
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << log << status;
  }
  payload.fence.Signal(Annotate(status, annotation));
}

}  // namespace rezaz
