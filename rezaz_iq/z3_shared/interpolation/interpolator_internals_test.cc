// The generated routines of every type against the same rules written once with reflection.

#include "rezaz_iq/z3_shared/interpolation/interpolator_internals.h"

#include <google/protobuf/descriptor.h>
#include <gtest/gtest.h>

#include <memory>
#include <random>

namespace rezaz {
namespace {

using ::google::protobuf::FieldDescriptor;
using ::google::protobuf::Message;
using ::google::protobuf::Reflection;

// Goes by the descriptor, so fields that are not set are listed too.
std::vector<const FieldDescriptor*> FieldsOf(const Message& message) {
  std::vector<const FieldDescriptor*> fields;
  for (int i = 0; i < message.GetDescriptor()->field_count(); ++i) fields.push_back(message.GetDescriptor()->field(i));
  return fields;
}

// Leaves out a quarter of the fields and gives most lists the same length, so that two messages both match and differ.
void Randomize(Message* message, std::mt19937& random) {
  const Reflection& r = *message->GetReflection();
  for (const FieldDescriptor* field : FieldsOf(*message)) {
    const bool list = field->is_repeated();
    // Three times in four a list gets 2 elements and a single field is set; otherwise a list gets
    // 0 to 11 elements and a single field is left out. Of a oneof the member set last remains, so
    // two messages may hold different cases.
    const int count = random() % 4 != 0 ? (list ? 2 : 1) : list ? random() % 12 : 0;
    for (int i = 0; i < count; ++i) {
      const float number = std::uniform_real_distribution<float>(-100, 100)(random);
      switch (field->cpp_type()) {
        case FieldDescriptor::CPPTYPE_FLOAT:
          (r.*(list ? &Reflection::AddFloat : &Reflection::SetFloat))(message, field, number);
          break;
        case FieldDescriptor::CPPTYPE_INT32:
          (r.*(list ? &Reflection::AddInt32 : &Reflection::SetInt32))(message, field, number);
          break;
        case FieldDescriptor::CPPTYPE_UINT32:
          (r.*(list ? &Reflection::AddUInt32 : &Reflection::SetUInt32))(message, field, random());
          break;
        case FieldDescriptor::CPPTYPE_BOOL:
          (r.*(list ? &Reflection::AddBool : &Reflection::SetBool))(message, field, number > 0);
          break;
        case FieldDescriptor::CPPTYPE_ENUM:
          (r.*(list ? &Reflection::AddEnumValue : &Reflection::SetEnumValue))(message, field, random() % 2);
          break;
        case FieldDescriptor::CPPTYPE_MESSAGE:
          Randomize(list ? r.AddMessage(message, field) : r.MutableMessage(message, field), random);
          break;
        // Strings, doubles and 64-bit integers end up here, so a schema that starts to use them
        // fails the test until a rule exists.
        default: FAIL() << field->full_name() << " is of a kind for which there is no rule";
      }
    }
  }
}

// Sets each float of dst to combine(its value, that of src) wherever the two have the same structure.
void Combine(const Message& src, Message* dst, const auto& combine) {
  // One reflection serves both messages, which must therefore be of the same type.
  const Reflection& r = *src.GetReflection();
  for (const FieldDescriptor* field : FieldsOf(src)) {
    const bool is_float = field->cpp_type() == FieldDescriptor::CPPTYPE_FLOAT;
    const bool is_message = field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
    if (field->is_repeated()) {
      // Covers lists of messages as well: with unequal lengths none of their elements are
      // combined.
      if (r.FieldSize(src, field) != r.FieldSize(*dst, field)) continue;
      for (int i = 0; i < r.FieldSize(src, field); ++i) {
        if (is_message) Combine(r.GetRepeatedMessage(src, field, i), r.MutableRepeatedMessage(dst, field, i), combine);
        if (!is_float) continue;
        r.SetRepeatedFloat(dst, field, i,
                           combine(r.GetRepeatedFloat(*dst, field, i), r.GetRepeatedFloat(src, field, i)));
      }
    } else if (is_float) {
      // Runs for absent floats too: they read as their default and are written back.
      r.SetFloat(dst, field, combine(r.GetFloat(*dst, field), r.GetFloat(src, field)));
    } else if (is_message && r.HasField(src, field) && r.HasField(*dst, field)) {
      // MutableMessage would create a sub-message that dst lacks, hence the test for both sides.
      Combine(r.GetMessage(src, field), r.MutableMessage(dst, field), combine);
    }
  }
}

void CheckType(const InterpolatedType& type, std::mt19937& random) {
  const std::unique_ptr<Message> actual = type.make(), expected = type.make(), leaf = type.make();
  // The tree walk finds the routines by this name and they cast without a check, so a wrong name
  // would apply them to another class.
  ASSERT_EQ(actual->GetDescriptor()->full_name(), type.full_name);
  Randomize(actual.get(), random);
  Randomize(leaf.get(), random);
  expected->CopyFrom(*actual);
  // Stays clear of 0 and 1, since a weight of 1 would hide a forgotten multiplication.
  const float weight = std::uniform_real_distribution<float>(0.01, 0.99)(random);

  // Both sides have the same structure here, so no float is skipped; the second value is not used.
  Combine(*actual, expected.get(), [&](float own, float) { return own * weight; });
  type.scale(actual.get(), weight);
  // Comparing bytes allows no tolerance and also catches changes to fields that are no floats or
  // to which fields are present.
  ASSERT_EQ(actual->SerializeAsString(), expected->SerializeAsString()) << "scaled";

  // Once more from a fresh message, whose absent floats the scaling has not made present.
  actual->Clear();
  Randomize(actual.get(), random);
  expected->CopyFrom(*actual);
  // Here the structures may differ, so this also checks what has to be left alone. Product and sum
  // must round separately, as in the routines.
  Combine(*leaf, expected.get(), [&](float own, float other) { return own + weight * other; });
  type.add(*leaf, actual.get(), weight);
  ASSERT_EQ(actual->SerializeAsString(), expected->SerializeAsString()) << "added";
}

TEST(GeneratedBlendingTest, EqualsTheRulesBitForBit) {
  // The fixed seed repeats the same messages on each run. The generator is shared, so adding a
  // type changes the messages of those after it.
  std::mt19937 random(1);
  for (const auto table : {CommonTypesDispatch, BrackenfoldTypesDispatch, LscTablesDispatch, DavadTypesDispatch}) {
    // An empty table would otherwise pass without a single check.
    ASSERT_FALSE(table().empty());
    for (const InterpolatedType& type : table()) {
      SCOPED_TRACE(type.full_name);
      // A failed ASSERT leaves CheckType but not this loop, so HasFailure ends it. The failure
      // persists, so later types are not checked either.
      for (int round = 0; round < 12 && !HasFailure(); ++round) CheckType(type, random);
    }
  }
}

}  // namespace
}  // namespace rezaz
