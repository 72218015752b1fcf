#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

M24c64EepromDriver::M24c64EepromDriver(std::unique_ptr<QmisClient> client, std::optional<EepromDriverOptions> options)
    : EepromGenericDriver(std::move(client), options) {}

StatusOr<std::vector<uint8_t>> M24c64EepromDriver::ReadData(AddressRange range, uint32_t bytes_per_address) {
  constexpr size_t kChunkBytes = 128;
  const size_t total = std::max<int64_t>(bytes_per_address * (int64_t{range.last} - range.first + 1), 0);
  std::vector<uint8_t> data;
  data.reserve(total);
  while (data.size() < total) {
    const size_t length = std::min(total - data.size(), kChunkBytes);
    const uint32_t address = range.first + data.size();
    ASSIGN_OR_RETURN(const std::vector<RegisterReadResult> results,
                     IoEntryBuilder(client()).ReadBytes(0, {"FYRAX", "ReadData", address}, length).Submit());
    if (results.size() != 1)
      return UnknownErrorBuilder() << "Expected to read back one result but received " << results.size();
    if (results[0].bytes.size() != length) {
      return UnknownError(
          fmt::format("Unexpected return size from register read addr: {}. Expected {} bytes but got {}.", address,
                      length, results[0].bytes.size()));
    }
    data.insert(data.end(), results[0].bytes.begin(), results[0].bytes.end());
  }
  return data;
}

StatusOr<std::unique_ptr<EepromDriver>> MakeEepromDriver(std::unique_ptr<QmisClient> client, AddressRange range,
                                                         uint32_t bytes_per_address) {
  constexpr AddressRange kSupported = {0, 0xFFFF};
  if (range.last > kSupported.last) {
    return InvalidArgumentErrorBuilder() << "Unsupported address range. Requested: " << range
                                         << "; Supported: " << kSupported;
  }
  if (bytes_per_address != 1) {
    return InvalidArgumentErrorBuilder() << "Unsupported bytes per address. Requested: " << bytes_per_address
                                         << "; Supported: 1";
  }
  auto driver = std::make_unique<M24c64EepromDriver>(std::move(client));
  driver->SetMemoryLayout(range, bytes_per_address);
  return driver;
}

}  // namespace rezaz
