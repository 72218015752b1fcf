#include "rezaz_iq/z3agui/intercept_proto.h"

#include <vector>

#include "absl/strings/str_cat.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

using z3a_coordinator::CommunicationManager;

std::string InterceptKeyOf(const google::protobuf::MessageLite& message, std::string_view suffix) {
  return absl::StrCat("[", message.GetTypeName(), "]").append(suffix);
}

bool CanIntercept(CommunicationManager& manager) { return manager.HasClients() && manager.IsActive(); }

bool InterceptProto(CommunicationManager& manager, std::string_view key, google::protobuf::MessageLite& message,
                    uint32_t frame_number, int32_t offset, SourceLocation location) {
  if (!CanIntercept(manager)) return false;

  const uint64_t key_hash = z3a_coordinator::HashKey(key);
  const uint64_t identifier = key_hash + static_cast<uint64_t>(int64_t{offset});
  const std::vector<uint8_t> replacement = manager.FetchOverride(identifier, frame_number);
  if (manager.IsKeyRequested(identifier)) {
    std::vector<uint8_t> serialized(message.ByteSizeLong());
    message.SerializeWithCachedSizesToArray(serialized.data());
    manager.Publish(location, CommunicationManager::Property::kMessage, key, key_hash,
                    CommunicationManager::DataType::kMessage, serialized, frame_number, offset);
  }

  if (replacement.empty()) return false;
  if (!message.ParseFromArray(replacement.data(), static_cast<int>(replacement.size()))) {
    LOG_EVERY_N_SEC(WARNING, 1) << "The replacement for " << key << " does not parse";
  }
  return true;
}

}  // namespace rezaz
