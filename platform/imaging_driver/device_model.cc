#include "platform/imaging_driver/device_model.h"

#include <utility>

namespace imaging_driver {

RegisterBank::RegisterBank(const RegisterBank& other) : values_(other.CopyOfValues()) {}

RegisterBank& RegisterBank::operator=(const RegisterBank& other) {
  Values values = other.CopyOfValues();
  const platform::MutexLock lock(mutex_);
  values_ = std::move(values);
  return *this;
}

RegisterBank::Values RegisterBank::CopyOfValues() const {
  const platform::MutexLock lock(mutex_);
  return values_;
}

uint32_t RegisterBank::Get(uint32_t offset) const {
  const platform::MutexLock lock(mutex_);
  const auto found = values_.find(offset);
  return found == values_.end() ? 0 : found->second;
}

void RegisterBank::Set(uint32_t offset, uint32_t value) {
  const platform::MutexLock lock(mutex_);
  values_[offset] = value;
}

uint32_t RegisterBank::Field(uint32_t offset, int first_bit, int width) const {
  return Get(offset) >> first_bit & static_cast<uint32_t>((uint64_t{1} << width) - 1);
}

void RegisterBank::CopyWritten(uint32_t from, uint32_t to, uint32_t size) {
  const platform::MutexLock lock(mutex_);
  std::vector<std::pair<uint32_t, uint32_t>> copies;
  for (const auto& [offset, value] : values_) {
    if (offset >= from && offset - from < size) copies.emplace_back(offset - from + to, value);
  }
  for (const auto& [offset, value] : copies) values_[offset] = value;
}

void RegisterBank::Clear() {
  const platform::MutexLock lock(mutex_);
  values_.clear();
}

uint32_t DeviceModel::ReadRegister(int block, uint32_t offset) { return host_.bank(block).Get(offset); }

void DeviceModel::WriteRegister(int block, uint32_t offset, uint32_t value) { host_.bank(block).Set(offset, value); }

}  // namespace imaging_driver
