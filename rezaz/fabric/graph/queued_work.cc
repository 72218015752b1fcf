/*
 * Prints queued work and implements the two backlogs: a plain vector popped from the front, and a
 * binary heap in a vector whose push and pop must use the same comparison, RanksBelow().
 */
#include "rezaz/fabric/graph/queued_work.h"

#include <algorithm>

#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

bool RanksBelow(const QueuedWork& a, const QueuedWork& b) {
  // An empty optional compares below any number, so work without a request comes out before
  // request 0, and request 5 before 7.
  if (a.request_id != b.request_id) return a.request_id > b.request_id;
  if (a.short_duration != b.short_duration) return b.short_duration;
  if (a.push_mode != b.push_mode) return a.push_mode < b.push_mode;
  // A heap keeps no order among equals; without this, equal work could overtake.
  return a.insertion_count > b.insertion_count;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const QueuedWork& work) {
  out << "holder: " << work.holder->name() << "; ";
  if (work.run_on_thread_tid.has_value()) {
    return out << "run_on_thread_tid: " << *work.run_on_thread_tid << "; insertion_count: " << work.insertion_count;
  }
  out << "run_on_thread_id: " << work.run_on_thread << "; insertion_count: " << work.insertion_count
      << "; request_id: ";
  return work.request_id.has_value() ? out << *work.request_id : out << "Null";
}

QueuedWork StandardQueue::PopFront() {
  const QueuedWork work = items_.front();
  items_.erase(items_.begin());
  return work;
}

void StandardQueue::Dump(std::ostream& out) const {
  out << "Standard queue containing:\n";
  if (items_.empty()) out << "  No items\n";
  for (const QueuedWork& work : items_) out << "  " << work << "\n";
}

void RankedQueue::PushBack(const QueuedWork& work) {
  heap_.push_back(work);
  std::ranges::push_heap(heap_, RanksBelow);
}

QueuedWork RankedQueue::PopFront() {
  // Moves the top item to the back of the vector, where it can be read and removed.
  std::ranges::pop_heap(heap_, RanksBelow);
  const QueuedWork work = heap_.back();
  heap_.pop_back();
  return work;
}

void RankedQueue::Dump(std::ostream& out) const {
  out << "Ranked queue containing:\n";
  if (heap_.empty()) {
    out << "  No items\n";
  } else {
    out << "  " << heap_.size() << " items starting with\n" << "  " << heap_.front() << "\n";
  }
}

}  // namespace rezaz
