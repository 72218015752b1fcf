#!/usr/bin/env python3
"""Finds the source folders and, from their includes, which other folders each one links.

Usage: folders.py OUTPUT. Writes the result as CMake variables, and leaves OUTPUT alone if nothing changed. What it has
read is listed in OUTPUT.d, as compilers do it.
"""

import re
import sys
from dataclasses import dataclass, field
from pathlib import Path

TOP = Path(__file__).resolve().parent.parent
TREES = ("platform", "rezaz", "rezaz_iq", "rezaz_hwl", "host")
SOURCE_SUFFIXES = (".h", ".cc", ".proto", ".inc")

# The products beside the tablet. Each has a camera library of its own, librezaz_hwl_NAME.so.
PRODUCTS = sorted(path.parent.name for path in (TOP / "rezaz/products").glob("*/library"))

# The shared library that a folder and its subfolders go into; the first match counts. All other folders are linked
# into the camera library as far as it needs them.
SHARED_LIBRARIES = (
    *((f"rezaz/products/{name}/library", f"{name}_library") for name in PRODUCTS),
    *((f"rezaz/core/{name}", f"{name}_library") for name in PRODUCTS),  # what its graphs have beyond the tablet's
    ("platform/android/fdtrack", "fdtrack"),
    ("platform/android", "platform_android"),
    ("platform/camera_framework", "camera_framework"),
    ("platform/imaging_driver", "imaging_driver"),
    ("rezaz/api", "varek_base"),
    ("rezaz_iq/z3_shared/protos/trees", "rezaz_hwl_library"),  # its messages are only found by name
    ("rezaz_hwl", "rezaz_hwl_library"),
)

# The folder that the main() of the test programs calls.
TEST_MAIN_USES = "platform/android"

INCLUDE = re.compile(r'^(?:#include|import(?: public)?) "([^"]+)"', re.MULTILINE)
TEST_ONLY_FILE = re.compile(r"_(test|test_util|benchmark|fuzzer)\.(h|cc)$")


@dataclass
class Folder:
    uses: set = field(default_factory=set)
    test_uses: set = field(default_factory=set)
    compiles: bool = False
    generates: bool = False


def folder_files():
    return sorted(p for tree in TREES for p in (TOP / tree).rglob("CMakeLists.txt"))


def source_files():
    """Every source of the checkout, relative to its top."""
    return sorted(p.relative_to(TOP) for tree in TREES for p in (TOP / tree).rglob("*") if p.suffix in SOURCE_SUFFIXES)


def includes(path):
    return INCLUDE.findall((TOP / path).read_text())


def is_test_code(path):
    return "test_support" in path.parts or bool(TEST_ONLY_FILE.search(path.name))


def scan():
    folders, programs = {}, set()
    for cmake_file in folder_files():
        path = cmake_file.parent.relative_to(TOP)
        text = re.sub(r"#.*", "", cmake_file.read_text())
        generates = "rezaz_generate" in text
        uses = re.search(r"\bUSES((?:\s+[a-z][\w/]*)+)", text)
        folders[str(path)] = Folder(set(uses[1].split() if uses else ()), compiles=generates, generates=generates)
        programs.update(path / f"{name}.cc" for name in re.findall(r"\bPROGRAM\s+(\w+)", text))

    for path in source_files():
        folder = folders.get(str(path.parent))
        if folder is None:
            continue
        used = {include.rpartition("/")[0] for include in includes(path)}
        if TEST_ONLY_FILE.search(path.name):
            folder.test_uses |= used
        else:
            folder.uses |= used
            folder.compiles |= path.suffix in (".cc", ".proto") and path not in programs
            folder.generates |= path.suffix == ".proto"
    return folders


def reachable(folders, start):
    """The folders with something to link among `start` and all that those use."""
    seen, pending = set(), list(start)
    while pending:
        name = pending.pop()
        if name in folders and name not in seen:
            seen.add(name)
            pending.extend(folders[name].uses)
    return sorted(name for name in seen if folders[name].compiles)


def shared_library_of(name):
    if "test_support" in name:
        return None
    return next((library for prefix, library in SHARED_LIBRARIES if f"{name}/".startswith(f"{prefix}/")), None)


def target(name):
    return name.replace("/", ".")


def cmake_variables(folders):
    variables = {
        "REZAZ_FOLDERS": list(folders),
        "REZAZ_GENERATING": [target(name) for name, folder in folders.items() if folder.generates],
    }
    members = {}
    for name, folder in folders.items():
        variables[f"REZAZ_USES_{target(name)}"] = map(target, reachable(folders, [name]))
        test_start = [name, TEST_MAIN_USES, *folder.test_uses]
        variables[f"REZAZ_TEST_USES_{target(name)}"] = map(target, reachable(folders, test_start))
        if folder.compiles and (library := shared_library_of(name)):
            variables[f"REZAZ_SHARED_{target(name)}"] = [library]
            members.setdefault(library, []).append(target(name))
    variables["REZAZ_PRODUCTS"] = PRODUCTS
    variables["REZAZ_SHARED_LIBRARIES"] = list(members)
    variables.update({f"REZAZ_MEMBERS_{library}": names for library, names in members.items()})
    return "".join(f"set({name} {' '.join(values)})\n" for name, values in variables.items())


def main():
    output = Path(sys.argv[1])
    text = cmake_variables(scan())
    if not output.exists() or output.read_text() != text:
        output.write_text(text)
    top = Path(sys.argv[0]).parent.parent  # by the name that the build knows, which may be a link
    read = [top / path for path in (*(path.relative_to(TOP) for path in folder_files()), *source_files())]
    Path(f"{output}.d").write_text(f"{output}: " + " \\\n  ".join(str(path).replace(" ", "\\ ") for path in read) + "\n")


if __name__ == "__main__":
    main()
