// One kind of payload that is saved for reprocessing: the saver's input, the field of the record, and the fetcher's
// output.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/reprocessing/reprocessing_data_controller.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

class ReprocessingChannel {
 public:
  virtual ~ReprocessingChannel() = default;

  virtual InputPort& input() = 0;
  virtual OutputPort& output() = 0;

  // A drop leaves the field null, and a null field gives a drop.
  virtual void Store(const NodeRun& run, ReprocessingData& data) const = 0;
  virtual void Replay(const ReprocessingData& data, NodeRun& run) = 0;
};

template <typename T>
class TypedReprocessingChannel final : public ReprocessingChannel {
 public:
  using Field = std::shared_ptr<T> ReprocessingData::*;

  // The output is numbered as `request`.
  TypedReprocessingChannel(Field field, std::string input_name, const WindowParams& window, std::string output_name,
                           InputPort& request)
      : field_(field), input_(std::move(input_name), window), output_(std::move(output_name), request) {}

  InputPort& input() override { return input_; }
  OutputPort& output() override { return output_; }

  void Store(const NodeRun& run, ReprocessingData& data) const override { data.*field_ = run.GetShared(input_); }
  void Replay(const ReprocessingData& data, NodeRun& run) override { run.Send(output_, data.*field_); }

 private:
  const Field field_;
  TypedInputPort<T> input_;
  TypedOutputPort<T> output_;
};

}  // namespace rezaz
