// A block's stream table, which its driver programs when it starts or stops using a cache partition.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// One DMA stream of a block, for the cache's stream table. -1: not set.
struct SsmtStreamConfig {
  enum Direction : int32_t { kInvalid = -1, kRead = 0, kWrite = 1 };
  std::string_view name;  // a literal
  int32_t stream_id = -1;
  int32_t direction = kInvalid;
  int32_t stream_base_offset = -1;
  bool allocate_override = false;
  int32_t register_block_id = -1;
};

// Sends the traffic of a block's streams through a cache partition, or past the cache.
class SlcSsmt {
 public:
  explicit SlcSsmt(std::span<const SsmtStreamConfig> streams);  // copied

  // One command for all streams. An invalid stream ends the list; those before it are programmed.
  Status Config(QmisClient* client, bool enable, int32_t partition_id);

 private:
  const std::vector<SsmtStreamConfig> streams_;
  const bool debug_logging_;
};

}  // namespace rezaz
