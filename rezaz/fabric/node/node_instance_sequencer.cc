/*
 * Turns each request into a small graph of work, one item for each camera that has an instance,
 * and hangs it behind the unfinished work of earlier requests. Work with nothing left before it is
 * marked as running and the fence of its camera is signalled; the report of that run removes the
 * item and releases what waited for it. Requests and reports change this state under one mutex,
 * and signal the fences they collected after giving it up. An instance has to be entered before
 * the first request that names its camera, or that request passes it over.
 */
#include "rezaz/fabric/node/node_instance_sequencer.h"

#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// A failure is added to `status`, so that the remaining edges are still made.
void Connect(WorkGraph& graph, WorkGraph::WorkNode* parent, WorkGraph::WorkNode* child, Status& status) {
  const Status result = graph.Connect(parent, child);
  if (result.ok()) return;
  // The code of the first failure is kept, while the messages of all are strung together.
  status =
      Status(status.ok() ? result.code() : status.code(),
             StrCat(status.message(), "  Unable to connect work in the WorkGraph: parent: ", WorkToString(parent->work),
                    ", child: ", WorkToString(child->work), ": ", result.ToString()));
}

}  // namespace

std::shared_ptr<SoftwareFence> NodeInstanceSequencer::AddCameraId(const NodeInputGroupKey& key) {
  auto fence = std::make_shared<SoftwareFence>();
  MutexLock lock(mutex_);
  const bool added = instances_.try_emplace(key.camera_id(), Instance{.key = key, .fence = fence}).second;
  CHECK(added) << "Attempt to add a CameraId that has already been added, " << key.camera_id();
  return fence;
}

// Failed edges are only logged. The work is queued all the same, so the request runs with less
// order than was asked for instead of being lost.
void NodeInstanceSequencer::OnMulticamInfo(const MulticamInfo& info) {
  Fences released;
  {
    MutexLock lock(mutex_);
    WorkGraph request;
    if (const Status status = BuildRequestWork(info, request); !status.ok()) {
      LOG(ERROR) << "Error constructing per-request WorkGraph for request " << info.request_id << ": " << status;
    }
    if (const Status status = ChainRequestWork(std::move(request)); !status.ok()) {
      LOG(ERROR) << "Error adding per-request WorkGraph for request " << info.request_id << ": " << status;
    }
    // If nothing earlier is unfinished, part of the new request can run at once. No finished run
    // made room for it, hence the null.
    released = CollectRunnableWork(nullptr);
  }
  // Outside the lock, so that whatever a signal sets off can call back into the sequencer, to
  // report a run for example, without blocking on `mutex_`.
  for (const auto& fence : released) fence->Signal(OkStatus());
}

Status NodeInstanceSequencer::BuildRequestWork(const MulticamInfo& info, WorkGraph& request) {
  absl::flat_hash_set<uint32_t> seen_cameras;
  const auto add = [&](const CameraId& camera) {
    // Tells the thread-safety analysis, which does not carry the caller's lock into a lambda, that
    // it is held.
    mutex_.AssertHeld();
    const uint32_t camera_id = camera.GetVorivuCameraHalIdDeprecated();
    // Checked before the instance is looked up, so a repeated camera is fatal even if it has no
    // instance.
    CHECK(seen_cameras.insert(camera_id).second)
        << "CameraId " << camera_id << " is repeated in request " << info.request_id;
    return AddCameraWork(camera_id, info.request_id, request);
  };

  Status status;
  WorkNode* const leader = add(info.leader);
  for (const CameraId& camera : info.followers) {
    WorkNode* const follower = add(camera);
    // An edge needs work at both ends. A follower whose leader has no instance thus waits for
    // earlier requests only.
    if (leader == nullptr || follower == nullptr) continue;
    if (ordering_logic_.order == OrderingLogicOrder::kLeaderFirst) Connect(request, leader, follower, status);
    if (ordering_logic_.order == OrderingLogicOrder::kFollowersFirst) Connect(request, follower, leader, status);
  }
  // These get no edges within the request, whatever the order: they neither wait for the leader
  // nor hold anyone up.
  for (const CameraId& camera : info.others) add(camera);
  return status;
}

NodeInstanceSequencer::WorkNode* NodeInstanceSequencer::AddCameraWork(uint32_t camera_id, uint32_t request_id,
                                                                      WorkGraph& request) {
  const auto instance = instances_.find(camera_id);
  if (instance == instances_.end()) return nullptr;
  // Frames are counted by camera, not by request: a camera that takes part in requests 10 and 12
  // but not in 11 gets frames 0 and 1. The instance must later report just this number.
  return request.AddWork(camera_id, request_id, instance->second.next_frame_number++);
}

Status NodeInstanceSequencer::ChainRequestWork(WorkGraph&& request) {
  Status status;
  if (ordering_logic_.per_camera_chaining) {
    // Listed before the merge, which takes the request's contents away; the pointers are used
    // afterwards and must stay good across it.
    const std::vector<WorkNode*> added = request.GetAllWork();
    work_graph_.Merge(std::move(request));
    for (WorkNode* node : added) {
      // A camera waits only for its own newest unfinished work. If it has none, its new work can
      // overtake other cameras that are still busy with earlier requests.
      WorkNode* const last = std::exchange(At(instances_, node->work.camera_id).last_work, node);
      if (last != nullptr) Connect(work_graph_, last, node, status);
    }
    return status;
  }

  // Both sets are copied, and before the merge: afterwards the ends of the old work and the
  // beginnings of the new could no longer be told apart.
  const absl::flat_hash_set<WorkNode*> first = request.head().children;
  const absl::flat_hash_set<WorkNode*> leaves = work_graph_.tail().parents;
  work_graph_.Merge(std::move(request));
  // Joins each end of the old work to each beginning of the new. If 0 -> 1 is queued and a request
  // with 1 -> 0 and a free camera 2 follows, the old 1 comes before the new 1 and 2, and the new 0
  // waits through the new 1. With nothing queued there are no edges, and the request can start.
  for (WorkNode* leaf : leaves) {
    for (WorkNode* node : first) Connect(work_graph_, leaf, node, status);
  }
  return status;
}

NodeInstanceSequencer::Fences NodeInstanceSequencer::CollectRunnableWork(const WorkGraph::Work* finished) {
  Fences fences;
  for (WorkNode* node : work_graph_.head().children) {
    // Running work stays in the graph until it is reported, so it turns up here again; the status
    // keeps its fence from being signalled twice.
    if (node->work.status != WorkGraph::WorkStatus::kPending) continue;
    node->work.status = WorkGraph::WorkStatus::kRunning;
    Instance& instance = At(instances_, node->work.camera_id);
    // There is room for one item only, which relies on the chaining: it puts a camera's later work
    // behind its earlier work.
    instance.running_work = node;
    fences.push_back(instance.fence);
    // Only a release caused by a finished run is recorded, as a pair of that run and the one it
    // let go.
    if (finished != nullptr && performance_analyzer_) {
      performance_analyzer_.RecordNodeInstanceSequencerSignal(At(instances_, finished->camera_id).key,
                                                              finished->request_id, GetCurrentBootTimeNanos(),
                                                              instance.key, node->work.request_id);
    }
  }
  return fences;
}

Status NodeInstanceSequencer::RecordProcessInputDone(uint32_t camera_id, int64_t frame_number) {
  Fences released;
  {
    MutexLock lock(mutex_);
    const auto it = instances_.find(camera_id);
    if (it == instances_.end() || it->second.running_work == nullptr) {
      return FailedPreconditionErrorBuilder()
             << "RecordProcessInputDone called for CameraId that is not running " << camera_id;
    }
    Instance& instance = it->second;
    // A copy, because the node is taken out of the graph before the analyzer is told of the
    // finished work.
    const WorkGraph::Work finished = instance.running_work->work;
    // Refused before anything is changed, so the right report can still follow.
    if (finished.frame_number != frame_number) {
      return FailedPreconditionErrorBuilder()
             << "Completed frame " << frame_number << " does not match expected frame " << finished.frame_number
             << " in the relevant Work item for camera " << camera_id
             << ". If the graph is in batch mode, note that NodeInstanceSequencers must be disabled.";
    }
    // Both pointers to the node are given up before it is removed. `last_work` may already point
    // to a newer item, which has to stay.
    WorkNode* const node = std::exchange(instance.running_work, nullptr);
    if (instance.last_work == node) instance.last_work = nullptr;
    if (const Status status = work_graph_.RemoveWork(node); !status.ok()) {
      return FailedPreconditionErrorBuilder() << "Unable to remove work from the WorkGraph: " << status;
    }
    released = CollectRunnableWork(&finished);
  }
  for (const auto& fence : released) fence->Signal(OkStatus());
  return OkStatus();
}

void NodeInstanceSequencer::Reset() {
  MutexLock lock(mutex_);
  // The pointers lead into the graph that is cleared below. Without running work, a late report
  // from before the reset is refused.
  for (auto& [camera_id, instance] : instances_) {
    instance.next_frame_number = 0;
    instance.last_work = instance.running_work = nullptr;
  }
  work_graph_.Clear();
}

BlockingWork NodeInstanceSequencer::GetBlockingWork(uint32_t camera_id) {
  MutexLock lock(mutex_);
  return work_graph_.GetBlockingWork(camera_id);
}

void NodeInstanceSequencer::SetPerformanceAnalyzer(CpaHandle analyzer) {
  MutexLock lock(mutex_);
  performance_analyzer_ = analyzer;
}

}  // namespace rezaz
