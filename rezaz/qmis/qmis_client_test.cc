/*
 * Runs QmisClient against a simulated machine whose devices can be told to fail a command, raise
 * an event or show their memory. Most cases call the client and then check three things: the
 * returned status, the log, and what the device saw, such as command counts and enrolled buffers.
 * Where a driver's answer itself must be odd, a TamperedDevice changes it on the way back.
 * Descriptor counts taken before and after a step show whether it leaked, so a count belongs after
 * the setup whose descriptors stay open.
 */
#include "rezaz/qmis/qmis_client.h"

#include <cstring>
#include <filesystem>
#include <thread>

#include "platform/android/properties.h"
#include "platform/android/task_profiles.h"
#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/client_test_util.h"
#include "rezaz/qmis/test_support/tampered_device.h"

namespace rezaz {
namespace {

constexpr EventId kRoundsDone{QMIS_EVENT_PERIODIC, 1};
// Carries both flags, as PeriodicIoSubmit demands of an error ID; kRoundsDone in its place would
// be refused.
constexpr EventId kRoundFailed{QMIS_EVENT_PERIODIC | QMIS_EVENT_ERROR, 2};

// The default client_ and the machine come from ClientTest. The helpers here build further clients
// whose driver answers are changed, and small inputs that many cases share.
class QmisClientTest : public ClientTest {
 protected:
  std::unique_ptr<TamperedDevice> Tampered() { return std::make_unique<TamperedDevice>(OpenDevice(kDevice)); }

  // The change is installed before Create runs, so it also affects the device information that
  // Create asks for. Packet must be the type that belongs to the command. It is deduced from a
  // std::function, but has to be named when a generic lambda is passed.
  template <typename Packet>
  StatusOr<std::unique_ptr<QmisClient>> CreateTampered(qmis_cmd_id command, std::function<void(Packet&)> change) {
    auto device = Tampered();
    device->Tamper(command, std::move(change));
    return QmisClient::Create(std::move(device));
  }

  // Static and given a client, so that buffers can also come from a client other than client_.
  static StatusOr<std::shared_ptr<Buffer>> NewBuffer(QmisClient& client, uint64_t size = 100) {
    return AllocateBuffer(client, size, kAllocDefault, {}, {"test"});
  }
  static IoEntryVec ReadOf(const RegisterDescriptor& reg) { return IoEntryBuilder().Read(0, reg).Take(); }
};

// The instance name is the device's name in brackets, with "|x" added when Create gets a second
// argument.
TEST_F(QmisClientTest, LearnsItsDevice) {
  EXPECT_EQ(client_->GetInstanceName(), "QmisClient(mcsc)");
  EXPECT_EQ((*QmisClient::Create(OpenDevice("top"), "x"))->GetInstanceName(), "QmisClient(top|x)");
  ASSERT_OK_AND_ASSIGN(const QmisDeviceInfo info, QmisClient::GetDeviceInfo(client_->device()));
  EXPECT_EQ(info.type, QmisDeviceType::kBlock);
  EXPECT_EQ(+info.register_blocks.at("mcsc_ssmt").id, 1u);

  ASSERT_OK_AND_ASSIGN(const auto client,
                       CreateTampered<qmis_cmd_device_info>(QMIS_CMD_ID_DEVICE_INFO, [](auto& answer) {
                         // Fills the whole array and leaves no terminator, so the client has to
                         // stop at the array's 32 characters by itself.
                         std::memset(answer.name, 'x', sizeof(answer.name));
                         answer.periodic_io_thread_pid = 77;
                       }));
  EXPECT_EQ(client->GetDeviceName(), std::string(32, 'x'));
  // Creating the client must have passed the thread ID from the tampered answer, 77, to the
  // platform's task profiles.
  EXPECT_EQ(platform::TakeTaskProfileCalls().back().id, 77);
}

// Each row spoils one field of an otherwise good answer. The clock index has to match its
// position, so both 1 and -1 are wrong for clock 0.
TEST_F(QmisClientTest, RefusesImpossibleDeviceInformation) {
  const std::pair<std::function<void(qmis_cmd_device_info&)>, const char*> kCases[] = {
      {[](auto& answer) { answer.type = 8; }, "Invalid device type: 8"},
      {[](auto& answer) { answer.num_clocks = 21; }, "21 clocks"},
      {[](auto& answer) { answer.num_blocks = 1000; }, "1000 register blocks"},
      {[](auto& answer) { answer.clocks[0].index = 1; }, "clock index 1"},
      {[](auto& answer) { answer.clocks[0].index = -1; }, "clock index -1"},
      {[](auto& answer) { answer.name[0] = 0; }, "Device name is invalid"},
      {[](auto& answer) { answer.header.ret_code = -EIO; }, "GetDeviceInfo failed for mcsc return code: -5"},
  };
  // Counted before the loop, so the check after it covers the devices opened for all the refused
  // clients.
  const int descriptors = CountOpenDescriptors();
  for (const auto& [change, text] : kCases) {
    EXPECT_THAT(CreateTampered(QMIS_CMD_ID_DEVICE_INFO, change).status(), StatusIs(kInvalidArgument, HasSubstr(text)));
  }
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

// Create reads the feature text, and the values found there decide between legacy and newer fences
// and between two QoS commands.
TEST_F(QmisClientTest, FeaturesChooseTheFormsOfCommands) {
  // The rows sit on the borders: 327684 still means legacy fences and 327685 does not. In the
  // fourth row there is no space after "features:", and the feature is not found; with the space,
  // the same value creates a client in ErrorEventCodesDependOnTheDriversAge. A hexadecimal value
  // counts as malformed.
  const struct {
    const char* text;
    StatusCode created;
    bool legacy_fences = false;
    qmis_cmd_id qos = QMIS_CMD_ID_UPDATE_QOS;
  } kCases[] = {
      {"other\nfeatures: a  transaction-info-submit=1 transaction-info-submit=327689\n", kOk},
      {"features: transaction-info-submit=327684 dpm-qos-update=459010", kOk, true, QMIS_CMD_ID_UPDATE_QOS_V3},
      {"features: transaction-info-submit=327685 dpm-qos-update=459013", kOk, false, QMIS_CMD_ID_UPDATE_QOS_V3},
      {"features:transaction-info-submit=327687", kUnavailable},
      {"features: transaction-info-submit=0x50000", kInternal},
      {"features: transaction-info-submit=327679", kOutOfRange},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.text);
    auto device = Tampered();
    device->SetFeatures(row.text);
    const auto client = QmisClient::Create(std::move(device));
    ASSERT_EQ(client.status().code(), row.created);
    // A refused creation has no client to question, so its row ends with the status code.
    if (!client.ok()) continue;
    EXPECT_EQ((*client)->UsesLegacyFences(), row.legacy_fences);
    // Rows share one machine and its counters, so the form in use shows as a rise of one and not
    // as a total.
    const int before = Commands(row.qos);
    EXPECT_OK((*client)->UpdateQosRequirements({{}}));
    EXPECT_EQ(Commands(row.qos), before + 1);
  }
}

// Both forms named here answer -ENOSYS, and the update must still succeed through another form.
TEST_F(QmisClientTest, QosFallsBackToShorterRecords) {
  machine().FailCommand(kDevice, QMIS_CMD_ID_UPDATE_QOS, -ENOSYS);
  machine().FailCommand(kDevice, QMIS_CMD_ID_UPDATE_QOS_V3, -ENOSYS);
  ASSERT_OK(
      client_->UpdateQosRequirements({{.frequency = 100, .clock_family = 1}, {.frequency = 200, .clock_family = 2}}));
  // Asks for the second of the two settings, which comes back right only if the fallback kept the
  // records apart correctly.
  QosSetting query{.clock_family = 2};
  ASSERT_OK(client_->GetClockRate(query));
  EXPECT_EQ(+query.frequency, 200);
  EXPECT_THAT(client_->UpdateClocks({{.index = 1}}), StatusIs(kInvalidArgument, "Invalid clock index 1"));
}

// Follows one register through reset, suspend and resume. The order matters, as each step relies
// on the power state left by the one before.
TEST_F(QmisClientTest, PowerDecidesWhetherRegistersAnswer) {
  ASSERT_OK(client_->RegisterWrite(0, kRegA, 0xFF));
  // Clears the bits of mask 0x10F in 0xFF, which leaves 0xF0, then sets 0x100, giving the 0x1F0
  // read next.
  ASSERT_OK(client_->RegisterModify(0, kRegA, 0x100, 0x10F));
  EXPECT_THAT(client_->RegisterRead(0, kRegA), IsOkAndHolds(0x1F0u));
  // The read that travels with the reset still finds the value written before it.
  EXPECT_EQ(client_->DeviceReset(ReadOf(kRegA))->at(0).Value(), 0x1F0u);

  ASSERT_OK(client_->DeviceSuspend());
  EXPECT_EQ(client_->GetDeviceState(), 2);
  // Return code -19 is -ENODEV. The place at the end is added by the form of RegisterRead that
  // takes a descriptor.
  EXPECT_THAT(client_->RegisterRead(0, kRegA),
              StatusIs(kInternal, AllOf(HasSubstr("return code: -19"), HasSubstr("at block::a [16]"))));
  ASSERT_OK(client_->DeviceResume());
  // The register is reachable again, but its content did not survive the suspend.
  EXPECT_THAT(client_->RegisterRead(0, kRegA), IsOkAndHolds(0u));

  ASSERT_OK_AND_ASSIGN(const auto released, client_->GetReleaseFence());
  // The fence stays open while the device is powered and is signalled once DeviceDisable has let
  // go of it.
  EXPECT_FALSE(released->IsSignaled());
  client_->DeviceDisable();
  EXPECT_EQ(client_->GetDeviceState(), 0);
  EXPECT_EQ(released->WaitForDone(kTestTimeout), OkStatus());
}

// Every row is run twice, first with its command made to fail and then without, to show that a
// refusal leaves the client usable.
TEST_F(QmisClientTest, ARefusedCommandNamesDeviceAndOperationAndLeaksNothing) {
  const platform::ScopedProperty op_level("vendor.camera.debug.qmis_op_level_debugging_enable", "true");
  QmisClient& c = *client_;
  ASSERT_OK_AND_ASSIGN(const auto buffer, NewBuffer(c));
  QosSetting rate{};
  OpLevelRecord level{};
  // Asks for a completion fence, so that the descriptor check also covers a submit that needs one.
  Transaction transaction{.entries = ReadOf(kRegA), .create_completion_fence = true};
  // The order of rows counts: the second run of DeviceSuspend really suspends, so DeviceResume has
  // to follow before the rows that touch registers. The lambdas hold references to rate, level and
  // transaction, which therefore live outside the loop. Periods of an hour keep the accepted
  // periodic I/Os from filling the event queue.
  const std::tuple<qmis_cmd_id, const char*, std::function<Status()>> kCases[] = {
      {QMIS_CMD_ID_ECHO, "echo", [&] { return c.Echo("hello", true); }},
      {QMIS_CMD_ID_TIME_QUERY, "GetCurrentTime", [&] { return c.GetCurrentTime().status(); }},
      {QMIS_CMD_ID_DEVICE_ENABLE, "DeviceEnable", [&] { return c.DeviceEnable(); }},
      {QMIS_CMD_ID_DEVICE_RESET, "Device reset", [&] { return c.DeviceReset().status(); }},
      {QMIS_CMD_ID_DEVICE_SUSPEND, "DeviceSuspend", [&] { return c.DeviceSuspend(); }},
      {QMIS_CMD_ID_DEVICE_RESUME, "DeviceResume", [&] { return c.DeviceResume(); }},
      {QMIS_CMD_ID_DUMP_DEBUG_STATE, "DumpDebugState", [&] { return c.DumpDebugState(); }},
      {QMIS_CMD_ID_BUFFER_ENROLL, "BufferEnroll", [&] { return c.BufferEnrollReadOnly(buffer).status(); }},
      {QMIS_CMD_ID_BUFFER_ALLOCATE, "Allocate", [&] { return NewBuffer(c).status(); }},
      {QMIS_CMD_ID_REGISTER_IO, "RegisterWrite", [&] { return c.RegisterWrite(0, kRegA, 1); }},
      {QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR, "SkipError",
       [&] { return c.RegisterIoSubmitAndSkipError(ReadOf(kRegA), true).status(); }},
      {QMIS_CMD_ID_EVENT_CONTROL_GET, "EventControlGet", [&] { return c.EventControlGet(id(), kFrameEnd).status(); }},
      {QMIS_CMD_ID_EVENT_CONTROL_SET, "EventControlSet", [&] { return c.EventControlSet(id(), kFrameEnd, 0); }},
      {QMIS_CMD_ID_EVENT_INJECTION, "EventInjection", [&] { return c.EventInjection(); }},
      {QMIS_CMD_ID_EVENT_DEQUEUE, "EventDequeue", [&] { return c.EventDequeue().status(); }},
      {QMIS_CMD_ID_UPDATE_CLOCKS, "UpdateClocks", [&] { return c.UpdateClocks({}); }},
      {QMIS_CMD_ID_UPDATE_QOS, "UpdateQosRequirements", [&] { return c.UpdateQosRequirements({}); }},
      {QMIS_CMD_ID_GET_CLOCK_RATE, "GetClockRate", [&] { return c.GetClockRate(rate); }},
      {QMIS_CMD_ID_GET_OP_LEVEL, "GetOpLevel", [&] { return c.GetOpLevel(level); }},
      {QMIS_CMD_ID_GET_RELEASE_FENCE, "GetReleaseFence", [&] { return c.GetReleaseFence().status(); }},
      {QMIS_CMD_ID_PERIODIC_IO_SUBMIT, "PeriodicIoSubmit",
       [&] { return c.PeriodicIoSubmit({1, Hours(1), ReadOf(kRegA), kRoundsDone, kRoundFailed}).status(); }},
      {QMIS_CMD_ID_PERIODIC_IO_CANCEL, "PeriodicIoCancel", [&] { return c.PeriodicIoCancel(1); }},
      {QMIS_CMD_ID_SHARED_PERIODIC_IO_SUBMIT, "SharedMemory",
       [&] { return c.SharedMemoryPeriodicIoSubmit({Hours(1), ReadOf(kRegA)}).status(); }},
      {QMIS_CMD_ID_TRANSACTION_SUBMIT, "TransactionSubmit", [&] { return c.TransactionSubmit(transaction).status(); }},
  };
  for (const auto& [command, operation, run] : kCases) {
    SCOPED_TRACE(operation);
    // Taken anew for each row, because the successful second run of an earlier row may have
    // changed the counts.
    const int descriptors = CountOpenDescriptors();
    const size_t enrolled = EnrolledBuffers(kDevice);
    // Fails the next such command only, which is why the second run succeeds without any reset.
    machine().FailCommand(kDevice, command, -EIO);
    // Codes differ between operations, so the row asks only for some error whose text names the
    // operation and the client.
    EXPECT_THAT(run(), StatusIs(Not(kOk), AllOf(HasSubstr(operation), HasSubstr("failed for QmisClient(mcsc)"))));
    EXPECT_EQ(CountOpenDescriptors(), descriptors);
    EXPECT_EQ(EnrolledBuffers(kDevice), enrolled);
    EXPECT_OK(run());
  }
}

// These operations return no status, so a refusal can show only in the log or in a stand-alone
// value such as -1 or nullptr.
TEST_F(QmisClientTest, RefusedCommandsWithoutAResultAreLogged) {
  const int descriptors = CountOpenDescriptors();
  const LogCapture log;
  // All failures are armed up front, because disenrolling and freeing happen inside the buffer's
  // destruction, where the test cannot step in.
  for (const qmis_cmd_id command :
       {QMIS_CMD_ID_BUFFER_CPU_ACCESS, QMIS_CMD_ID_BUFFER_DISENROLL, QMIS_CMD_ID_BUFFER_FREE,
        QMIS_CMD_ID_DEVICE_DISABLE, QMIS_CMD_ID_DEVICE_STATE, QMIS_CMD_ID_CREATE_FENCE}) {
    machine().FailCommand(kDevice, command, -EIO);
  }
  {
    ASSERT_OK_AND_ASSIGN(const auto buffer, NewBuffer(*client_));
    ASSERT_OK(client_->BufferEnrollReadOnly(buffer));
    const auto& memory = dynamic_cast<const HwBuffer&>(*buffer);
    // Three calls lead to a single command, and the log check below shows that it was the end of
    // an access.
    client_->BufferCpuAccess(memory, true, 0, 4, BufferAccessMode::kWrite);
    client_->BufferCpuAccess(memory, false, 0, 4, BufferAccessMode::kRead);
    client_->BufferCpuAccess(memory, false, 0, 4, BufferAccessMode::kWrite);
    EXPECT_EQ(Commands(QMIS_CMD_ID_BUFFER_CPU_ACCESS), 1);
  }
  client_->DeviceDisable();
  EXPECT_EQ(client_->GetDeviceState(), -1);
  // The refusal makes the client try an older command, as the log tells, and the caller gets
  // nullptr when that yields no fence either.
  EXPECT_EQ(client_->CreateFence(), nullptr);
  EXPECT_THAT(log.text(),
              AllOf(HasSubstr("CPU [END] access"), HasSubstr("Error when disenrolling"),
                    HasSubstr("Error while trying to free"), HasSubstr("DeviceDisable failed for QmisClient(mcsc)"),
                    HasSubstr("Creating a fence with old command")));
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

// Enrolling maps the whole memory once. Later calls for the same memory reuse that mapping, and it
// lasts until the last reference to the buffer goes.
TEST_F(QmisClientTest, TheDeviceSeesAnEnrolledBufferUntilItIsDropped) {
  ASSERT_OK_AND_ASSIGN(auto buffer, NewBuffer(*client_));
  EXPECT_EQ(buffer->GetSize(), 100u);
  (*buffer->Map(0, 100, BufferAccessMode::kWrite))->GetData()[40] = 0x5A;
  // The span begins at byte 40, where 0x5A was written, so the address returned for it must lead
  // straight to that byte.
  ASSERT_OK_AND_ASSIGN(auto span, SpanBuffer::Make(buffer, 40, 10));
  ASSERT_OK_AND_ASSIGN(const uint64_t address, client_->BufferEnrollReadOnly(span));
  EXPECT_EQ(machine().node(kDevice).Dma(address, 1)[0], std::byte{0x5A});

  // The buffer itself is still held, so dropping the span does not end the enrolment.
  span.reset();
  // The whole buffer starts 40 bytes before the span. No new command is needed, as the count of 1
  // below confirms.
  EXPECT_THAT(client_->BufferEnroll(buffer, true, false), IsOkAndHolds(address - 40));
  // The first enrolment fixed the direction as read-only, and asking for write-only conflicts with
  // it. Asking for neither direction is refused as an invalid argument.
  EXPECT_THAT(client_->BufferEnroll(buffer, false, true),
              StatusIs(kAlreadyExists, HasSubstr("as read-only, cannot re-enroll as write-only")));
  EXPECT_THAT(client_->BufferEnroll(buffer, false, false), StatusIs(kInvalidArgument));
  EXPECT_THAT(client_->BufferEnroll(nullptr, true, true), StatusIs(kInvalidArgument, "invalid fd: -1 in: nullptr"));
  EXPECT_EQ(Commands(QMIS_CMD_ID_BUFFER_ENROLL), 1);

  // The last reference: from here on the device's access finds no memory and raises a fault
  // instead.
  buffer.reset();
  const LogCapture log;
  EXPECT_TRUE(machine().node(kDevice).Dma(address, 1).empty());
  // The fault arrives as an event, and its log line is written while the client takes that event.
  ASSERT_OK(client_->WaitForEvent(kTestTimeout));
  EXPECT_THAT(log.text(), HasSubstr(fmt::format("Device: mcsc IOMMU Page Fault at Address: 0x{:x}", address)));
}

// Races the end of the client against the release of buffers it enrolled. Both sides try to
// disenroll, and whichever comes first, nothing may stay enrolled.
TEST_F(QmisClientTest, BuffersMayGoWhileOrAfterTheClientThatEnrolledThem) {
  // Allocates the buffers, so that their memory does not depend on the client that is destroyed.
  const auto owner = OpenClient("top");
  // Repeated to give the two threads a chance to meet in different orders.
  for (int round = 0; round < 20; ++round) {
    auto client = OpenClient(kDevice);
    std::vector<std::shared_ptr<Buffer>> buffers;
    for (int i = 0; i < 8; ++i) ASSERT_OK(client->BufferEnrollReadOnly(buffers.emplace_back(*NewBuffer(*owner))));
    // Outlives the client in each round, while the other seven are dropped on the second thread.
    const std::shared_ptr<Buffer> survivor = buffers.back();
    std::thread dropper([&] { buffers.clear(); });
    client.reset();
    dropper.join();
    // Holds although survivor is still alive, so the client's own end must have removed that
    // enrolment.
    EXPECT_EQ(EnrolledBuffers(kDevice), 0u);
  }
}

TEST_F(QmisClientTest, AllocatesWhatTheSpecAsksFor) {
  ASSERT_OK_AND_ASSIGN(const auto format,
                       ImageFormat::Make({64, 64}, HalImageFormat(HalPixelFormat::YCBCR_420_888, std::nullopt, 2)));
  // A format can need several buffers; this one gets two, each with the size and caching asked
  // for.
  ASSERT_OK_AND_ASSIGN(const Allocation image, client_->Allocate({format, kAllocUncached}, {}, {}));
  ASSERT_EQ(image.buffers().size(), 2u);
  EXPECT_EQ(image.buffers()[1]->GetSize(), format.GetBufferSizes()[1]);
  EXPECT_FALSE(image.buffers()[1]->IsCached());
  EXPECT_EQ(client_->Allocate({16, kAllocSecure}, {}, {})->buffers()[0]->properties().security,
            BufferSecurity::kSecure);
  // An unknown flag is refused instead of being ignored.
  EXPECT_THAT(client_->Allocate({16, 0x2}, {}, {}),
              StatusIs(kFailedPrecondition, "QmisClient only supports flags: 0x11, received: 0x2"));

  // The driver claims 99 bytes for a request of 100. The client must reject such an allocation and
  // close the descriptor that came with it.
  ASSERT_OK_AND_ASSIGN(const auto stingy, CreateTampered<qmis_cmd_buffer_allocate>(
                                              QMIS_CMD_ID_BUFFER_ALLOCATE, [](auto& answer) { answer.size = 99; }));
  // Counted after the tampered client was created, so that the client's own descriptors do not
  // disturb the comparison.
  const int descriptors = CountOpenDescriptors();
  EXPECT_THAT(NewBuffer(*stingy), StatusIs(kInternal, HasSubstr("size=99, requested_size=100")));
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

TEST_F(QmisClientTest, RunningOutOfAddressesReportsTheProcessOnceAfterEachEnable) {
  ASSERT_OK_AND_ASSIGN(const auto buffer, NewBuffer(*client_));
  // The last argument makes two commands in a row fail, one for each pass of the loop.
  machine().FailCommand(kDevice, QMIS_CMD_ID_BUFFER_ENROLL, -ENOMEM, 2);
  // Both passes list the client's enrolled buffers. The total for the process appears only in the
  // first, since the device is not enabled again in between.
  for (const bool first : {true, false}) {
    const LogCapture log;
    EXPECT_THAT(client_->BufferEnrollReadOnly(buffer), StatusIs(kResourceExhausted));
    EXPECT_THAT(log.text(), HasSubstr("Enrolled buffers for QmisClient(mcsc)"));
    EXPECT_EQ(log.text().find("Total DMABUF size") != std::string::npos, first);
  }
}

// Feeds PrintDmaBufs a made-up directory in the form of /proc fdinfo. The two csi files sum to 2 x
// 1048576 = 2097152 bytes, and the 524288 bytes without a name go under "unnamed". Together that
// is 2621440 bytes, printed as 2.5MB. The last file has no exp_name, the line that marks a
// dma-buf.
TEST(DmaBufReportTest, SumsDmaBuffersByName) {
  const std::string directory = testing::TempDir() + "fdinfo";
  ASSERT_OK(RecursivelyCreateDir(directory));
  ASSERT_OK(WriteFileAtomically(directory + "/3", "size:\t1048576\nexp_name:\tsystem\nname:\tcsi\n"));
  ASSERT_OK(WriteFileAtomically(directory + "/4", "size:\t1048576\nexp_name:\tsystem\nname:\tcsi\n"));
  ASSERT_OK(WriteFileAtomically(directory + "/5", "size:\t524288\nexp_name:\tsystem\n"));
  ASSERT_OK(WriteFileAtomically(directory + "/6", "size:\t4096\n"));
  const LogCapture log;
  PrintDmaBufs(directory);
  EXPECT_THAT(log.text(), AllOf(HasSubstr("csi              Total Size:    2097152B"), HasSubstr("unnamed"),
                                HasSubstr("Total DMABUF size: 2.5MB")));
}

TEST_F(QmisClientTest, EventControlsAreCheckedBeforeAnythingIsSent) {
  // own_device chooses between the client's own device ID and 1. Interrupts can be enabled only
  // for one's own device, and queueing an own event requires an interrupt to be enabled with it.
  const struct {
    bool own_device;
    uint32_t flags;
    const char* refusal;
  } kCases[] = {
      {true, kEventIrqEnable | kEventIrqEnableOnce, "at the same time"},
      {false, kEventIrqEnable, "for other devices"},
      {false, kEventIrqEnableOnce, "for other devices"},
      {true, kEventQueueEnable, "also need to enable IRQ"},
  };
  for (const auto& row : kCases) {
    EXPECT_THAT(client_->EventControlSet(row.own_device ? id() : 1, kFrameEnd, row.flags),
                StatusIs(kInvalidArgument, HasSubstr(row.refusal)));
  }
  // Shows that the refusals came from the client, before the driver was involved.
  EXPECT_EQ(Commands(QMIS_CMD_ID_EVENT_CONTROL_SET), 0);
}

// Two clients queue the same event of one device, and each must get its own copy.
TEST_F(QmisClientTest, EventsReachWhoeverQueuedThem) {
  const auto listener = OpenClient("top");
  ASSERT_OK(listener->EventControlSet(id(), kFrameEnd, kEventQueueEnable));
  Raise(kFrameEnd);  // the interrupt is still off
  // Enables the interrupt for one event only, so of the two raises below just the first is
  // delivered.
  ASSERT_OK(client_->EventControlSet(id(), kFrameEnd, kEventIrqEnableOnce | kEventQueueEnable));
  // The one-time interrupt flag is not reported back, only the queueing.
  EXPECT_THAT(client_->EventControlGet(id(), kFrameEnd), IsOkAndHolds(kEventQueueEnable));
  ASSERT_OK_AND_ASSIGN(const int64_t before_ns, client_->GetCurrentTime());
  Raise(kFrameEnd);
  Raise(kFrameEnd);

  for (QmisClient* client : {client_.get(), listener.get()}) {
    // The counter of 1 shows that the raise made while the interrupt was off did not count. The
    // zero wait that follows proves that no second event is queued.
    ASSERT_OK_AND_ASSIGN(const QmisEvent event, client->WaitForEvent(kTestTimeout));
    EXPECT_EQ(fmt::to_string(event.id), "EventId {flags: hw | device: 8 | code: 0x00000001}");
    EXPECT_EQ(event.counter, 1);
    EXPECT_GE(event.timestamp_ns, before_ns);
    EXPECT_TRUE(event.payload.empty());
    EXPECT_THAT(client->WaitForEvent(ZeroDuration()), StatusIs(kDeadlineExceeded));
    EXPECT_THAT(client->EventDequeue(), StatusIs(kNotFound));
  }
}

// An abort is remembered until a wait takes it or DeviceEnable discards it.
TEST_F(QmisClientTest, AbortEndsOneWaitAndEnablingForgetsIt) {
  // Waits without limit, so only the abort can end it. It does not matter whether Abort runs
  // before or after this thread begins to wait.
  std::thread waiter([&] { EXPECT_THAT(client_->WaitForEvent(InfiniteDuration()), StatusIs(kAborted)); });
  ASSERT_OK(client_->Abort());
  waiter.join();
  // Five leftover aborts are all cleared by the enable, so the next wait times out instead of
  // reporting kAborted.
  for (int i = 0; i < 5; ++i) ASSERT_OK(client_->Abort());
  ASSERT_OK(client_->DeviceEnable());
  EXPECT_THAT(client_->WaitForEvent(ZeroDuration()), StatusIs(kDeadlineExceeded));

  for (int i = 0; i < 2; ++i) ASSERT_OK(client_->Abort());
  ASSERT_OK(client_->EventInjection());
  EXPECT_OK(TakePendingEvent(client_.get()));
  EXPECT_THAT(TakePendingEvent(client_.get()), StatusIs(kDeadlineExceeded));

  // One more than the enable above could clear: with six it gives up and leaves the device without
  // power.
  for (int i = 0; i < 6; ++i) ASSERT_OK(client_->Abort());
  EXPECT_THAT(client_->DeviceEnable(), StatusIs(kInternal));
  EXPECT_FALSE(IsPowered(kDevice));
}

TEST_F(QmisClientTest, ADriversOwnAbortIsAnAnswerAndIsNotAskedAgain) {
  // The driver itself answers -ERESTART, and the caller must see that as kAborted.
  ASSERT_OK_AND_ASSIGN(const auto client,
                       CreateTampered<qmis_cmd_event_dequeue>(
                           QMIS_CMD_ID_EVENT_DEQUEUE, [](auto& answer) { answer.header.ret_code = -ERESTART; }));
  // Gives the client something to dequeue, so that the changed answer is reached.
  ASSERT_OK(client->EventInjection());
  EXPECT_THAT(TakePendingEvent(client.get()), StatusIs(kAborted));
}

TEST_F(QmisClientTest, AnImpossiblePayloadSizeIsAnError) {
  // The first pair is one byte over the maximum and comes with -EAGAIN, the second claims 8 bytes
  // along with success. Either way the size must end in an error and not in a retry or an event.
  for (const auto& [size, result] : {std::pair<uint64_t, int>{QMIS_MAX_EVENT_PAYLOAD + 1, -EAGAIN}, {8, 0}}) {
    ASSERT_OK_AND_ASSIGN(const auto client,
                         CreateTampered<qmis_cmd_event_dequeue>(QMIS_CMD_ID_EVENT_DEQUEUE, [&](auto& answer) {
                           answer.payload_size = size;
                           answer.header.ret_code = result;
                         }));
    EXPECT_THAT(client->EventDequeue(), StatusIs(kInternal, HasSubstr("payload of")));
  }
}

// The same event code means a suspend only to a client of the older driver, which the feature
// value selects.
TEST_F(QmisClientTest, ErrorEventCodesDependOnTheDriversAge) {
  auto device = Tampered();
  device->SetFeatures("features: transaction-info-submit=327687");
  ASSERT_OK_AND_ASSIGN(const auto old_client, QmisClient::Create(std::move(device)));
  constexpr EventId kOldSuspend{0, 0x0801};
  for (QmisClient* client : {client_.get(), old_client.get()}) {
    // A new capture for each client, so that a line logged for one is not found for the other.
    const LogCapture log;
    ASSERT_OK(client->EventControlSet(id(), kOldSuspend, kEventQueueEnable));
    machine().node(kDevice).RaiseEvent(kOldSuspend.code, kOldSuspend.flags);
    ASSERT_OK(client->EventDequeue());
    // The suspend text must appear for old_client and must be absent for client_.
    EXPECT_EQ(log.text().find("disabled when system suspend") != std::string::npos, client == old_client.get());
  }
}

TEST_F(QmisClientTest, PeriodicIoIsChecked) {
  // The two timeouts add up to 5ms, which the last row uses as its period to show that equality is
  // not enough.
  const IoEntryVec poll =
      IoEntryBuilder().Poll(0, kRegA, 0, 1, Milliseconds(2)).Poll(0, kRegA, 0, 1, Milliseconds(3)).Take();
  // The checks run in a fixed order, so a row shows the first rule it breaks: a period of 379us is
  // also shorter than the polls, but is reported as too short.
  const std::pair<PeriodicIo, const char*> kCases[] = {
      {{0, Seconds(1), poll, kRoundsDone, kRoundFailed}, "Batch size"},
      {{1, Microseconds(379), poll, kRoundsDone, kRoundFailed}, "less than 0.38ms (specified: 379us)"},
      {{1, Seconds(1), {}, kRoundsDone, kRoundFailed}, "Empty I/O"},
      {{1, Seconds(1), poll, TxEvent(1), kRoundFailed}, "flag not set in success"},
      {{1, Seconds(1), poll, kRoundsDone, kRoundsDone}, "flag not set in error"},
      {{1, Milliseconds(5), poll, kRoundsDone, kRoundFailed}, "Total polling timeout"},
  };
  for (const auto& [request, text] : kCases)
    EXPECT_THAT(client_->PeriodicIoSubmit(request), StatusIs(kInvalidArgument, HasSubstr(text)));
}

TEST_F(QmisClientTest, PeriodicIoReportsBatchesUntilCancelled) {
  ASSERT_OK(client_->EventControlSet(id(), kRoundsDone, kEventQueueEnable));
  ASSERT_OK(client_->RegisterWrite(0, kRegA, 9));
  // Three rounds of 380us make one batch, so an event is due about every 1.14ms.
  ASSERT_OK_AND_ASSIGN(const int64_t periodic,
                       client_->PeriodicIoSubmit({3, Microseconds(380), ReadOf(kRegA), kRoundsDone, kRoundFailed}));
  for (int batch = 1; batch <= 2; ++batch) {
    ASSERT_OK_AND_ASSIGN(QmisEvent event, client_->WaitForEvent(kTestTimeout));
    EXPECT_EQ(event.counter, batch);
    // Replacing the periodic flag lets the parser for transaction responses take the event.
    event.id.flags = QMIS_EVENT_TX;  // the payloads are alike
    ASSERT_OK_AND_ASSIGN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
    // One read in each of the three rounds of a batch gives three results.
    ASSERT_EQ(response.results.size(), 3u);
    EXPECT_EQ(response.results[2].Value(), 9u);
  }
  ASSERT_OK(client_->PeriodicIoCancel(periodic));
  // Batches that finished before the cancel may still be queued and must not be mistaken for new
  // ones.
  DrainPendingEvents(client_.get());
  // 5ms would be enough for four more batches of 1.14ms if the rounds were still running.
  EXPECT_THAT(client_->WaitForEvent(Milliseconds(5)), StatusIs(kDeadlineExceeded));
}

TEST_F(QmisClientTest, SharedPeriodicIoLastsAsLongAsItsBuffer) {
  ASSERT_OK(client_->RegisterWrite(0, kRegA, 9));
  const int descriptors = CountOpenDescriptors();
  ASSERT_OK_AND_ASSIGN(auto running, client_->SharedMemoryPeriodicIoSubmit({Milliseconds(1), ReadOf(kRegA)}));
  {
    // Maps a single byte right after the head, where the result of the read lies. The inner scope
    // ends the mapping before the buffer is dropped.
    ASSERT_OK_AND_ASSIGN(const auto mapping,
                         running.results->Map(sizeof(qmis_shared_periodic_io_head), 1, BufferAccessMode::kRead));
    // Volatile, because the byte changes outside this program's own code and the loop must load it
    // afresh each time.
    const volatile uint8_t& latest = *mapping->GetData();
    // Ends when the 9 arrives or when the time runs out, so a missing round fails the next check
    // instead of hanging.
    for (const Time end = Now() + kTestTimeout; latest == 0 && Now() < end;) std::this_thread::yield();
    EXPECT_EQ(+latest, 9);
  }
  // Dropping the only reference runs the buffer's cleanup, which sends the cancel and closes the
  // descriptor.
  running.results.reset();
  EXPECT_EQ(Commands(QMIS_CMD_ID_SHARED_PERIODIC_IO_CANCEL), 1);
  EXPECT_EQ(CountOpenDescriptors(), descriptors);

  ASSERT_OK_AND_ASSIGN(running, client_->SharedMemoryPeriodicIoSubmit({Milliseconds(1), ReadOf(kRegA)}));
  // Now the client goes first. The cleanup can no longer lock the channel and skips the cancel, so
  // the count stays at 1.
  client_.reset();
  running.results.reset();
  EXPECT_EQ(Commands(QMIS_CMD_ID_SHARED_PERIODIC_IO_CANCEL), 1);
}

}  // namespace
}  // namespace rezaz
