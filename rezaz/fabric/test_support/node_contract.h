// Puts a node through what every node must bear: each input dropped in turn, a standby, a flush. Each output must get
// every frame number once, no fence may stay pending, and afterwards the node must work again.
//
//   ExpectAnswersEveryFrame(node, {Feed(node->yuv_image(), [&](int64_t frame_number) { return MakeImage(); })});
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// Where an input gets its good frames from.
struct InputFeed {
  const InputPort* input;
  std::function<void(OutputPort& source, int64_t frame_number)> send;
};

// `make(frame_number)` gives a finished payload, by value or by std::shared_ptr.
template <typename Make>
InputFeed Feed(const InputProxy& input, Make make) {
  return {input.port(),
          [make](OutputPort& source, int64_t number) mutable { source.SendPayload(number, number, make(number)); }};
}

// The node is in no graph yet. Power-mode inputs are fed without being asked for; other inputs without a feed get only
// drops. `after_frames` runs whenever the node is idle, for a test whose fake device must finish what it was given.
void ExpectAnswersEveryFrame(const std::shared_ptr<Node>& node, const std::vector<InputFeed>& feeds,
                             const std::function<void()>& after_frames = {});

}  // namespace rezaz
