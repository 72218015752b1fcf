#!/usr/bin/env python3
"""Checks that sources are formatted, that their folders are built, that includes point up the layers and form no
circle, and that each system property is declared once.

Usage: lint.py [--fix] [FILE]... Without files it checks the whole checkout; --fix formats first.
"""

import argparse
import functools
import os
import re
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from folders import PRODUCTS, SOURCE_SUFFIXES, TOP, includes, is_test_code, scan, source_files
from properties import properties

# A file may include from its own layer and from those before it.
LAYERS = (
    ("platform/",),
    ("rezaz/api/",),
    ("rezaz/core/data_types/",),
    ("rezaz/metadata/",),
    ("rezaz/fabric/",),
    ("rezaz/memory/", "rezaz/utils/", "rezaz/thread/", "rezaz/qmis/"),
    ("rezaz_iq/",),
    ("rezaz/drivers/", "rezaz/silo/", "rezaz/controllers/", "rezaz/services/", "rezaz/products/", "rezaz/murlane/"),
    ("rezaz/core/", "rezaz/sw_nodes/", "rezaz/testing/"),
    ("rezaz_hwl/",),
    ("host/",),
)

# (including file, included file), both by their beginnings.
EXCEPTIONS = (
    ("platform/", "rezaz/api/"),  # plain data that a call passes
    ("rezaz/fabric/", "rezaz/utils/deferrable.h"),  # needs the base library alone
    ("rezaz/fabric/", "rezaz/utils/experiment_flag.h"),  # likewise
    ("rezaz_iq/z3_shared/ruz/translators/", "rezaz/silo/hardware/socs/ruz/registers/"),  # likewise
    ("rezaz/core/data_types/dpm.", "rezaz/fabric/frame/"),  # a record that is itself a frame
)

# Folders may include each other only within one unit: a folder with its own subfolders, or one of these, which are
# always linked whole.
UNITS = ("rezaz/api", "rezaz/fabric")

# The host stands for the phone's framework, which knows nothing of the camera's inside.
HOST_MAY_INCLUDE = ("host/", "platform/")

# A product's library holds nothing of another product. The tablet's functions come from a file that the others replace.
PRODUCT_FOLDER = re.compile(rf"rezaz/(?:products|core)/({'|'.join([*PRODUCTS, 'vistelpro'])})/")
TABLET_FACTORY = "rezaz/products/factory/device_context_factory.cc"


def layer_of(path):
    return next((number for number, prefixes in enumerate(LAYERS) if path.startswith(prefixes)), None)


def product_of(path):
    found = PRODUCT_FOLDER.match(path)
    return "vistelpro" if path == TABLET_FACTORY else found and found[1]


def may_include(path, included):
    if path.startswith("host/") and layer_of(included) is not None:
        return included.startswith(HOST_MAY_INCLUDE)
    if any(path.startswith(source) and included.startswith(target) for source, target in EXCEPTIONS):
        return True
    return layer_of(included) is None or layer_of(included) <= layer_of(path)


def structure_faults(path):
    if layer_of(str(path)) is None:
        yield f"{path}: lies in no layer"
        return
    if not (TOP / path.parent / "CMakeLists.txt").exists():
        yield f"{path}: its folder has no CMakeLists.txt"
    for included in includes(path):
        if "/" not in included:
            yield f'{path}: "{included}" is not a path from the top of the checkout'
        elif is_test_code(path):
            continue
        elif is_test_code(Path(included)):
            yield f'{path}: "{included}" is for tests only'
        elif product_of(included) not in (None, product_of(str(path))):
            yield f'{path}: "{included}" belongs to one product'
        elif not may_include(str(path), included):
            yield f'{path}: "{included}" lies in a layer that this file must not include'


def circle_faults(paths):
    """The circles of includes that pass through the folders of `paths`."""
    uses = {name: folder.uses for name, folder in scan().items()}

    @functools.cache
    def reach(start):
        seen, pending = set(), [start]
        while pending:
            found = uses.get(pending.pop(), set()) - seen
            seen |= found
            pending += found
        return seen

    starts = {str(path.parent) for path in paths}
    circles = {frozenset(other for other in reach(start) if start in reach(other)) for start in starts}
    for circle in circles:
        if len(circle) > 1 and os.path.commonpath(circle) not in (*circle, *UNITS):
            yield f"these folders include each other: {', '.join(sorted(circle))}"


def property_faults():
    """Two declarations soon promise two defaults. And tools/properties.py lists each purpose by itself."""
    places = {}
    for name, _, _, purpose, path in properties():
        places.setdefault(name, []).append(str(path))
        if re.match(r"(and|but|of those|that|\.\.\.)(?!\w)", purpose):
            yield f"{path}: the purpose of {name} needs another one to be understood: {purpose}"
    for name, paths in places.items():
        if len(paths) > 1:
            yield f"{name}: declared in {' and in '.join(sorted(paths))}, but belongs into rezaz/api/properties"


def format_faults(paths, fix):
    """In few calls: clang-format takes longer to start than to read a file."""
    code = [path for path in paths if path.suffix in (".h", ".cc")]
    options = ["-i"] if fix else ["--dry-run", "--Werror"]

    def run(batch):
        result = subprocess.run(["clang-format-19", *options, *batch], cwd=TOP, capture_output=True, text=True)
        unformatted = set(re.findall(r"^(\S+?):\d+:\d+: error: ", result.stderr, re.MULTILINE))
        if result.returncode and not unformatted:
            raise RuntimeError(result.stderr)
        return sorted(unformatted)

    with ThreadPoolExecutor() as pool:
        found = pool.map(run, (code[start : start + 50] for start in range(0, len(code), 50)))
        return [f"{path}: not formatted; run tools/lint.py --fix" for paths in found for path in paths]


def checked_out(name):
    path = Path(name).resolve()
    if not path.is_file() or not path.is_relative_to(TOP):
        raise argparse.ArgumentTypeError(f"{name} is no file of this checkout")
    return path.relative_to(TOP)


def main():
    parser = argparse.ArgumentParser(usage=argparse.SUPPRESS, description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--fix", action="store_true")
    parser.add_argument("files", nargs="*", metavar="FILE", type=checked_out)
    arguments = parser.parse_args()
    paths = [path for path in arguments.files or source_files() if path.suffix in SOURCE_SUFFIXES]
    faults = format_faults(paths, arguments.fix)
    faults += [fault for path in paths if path.parts[0] != "cmake" for fault in structure_faults(path)]
    faults += [*circle_faults(paths), *property_faults()]
    for fault in faults:
        print(fault, file=sys.stderr)
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
