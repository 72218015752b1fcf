// Lets the 3A debug GUI watch a per-frame message and put its own in its place.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include <google/protobuf/message_lite.h>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

// The name by which the GUI knows messages of this type: "[zeruzeve.LocalToneMappingDataV1]" and the suffix.
std::string InterceptKeyOf(const google::protobuf::MessageLite& message, std::string_view suffix = "");

// Whether anybody listens. Ask before making a message only to offer it.
bool CanIntercept(z3a_coordinator::CommunicationManager& manager);

// Publishes the message if the GUI asks for the key, then replaces it if the GUI has one for the frame. True when it
// was replaced; of a replacement that does not parse, the message keeps as much as did. `offset` tells apart several
// sources of one key.
bool InterceptProto(z3a_coordinator::CommunicationManager& manager, std::string_view key,
                    google::protobuf::MessageLite& message, uint32_t frame_number, int32_t offset = 0,
                    SourceLocation location = SourceLocation::current());

}  // namespace rezaz
