#include "platform/algorithms/z3a/parsed_inputs.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

ParsedAwbStatsStorage::ParsedAwbStatsStorage(std::unique_ptr<ParsedAwbSimpleStatistics> record)
    : storage_(std::move(record)) {}

ParsedAwbStatsStorage::ParsedAwbStatsStorage(std::unique_ptr<BufferMapping> view) : storage_(std::move(view)) {}

ParsedAwbSimpleStatistics* ParsedAwbStatsStorage::GetStatsPointer() const {
  if (const auto* record = std::get_if<std::unique_ptr<ParsedAwbSimpleStatistics>>(&storage_)) return record->get();

  BufferMapping* buffer = std::get<std::unique_ptr<BufferMapping>>(storage_).get();
  if (buffer == nullptr) return nullptr;
  CHECK_GE(buffer->GetSize(), sizeof(ParsedAwbSimpleStatistics));
  void* ptr = buffer->GetData();
  CHECK_EQ(reinterpret_cast<uintptr_t>(ptr) % alignof(ParsedAwbSimpleStatistics), 0ul)
      << "Provided buffer is not aligned: " << ptr << ". Required alignment: " << alignof(ParsedAwbSimpleStatistics);
  return static_cast<ParsedAwbSimpleStatistics*>(ptr);
}

}  // namespace rezaz
