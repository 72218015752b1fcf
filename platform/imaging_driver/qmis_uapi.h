// The command interface of the kernel imaging driver. Every command is one ioctl on a /dev/qmis-* node whose argument
// is a packet: packed, little-endian, beginning with a qmis_cmd_header. Fields marked "out" are written by the driver;
// addresses in the caller's memory travel as 64-bit numbers.
#pragma once

#include <cstdint>

inline constexpr unsigned long QMIS_IOC_COMMAND = 0xC0104C64;  // _IOWR('L', 100, qmis_cmd_header)

enum qmis_cmd_id : uint32_t {
  QMIS_CMD_ID_ECHO = 0x00100,
  QMIS_CMD_ID_TIME_QUERY = 0x00200,
  QMIS_CMD_ID_DEVICE_INFO = 0x10000,
  QMIS_CMD_ID_DEVICE_ENABLE = 0x10100,
  QMIS_CMD_ID_DEVICE_DISABLE = 0x10200,
  QMIS_CMD_ID_DEVICE_RESET = 0x10300,
  QMIS_CMD_ID_DEVICE_SUSPEND = 0x10400,
  QMIS_CMD_ID_DEVICE_RESUME = 0x10500,
  QMIS_CMD_ID_DUMP_DEBUG_STATE = 0x10600,
  QMIS_CMD_ID_DEVICE_STATE = 0x10700,
  QMIS_CMD_ID_BUFFER_ENROLL = 0x20000,
  QMIS_CMD_ID_BUFFER_DISENROLL = 0x20100,
  QMIS_CMD_ID_BUFFER_CPU_ACCESS = 0x20200,
  QMIS_CMD_ID_BUFFER_ALLOCATE = 0x20300,
  QMIS_CMD_ID_BUFFER_FREE = 0x20400,
  QMIS_CMD_ID_REGISTER_IO = 0x30000,
  QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR = 0x30001,
  QMIS_CMD_ID_EVENT_CONTROL_GET = 0x40000,
  QMIS_CMD_ID_EVENT_CONTROL_SET = 0x40100,
  QMIS_CMD_ID_EVENT_DEQUEUE = 0x40200,
  QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 = 0x50000,  // the low bits count the versions up to the current one
  QMIS_CMD_ID_TRANSACTION_SUBMIT_V5 = 0x50005,  // the first whose fences have a signal descriptor
  QMIS_CMD_ID_TRANSACTION_SUBMIT = 0x50007,
  QMIS_CMD_ID_TRANSACTION_CANCEL = 0x50100,
  QMIS_CMD_ID_PERIODIC_IO_SUBMIT = 0x60000,
  QMIS_CMD_ID_PERIODIC_IO_CANCEL = 0x60100,
  QMIS_CMD_ID_SHARED_PERIODIC_IO_SUBMIT = 0x60200,
  QMIS_CMD_ID_SHARED_PERIODIC_IO_CANCEL = 0x60300,
  QMIS_CMD_ID_UPDATE_CLOCKS = 0x70000,
  QMIS_CMD_ID_UPDATE_QOS_V2 = 0x70102,
  QMIS_CMD_ID_UPDATE_QOS_V3 = 0x70103,
  QMIS_CMD_ID_UPDATE_QOS = 0x70104,
  QMIS_CMD_ID_GET_CLOCK_RATE = 0x70200,
  QMIS_CMD_ID_GET_OP_LEVEL = 0x70300,
  QMIS_CMD_ID_CREATE_FENCE_V0 = 0x80000,
  QMIS_CMD_ID_CREATE_FENCE = 0x80001,
  QMIS_CMD_ID_GET_RELEASE_FENCE = 0x80100,
  QMIS_CMD_ID_EVENT_INJECTION = 0x90000,
};

// What a qmis_io_entry does. The by-speed forms behave as the plain ones.
enum qmis_io_type : uint32_t {
  QMIS_IO_READ,         // value: out
  QMIS_IO_READ_BYTES,   // value: byte count, mask: address of the buffer
  QMIS_IO_WRITE,        // value
  QMIS_IO_WRITE_BYTES,  // value: byte count, mask: address of the bytes, extra: 1 sends all to the same register
  QMIS_IO_MODIFY,       // the bits of mask become those of value
  QMIS_IO_POLL,         // until the bits of mask are those of value; extra: time-out in ms
  QMIS_IO_READ_ASSERT,  // the same comparison, once
  QMIS_IO_POLL_SHORT,
  QMIS_IO_WAIT,  // microseconds, 64 bits at QMIS_IO_WAIT_TIME_OFFSET
  QMIS_IO_WRITE_TO_BUFFER,
  QMIS_IO_READ_BY_SPEED,
  QMIS_IO_READ_BYTES_BY_SPEED,
  QMIS_IO_WRITE_BY_SPEED,
  QMIS_IO_WRITE_BYTES_BY_SPEED,
  QMIS_IO_IGNORE,
};
inline constexpr uint32_t QMIS_IO_WAIT_TIME_OFFSET = 4;  // bytes into the entry

// Flags of an event id.
inline constexpr uint32_t QMIS_EVENT_OVERFLOW = 0x0800;
inline constexpr uint32_t QMIS_EVENT_PERIODIC = 0x1000;
inline constexpr uint32_t QMIS_EVENT_HW = 0x2000;
inline constexpr uint32_t QMIS_EVENT_ERROR = 0x4000;
inline constexpr uint32_t QMIS_EVENT_TX = 0x8000;

// Bits of a client's control word for an event.
inline constexpr uint64_t QMIS_EVENT_CONTROL_IRQ = 1;
inline constexpr uint64_t QMIS_EVENT_CONTROL_QUEUE = 2;
inline constexpr uint64_t QMIS_EVENT_CONTROL_IRQ_ONCE = 4;

// Codes of the events that every device has. None has flags; those from the page fault on need no control.
inline constexpr uint32_t QMIS_CODE_INJECTED = 1;
inline constexpr uint32_t QMIS_CODE_CLEANUP = 2;
inline constexpr uint32_t QMIS_CODE_PAGE_FAULT = 0x4000;
inline constexpr uint32_t QMIS_CODE_SYSTEM_SUSPEND = 0x4001;
inline constexpr uint32_t QMIS_CODE_QUEUE_OVERFLOW = 0x4002;
inline constexpr uint32_t QMIS_CODE_IN_BAND_INTERRUPT = 0x4003;

constexpr uint64_t qmis_event_id(uint32_t flags, uint32_t device, uint32_t code) {
  return uint64_t{flags & 0xFFFF} << 48 | uint64_t{device & 0xFFFF} << 32 | code;
}
constexpr uint32_t qmis_event_flags(uint64_t event_id) { return static_cast<uint32_t>(event_id >> 48); }
constexpr uint32_t qmis_event_device(uint64_t event_id) { return static_cast<uint32_t>(event_id >> 32) & 0xFFFF; }
constexpr uint32_t qmis_event_code(uint64_t event_id) { return static_cast<uint32_t>(event_id); }

enum qmis_device_state : uint32_t { QMIS_DEVICE_OFF, QMIS_DEVICE_ON, QMIS_DEVICE_SUSPENDED };

// Flags of an allocation.
inline constexpr uint32_t QMIS_BUFFER_CACHED = 0x1;
inline constexpr uint32_t QMIS_BUFFER_CACHE_PARTITION = 0x8;
inline constexpr uint32_t QMIS_BUFFER_SECURE = 0x10;

enum qmis_trigger_type : uint32_t { QMIS_TRIGGER_EVENT, QMIS_TRIGGER_FENCE, QMIS_TRIGGER_FENCE_PLACEHOLDER };
enum qmis_trigger_operator : uint32_t { QMIS_TRIGGER_SINGLE, QMIS_TRIGGER_ANY, QMIS_TRIGGER_ALL };

// In place of the occurrence of an event that a transaction waits for.
inline constexpr int64_t QMIS_COUNTER_NEXT = -1;
inline constexpr int64_t QMIS_COUNTER_ALWAYS = -2;

inline constexpr int32_t QMIS_CREATE_COMPLETION_FENCE = -2;
inline constexpr int32_t QMIS_FENCE_STATUS_NOT_SIGNALED = 0;
inline constexpr int32_t QMIS_FENCE_STATUS_SUCCESS = 1;  // a failed fence has a negative errno value

inline constexpr uint32_t QMIS_MAX_NAME_LENGTH = 32;  // a name that fills its field is not terminated
inline constexpr uint32_t QMIS_MAX_CLOCKS = 20;
inline constexpr uint32_t QMIS_MAX_REGISTER_BLOCKS = 20;
inline constexpr uint32_t QMIS_MAX_TRIGGER_NODES = 16;
inline constexpr uint32_t QMIS_MAX_NESTED_TRANSACTIONS = 8;
inline constexpr uint32_t QMIS_MAX_COMPLETION_FENCES = 8;
inline constexpr uint64_t QMIS_MAX_EVENT_PAYLOAD = 1 << 20;

// Between pointers and the numbers that packets carry.
inline uint64_t qmis_address(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
template <typename T>
T* qmis_pointer(uint64_t address) {
  return reinterpret_cast<T*>(static_cast<uintptr_t>(address));
}

#pragma pack(push, 1)

struct qmis_cmd_header {
  uint32_t id;
  int32_t ret_code;  // out: 0 or a negative errno value
  uint64_t next;     // always 0
};

// Device information and diagnosis.

struct qmis_clock {
  char name[QMIS_MAX_NAME_LENGTH];
  int32_t index;
  uint32_t frequency;
};

struct qmis_register_block {
  char name[QMIS_MAX_NAME_LENGTH];
  uint32_t id;
  uint32_t size;
  uint32_t flags;
};

struct qmis_cmd_device_info {  // all out
  qmis_cmd_header header;
  uint32_t device_id;
  int32_t type;
  char name[QMIS_MAX_NAME_LENGTH];
  qmis_clock clocks[QMIS_MAX_CLOCKS];
  uint32_t num_clocks;
  qmis_register_block blocks[QMIS_MAX_REGISTER_BLOCKS];
  uint32_t num_blocks;
  int32_t transaction_thread_pid;  // negative: none
  int32_t periodic_io_thread_pid;
};

struct qmis_cmd_device_state {
  qmis_cmd_header header;
  uint32_t state;  // out: qmis_device_state
};

struct qmis_cmd_time {
  qmis_cmd_header header;
  int64_t time_ns;  // out: boot clock
};

struct qmis_cmd_echo {
  qmis_cmd_header header;
  uint64_t length;
  uint64_t message;
  uint8_t flag;
  uint8_t zero[3];
};

// Registers.

struct qmis_io_entry {
  uint32_t type;  // qmis_io_type
  int32_t block;
  uint64_t offset;
  uint64_t value;
  uint64_t mask;
  uint64_t extra;
};

struct qmis_cmd_register_io {  // also the packet of a device reset
  qmis_cmd_header header;
  uint32_t num_entries;
  uint64_t entries;
};

struct qmis_cmd_register_io_skip_error {
  qmis_cmd_header header;
  uint32_t num_entries;
  uint64_t entries;
  uint8_t skip_errors;
  uint8_t zero[3];
};

// Buffers.

struct qmis_cmd_buffer_enroll {
  qmis_cmd_header header;
  int32_t dma_fd;
  uint8_t dma_read;
  uint8_t dma_write;
  uint8_t zero[2];
  uint64_t dma_address;  // out
};

struct qmis_cmd_buffer_disenroll {
  qmis_cmd_header header;
  int32_t dma_fd;
  uint64_t dma_address;
};

struct qmis_cmd_buffer_cpu_access {
  qmis_cmd_header header;
  int32_t dma_fd;
  uint8_t begin;
  uint8_t read;
  uint8_t write;
  uint8_t zero;
  uint32_t offset;
  uint32_t length;
};

struct qmis_cmd_buffer_allocate {
  qmis_cmd_header header;
  uint64_t size;         // out too: rounded up
  uint32_t flags;        // QMIS_BUFFER_...
  int32_t dma_fd;        // out; the caller closes it after freeing the buffer
  int32_t partition_id;  // out
};

struct qmis_cmd_buffer_free {
  qmis_cmd_header header;
  int32_t dma_fd;
};

// Events.

struct qmis_event_control {
  uint64_t event_id;
  uint64_t control;  // QMIS_EVENT_CONTROL_...
};

struct qmis_cmd_event_control_get {
  qmis_cmd_header header;
  qmis_event_control control;  // its word: out
};

struct qmis_cmd_event_control_set {
  qmis_cmd_header header;
  uint64_t num_controls;
  uint64_t controls;
};

// -ENOENT when nothing is queued. -EAGAIN when the payload needs a larger buffer: the event then stays queued.
struct qmis_cmd_event_dequeue {
  qmis_cmd_header header;
  uint64_t buffer_size;
  uint64_t buffer;
  uint64_t event_id;  // out from here on
  int64_t counter;
  int64_t timestamp_ns;
  uint64_t payload_size;
};

struct qmis_page_fault_payload {
  uint64_t address;
  uint64_t flags;
};

// Transactions.

struct qmis_trigger_event {
  uint64_t event_id;
  int64_t counter;
  int32_t precondition_fence_fd;  // -1: none
};

struct qmis_trigger_fence {
  int32_t fd;         // out for a placeholder
  int32_t signal_fd;  // out for a placeholder
  uint8_t zero[12];
};

struct qmis_transaction_trigger_node {
  uint32_t type;  // qmis_trigger_type
  union {
    qmis_trigger_event event;
    qmis_trigger_fence fence;
  };
};

struct qmis_device_io_entries {
  uint32_t num_entries;
  int32_t device_fd;
  uint64_t entries;
};

struct qmis_transaction_info {
  uint64_t trigger_event_id;  // 0: none
  int64_t trigger_event_counter;
  uint64_t num_trigger_nodes;
  uint32_t trigger_operator;  // qmis_trigger_operator
  qmis_transaction_trigger_node trigger_nodes[QMIS_MAX_TRIGGER_NODES];
  int32_t create_completion_fence_fd;  // -1, or QMIS_CREATE_COMPLETION_FENCE and then out
  int32_t completion_fence_signal_fd;  // out
  int64_t num_entries;
  uint64_t entries;
  uint64_t num_device_entries;
  uint64_t device_entries;
  uint8_t skip_if_powered_off;
  uint8_t run_in_event_context;
  uint8_t reserved_a[2];
  uint64_t emit_success_event_id;  // 0: none
  uint64_t emit_error_event_id;
  uint8_t level_triggered;
  uint8_t reserved_b;
  char name[QMIS_MAX_NAME_LENGTH];
  uint8_t zero[2];
  uint64_t num_nested_transactions;
  uint64_t nested_transactions[QMIS_MAX_NESTED_TRANSACTIONS];
  uint64_t num_completion_fences;
  int32_t completion_fences[QMIS_MAX_COMPLETION_FENCES];
  uint64_t trigger_delay_ns;
  int64_t transaction_id;       // out from here on
  int64_t trigger_event_count;  // also with -ENOENT, which says that the counter has passed
  int64_t trigger_event_time_ns;
};

struct qmis_cmd_transaction_info {
  qmis_cmd_header header;
  qmis_transaction_info info;
};

struct qmis_cmd_transaction_cancel {
  qmis_cmd_header header;
  int64_t transaction_id;
};

// The payload of the events of transactions and of periodic I/O: this head, then the read results.
struct qmis_transaction_response_header {
  int64_t transaction_id;
  int32_t error_code;
  int32_t completion;  // entries that ran
  uint64_t num_results;
  uint64_t results_size;
};

struct qmis_read_result {  // `size` bytes follow
  int32_t block;
  uint64_t offset;
  uint64_t size;
};

// Periodic I/O.

struct qmis_cmd_periodic_io {
  qmis_cmd_header header;
  uint32_t batch_size;
  uint64_t period_ns;
  int64_t num_entries;
  uint64_t entries;
  uint64_t emit_success_event_id;
  uint64_t emit_error_event_id;
  int64_t periodic_io_id;  // out
};

struct qmis_cmd_periodic_io_cancel {
  qmis_cmd_header header;
  int64_t periodic_io_id;
};

struct qmis_shared_buffer_info {
  uint64_t size;
  uint32_t reserved;
  int32_t dma_fd;  // the caller's to close
  uint32_t reserved_b;
};

struct qmis_shared_periodic_io_info {
  int64_t periodic_io_id;
  uint64_t reserved[2];
  qmis_shared_buffer_info shared_buffer_info;
};

struct qmis_cmd_shared_periodic_io {
  qmis_cmd_header header;
  uint64_t period_ns;
  int64_t num_entries;
  uint64_t entries;
  uint64_t user_word;
  qmis_shared_periodic_io_info info;  // out
};

// The start of the shared buffer; the bytes read in the latest round follow in the order of the entries.
struct qmis_shared_periodic_io_head {
  uint64_t rounds;
  int64_t time_ns;
};

// Fences.

struct qmis_cmd_fence {
  qmis_cmd_header header;
  int32_t fence_fd;   // out
  int32_t signal_fd;  // out; the packet of QMIS_CMD_ID_CREATE_FENCE_V0 ends before it
};

// Clocks and bandwidth.

struct qmis_cmd_list {  // of qmis_clock or qmis_qos_setting records
  qmis_cmd_header header;
  uint64_t records;
  uint64_t num_records;
};

// A vote; a negative figure leaves the earlier one. Version 3 of the record ends before reserved_b, version 2 before
// tag.
struct qmis_qos_setting {
  int64_t frequency;  // Hz
  int32_t clock_family;
  uint32_t device_id;
  int64_t bandwidth_read;  // KiB per second
  int64_t bandwidth_write;
  int64_t bandwidth_peak;
  int64_t bandwidth_rt;
  char block_name[QMIS_MAX_NAME_LENGTH];
  uint8_t reserved[72];
  char tag[4];
  uint32_t reserved_b[2];
};

struct qmis_cmd_get_clock_rate {
  qmis_cmd_header header;
  qmis_qos_setting record;  // its frequency: out
};

struct qmis_cmd_op_level {
  qmis_cmd_header header;
  uint8_t record[40];  // the first eight bytes: out
};

#pragma pack(pop)

static_assert(sizeof(qmis_cmd_header) == 16);
static_assert(sizeof(qmis_cmd_device_info) == 1752);
static_assert(sizeof(qmis_cmd_echo) == 36);
static_assert(sizeof(qmis_io_entry) == 40);
static_assert(sizeof(qmis_cmd_register_io) == 28);
static_assert(sizeof(qmis_cmd_buffer_allocate) == 36);
static_assert(sizeof(qmis_cmd_event_dequeue) == 64);
static_assert(sizeof(qmis_transaction_trigger_node) == 24);
static_assert(sizeof(qmis_cmd_transaction_info) == 668);
static_assert(sizeof(qmis_cmd_periodic_io) == 68);
static_assert(sizeof(qmis_cmd_shared_periodic_io) == 92);
static_assert(sizeof(qmis_cmd_get_clock_rate) == 180);
