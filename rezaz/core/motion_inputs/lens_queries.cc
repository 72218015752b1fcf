#include "rezaz/core/motion_inputs/lens_queries.h"

#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

void LensQueries::Ask(NodeRun& run, const Lens& lens, const SamplingInterval& focus,
                      const SamplingInterval& stabiliser) {
  const auto send = [&](auto& port, auto samples, std::string_view what) {
    if (samples.ok()) return run.Send(port, *std::move(samples));
    LOG_EVERY_N_SEC(WARNING, 1) << node_.GetInstanceName() << " cannot read the lens's " << what << " during frame "
                                << run.frame_number() << ": " << samples.status();
  };
  if (lens.actuator != nullptr) {
    send(lens.focus_output, lens.actuator->QueryPositionSamples(focus.from, focus.to), "focus");
  }
  if (lens.stabiliser == nullptr) return;
  // What the lens did while the camera rested, or during frames that were lost, belongs to no frame.
  if (std::exchange(next_frame_, run.frame_number(run.batch_size())) != run.frame_number()) window_.Reset();
  const StatusOr<SamplingInterval> interval = window_.Advance(stabiliser.from, stabiliser.to);
  if (!interval.ok()) return;  // the frame before has had these samples
  send(lens.stabiliser_output, lens.stabiliser->QuerySamples(interval->from, interval->to), "stabiliser");
}

}  // namespace rezaz
