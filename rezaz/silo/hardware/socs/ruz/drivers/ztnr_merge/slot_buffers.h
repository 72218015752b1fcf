// Working memory of the merge block: a buffer of one size for each frame of a batch. Not thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

class SlotBuffers {
 public:
  SlotBuffers(std::string name, uint64_t size) : name_(std::move(name)), size_(size) {}

  uint64_t size() const { return size_; }  // bytes of one buffer

  // The device addresses of the first `count` buffers. They stay allocated for later batches.
  StatusOr<std::vector<uint64_t>> GetAddresses(QmisClient& client, uint32_t count);

 private:
  const std::string name_;
  const uint64_t size_;
  std::vector<std::shared_ptr<Buffer>> buffers_;
};

}  // namespace rezaz
