// Lets fmt::format take statuses, durations and Printable objects. For other streamable values there is
// fmt::streamed(x), for addresses fmt::ptr(p).
#pragma once

#include <absl/time/time.h>
#include <fmt/format.h>   // IWYU pragma: export
#include <fmt/ostream.h>  // IWYU pragma: export

#include <concepts>

#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/printable.h"

template <>
struct fmt::formatter<rezaz::Status> : fmt::ostream_formatter {};

template <>
struct fmt::formatter<absl::Duration> : fmt::ostream_formatter {};

template <std::derived_from<rezaz::Printable> T>
struct fmt::formatter<T> : fmt::ostream_formatter {};
