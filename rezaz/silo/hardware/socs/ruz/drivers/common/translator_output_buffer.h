// Holds one frame's output of a translator in recycled memory, for as long as a transaction points into it: the bytes
// of IoEntryBuilder::WriteBytes are not copied. Copies share the record.
#pragma once

#include <memory>
#include <type_traits>
#include <utility>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

template <typename TranslatorOutputType>
class TranslatorOutputBuffer {
  static_assert(std::is_trivially_destructible_v<TranslatorOutputType>);

 public:
  // With a record of default values. The allocator serves heap memory, and outlives the result.
  static StatusOr<TranslatorOutputBuffer> Make(Allocator& allocator) {
    constexpr size_t kSize = sizeof(TranslatorOutputType);
    ASSIGN_OR_RETURN(const std::shared_ptr<Buffer> buffer,
                     AllocateBuffer(allocator, kSize, kAllocHeap, GetDoneFenceFactory(),
                                    {"TranslatorOutputBuffer::TranslatorOutputBuffer"}));
    ASSIGN_OR_RETURN(std::shared_ptr<BufferMapping> mapping, buffer->Map(0, kSize, BufferAccessMode::kReadWrite));
    auto* const record = std::construct_at(reinterpret_cast<TranslatorOutputType*>(mapping->GetData()));
    return TranslatorOutputBuffer({std::move(mapping), record});
  }

  TranslatorOutputType& operator*() const { return *translator_output_; }
  TranslatorOutputType* operator->() const { return translator_output_.get(); }

 private:
  explicit TranslatorOutputBuffer(std::shared_ptr<TranslatorOutputType> record)
      : translator_output_(std::move(record)) {}

  std::shared_ptr<TranslatorOutputType> translator_output_;
};

}  // namespace rezaz
