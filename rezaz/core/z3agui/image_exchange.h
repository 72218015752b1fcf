// Shows images to the 3A debug GUI, and takes its bytes for them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

// What the GUI calls images like this one, such as "37_4000x3000". Of a processed image it also has the row stride, the
// colour space and the order of the chroma.
std::string MakeImageLabel(const Image& image);

// By this the GUI knows a label of one camera.
uint64_t GetPropertyId(std::string_view label, int32_t camera_id);

// Publishes the image if the GUI wants it, and then overwrites it with what the GUI has for it. Nothing without a GUI.
void ExchangeImage(z3a_coordinator::CommunicationManager& manager, z3a_coordinator::CommunicationManager::Property kind,
                   std::string_view label, const Image& image, int64_t frame_number, int32_t camera_id,
                   SourceLocation location = SourceLocation::current());

// Internal unless there are as many bytes as the image's planes have.
Status CopyBytesIntoImage(std::span<const uint8_t> bytes, const Image& image);

}  // namespace rezaz
