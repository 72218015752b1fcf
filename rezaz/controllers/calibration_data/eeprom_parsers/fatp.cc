/*
 * Turns the identification fields of an EEPROM image into text, walking the layout in order with
 * one reader and handing the entries over through its Finish. An unsupported property type fails
 * the whole block, whereas an invalid byte order costs only that field its value.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/fatp.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

StatusOr<std::string> FieldText(const FatpFieldLayout& field, EepromReader& reader) {
  const bool hexadecimal = field.property_type == FatpPropertyType::kHexString;
  if (!hexadecimal && field.property_type != FatpPropertyType::kInteger) {
    return InternalErrorBuilder() << "Unsupported property type: " << static_cast<uint32_t>(field.property_type);
  }
  // Nothing is read for such a field; its entry holds an empty value of the right form.
  if (field.format != ByteOrder::kBigEndian && field.format != ByteOrder::kLittleEndian) {
    LOG(ERROR) << "Invalid format";
    return hexadecimal ? "0x" : "0";
  }
  if (!hexadecimal) {
    // As a size_t a negative size becomes huge, so the CHECK stops it too.
    const size_t value_size = field.size;
    CHECK(value_size <= sizeof(uint64_t));
    return std::to_string(reader.Number(field.offset, field.size, field.format));
  }
  const EepromImage bytes = reader.Bytes(field.offset, field.size);
  // Little-endian bytes are printed last to first: 0A 1B gives 0x1b0a.
  return field.format == ByteOrder::kBigEndian ? fmt::format("0x{:02x}", fmt::join(bytes, ""))
                                               : fmt::format("0x{:02x}", fmt::join(bytes.rbegin(), bytes.rend(), ""));
}

}  // namespace

StatusOr<std::vector<FatpEntry>> ParseFatpEntries(const FatpBlockLayout& layout, EepromImage image) {
  if (image.empty()) return FailedPreconditionError("EEPROM data is empty.");
  if (layout.fields.empty()) LOG(WARNING) << layout.name << " FATP data offsets is empty.";
  EepromReader reader(image, "FATP");
  std::vector<FatpEntry> entries;
  for (const FatpFieldLayout& field : layout.fields) {
    ASSIGN_OR_RETURN(std::string text, FieldText(field, reader));
    entries.push_back({field.tag, std::move(text)});
  }
  return reader.Finish(std::move(entries));
}

}  // namespace rezaz
