// How the pre-processor's blocks write the records of their translators.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

#include "rezaz/qmis/io_entry_builder.h"

namespace rezaz::ipp {

constexpr size_t CountWords(std::span<const RegisterDescriptor> table) {
  size_t words = 0;
  for (const RegisterDescriptor& reg : table) words += reg.count;
  return words;
}

inline void WriteWords(IoEntryBuilder& io, int32_t core, std::span<const RegisterDescriptor> table,
                       std::span<const uint32_t> words) {
  for (const RegisterDescriptor& reg : table) {
    if (reg.IsPlaced()) io.Write(core, reg, words.first(reg.count));
    words = words.subspan(reg.count);
  }
}

template <size_t kWords>
void WriteTable(IoEntryBuilder& io, int32_t core, const RegisterDescriptor& reg,
                const std::array<uint32_t, kWords>& words) {
  CHECK_EQ(reg.count, kWords);
  WriteWords(io, core, {&reg, 1}, words);
}

// Writes the first `kBytes` of the record, which are what the table names.
template <const auto& kTable, size_t kBytes = 0, typename Record>
void WriteRecord(IoEntryBuilder& io, int32_t core, const Record& record) {
  std::array<uint32_t, CountWords(kTable)> words;
  static_assert(std::is_trivially_copyable_v<Record> && sizeof(words) == (kBytes != 0 ? kBytes : sizeof(Record)));
  std::memcpy(words.data(), &record, sizeof(words));
  WriteWords(io, core, kTable, words);
}

}  // namespace rezaz::ipp
