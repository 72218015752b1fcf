#pragma once

#include <memory>

#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"

namespace rezaz {

// The parsers of the Pro chip, which also measures contrast with luma, the sums of dark and saturated pixels, and
// differences between neighbours.
class RuzProZ3aParserController final : public Z3aParserController {
 public:
  std::unique_ptr<AeInputParser> CreateAeInputParser(AeStatsWorkRecord* work_record) const override;
  std::unique_ptr<AfInputParser> CreateAfInputParser() const override;
  std::unique_ptr<AwbInputParser> CreateAwbInputParser() const override;
  std::unique_ptr<AsdInputParser> CreateAsdInputParser() const override;
  std::unique_ptr<FlickerInputParser> CreateFlickerInputParser() const override;
};

}  // namespace rezaz
