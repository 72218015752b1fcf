// The tuning blocks of the chip: one class for each type of tuning message.
#pragma once

#include <memory>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace zeruzeve::brackenfold {
class LscTuning;
}  // namespace zeruzeve::brackenfold

namespace rezaz {

template <typename Message>
class IspTuningBlock;

// What all of them have, above the interface through which code that does not know the message sees them.
template <typename Message, typename Interface>
class IspTuningBlockBase : public Interface {
 public:
  IspTuningBlockBase() = default;
  explicit IspTuningBlockBase(Message message) : message_(std::move(message)) {}

  // Null, and logs an error, when the block holds another type of message.
  static const Message* GetTuningProto(const TuningBlock& block) {
    if (block.GetTypeName() == TypeName()) return &static_cast<const IspTuningBlockBase&>(block).message_;
    LOG(ERROR) << "Incorrect tuning block type: " << block.GetTypeName() << ", expected: " << TypeName();
    return nullptr;
  }

  const Message& message() const { return message_; }
  Message& message() { return message_; }

  std::string_view GetTypeName() const override { return TypeName(); }
  std::unique_ptr<TuningBlock> Clone() const override { return std::make_unique<IspTuningBlock<Message>>(message_); }

 private:
  static std::string_view TypeName() {
    // Every block of every frame is asked for it.
    static const std::string_view name = Message::descriptor()->full_name();
    return name;
  }

  Message message_;
};

// A tuning block that holds a message of this type. Its maker fills the message before the block goes into a bundle.
//
//   const auto* tuning = IspTuningBlock<zeruzeve::NoiseProfileTuning>::GetTuningProto(*block);
template <typename Message>
class IspTuningBlock : public IspTuningBlockBase<Message, TuningBlock> {
 public:
  using IspTuningBlockBase<Message, TuningBlock>::IspTuningBlockBase;
};

template <>
class IspTuningBlock<zeruzeve::brackenfold::LscTuning>;  // in isp_lsc_tuning_block.h

template <typename Message>
std::shared_ptr<IspTuningBlock<Message>> MakeTuningBlock(Message message) {
  return std::make_shared<IspTuningBlock<Message>>(std::move(message));
}

}  // namespace rezaz
