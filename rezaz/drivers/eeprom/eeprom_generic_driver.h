// An EEPROM driver whose data are one range of addresses.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/drivers/eeprom/eeprom_driver.h"
#include "rezaz/drivers/sensors/module_descriptions.h"

namespace rezaz {

struct EepromDriverOptions {
  Duration settle_time = Milliseconds(10);
};

class EepromGenericDriver : public EepromDriver {
 public:
  // Before the first load.
  void SetMemoryLayout(AddressRange address_to_read, uint32_t bytes_per_address);

  Status LoadData() override;
  StatusOr<Span<const uint8_t>> GetData() const override;
  StatusOr<Span<const Span<const uint8_t>>> GetDataBlocks() const override;
  StatusOr<std::vector<uint8_t>> TakeData() override;

 protected:
  EepromGenericDriver(std::unique_ptr<QmisClient> client, std::optional<EepromDriverOptions> options);

  virtual StatusOr<std::vector<uint8_t>> ReadData(AddressRange range, uint32_t bytes_per_address) = 0;

 private:
  std::optional<AddressRange> address_to_read_;
  std::optional<uint32_t> bytes_per_address_;
  std::vector<uint8_t> data_;  // empty: not loaded
  Span<const uint8_t> data_span_;
};

}  // namespace rezaz
