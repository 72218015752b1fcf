#pragma once

#include <string>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {

// An InvalidArgument whose message has this text in it.
inline auto IsRefused(const std::string& text) {
  return StatusIs(StatusCode::kInvalidArgument, ::testing::HasSubstr(text));
}

}  // namespace rezaz
