#!/usr/bin/env python3
"""Times the programs of this folder: the least time and memory that one of some runs took.

  bench/run.py [WORD]     WORD: only programs whose name contains it
"""
import os
import sys
import time
from pathlib import Path

FOLDER = Path(__file__).resolve().parent
PROGRAM = FOLDER.parent / "build" / "quillmere"
RUNS = 3


def run(file):
    """Seconds and MiB of one run."""
    start = time.perf_counter()
    child = os.posix_spawn(PROGRAM, [PROGRAM, "run", file], os.environ, file_actions=[(os.POSIX_SPAWN_OPEN, 1, "/dev/null", os.O_WRONLY, 0)])
    _, status, usage = os.wait4(child, 0)
    if status:
        sys.exit(f"{file.name} failed with status {os.waitstatus_to_exitcode(status)}")
    return time.perf_counter() - start, usage.ru_maxrss / 1024


def main():
    word = sys.argv[1] if len(sys.argv) > 1 else ""
    for file in sorted(FOLDER.glob("*.js")):
        if word in file.name:
            seconds, memory = (min(column) for column in zip(*(run(file) for _ in range(RUNS))))
            print(f"{file.stem:12} {seconds * 1000:8.1f} ms {memory:7.1f} MiB")


if __name__ == "__main__":
    main()
