// Turns framework buffers into files that common viewers open.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/camera_framework/hal_types.h"

namespace host {

// A JPEG is written as it is, YUV as PPM of 8 bits, P010 as PPM of 10, and raw images as PGM of their unpacked samples;
// `white_level` is the largest of RAW16. The file appears whole or not at all.
//
// Returns the number of bytes written. Nothing, and *error, when the file cannot be written; 0 when the buffer holds no
// picture.
std::optional<uint64_t> WriteImageFile(const std::string& path, const android::vorivu_camera_hal::Stream& stream,
                                       const android::vorivu_camera_hal::HalStream& hal_stream, buffer_handle_t buffer,
                                       int32_t white_level, std::string* error);

// What WriteImageFile writes; empty when the buffer holds no picture.
std::string EncodeImageFile(const android::vorivu_camera_hal::Stream& stream,
                            const android::vorivu_camera_hal::HalStream& hal_stream, buffer_handle_t buffer,
                            int32_t white_level);

// The file appears whole or not at all. False, and *error, when it cannot be written.
bool WriteWholeFile(const std::string& path, const std::string& content, std::string* error);

}  // namespace host
