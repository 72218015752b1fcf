#!/usr/bin/env python3
"""Compiles tuning texts into one file for the tuning provider. A fault is reported with its place in the texts.

Usage: compile_tuning.py PROTOC OUTPUT USECASE SENSOR MODE USE_CASE TREE...
       compile_tuning.py PROTOC OUTPUT GOLDEN SENSOR TEXT
       compile_tuning.py PROTOC OUTPUT FALLBACKS TEXT
A TREE is named after its block; of two with one name the later counts.
"""

import ast
import re
import subprocess
import sys
from pathlib import Path

import tables

TOP = Path(__file__).resolve().parents[3]
SCHEMAS = ("rezaz_iq/z3_shared/protos", "rezaz_iq/z3_shared/ruz/protos")
PACKED = "[type.googleapis.com/zeruzeve.brackenfold.%s]"
TABLE_CALL = re.compile(r"\$(\w+)\(([^)]*)\)")


def expand_table(call):
    values = getattr(tables, call[1])(*ast.literal_eval(f"[{call[2]}]"))
    return "[" + ", ".join(value if isinstance(value, str) else f"{value:.8g}" for value in values) + "]"


def read(path):
    """The lines of a text, each with its place."""
    for number, line in enumerate(Path(path).read_text().splitlines(), 1):
        place = f"{path}:{number}"
        try:
            yield place, TABLE_CALL.sub(expand_table, line.partition("#")[0])
        except (AttributeError, SyntaxError, TypeError, ValueError) as error:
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


def main(protoc, output, kind, *arguments):
    message, lines = {"USECASE": usecase, "GOLDEN": golden, "FALLBACKS": fallbacks}[kind](output, *arguments)
    schemas = [schema for folder in SCHEMAS for schema in sorted((TOP / folder).glob("*.proto"))]
    result = subprocess.run([protoc, f"--encode=zeruzeve.{message}", f"-I{TOP}", *schemas],
                            input="\n".join(text for _, text in lines).encode(), capture_output=True)
    if result.returncode:
        place_of = lambda found: lines[min(int(found[1]), len(lines)) - 1][0] + ":"
        sys.exit(re.sub(r"input:(\d+):\d+:", place_of, result.stderr.decode()))
    Path(output).parent.mkdir(parents=True, exist_ok=True)
    Path(output).write_bytes(result.stdout)


if __name__ == "__main__":
    main(*sys.argv[1:])
