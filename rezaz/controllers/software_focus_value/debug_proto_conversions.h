// Between the records of the focus-value library and the messages of the 3A debug GUI.
#pragma once

#include <cstdint>
#include <span>

#include "platform/algorithms/swfv/software_focus_value.h"
#include "rezaz/controllers/software_focus_value/swfv_debug.pb.h"

namespace rezaz {

// `luma` is the image that the input points to. Of a replacement it and the filters are taken only if they have the
// size of those that are there; the input then points into `replacement`.
void ApplyReplacement(const z3a_debug_data::swfv::SwfvLibInput& replacement, std::span<const uint8_t> luma,
                      SwfvInput& input);

z3a_debug_data::swfv::SwfvLibInput ToProto(const SwfvInput& input, std::span<const uint8_t> luma);
z3a_debug_data::swfv::SwfvLibOutput ToProto(const SwfvOutput& output);

}  // namespace rezaz
