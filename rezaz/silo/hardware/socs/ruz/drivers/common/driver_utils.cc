/*
 * Looks up the block size of lossy formats in a fixed table, and turns a range of registers into
 * text. The two functions are independent and keep no state between calls.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "rezaz/api/strings/format.h"

namespace rezaz {

StatusOr<uint32_t> GetHbwcLossyInfo(HalPixelFormat format) {
  using enum HalPixelFormat;
  // The values count units of 32 bytes, so an L96 format has 3 and an L256 format 8. A new lossy
  // format needs an entry here, or the lookup rejects it.
  static constexpr std::pair<HalPixelFormat, uint32_t> kBlockSizes[] = {
      {YCBCR_420_HBWC_L64, 2}, {YCBCR_420_HBWC_L96, 3}, {YCBCR_10_HBWC_L64, 2}, {YCBCR_10_HBWC_L96, 3},
      {YCBCR_10_HBWC_L128, 4}, {RAW16_HBWC_L256, 8},    {RAW16_HBWC_L384, 12},  {RAW12_HBWC_L96, 3},
      {RAW12_HBWC_L128, 4},    {RAW12_HBWC_L160, 5},
  };
  for (const auto& [lossy_format, units] : kBlockSizes) {
    if (lossy_format == format) return units;
  }
  return InvalidArgumentError("not HBWC Lossy format: " + FormatToString(format));
}

void DumpRegisters(std::string_view name, QmisClient* client, int32_t block, uint32_t size, std::string* out) {
  constexpr size_t kRegistersPerLine = 4;
  // Rounds down to whole registers: 22 bytes give 5 reads, and the last 2 bytes are left out.
  const uint32_t count = size / sizeof(uint32_t);
  const RegisterDescriptor first{.block = "dump", .name = "register", .offset = 0, .keep_for_debug = false};
  IoEntryBuilder reads;  // of a size that comes once: not worth a place in the client's cache
  reads.Reserve(count);
  for (uint32_t i = 0; i < count; ++i) reads.Read(block, first[i]);
  const StatusOr<std::vector<RegisterReadResult>> results = reads.Submit(client);

  std::string text = fmt::format("======== Dumping Registers ({}) << Start ========\n", name);
  const auto end = std::back_inserter(text);
  // A failed read still yields the start and end lines with the error between them; the loop below
  // is then skipped.
  if (!results.ok()) fmt::format_to(end, "read registers error: {}\n", results.status());
  // Each line is labelled with the offset of its first register. Five results make a line of four
  // at 0x0 and a line of one at 0x10; the inner bound keeps the short line within the results.
  for (size_t line = 0; results.ok() && line < results->size(); line += kRegistersPerLine) {
    std::string values;
    for (size_t i = line; i < std::min(line + kRegistersPerLine, results->size()); ++i)
      values += fmt::format(" 0x{:x}", (*results)[i].Value());
    fmt::format_to(end, "[{}] 0x{:x} :{}\n", name, (*results)[line].offset, values);
  }
  fmt::format_to(end, "======== Dumping Registers ({}) << End ========\n", name);

  if (out != nullptr) {
    out->append(text);
  } else {
    LOG(INFO) << text;
  }
}

}  // namespace rezaz
