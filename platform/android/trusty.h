// Connections to the secure world, of which only the secure-camera port exists here. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

// A connection takes one request and gives one answer of four bytes.
int tipc_connect(const char* device, const char* port);  // a descriptor, or a negative errno
int tipc_close(int fd);

namespace platform {

struct SecureCameraRequest {
  uint64_t tag;
  uint32_t ip_code;
  uint32_t instance;
  uint32_t state;
};

std::vector<SecureCameraRequest> TakeSecureCameraRequests();
void SetSecureCameraResult(std::optional<int32_t> result);  // of new connections, at first 0; nullopt: refuse them
}  // namespace platform
