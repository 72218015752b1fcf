// One connection to the secure-camera application in the secure world. It carries one request and its answer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "rezaz/api/status/status.h"

namespace rezaz {

class TrustySessionDevice {
 public:
  TrustySessionDevice() = default;
  TrustySessionDevice(const TrustySessionDevice&) = delete;
  TrustySessionDevice& operator=(const TrustySessionDevice&) = delete;
  ~TrustySessionDevice() { Close(); }

  Status Connect();

  // Gives the application's result, of which 0 is success. Unavailable without a connection.
  StatusOr<int32_t> SendRequest(std::span<const std::byte> request);

  void Close();

 private:
  int fd_ = -1;
};

}  // namespace rezaz
