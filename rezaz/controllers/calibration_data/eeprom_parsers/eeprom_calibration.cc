#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

#include <numeric>

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, const OffsetRange& range) {
  return out << "[" << range.begin << ", " << range.end << "]";
}

std::optional<ChecksumSpec> ChecksumSpec::UpTo(uint32_t first_byte, std::optional<uint32_t> checksum_offset) {
  if (!checksum_offset) return std::nullopt;
  const uint32_t last_byte = *checksum_offset - 1;
  return ChecksumSpec{{std::min(first_byte, last_byte), std::max(first_byte, last_byte)}, *checksum_offset};
}

StatusOr<ChecksumResult> CalculateChecksum(EepromImage image, const ChecksumSpec& spec) {
  const OffsetRange& range = spec.covering_range;
  const uint64_t at = spec.checksum_offset;
  if (image.size() <= range.end) {
    return InvalidArgumentErrorBuilder()
           << "Checksum covering offset range is outside EEPROM byte count. Covering range: " << range
           << " EEPROM byte count " << image.size();
  }
  if (image.size() <= at + 1) {
    return InvalidArgumentErrorBuilder() << "Checksum offset is outside EEPROM byte count. Checksum offset: [" << at
                                         << ", " << at + 1 << "] EEPROM byte count " << image.size();
  }
  const EepromImage bytes =
      range.begin > range.end ? EepromImage() : image.first(range.end + size_t{1}).subspan(range.begin);
  return ChecksumResult{.covering_range = range,
                        .checksum_offset = spec.checksum_offset,
                        .sum = static_cast<uint16_t>(std::accumulate(bytes.begin(), bytes.end(), 0u)),
                        .checksum = static_cast<uint16_t>(image[at] << 8 | image[at + 1]),
                        .all_0xff = std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0xFF; })};
}

void LogChecksumVerdict(EepromImage image, const std::optional<ChecksumSpec>& spec, std::string_view erased_words,
                        std::string_view corrupted_words) {
  if (!spec) return;
  const StatusOr<ChecksumResult> result = CalculateChecksum(image, *spec);
  if (!result.ok()) {
    LOG(ERROR) << "Failed calculating checksum: " << result.status();
  } else if (result->all_0xff) {
    LOG(INFO) << "All the " << erased_words << " in range " << result->covering_range << " are 0xFF";
  } else if (!result->IsGood()) {
    LOG(ERROR) << corrupted_words << " is corrupted in range " << result->covering_range << ", sum " << result->sum
               << ", check sum " << result->checksum;
  }
}

EepromImage EepromReader::Bytes(int64_t offset, int64_t size) {
  if (offset >= 0 && size >= 0 && size <= std::ssize(image_) - offset) return image_.subspan(offset, size);
  if (status_.ok()) {
    status_ = OutOfRangeErrorBuilder() << block_
                                       << " calibration: The offset of the value is out of bound of EEPROM data. "
                                       << "EEPROM data size: " << image_.size() << ", offset: " << offset
                                       << ", size: " << size;
  }
  return {};
}

uint64_t EepromReader::Number(int64_t offset, int size, ByteOrder order) {
  const EepromImage bytes = Bytes(offset, size);
  uint64_t value = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    value = value << 8 | bytes[order == ByteOrder::kLittleEndian ? bytes.size() - 1 - i : i];
  }
  return value;
}

}  // namespace rezaz
