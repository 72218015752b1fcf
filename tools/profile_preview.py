#!/usr/bin/env python3
"""Writes cmake/preview_profile.tar.xz: what each frame of a preview runs, and how often.

The compiler makes that path short, and the linker puts its functions side by side. Run this when the path of a frame
has changed a lot; it builds a camera that counts. Functions that are gone or have changed do no harm.
"""

import argparse
import os
import re
import subprocess
import tempfile
from pathlib import Path

from folders import TOP

BUILD = TOP / "build/profile"
FRAMES = 250


def count_runs(folder):
    """The compiler's profile of so many frames, as text: a heading, then a paragraph for each function."""
    environment = os.environ | {"LLVM_PROFILE_FILE": f"{folder}/%m.profraw"}
    camera = [BUILD / "bin/camera_host", "--camera=0", "--stream=yuv:1920x1080,preview", f"--skip={FRAMES}"]
    subprocess.run([*camera, f"--output={folder}"], env=environment, check=True)
    merge = ["llvm-profdata-19", "merge", "--text", "--sparse", "--output=-", *Path(folder).glob("*.profraw")]
    return subprocess.run(merge, check=True, capture_output=True, text=True).stdout


def main():
    argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter).parse_args()
    subprocess.run(["cmake", "--preset", "profile", "--log-level=WARNING"], cwd=TOP, check=True)
    subprocess.run(["ninja", "-C", BUILD, "camera_host"], check=True)
    with tempfile.TemporaryDirectory() as folder:
        kind, profile = re.fullmatch(r"(# .+\n:ir\n)(.+)", count_runs(folder), re.DOTALL).groups()
        functions = {}
        for function in profile.strip().split("\n\n"):
            counts = re.search(r"# Counter Values:\n((?:\d+\n?)+)", function).group(1)
            if max(map(int, counts.split())) >= FRAMES / 2:
                # A local function's symbol stands behind its file.
                functions[function] = function.split("\n", 1)[0].split(";")[-1]
        (Path(folder) / "profile.txt").write_text(kind + "\n\n".join(functions) + "\n")
        (Path(folder) / "functions.txt").write_text("\n".join(sorted(set(functions.values()))) + "\n")
        archive = ["cmake", "-E", "tar", "cJf", TOP / "cmake/preview_profile.tar.xz", "profile.txt", "functions.txt"]
        subprocess.run(archive, cwd=folder, check=True)


if __name__ == "__main__":
    main()
