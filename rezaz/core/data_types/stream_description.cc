#include "rezaz/core/data_types/stream_description.h"

#include <tuple>

#include "absl/hash/hash.h"

namespace rezaz {
namespace {

auto HashedFields(const HwlStreamInfo& stream) {
  return std::tuple(stream.physical_camera_id, stream.stream_type, stream.use_case, stream.usage, stream.format,
                    stream.is_implementation_defined_format, stream.rotation, stream.width, stream.height,
                    stream.is_framework_physical_stream, stream.dynamic_range_profile,
                    stream.intended_for_max_resolution_mode, stream.group_id);
}

}  // namespace

size_t StreamDescriptionHash::operator()(const HwlStreamInfo& stream) const {
  return absl::HashOf(HashedFields(stream));
}

bool StreamDescriptionEqual::operator()(const HwlStreamInfo& a, const HwlStreamInfo& b) const {
  return HashedFields(a) == HashedFields(b) && a.data_space == b.data_space;
}

}  // namespace rezaz
