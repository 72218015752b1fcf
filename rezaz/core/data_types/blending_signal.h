// Tells the blending node, and the branch that feeds it, whether a frame is to be blended.
#pragma once

namespace rezaz {

struct BlendingSignal {
  bool should_blend = false;
};

}  // namespace rezaz
