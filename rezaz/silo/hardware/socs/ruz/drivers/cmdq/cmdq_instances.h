// The blocks that have a command queue, for CmdqBuilder.
#pragma once

#include <cstdint>

namespace rezaz {

struct CmdqInstance {
  uint32_t register_base = 0;  // bus address, by which a program names the block's registers
  int32_t queue_block_id = 0;  // register block of the queue, within its device
};

// Fatal for an index that the chip does not have, and on chips without command queues.
CmdqInstance GetCmdqInstance(int32_t index);

}  // namespace rezaz
