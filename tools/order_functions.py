#!/usr/bin/env python3
"""Writes cmake/preview_functions.txt: the functions that each frame of a preview calls.

The linker puts them side by side. Run this when the path of a frame has changed a lot; it builds a camera that counts
its calls. Names that no longer exist do no harm.
"""

import os
import re
import subprocess
import tempfile
from pathlib import Path

from folders import TOP

BUILD = TOP / "build/profile"


def count_calls(frames):
    """How often the busiest block of each function runs until so many frames have passed."""
    with tempfile.TemporaryDirectory() as folder:
        environment = os.environ | {"LLVM_PROFILE_FILE": f"{folder}/%m.profraw"}
        camera = [BUILD / "bin/camera_host", "--camera=0", "--stream=yuv:1920x1080,preview", f"--skip={frames}"]
        subprocess.run([*camera, f"--output={folder}"], env=environment, check=True)
        counts = Path(folder) / "counts"
        subprocess.run(["llvm-profdata-19", "merge", "-o", counts, *Path(folder).glob("*.profraw")], check=True)
        show = ["llvm-profdata-19", "show", "--all-functions", "--counts", counts]
        listing = subprocess.run(show, check=True, capture_output=True, text=True).stdout
    # A local function's symbol stands behind its file.
    functions = re.findall(r"^  (?:.*;)?(\S+):\n(?:    .*\n)*?    Block counts: \[(.+)\]$", listing, re.MULTILINE)
    return {symbol: max(map(int, blocks.split(", "))) for symbol, blocks in functions}


def main():
    subprocess.run(["cmake", "--preset", "profile", "--log-level=WARNING"], cwd=TOP, check=True)
    subprocess.run(["ninja", "-C", BUILD, "camera_host"], check=True)
    few, many = count_calls(50), count_calls(250)
    functions = sorted(symbol for symbol, calls in many.items() if calls - few.get(symbol, 0) >= 100)
    (TOP / "cmake/preview_functions.txt").write_text("\n".join(functions) + "\n")


if __name__ == "__main__":
    main()
