// The driver of the M24C64 family of EEPROMs.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/drivers/eeprom/eeprom_generic_driver.h"

namespace rezaz {

class M24c64EepromDriver : public EepromGenericDriver {
 public:
  explicit M24c64EepromDriver(std::unique_ptr<QmisClient> client,
                              std::optional<EepromDriverOptions> options = std::nullopt);

  std::string GetName() const override { return "M24C64-eeprom"; }

 private:
  StatusOr<std::vector<uint8_t>> ReadData(AddressRange range, uint32_t bytes_per_address) override;
};

// InvalidArgument for an address beyond 16 bits, and for another width than one byte.
StatusOr<std::unique_ptr<EepromDriver>> MakeEepromDriver(std::unique_ptr<QmisClient> client, AddressRange range,
                                                         uint32_t bytes_per_address);

}  // namespace rezaz
