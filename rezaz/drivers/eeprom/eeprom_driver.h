// Powers the EEPROM of a camera module and reads its calibration, once. Not thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class QmisClient;

class EepromDriver {
 public:
  virtual ~EepromDriver();

  virtual std::string GetName() const = 0;

  // Both may be repeated. What was loaded outlasts the power.
  virtual bool IsPoweredUp() const { return is_powered_up_; }
  virtual Status PowerUp();
  virtual Status PowerDown();

  // Waits until the part has settled. FailedPrecondition while it is off; does nothing when the data are there.
  virtual Status LoadData() = 0;

  // All three: FailedPrecondition until the data are loaded, and again after they were taken.
  virtual StatusOr<Span<const uint8_t>> GetData() const = 0;
  virtual StatusOr<Span<const Span<const uint8_t>>> GetDataBlocks() const = 0;
  virtual StatusOr<std::vector<uint8_t>> TakeData() = 0;

 protected:
  EepromDriver(std::unique_ptr<QmisClient> client, Duration settle_time);

  QmisClient* client() const { return client_.get(); }
  void WaitUntilSettled() const;

 private:
  bool is_powered_up_ = false;
  const std::unique_ptr<QmisClient> client_;
  const Duration settle_time_;
  Time ready_time_;
};

}  // namespace rezaz
