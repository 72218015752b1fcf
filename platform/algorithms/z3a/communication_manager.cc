#include "platform/algorithms/z3a/communication_manager.h"

#include "platform/algorithms/z3a/folder_gui.h"

namespace z3a_coordinator {

// The library is built without the server that a GUI connects to; a folder may stand in for it.
CommunicationManager* CommunicationManager::GetSharedInstance() {
  static FolderGui gui;
  return gui.IsActive() ? &gui : nullptr;
}

void CommunicationManager::SendToNetworkImpl(rezaz::SourceLocation location, Property property, std::string_view name,
                                             uint64_t key_hash, size_t size, int64_t frame_number, DataType type,
                                             const void* values) {
  Publish(location, property, name, key_hash, type, {static_cast<const uint8_t*>(values), size}, frame_number,
          /*offset=*/0);
}

bool CommunicationManager::HasClients() const {
  const platform::MutexLock lock(mutex_);
  return enabled_ || client_count_ >= 1;
}

uint64_t HashKey(std::string_view key) {
  uint64_t hash = 0x100000001b3;
  for (const char letter : key) hash = (hash ^ static_cast<uint8_t>(letter)) * 0xcbf29ce484222325;
  return hash;
}

}  // namespace z3a_coordinator
