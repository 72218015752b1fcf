#!/usr/bin/python3
"""Names the frames of a performance report that came latest after the one before, and what each of them waited for.

Usage: late_frames.py REPORT [REQUEST]...
Requests have the numbers of their pictures. Without any it takes three frames, and none that came while the camera was
still starting.

A node runs when the last of its inputs is there. The nodes that gave these last inputs are the frame's way, from its
request to its answer; all others were in time. Often that is the way of an earlier frame, for which this one had to
wait; so does one whose first row is not ready at 0. The columns are milliseconds:

  ready   when the node had its inputs, since the frame's request was accepted
  waited  from then until a thread ran it
  ran     in its code, which may wait for the image processor; the report has the processor time too
  output  from then until the next node had what it sent: the sensor or the image processor was at work
"""

import argparse
import importlib
import math
import signal
import statistics
import subprocess
import sys
import tempfile
from pathlib import Path

from folders import TOP

SCHEMA = "rezaz/api/profiling/camera_performance_data.proto"


def read_report(path):
    with tempfile.TemporaryDirectory() as folder:
        imports = ("rezaz/api/algo/proto/camera_latency_data.proto",)
        subprocess.run(["protoc", f"-I{TOP}", f"--python_out={folder}", SCHEMA, *imports], cwd=TOP, check=True)
        sys.path.insert(0, folder)
        module = importlib.import_module(SCHEMA.removesuffix(".proto").replace("/", ".") + "_pb2")
    return module.CameraPerformanceDataFile.FromString(Path(path).read_bytes())


def duration(frame):
    return (frame.framework_response_time - frame.request_accepted_time) / 1e6


def ready_time(call):
    return call.start_time - call.queue_latency


class Graph:
    """Who sent what, and when."""

    def __init__(self, report):
        self.sources = {(c.to_node, c.to_port): c for c in report.graph.connections}
        self.group_of = {(node.name, port): group.name for node in report.graph.nodes for group in node.input_groups
                         for port in group.output_ports}
        self.calls = {(call.node_name, call.input_group, frame.frame_number): call
                      for camera in report.cameras for frame in camera.frames for call in frame.nodes}

    def find_source(self, call, number):
        """The call whose output made the node ready, and its frame; no call when that was the request."""
        source = self.sources.get((call.node_name, call.ready_port))
        if source is None:
            return None, number
        # Of a window, the last frame comes last; with slack, an older one will do.
        sent = number * source.window_skip + source.window_offset + source.window_size - 1 - source.slack
        group = self.group_of.get((source.from_node, source.from_port))
        return self.calls.get((source.from_node, group, sent)), sent

    def find_way(self, frame):
        """The calls that led to the answer, the first one first, each with its frame."""
        answers = [call for call in frame.nodes
                   if "retiming" in call.node_name and call.start_time <= frame.framework_response_time]
        call, number = max(answers, key=lambda call: call.start_time, default=None), frame.frame_number
        way = []
        while call and call.end_time > frame.request_accepted_time:
            way.append((call, number))
            call, number = self.find_source(call, number)
        return way[::-1]


def print_way(camera, frame, before, graph):
    since = lambda time: (time - frame.request_accepted_time) / 1e6
    print(f"\nRequest {frame.request_id}, frame {frame.frame_number} of camera {camera}: answered after {duration(frame):.1f} ms", end="")
    if before:
        print(f", {interval(frame, before):.1f} ms after the one before", end="")
    if frame.start_of_exposure_time:
        start, end = since(frame.start_of_exposure_time), since(frame.end_of_exposure_time)
        print(f", exposed from {start:.1f} to {end:.1f} ms", end="")
    print()
    if before and (late := -since(before.framework_response_time)) > 0:
        print(f"Its request was accepted {late:.1f} ms after that, which no node can make up for.")
    print(f"{'ready':>8}{'waited':>8}{'ran':>8}{'output':>8}  node")
    way = graph.find_way(frame)
    for (call, number), (following, _) in zip(way, way[1:] + way[-1:]):
        output = max(ready_time(following) - call.end_time, 0)
        earlier = f" (frame {number})" if number != frame.frame_number else ""
        print(f"{since(ready_time(call)):8.1f}{call.queue_latency / 1e6:8.1f}{call.duration / 1e6:8.1f}"
              f"{output / 1e6:8.1f}  {call.node_name}{earlier}")


def interval(frame, before):
    return (frame.framework_response_time - before.framework_response_time) / 1e6


def choose_latest(answered):
    """Of those that came after the camera's first answer, if there are any."""
    first_answers = {}
    for camera, frame, _ in answered:
        first_answers[camera] = min(first_answers.get(camera, math.inf), frame.framework_response_time)
    running = [entry for entry in answered if entry[2] and entry[1].request_accepted_time > first_answers[entry[0]]]
    return sorted(running, key=lambda entry: -interval(*entry[1:]))[:3] or answered[:3]


def main():
    parser = argparse.ArgumentParser(usage=argparse.SUPPRESS, description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("report")
    parser.add_argument("requests", nargs="*", type=int, metavar="REQUEST")
    arguments = parser.parse_args()

    report = read_report(arguments.report)
    answered = []
    for camera in report.cameras:
        frames = [frame for frame in camera.frames if frame.framework_response_time and frame.request_accepted_time]
        frames.sort(key=lambda frame: frame.framework_response_time)
        answered += [(camera.camera_id, frame, before) for frame, before in zip(frames, [None, *frames])]
    if not answered:
        sys.exit(f"{arguments.report}: no frame was answered")
    named = [entry for entry in answered if entry[1].request_id in arguments.requests]
    if arguments.requests and not named:
        sys.exit(f"{arguments.report}: none of these requests was answered")

    median = statistics.median(duration(frame) for _, frame, _ in answered)
    print(f"{len(answered)} frames, answered after {median:.1f} ms as a rule")
    graph = Graph(report)
    for camera, frame, before in named or choose_latest(answered):
        print_way(camera, frame, before, graph)


if __name__ == "__main__":
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # for a pager that is left early
    main()
