// A valid tuning of all 23 blocks, without files: the built-in one where there is one. The black level is 64, the
// shading gains are 1, the gamma is 1 / 2.2.
//
//   auto bundle = MakeSampleTuningBundle();
//   bundle->AddBlock(SampleBlock("BlcTuning", "dynamic_param { offsets_r: [96, 96, 96, 96] }"));
#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "rezaz/api/tuning/tuning_bundle.h"

namespace google::protobuf {
class Message;
}  // namespace google::protobuf

namespace rezaz {

std::vector<std::string_view> SampleBlockNames();

std::shared_ptr<TuningBundle> MakeSampleTuningBundle();

// `changes` is the text form of the block's message. What it names replaces the sample's values, lists as a whole.
std::shared_ptr<const TuningBlock> SampleBlock(std::string_view name, std::string_view changes = "");

std::shared_ptr<const TuningBlock> EditedSampleBlock(std::string_view name,
                                                     const std::function<void(google::protobuf::Message&)>& edit);

}  // namespace rezaz
