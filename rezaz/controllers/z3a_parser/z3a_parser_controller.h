#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/utils/three_a/algo_parsers/ae_input_parser.h"
#include "rezaz/utils/three_a/algo_parsers/af_input_parser.h"
#include "rezaz/utils/three_a/algo_parsers/asd_input_parser.h"
#include "rezaz/utils/three_a/algo_parsers/awb_input_parser.h"
#include "rezaz/utils/three_a/algo_parsers/flicker_input_parser.h"

namespace rezaz {

// Makes the 3A input parsers that know how this device's statistics engine lays out its results. Thread-safe.
class Z3aParserController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kZ3aParser;

  std::string GetName() const override { return "Z3aParserController"; }

  // The work record must outlive the parser and its results.
  virtual std::unique_ptr<AeInputParser> CreateAeInputParser(AeStatsWorkRecord* work_record) const = 0;
  virtual std::unique_ptr<AfInputParser> CreateAfInputParser() const = 0;
  virtual std::unique_ptr<AwbInputParser> CreateAwbInputParser() const = 0;
  virtual std::unique_ptr<AsdInputParser> CreateAsdInputParser() const = 0;
  virtual std::unique_ptr<FlickerInputParser> CreateFlickerInputParser() const = 0;
};

}  // namespace rezaz
