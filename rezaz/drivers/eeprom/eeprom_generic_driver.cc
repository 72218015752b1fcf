#include "rezaz/drivers/eeprom/eeprom_generic_driver.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

EepromGenericDriver::EepromGenericDriver(std::unique_ptr<QmisClient> client, std::optional<EepromDriverOptions> options)
    : EepromDriver(std::move(client), options.value_or(EepromDriverOptions()).settle_time) {}

void EepromGenericDriver::SetMemoryLayout(AddressRange address_to_read, uint32_t bytes_per_address) {
  address_to_read_ = address_to_read;
  bytes_per_address_ = bytes_per_address;
}

Status EepromGenericDriver::LoadData() {
  if (!data_.empty()) return OkStatus();
  CHECK(address_to_read_.has_value() && bytes_per_address_.has_value()) << "Memory layout is not set!";
  if (!IsPoweredUp()) return FailedPreconditionError("Need driver IC powered up before data loading.");
  WaitUntilSettled();
  ASSIGN_OR_RETURN(data_, ReadData(*address_to_read_, *bytes_per_address_));
  data_span_ = data_;
  return OkStatus();
}

StatusOr<Span<const uint8_t>> EepromGenericDriver::GetData() const {
  if (data_.empty()) return FailedPreconditionError("Data is not loaded yet");
  return data_span_;
}

StatusOr<Span<const Span<const uint8_t>>> EepromGenericDriver::GetDataBlocks() const {
  RETURN_IF_ERROR(GetData().status());
  return Span<const Span<const uint8_t>>(&data_span_, 1);
}

StatusOr<std::vector<uint8_t>> EepromGenericDriver::TakeData() {
  RETURN_IF_ERROR(GetData().status());
  return std::exchange(data_, {});
}

}  // namespace rezaz
