#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

// A tuning block that holds a message of this type. Its maker fills the message before the block goes into a bundle.
//
//   const auto* tuning = IspTuningBlock<zeruzeve::NoiseProfileTuning>::GetTuningProto(*block);
template <typename Message>
class IspTuningBlock : public TuningBlock {
 public:
  // Null, and logs an error, when the block holds another type of message.
  static const Message* GetTuningProto(const TuningBlock& block) {
    if (block.GetTypeName() == TypeName()) return &static_cast<const IspTuningBlock&>(block).message_;
    LOG(ERROR) << "Incorrect tuning block type: " << block.GetTypeName() << ", expected: " << TypeName();
    return nullptr;
  }

  const Message& message() const { return message_; }
  Message& message() { return message_; }

  std::string_view GetTypeName() const override { return TypeName(); }
  std::unique_ptr<TuningBlock> Clone() const override { return std::make_unique<IspTuningBlock>(*this); }

 private:
  static std::string_view TypeName() { return Message::descriptor()->full_name(); }

  Message message_;
};

}  // namespace rezaz
