#!/usr/bin/env python3
"""Runs all tests of a build folder: layout and include checks, the C++ tests, the script tests, and the examples of docs/.

  tests/run.py BUILD [WORD]     WORD: only the scripts and pages whose path contains it

A script test is a file tests/FOLDER/**/*.js, *.mjs, *.ts or *.tsx. Those below tests/engine/ run under quor-run, the others
under `quillmere run`. It passes when it comes to its end, with status 0 and no failed check, in callbacks neither; with a
file NAME.out beside it, standard output must equal that. Files below a folder `fixtures` are no tests.

In a checked build the engine's tests run in stress mode: the collector runs every 31 instructions and moves all records.
A test that takes too long there begins with "In stress mode every N instructions" or "Not in stress mode".
"""
import difflib
import os
import re
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from fnmatch import fnmatch
from pathlib import Path

from pages import run_page
from programs import run

ROOT = Path(__file__).resolve().parent.parent
LAYERS = ["support", "io", "engine", "runtime", "extensions", "cli"]

# Not asked of git, which may be missing, or refuse a folder of somebody else's.
FILES = sorted(str(path.relative_to(ROOT)) for top in ROOT.iterdir() if not top.name.startswith((".", "build"))
               for path in (top.rglob("*") if top.is_dir() else [top]))


def named(*patterns):
    return [file for file in FILES if any(fnmatch(file, pattern) for pattern in patterns)]


def height(file):
    """How far up a file stands: its layer; in the engine, syntax/ is below and builtins/ above all other folders."""
    floor = 0
    if file.startswith("engine/syntax/"):
        floor = -1
    elif file.startswith("engine/builtins/") and not file.endswith(".def") or file.endswith("_main.cpp"):
        floor = 1
    return LAYERS.index(file.split("/")[0]), floor


def check_includes():
    """Includes point downwards only."""
    faults = []
    for file in named("*.cpp", "*.h", "*.def"):
        if file.split("/")[0] not in LAYERS:
            continue
        for included in re.findall(r'^#include "(\w+/.*)"', (ROOT / file).read_text(), re.M):
            if included.split("/")[0] in LAYERS and height(included) > height(file):
                faults.append(f"{file} includes {included}")
    return faults


def check_format():
    """The sources are laid out by Debian 12's clang-format; later ones break some lines elsewhere."""
    version = subprocess.run(["clang-format", "--version"], capture_output=True, text=True).stdout
    if " version 14." not in version:
        return []
    files = named("*.cpp", "*.h")
    done = subprocess.run(["clang-format", "--dry-run", "-Werror", *files], cwd=ROOT, capture_output=True, text=True)
    return sorted(set(re.findall(r"^(\S+?):\d+:\d+: error", done.stderr, re.M)))


def run_script(build, file):
    engine = file.startswith("tests/engine/")
    path = ROOT / file
    command = [build / "quor-run", file] if engine else [build / "quillmere", "run", "tests/extensions/fixtures/to_the_end.js"]
    environment = {**os.environ, "TEST_FILE": str(path)}
    if "checked" in build.name and engine:
        first_line = path.read_text().split("\n", 1)[0]
        wanted = re.search(r"stress mode every (\d+)", first_line)
        if "Not in stress mode" not in first_line:
            environment["QUOR_STRESS"] = wanted[1] if wanted else "31"
    ending, output, error = run(command, 600 if "checked" in build.name else 60, cwd=ROOT, env=environment)
    if ending == "status 0" and not engine:
        if "This is the end of the test.\n" not in error:
            ending = "waits for what never comes"
        elif "fixtures/check.js:" in error:  # what a timer or listener throws ends no program
            ending = "fails in a callback"
    if ending != "status 0":
        return f"{ending}\n{output[-1000:]}{error[-3000:]}"
    expected = path.with_suffix(".out")
    if expected.exists() and output != expected.read_text():
        lines = (text.splitlines(keepends=True) for text in (expected.read_text(), output))
        difference = difflib.unified_diff(*lines, str(expected.relative_to(ROOT)), "what it writes")
        return "writes something else\n" + "".join(difference)[:3000]
    return None


def run_program(program):
    """How many C++ tests passed, and what failed."""
    ending, output, error = run([program], 3000 if "checked" in program.parent.name else 300, cwd=ROOT)
    passed = len(re.findall(r"\[ +OK \]", output))
    if ending == "status 0":
        return passed, None
    # What is left tells of those that failed, and of the one that had begun when the program crashed or hung.
    rest = re.sub(r"^\[ RUN +\] .*\n\[ +OK \] .*\n|^\[[-=]+\].*\n|^\n", "", output, flags=re.M)
    return passed, f"{ending}\n{rest[-6000:]}{error[-3000:]}"


def main():
    if len(sys.argv) < 2 or not (ROOT / sys.argv[1]).is_dir():
        sys.exit(__doc__)
    build = ROOT / sys.argv[1]
    word = sys.argv[2] if len(sys.argv) > 2 else ""
    passed, failed = 0, []

    def count(name, problem, good=1):
        nonlocal passed
        if problem:
            failed.append(name)
            print(f"FAILED {name}\n{problem}\n", flush=True)
        else:
            passed += good

    scripts = [file for file in named("tests/*.js", "tests/*.ts", "tests/*.tsx", "tests/*.mjs")
               if word in file and "/fixtures/" not in file and not file.startswith("tests/conformance/")]
    pages = [file for file in named("docs/*.md") if word in file]
    programs = [] if word else sorted(build.glob("*-tests"))
    if not scripts + pages + programs:
        sys.exit(f"No script test or page has '{word}' in its path")
    with ThreadPoolExecutor(os.cpu_count()) as pool:
        of_programs, of_scripts = pool.map(run_program, programs), pool.map(lambda file: run_script(build, file), scripts)
        of_pages = pool.map(lambda file: run_page(build, ROOT / file), pages)
        if not word:
            count("includes point downwards", "\n".join(check_includes()))
            count("sources are formatted (./dev format)", "\n".join(check_format()))
        for program, (good, problem) in zip(programs, of_programs):
            passed += good if problem else 0
            count(program.name, problem, good)
        for file, problem in [*zip(scripts, of_scripts), *zip(pages, of_pages)]:
            count(file, problem)

    print(f"{passed} passed, {len(failed)} failed" + "".join(f"\n    {name}" for name in failed))
    sys.exit(1 if failed else 0)


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as folder:  # several work trees may be tested at once
        os.environ.update(TMPDIR=folder, TEST_TMPDIR=folder)
        main()
