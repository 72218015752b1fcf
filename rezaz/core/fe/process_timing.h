// When a node's latest runs began, so that a frame which was programmed too late can be explained in the log.
#pragma once

#include <cstdint>

#include "rezaz/api/time/time.h"

namespace rezaz {

struct ProcessTiming {
  // The record of the run that begins now, after this one.
  ProcessTiming Next(uint32_t request_id) const {
    const Time now = Now();
    return {now, request_id, now - start_time};
  }

  Time start_time = InfinitePast();
  uint32_t framework_request_id = UINT32_MAX;
  Duration interval;  // since the start of the run before
};

}  // namespace rezaz
