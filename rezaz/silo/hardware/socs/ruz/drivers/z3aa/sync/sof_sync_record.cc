/*
 * Compares the frame that the hardware is running with the one its programming was made for, and
 * prints the result as one log line. Make() picks the programmed frame's number by the shadow set
 * in use; the difference of the two numbers then decides staleness and, for batches, how the two
 * windows of frames overlap.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/sof_sync_record.h"

#include <string_view>

#include "rezaz/api/strings/format.h"

namespace rezaz {

SofSyncRecord SofSyncRecord::Make(const SofRegisters& registers, int32_t batch_size, int64_t sof_count,
                                  int64_t timestamp_ns) {
  using enum BatchWindowAlignment;
  // at() rejects a shadow set other than 0 or 1 rather than reading past the array.
  SofSyncRecord record = {.valid = registers.valid,
                          .hw_frame_number = registers.frame_counter,
                          .sw_frame_number = registers.frame_ids.at(registers.shadow_set),
                          .batch_size = batch_size,
                          .sof_count = sof_count,
                          .counter_at_last_switch = registers.counter_at_last_switch,
                          .hw_shadow_set = registers.shadow_set,
                          .frame_id_csr = registers.frame_ids,
                          .timestamp_ns = timestamp_ns};
  const int64_t sw_lead = record.sw_frame_number - record.hw_frame_number;
  record.stale = record.valid && sw_lead < 0;
  // Alignment stays kAligned and batch_index 0 here, even for a single frame whose numbers differ;
  // there `stale` and the numbers tell.
  if (!record.valid || batch_size == 1 || sw_lead == 0) return record;

  // With batches of 4 and hardware frame 9, software frame 5 leads by -4: 5-8 and 9-12 share
  // nothing.
  if (sw_lead <= -batch_size || sw_lead >= batch_size) {
    record.alignment = sw_lead < 0 ? kNoOverlapHwAhead : kNoOverlapSwAhead;
    record.batch_index = -1;
  } else {
    record.alignment = sw_lead < 0 ? kOverlappedHwAhead : kOverlappedSwAhead;
    // Hardware 9-12 and software 11-14 give a lead of 2, so the first two frames that ran were not
    // asked for.
    record.batch_index = sw_lead < 0 ? 0 : sw_lead;
  }
  return record;
}

std::ostream& operator<<(std::ostream& out, const SofSyncRecord& record) {
  // Indexed by the enum's value, so the order must follow BatchWindowAlignment.
  constexpr std::string_view kAlignmentNames[] = {"Aligned", "NoOverlapHwAhead", "NoOverlapSwAhead",
                                                  "OverlappedHwAhead", "OverlappedSwAhead"};
  const auto [first_id, second_id] = record.frame_id_csr;
  out << fmt::format("[Frame {}][SOF {}][{:^7}] frame_id: {}, Timestamp: {}, HW was last programmed at SOF of Frame {}",
                     record.hw_frame_number, record.sof_count,
                     record.stale ? "STALE" : (record.valid ? "VALID" : "DROPPED"),
                     record.hw_shadow_set != 0 ? fmt::format("{}:[{}]", first_id, second_id)
                                               : fmt::format("[{}]:{}", first_id, second_id),
                     record.timestamp_ns, record.counter_at_last_switch);
  if (record.alignment == BatchWindowAlignment::kAligned) return out;
  return out << fmt::format(" sw/hw batch window [{}-{}] [{}-{}] [{}].", record.sw_frame_number,
                            record.sw_frame_number + record.batch_size - 1, record.hw_frame_number,
                            record.hw_frame_number + record.batch_size - 1,
                            kAlignmentNames[static_cast<int>(record.alignment)]);
}

}  // namespace rezaz
