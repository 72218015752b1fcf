#include "rezaz/api/tuning/tuning_bundle.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

void TuningBundle::AddBlock(std::shared_ptr<const TuningBlock> block) {
  CHECK(block != nullptr);
  const std::string_view name = StripProtoPackage(block->GetTypeName());
  const auto it = std::ranges::find(blocks_, name, &NamedBlock::name);
  if (it == blocks_.end()) {
    blocks_.push_back({name, std::move(block)});
  } else {
    *it = {name, std::move(block)};
  }
}

std::shared_ptr<const TuningBlock> TuningBundle::GetBlock(std::string_view name) const {
  const auto it = std::ranges::find(blocks_, name, &NamedBlock::name);
  return it == blocks_.end() ? nullptr : it->block;
}

}  // namespace rezaz
