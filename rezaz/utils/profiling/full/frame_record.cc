#include "rezaz/utils/profiling/full/frame_record.h"

namespace rezaz {

void FrameLists::Clear() {
  const auto clear = [](auto&... lists) { (lists.clear(), ...); };
  clear(node_calls, node_events, port_sends, port_outputs, input_port_latencies, sequencer_signals, late_configurations,
        isp_errors, isp_events, actuator_samples, gyro_samples, ois_samples);
}

void FrameLists::ReserveLike(const FrameLists& other) {
  node_calls.reserve(other.node_calls.size());
  node_events.reserve(other.node_events.size());
  port_sends.reserve(other.port_sends.size());
  port_outputs.reserve(other.port_outputs.size());
  input_port_latencies.reserve(other.input_port_latencies.size());
}

void FrameRecord::Reset() {
  static_cast<FrameTimeline&>(*this) = {};
  Clear();
}

}  // namespace rezaz
