// What the tree walk (interpolator.cc) and the generated routines of the message types (generate_blending.py) share.
//
// An interpolated message is a weighted sum of leaves. The first leaf is taken whole and scaled; it alone decides the
// structure of the result and every field that is no float.
//   ScaleMessage(msg, w)      multiplies every float of the message and of the sub-messages that it has.
//   WeightedAdd(src, dst, w)  adds w * src to every float of dst, product and sum rounded separately, wherever the two
//                             have the same structure: the sub-message in both, the same case of a oneof, lists of the
//                             same length. Elsewhere dst stays as it is.
// An absent float counts as 0, and every float that is written is present afterwards.
#pragma once

#include <google/protobuf/message.h>
#include <google/protobuf/repeated_field.h>

#include <memory>
#include <span>
#include <string_view>

namespace rezaz {

// The routines of one message type. The messages that they are given must be of that type.
struct InterpolatedType {
  std::string_view full_name;
  std::unique_ptr<google::protobuf::Message> (*make)();
  void (*add)(const google::protobuf::Message& src, google::protobuf::Message* dst, float weight);
  void (*scale)(google::protobuf::Message* message, float weight);
};

// The types that can be interpolated, by family of schemas.
std::span<const InterpolatedType> CommonTypesDispatch();
std::span<const InterpolatedType> BrackenfoldTypesDispatch();
std::span<const InterpolatedType> LscTablesDispatch();
std::span<const InterpolatedType> DavadTypesDispatch();

template <typename T, void (*kWeightedAdd)(const T&, T*, float), void (*kScaleMessage)(T*, float)>
constexpr InterpolatedType MakeInterpolatedType(std::string_view full_name) {
  using google::protobuf::Message;
  return {
      .full_name = full_name,
      .make = []() -> std::unique_ptr<Message> { return std::make_unique<T>(); },
      .add = [](const Message& src, Message* dst,
                float weight) { kWeightedAdd(static_cast<const T&>(src), static_cast<T*>(dst), weight); },
      .scale = [](Message* message, float weight) { kScaleMessage(static_cast<T*>(message), weight); },
  };
}

// The rules for a list of floats.
void WeightedAddFloats(const google::protobuf::RepeatedField<float>& src, google::protobuf::RepeatedField<float>* dst,
                       float weight);
void ScaleFloats(google::protobuf::RepeatedField<float>* values, float weight);

}  // namespace rezaz
