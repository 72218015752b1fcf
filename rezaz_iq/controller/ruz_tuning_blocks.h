// The blocks of the chip that have tuning.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "rezaz/api/tuning/tuning_block.h"

namespace google::protobuf {
class Descriptor;
class Message;
}  // namespace google::protobuf

namespace rezaz {

// Hands out the tuning blocks of one type from a pool, to any thread.
struct TuningBlockSource {
  struct EmptyBlock {
    std::shared_ptr<const TuningBlock> block;
    google::protobuf::Message* message;  // the block's, to be filled
  };

  const google::protobuf::Descriptor* type;  // its name is the block's
  std::function<EmptyBlock()> acquire;
};

std::vector<TuningBlockSource> MakeRuzTuningBlocks();

}  // namespace rezaz
