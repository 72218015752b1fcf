/*
 * Transactions are built, submitted to a simulated device and observed from outside. A test starts
 * from a builder that writes 1 to register A, adds a trigger, fences or a mistake, and submits it.
 * It then raises events or signals fences and checks the response event, the completion fence or
 * the register. The register is shared state: reading it through the fixture also clears it, so a
 * later check sees only later writes. The last test needs no device and feeds handmade payloads to
 * the response parser.
 */
#include "rezaz/qmis/transaction.h"

#include <cstring>

#include "rezaz/qmis/client_test_util.h"

namespace rezaz {
namespace {

// The two helpers mark their ids differently: further down, kDone is refused as an error event
// because the error flag is not set in it.
constexpr EventId kDone = TxEvent(5);
constexpr EventId kFailed = TxErrorEvent(6);

std::shared_ptr<const ExpressionNode> Shared(ExpressionNode node) {
  return std::make_shared<const ExpressionNode>(std::move(node));
}
ExpressionNode AllOfNodes(std::vector<ExpressionNode> nodes) {
  return {.children = std::move(nodes), .type = ExpressionNode::Type::kAnd};
}
ExpressionNode AnyOfNodes(std::vector<ExpressionNode> nodes) {
  return {.children = std::move(nodes), .type = ExpressionNode::Type::kOr};
}

class TransactionTest : public ClientTest {
 protected:
  // The frame events are enabled as interrupts so that they can trigger transactions. The two
  // transaction events go to the queue instead, which is where NextResponse() waits for them.
  void SetUp() override {
    ASSERT_OK(client_->UpdateEventControls(id(), std::array{kFrameStart, kFrameEnd}, kEventIrqEnable));
    ASSERT_OK(client_->UpdateEventControls(id(), std::array{kDone, kFailed}, kEventQueueEnable));
  }

  // Sets register A to 1 and tells of it by event.
  TransactionBuilder Writer() {
    TransactionBuilder builder = client_->CreateTransactionBuilder();
    builder.SetEmitSuccessEventId(kDone).SetEmitErrorEventId(kFailed).Write(0, kRegA, 1);
    return builder;
  }

  // The completion fence is requested here so that callers can wait on the outcome without taking
  // events from the queue.
  TransactionSubmitResult SubmitWhen(ExpressionNode trigger) {
    return Writer()
        .SetTriggerExpression(Shared(std::move(trigger)))
        .SetCreateCompletionFence(true)
        .Submit(client_.get());
  }

  // Takes whatever event comes next, so responses must be collected in the order in which they
  // arise. Both results are dereferenced without a check: call it only when a response with a
  // valid payload is due.
  TransactionResponse NextResponse(const EventId& expected) {
    const QmisEvent event = *client_->WaitForEvent(kTestTimeout);
    EXPECT_EQ(event.id, expected);
    return *QmisClient::ParseTransactionResponse(event);
  }

  // Clears the register after reading it, so each call answers for the time since the previous
  // one. Two writes in between count as one.
  bool TakeWritten() {
    const bool written = Stored(kRegA) == 1;
    SetRegister(kDevice, 0, kRegA.offset, 0);
    return written;
  }
};

TEST_F(TransactionTest, AnImmediateOneAnswersWithItsReadsOrItsError) {
  TransactionBuilder builder = Writer();
  // The reads follow the write of Writer() in the same transaction, so the first one must see 1.
  // Nine is not a multiple of a register's width; the response has to keep that exact length.
  builder.Read(0, kRegA).ReadBytes(0, kRegB, 9);
  ASSERT_OK_AND_ASSIGN(const int64_t good, builder.BuildAndSubmit(client_.get()));
  const TransactionResponse response = NextResponse(kDone);
  EXPECT_EQ(response.transaction_id, good);
  ASSERT_EQ(response.results.size(), 2u);
  EXPECT_EQ(response.results[0].Value(), 1u);
  EXPECT_EQ(response.results[1].offset, kRegB.offset);
  EXPECT_EQ(response.results[1].bytes.size(), 9u);
  // Once the response has arrived the transaction is finished, and its id no longer names anything
  // to cancel.
  EXPECT_THAT(client_->TransactionCancel(good),
              StatusIs(kNotFound, "Qmis TransactionCancel failed for QmisClient(mcsc)"));

  builder = Writer();
  // Nothing brings register B to the polled value, so the poll runs out after 1 ms. One failure is
  // then reported twice: as -ETIMEDOUT in the error event and as kDeadlineExceeded on the fence.
  builder.SetCreateCompletionFence(true).Poll(0, kRegB, 1, 1, Milliseconds(1));
  const TransactionSubmitResult bad = builder.Submit(client_.get());
  EXPECT_EQ(NextResponse(kFailed).error_code, -ETIMEDOUT);
  EXPECT_THAT(*bad.completion_fence->WaitForDone(kTestTimeout), StatusIs(kDeadlineExceeded));
}

// The count is 2 at submission. Without a counter the next frame, the third, runs the transaction:
// "-x--". Counter 4 waits one frame longer: "--x-". Counter 2 has just been reached, so a level
// trigger runs at once while an edge trigger is refused. Counter 1 is already passed and is
// refused even with a level trigger.
TEST_F(TransactionTest, RunsAtTheOccurrenceThatItNames) {
  // Two frames have started before the submission.
  const struct {
    std::optional<int64_t> counter;
    bool level;
    bool always;
    const char* runs;  // at the submission and at the next three frames; null: refused
  } kCases[] = {
      {std::nullopt, true, false, "-x--"}, {4, true, false, "--x-"},  {2, true, false, "x---"},
      {2, false, false, nullptr},          {1, true, false, nullptr}, {std::nullopt, true, true, "-xxx"},
  };
  for (const auto& row : kCases) {
    ASSERT_OK(client_->EventControlSet(id(), kFrameStart, 0));  // cancels what still waits, and restarts the count
    ASSERT_OK(client_->EventControlSet(id(), kFrameStart, kEventIrqEnable));
    Raise(kFrameStart);
    Raise(kFrameStart);
    const TransactionSubmitResult result = Writer()
                                               .SetTriggerEventId(kFrameStart)
                                               .SetTriggerEventCounter(row.counter)
                                               .SetLevelTriggered(row.level)
                                               .SetTriggerAlways(row.always)
                                               .Submit(client_.get());
    // The count is reported for refused submissions too; a retry needs it to choose a later
    // counter.
    EXPECT_EQ(result.event_count, 2);
    ASSERT_EQ(result.status.code(), row.runs != nullptr ? kOk : kNotFound);
    if (row.runs == nullptr) continue;
    // Read before another frame is raised, so the first character stands for a run at the
    // submission itself.
    std::string runs = TakeWritten() ? "x" : "-";
    for (int frame = 0; frame < 3; ++frame) {
      Raise(kFrameStart);
      runs += TakeWritten() ? "x" : "-";
    }
    EXPECT_EQ(runs, row.runs);
  }
}

// With 13 frames counted and an edge trigger, the counter must be at least 14 and still lie a
// whole number of steps from the first. From 9 by 4 the candidates are 13, which has passed, and
// 17. From 3 by 1 the answer is 14, which five single steps would not reach, so the retry has to
// jump by the reported count. 20 is still ahead and stays.
TEST_F(TransactionTest, RetryKeepsToTheStep) {
  for (int frame = 0; frame < 13; ++frame) Raise(kFrameStart);
  const struct {
    int64_t first;
    int32_t step;
    int64_t submitted;
  } kCases[] = {{10, 4, 14}, {9, 4, 17}, {3, 1, 14}, {20, 4, 20}};
  for (const auto& row : kCases) {
    const auto result = Writer()
                            .SetTriggerEventId(kFrameStart)
                            .SetTriggerEventCounter(row.first)
                            .SetLevelTriggered(false)
                            .SubmitWithRetry(client_.get(), 5, row.step);
    EXPECT_OK(result.status);
    EXPECT_EQ(result.trigger_event_counter, row.submitted);
  }
  // This is frame 14, for which the first and third rows are waiting. Both were refused at first,
  // so the write shows that the entries survived the resubmission.
  Raise(kFrameStart);
  EXPECT_TRUE(TakeWritten()) << "a retry has lost its entries";

  // A step of 0 never gets past the current count, so the attempts must end at the limit of 3,
  // with one submit command for each.
  const int before = Commands(QMIS_CMD_ID_TRANSACTION_SUBMIT);
  EXPECT_THAT(
      Writer().SetTriggerEventId(kFrameStart).SetTriggerEventCounter(1).SubmitWithRetry(client_.get(), 3, 0).status,
      StatusIs(kNotFound));
  EXPECT_EQ(Commands(QMIS_CMD_ID_TRANSACTION_SUBMIT), before + 3);
}

// Each row ends a waiting transaction in another way and names the code that both its own
// completion fence and the caller's fence must then carry. The row that destroys the client has to
// stay last, because the loop creates its fences through that client.
TEST_F(TransactionTest, EveryWayOfEndingSignalsItsFences) {
  std::shared_ptr<QmisFence> trigger;
  const std::pair<std::function<void(int64_t)>, StatusCode> kEndings[] = {
      {[&](int64_t) { trigger->Signal(OkStatus()); }, kOk},
      {[&](int64_t) { trigger->Signal(AbortedError("")); }, kAborted},
      {[&](int64_t) { trigger.reset(); }, kCancelled},
      {[&](int64_t transaction) { EXPECT_OK(client_->TransactionCancel(transaction)); }, kCancelled},
      {[&](int64_t) { client_.reset(); }, kCancelled},
  };
  // A second enabled client keeps the device on when the last row destroys client_.
  const auto keeps_power = OpenEnabledClient(kDevice);
  for (const auto& [end, code] : kEndings) {
    trigger = client_->CreateFence();
    const std::shared_ptr<QmisFence> external = client_->CreateFence();
    const auto result = Writer()
                            .SetTriggerExpression(Shared({.trigger_fence = trigger}))
                            .SetCreateCompletionFence(true)
                            .SetCompletionFences({external})
                            .Submit(client_.get());
    ASSERT_OK(result.status);
    // The caller's fence must stay open while the transaction waits; otherwise the checks after
    // the ending would prove nothing.
    EXPECT_FALSE(external->IsSignaled());
    end(result.transaction_id);
    EXPECT_THAT(*result.completion_fence->WaitForDone(kTestTimeout), StatusIs(code));
    EXPECT_THAT(*external->WaitForDone(kTestTimeout), StatusIs(code));
    // Only the successful trigger lets the entries run. The other endings must leave the register
    // alone.
    EXPECT_EQ(TakeWritten(), code == kOk);
  }
}

TEST_F(TransactionTest, ExpressionsCombineEventsAndFences) {
  const std::shared_ptr<QmisFence> ready = client_->CreateFence();
  // The precondition is looked at when the event occurs. The first frame comes while the fence is
  // open and is passed over, but the transaction goes on waiting.
  const auto guarded = SubmitWhen({.trigger_event = kFrameStart, .precondition_fence = ready});
  Raise(kFrameStart);
  ready->Signal(OkStatus());
  // Signaling the precondition afterwards does not make up for the missed frame; a new one is
  // needed.
  EXPECT_FALSE(TakeWritten());
  Raise(kFrameStart);
  EXPECT_TRUE(TakeWritten());

  // Means: placeholder 1 and (frame end or placeholder 2). Frame end satisfies the inner part, so
  // placeholder 2 is never signaled, and the whole waits for placeholder 1 alone.
  const auto nested = SubmitWhen(
      AllOfNodes({{.placeholder_id = 1}, AnyOfNodes({{.trigger_event = kFrameEnd}, {.placeholder_id = 2}})}));
  ASSERT_OK(nested.status);
  ASSERT_EQ(nested.placeholder_fences.size(), 2u);
  Raise(kFrameEnd);
  // An empty result means that the fence was still open after 5 ms.
  EXPECT_FALSE(nested.completion_fence->WaitForDone(Milliseconds(5)));
  // The placeholder fences are looked up by placeholder id, not by position.
  nested.placeholder_fences.at(1)->Signal(OkStatus());
  EXPECT_EQ(nested.completion_fence->WaitForDone(kTestTimeout), OkStatus());
  EXPECT_TRUE(TakeWritten());
}

// An inner "any of" is submitted as a transaction of its own before the outer one. If a later part
// fails, those already sent must be cancelled, or they would wait on with nobody to use them.
TEST_F(TransactionTest, AFailedSubmissionTakesItsNestedTransactionsBack) {
  const ExpressionNode inner = AnyOfNodes({{.trigger_event = kFrameEnd}});
  const int descriptors = CountOpenDescriptors();
  EXPECT_THAT(SubmitWhen(AllOfNodes({inner, inner, {}})).status,
              StatusIs(kInvalidArgument, HasSubstr("did not contain a trigger")));
  // Brings the count to 1, so that counter 0 in the next expression is past and the outer
  // submission is refused.
  Raise(kFrameStart);
  EXPECT_THAT(SubmitWhen(AllOfNodes({inner, {.trigger_event = kFrameStart, .event_counter = 0}})).status,
              StatusIs(kNotFound));
  // Two inner transactions from the first expression and one from the second.
  EXPECT_EQ(Commands(QMIS_CMD_ID_TRANSACTION_CANCEL), 3);
  // The fences made for the nested transactions must be closed as well, on both paths of failure.
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

// The entries of the device that is not enabled come first. Without the skip they fail the
// transaction before the second write is reached; with it they are left out and the write to the
// enabled device takes place. The submission succeeds either way, and the difference shows on the
// fence.
TEST_F(TransactionTest, TheTopDeviceProgramsOthersInOneTransaction) {
  const auto top = OpenClient("top");
  const auto off = OpenClient("scsc");
  for (const bool skip : {false, true}) {
    TransactionBuilder builder(top.get());
    builder.AppendIoEntries(off.get(), IoEntryBuilder().Write(0, kRegA, 1).Take());
    builder.AppendIoEntries(client_.get(), IoEntryBuilder().Write(0, kRegA, 1).Take());
    if (skip) builder.SkipDeviceIoEntriesIfPoweredOff();
    const auto result = builder.SetCreateCompletionFence(true).Submit(top.get());
    ASSERT_OK(result.status);
    EXPECT_EQ(result.completion_fence->WaitForDone(kTestTimeout)->ok(), skip);
    EXPECT_EQ(TakeWritten(), skip);
  }
}

TEST_F(TransactionTest, CleanupsRunWhenTheClientGoes) {
  const auto keeps_power = OpenEnabledClient(kDevice);
  ASSERT_OK(Writer().SetTriggerEventId(kClientCleanupEvent).BuildAndSubmit(client_.get()));
  // Disabling the device does not count as cleanup; the transaction must wait for the client's
  // destruction.
  client_->DeviceDisable();
  EXPECT_FALSE(TakeWritten());
  client_.reset();
  EXPECT_TRUE(TakeWritten());
}

TEST_F(TransactionTest, MistakesAreRefusedBeforeAnythingIsSent) {
  const auto top = OpenClient("top");
  const auto i2c = OpenClient("eeprom-fyrax-rear");
  const ExpressionNode event{.trigger_event = kFrameEnd};
  absl::flat_hash_set<std::shared_ptr<QmisFence>> nine_fences;
  while (nine_fences.size() < 9) nine_fences.insert(client_->CreateFence());
  const auto one_write = [] { return IoEntryBuilder().Write(0, kRegA, 1).Take(); };
  using B = TransactionBuilder;
  // Each row spoils a builder that would otherwise be accepted and gives a part of the expected
  // message. Writer() has already added one entry, so in the row with the negative wait that wait
  // has index 1.
  const std::pair<std::function<void(B&)>, const char*> kCases[] = {
      {[](B& b) { b.Take(); }, "No I/O entries"},
      {[](B& b) { b.Wait(Seconds(-1)).Write(0, kRegA, 1); }, "build fails at index: 1"},
      {[](B& b) { b.SkipDeviceIoEntriesIfPoweredOff(); }, "is only effective"},
      {[&](B& b) { b.AppendIoEntries(top.get(), one_write()); }, "circular dependency"},
      {[&](B& b) { b.AppendIoEntries(i2c.get(), {}); }, "empty entries for client eeprom-fyrax-rear"},
      {[&](B& b) { b.AppendIoEntries(i2c.get(), one_write()); }, "only supported on top device"},
      {[](B& b) { b.SetEmitErrorEventId({}); }, "No output signal defined."},
      {[](B& b) { b.SetEmitSuccessEventId(TxEvent(-1)); }, "is not defined"},
      {[](B& b) { b.SetEmitSuccessEventId(kFrameEnd); }, "flag not set in success"},
      {[](B& b) { b.SetEmitErrorEventId(kDone); }, "flag not set in error"},
      {[](B& b) { b.SetChaining(true); }, "cannot be used as a chaining"},
      {[](B& b) { b.SetTriggerDelay(Seconds(-1)); }, "negative trigger delay"},
      {[](B& b) { b.SetTriggerAlways(true).SetTriggerEventCounter(1); }, "Both trigger_event_counter"},
      {[](B& b) { b.SetTriggerAlways(true).SetCreateCompletionFence(true); }, "with trigger always"},
      {[&](B& b) { b.SetCompletionFences(nine_fences); }, "maximum of 8"},
      {[](B& b) { b.SetTriggerEventId(kFrameEnd).SetRunInEventContext(true).Poll(0, kRegA, 0, 0, {}); }, "with POLL"},
      {[&](B& b) { b.SetTriggerEventId(kFrameEnd).SetTriggerExpression(Shared(event)); }, "Both trigger_event_id"},
      {[](B& b) { b.SetTriggerExpression(Shared(AllOfNodes({}))); }, "cannot be empty"},
      {[](B& b) { b.SetTriggerExpression(Shared(AllOfNodes({{.placeholder_id = 1}, {.placeholder_id = 1}}))); },
       "same ID"},
      {[&](B& b) { b.SetTriggerExpression(Shared(AllOfNodes(std::vector(17, event)))); }, "children ( 17)"},
      {[&](B& b) { b.SetTriggerExpression(Shared(AllOfNodes(std::vector(9, AnyOfNodes({event}))))); },
       "transactions (9)"},
  };
  for (const auto& [spoil, text] : kCases) {
    TransactionBuilder builder = Writer();
    spoil(builder);
    EXPECT_THAT(builder.BuildAndSubmit(client_.get()), StatusIs(kInvalidArgument, HasSubstr(text)));
  }
  // Kept out of the table because it depends on the client that submits, not on the builder alone.
  EXPECT_THAT(Writer().SetRunInEventContext(true).BuildAndSubmit(i2c.get()),
              StatusIs(kInvalidArgument, HasSubstr("I2C")));
  // Must come before the two submissions below, which are accepted and do send commands.
  EXPECT_EQ(Commands(QMIS_CMD_ID_TRANSACTION_SUBMIT), 0);
  // The largest sizes that are accepted, one below the refused ones in the table: 16 children and
  // 8 nested transactions.
  EXPECT_OK(SubmitWhen(AllOfNodes(std::vector(16, event))).status);
  EXPECT_OK(SubmitWhen(AllOfNodes(std::vector(8, AnyOfNodes({event})))).status);
}

// Submit() must leave the entries in the builder when the command fails, so that the caller can
// log what was refused. Counter 26 is printed in hexadecimal as 0x1a, and the prefix starts each
// line.
TEST_F(TransactionTest, ARefusedOneCanStillBePrinted) {
  TransactionBuilder builder = Writer();
  builder.SetDebugPrefix("> ").SetTriggerEventId(kFrameStart).SetTriggerEventCounter(26);
  machine().FailCommand(kDevice, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  ASSERT_FALSE(builder.Submit(client_.get()).status.ok());
  EXPECT_THAT(builder.DebugString(),
              HasSubstr("> Type: Event-based at EventId {flags: hw | device: -1 | code: 0x00000000} counter 0x1a\n"
                        "> Entries:\n"
                        ">   Write (block_id: 0, UNKNOWN | value: 0x1)\n"));
}

// The accepted sizes show the layout: a header of 32 bytes, then for each result 20 bytes and its
// data. One result with 4 bytes gives 20 + 4 = 24, and 32 + 24 = 56 for the payload.
TEST(TransactionResponseTest, NeverReadsPastThePayload) {
  const auto parse = [](uint64_t num_results, uint64_t results_size, uint64_t read_size, size_t payload_size) {
    const qmis_transaction_response_header head{.num_results = num_results, .results_size = results_size};
    const qmis_read_result read{.size = read_size};
    // The buffer is larger than any payload tested; payload_size alone decides how much of it the
    // parser gets.
    std::vector<uint8_t> bytes(64);
    std::memcpy(bytes.data(), &head, sizeof(head));
    std::memcpy(bytes.data() + sizeof(head), &read, sizeof(read));
    return QmisClient::ParseTransactionResponse({.id = kDone, .payload = {bytes.begin(), bytes.begin() + payload_size}})
        .status();
  };
  EXPECT_OK(parse(0, 0, 0, 32));
  EXPECT_OK(parse(1, 24, 4, 56));
  EXPECT_THAT(parse(0, 0, 0, 0), StatusIs(kInvalidArgument, "No event payload found"));
  // The first payload is a byte short of the header. In the second, 32 - 8 wraps around to 24 and
  // equals the payload size, so comparing the sum alone would let it through. The third claims 57
  // bytes but has 56.
  for (const Status& status : {parse(0, 0, 0, 31), parse(0, -8, 0, 24), parse(1, 25, 4, 56)}) {
    EXPECT_THAT(status, StatusIs(kInvalidArgument, HasSubstr("Mismatched payload size")));
  }
  // Here the total fits but a result does not: 20 + 5 exceeds 24, 20 - 20 wraps around to 0, a
  // huge number of results finds room for one, and 19 bytes cannot hold the 20 that precede the
  // data.
  for (const Status& status : {parse(1, 24, 5, 56), parse(1, 24, -20, 56), parse(-1, 24, 4, 56), parse(1, 19, 0, 51)}) {
    EXPECT_THAT(status, StatusIs(kInvalidArgument, HasSubstr("buffer overflow")));
  }
}

}  // namespace
}  // namespace rezaz
