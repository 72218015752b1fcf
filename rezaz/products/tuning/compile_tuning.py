#!/usr/bin/env python3
"""Compiles tuning texts into one file for the tuning provider. A fault is reported with its place in the texts.

Usage: compile_tuning.py PROTOC OUTPUT USECASE SENSOR MODE USE_CASE TREE...
       compile_tuning.py PROTOC OUTPUT GOLDEN SENSOR TEXT
       compile_tuning.py PROTOC OUTPUT FALLBACKS TEXT
A TREE is named after its block; of two with one name the later counts.
"""

import ast
import collections
import math
import re
import subprocess
import sys
from pathlib import Path

import tables

TOP = Path(__file__).resolve().parents[3]
SCHEMAS = ("rezaz_iq/z3_shared/protos", "rezaz_iq/z3_shared/ruz/protos")
PACKED = "[type.googleapis.com/zeruzeve.brackenfold.%s]"
TABLE_CALL = re.compile(r"\$(\w+)\(([^)]*)\)")
TOKEN = re.compile(r"""\[[\w.]+/[\w.]+\]|"(?:\\.|[^"])*"|'(?:\\.|[^'])*'|[][{}<>]|[^][{}<>:,;\s]+""")


def expand_table(call):
    values = getattr(tables, call[1])(*ast.literal_eval(f"[{call[2]}]"))
    return "[" + ", ".join(value if isinstance(value, str) else f"{value:.8g}" for value in values) + "]"


def read(path):
    """The lines of a text, each with its place."""
    for number, line in enumerate(Path(path).read_bytes().splitlines(), 1):
        place = f"{path}:{number}"
        try:
            yield place, TABLE_CALL.sub(expand_table, line.decode("utf-8-sig").partition("#")[0])
        except (ArithmeticError, AttributeError, SyntaxError, TypeError, ValueError) as error:
            sys.exit(f"{place}: error: {error}")


def within(opening, lines, place):
    return [(place, opening + " {"), *lines, (place, "}")]


def usecase(output, sensor, mode, use_case, *trees):
    key = f"camera_sensor: {sensor} sensor_mode: {mode} camera_usecase: {use_case}"
    by_block = {Path(tree).stem: tree for tree in trees}
    forest = [line for block, tree in by_block.items() for line in within(block, read(tree), tree)]
    tree_set = within("tuning_tree_set", within(PACKED % "TuningTreeSet", forest, output), output)
    return "TuningUsecaseData", within("tuning_usecase", [(output, key)], output) + tree_set


def golden(output, sensor, text):
    data = within("calibration_data", within(PACKED % "RuzSensorFactoryCalibrationData", read(text), text), text)
    return "GoldenSensorFactoryCalibrationData", [(output, f"camera_sensor: {sensor}"), *data]


def fallbacks(output, text):
    return "TuningUsecaseMap", list(read(text))


def parse(tokens):
    """The fields of a message, which protoc has accepted, as (place, name, value), one for each value of a list."""
    fields = []
    for place, name in tokens:
        if name in ("}", ">"):
            break
        in_list = False
        for place, value in tokens:
            if value == "[":
                in_list = True
            elif value != "]":
                fields.append((place, name, parse(tokens) if value in ("{", "<") else value))
            if not in_list or value == "]":
                break
    return fields


def count_values(message, path=""):
    counts = collections.Counter()
    for _, name, value in message:
        counts[path + name] += 1
        if isinstance(value, list):
            counts += count_values(value, f"{path}{name}.")
    return counts


def check_leaf(place, leaf, first):
    counts = count_values(leaf)
    first = first or counts
    for name in first | counts:
        if counts[name] != first[name] and max(counts[name], first[name]) > 1:
            field = name.rpartition(".")[2]
            sys.exit(f"{place}: error: {field} has {counts[name]} values, but {first[name]} in the first leaf")
    return first


def check_level(level, first=None):
    """Floats are blended between neighbours, so these must be in order and have lists of one length."""
    end = -math.inf
    for place, name, node in level:
        if name != "nodes":
            continue
        values = {field: value for _, field, value in node}
        lower, upper = (float(re.sub(r"(?<=[\d.])[fF]$", "", values.get(bound, "0"))) for bound in ("lower", "upper"))
        if not end <= lower <= upper:
            sys.exit(f"{place}: error: the node from {lower:g} to {upper:g} is out of order")
        end = upper
        if "child_level" in values:
            first = check_level(values["child_level"], first)
        elif "dynamic_param" in values:
            first = check_leaf(place, values["dynamic_param"], first)
    return first


def check_trees(message):
    for _, name, value in message:
        if name == "dynamic_top_level":
            check_level(value)
        elif isinstance(value, list):
            check_trees(value)


def main(protoc, output, kind, *arguments):
    message, lines = {"USECASE": usecase, "GOLDEN": golden, "FALLBACKS": fallbacks}[kind](output, *arguments)
    schemas = [schema for folder in SCHEMAS for schema in sorted((TOP / folder).glob("*.proto"))]
    result = subprocess.run([protoc, f"--encode=zeruzeve.{message}", f"-I{TOP}", *schemas],
                            input="\n".join(text for _, text in lines).encode(), capture_output=True)
    if result.returncode:
        # Its warnings would hide the fault: some fields are deprecated in the schemas and in use all the same.
        faults = re.sub(r"input:\d+:\d+: warning: .*\n", "", result.stderr.decode(errors="replace"))
        place_of = lambda found: lines[min(int(found[1]), len(lines)) - 1][0] + ":"
        sys.exit(re.sub(r"input:(\d+):\d+:", place_of, faults))
    check_trees(parse((place, token) for place, line in lines for token in TOKEN.findall(line)))
    Path(output).parent.mkdir(parents=True, exist_ok=True)
    Path(output).write_bytes(result.stdout)


if __name__ == "__main__":
    main(*sys.argv[1:])
