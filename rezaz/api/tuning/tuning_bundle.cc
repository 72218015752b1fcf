#include "rezaz/api/tuning/tuning_bundle.h"

#include <string>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

void TuningBundle::AddBlock(std::shared_ptr<const TuningBlock> block) {
  CHECK(block != nullptr);
  std::string name(StripProtoPackage(block->GetTypeName()));
  blocks_.insert_or_assign(std::move(name), std::move(block));
}

std::shared_ptr<const TuningBlock> TuningBundle::GetBlock(std::string_view name) const {
  const auto it = blocks_.find(name);
  return it == blocks_.end() ? nullptr : it->second;
}

}  // namespace rezaz
