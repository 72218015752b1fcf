// The first byte chooses a block of the sample tuning, and the second whether its values are kept. The rest is merged
// into its message.
#include <cstddef>
#include <cstdint>
#include <string>

#include <google/protobuf/message.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  const rezaz::LogCapture quiet;
  const auto names = rezaz::SampleBlockNames();
  const auto bundle = rezaz::MakeSampleTuningBundle();
  bundle->AddBlock(rezaz::EditedSampleBlock(names[data[0] % names.size()], [&](google::protobuf::Message& tuning) {
    if (data[1] % 2 == 0) tuning.Clear();
    tuning.MergeFromString(std::string(data + 2, data + size));
  }));
  rezaz::TranslateEverything(*bundle).IgnoreError();
  return 0;
}
