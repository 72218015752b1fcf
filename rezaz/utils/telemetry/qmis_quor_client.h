#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// A QmisClient that also tells the camera telemetry client when a register access or the device's power-up fails. For
// the parts of a camera module, where such a failure points to broken hardware. Results are passed on unchanged.
class QmisQuorClient : public QmisClient {
 public:
  static StatusOr<std::unique_ptr<QmisClient>> Create(std::unique_ptr<Device> device);

  StatusOr<uint64_t> RegisterRead(int32_t block, uint64_t offset) override;
  StatusOr<uint64_t> RegisterRead(int32_t block, const RegisterDescriptor& reg) override;
  Status RegisterWrite(int32_t block, uint64_t offset, uint64_t value) override;
  Status RegisterWrite(int32_t block, const RegisterDescriptor& reg, uint64_t value) override;
  Status DeviceEnable() override;

 private:
  QmisQuorClient(std::unique_ptr<Device> device, Status* status);

  template <typename Result>
  Result ReportAccess(Result result) const;
  bool HasHardwareStatus() const;
};

}  // namespace rezaz
