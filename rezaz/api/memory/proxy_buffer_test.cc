#include "rezaz/api/memory/proxy_buffer.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

std::shared_ptr<HeapBuffer<uint8_t>> MakeSource() {
  return std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), 16, BufferCompression::kNone,
                                               GetSoftwareFenceFactory());
}

TEST(ProxyBufferTest, CleanupsRunLastFirstWithWhatTheyBelongTo) {
  std::string order;
  const auto note = [&](char name) { return [&order, name](Buffer&) { order += name; }; };
  auto source = MakeSource();
  std::shared_ptr<const void> record(nullptr, [&](const void*) { order += 'R'; });
  auto proxy = std::make_shared<ProxyBuffer>(source, std::move(record));
  proxy->AddCleanup(note('a'), /*of_memory=*/false);
  proxy->AddCleanup(note('m'), /*of_memory=*/true);
  proxy->AddCleanup(note('b'), /*of_memory=*/false);

  ASSERT_OK_AND_ASSIGN(auto mapping, proxy->Map(0, 1, BufferAccessMode::kRead));
  proxy.reset();
  EXPECT_EQ(order, "");
  mapping.reset();
  EXPECT_EQ(order, "baR");
  source.reset();
  EXPECT_EQ(order, "baRm");
}

TEST(SpanBufferTest, RangesAddUpAndAreNotLeft) {
  const auto source = MakeSource();
  ASSERT_OK_AND_ASSIGN(const auto outer, SpanBuffer::Make(source, 4, 8));
  ASSERT_OK_AND_ASSIGN(const auto inner, SpanBuffer::Make(outer, 2, 4));
  EXPECT_EQ(inner->GetOffset(), 6U);
  EXPECT_EQ((*inner->Map(1, 3, BufferAccessMode::kRead))->GetData(), source->data() + 7);
  EXPECT_THAT(inner->Map(1, 4, BufferAccessMode::kRead), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(SpanBuffer::Make(outer, 4, 8), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(SpanBuffer::Make(outer, UINT64_MAX, 2), StatusIs(StatusCode::kOutOfRange));
}

TEST(SpanBufferTest, SharesTheParentsFenceUnlessItHasAFactory) {
  const auto source = MakeSource();
  (*SpanBuffer::Make(source, 0, 1, GetSoftwareFenceFactory()))->Signal(OkStatus());
  EXPECT_FALSE(source->IsSignaled());
  (*SpanBuffer::Make(source, 0, 1))->Signal(OkStatus());
  EXPECT_TRUE(source->IsSignaled());
}

}  // namespace
}  // namespace rezaz
