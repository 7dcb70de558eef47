#!/usr/bin/env python3
"""Runs the public ECMAScript conformance suite with quor-run.

    tests/conformance/run.py SUITE [PATH ...] [--scope FILE] [--list] [--jobs N] [--program build/quor-run]

SUITE is the suite's folder; each PATH, below SUITE/test, is a folder or a test. FILE lists what is out of scope, one
"KIND PATTERN" a line. --list names the failures with what they said. Status 1 when a test failed.
"""
import argparse
import collections
import concurrent.futures
import fnmatch
import pathlib
import re
import subprocess
import sys

Test = collections.namedtuple("Test", "path text flags features includes negative")


def read_test(path):
    text = path.read_text(encoding="utf-8", errors="surrogateescape")
    meta = re.search(r"/\*---(.*?)---\*/", text, re.S)
    meta = meta.group(1).replace("\r\n", "\n").replace("\r", "\n") if meta else ""

    def items(key):
        inline = re.search(rf"^{key}: *\[(.*?)\]", meta, re.M | re.S)
        if inline:
            return [item.strip() for item in inline.group(1).split(",") if item.strip()]
        block = re.search(rf"^{key}:\n((?:[ \t]+-.*\n?)+)", meta, re.M)
        return re.findall(r"- *(\S+)", block.group(1)) if block else []

    negative = re.search(r"^negative: *\n(?:[ \t]+.*\n)*?[ \t]+type: *(\w+)", meta, re.M)
    return Test(path, text, set(items("flags")), items("features"), items("includes"), negative and negative.group(1))


class Scope:
    """What the suite tests and the system leaves out."""

    def __init__(self, file):
        self.rules = collections.defaultdict(list)
        for line in open(file, encoding="utf-8") if file else ():
            kind, _, pattern = line.split("#")[0].strip().partition(" ")
            if pattern:
                self.rules[kind].append(pattern.strip())
        self.text = re.compile("|".join(f"(?:{rule})" for rule in self.rules["text"]) or r"(?!)")

    def holds(self, test, name):
        return not (any(fnmatch.fnmatchcase(feature, rule) for feature in test.features for rule in self.rules["feature"])
                    or any(fnmatch.fnmatchcase(name, rule) for rule in self.rules["path"])
                    or self.text.search(test.text))


def variants(test):
    if test.flags & {"raw", "noStrict"}:
        return [[]]
    if "module" in test.flags:
        return [["--module"]]
    return [["--strict"]] if "onlyStrict" in test.flags else [[], ["--strict"]]


def run(test, suite, program):
    """(outcome, what it said)"""
    harness = [] if "raw" in test.flags else ["assert.js", "sta.js", *test.includes]
    is_async = "async" in test.flags
    if is_async:
        harness.append("doneprintHandle.js")
    for options in variants(test):
        command = [program, *options, *(str(suite / "harness" / file) for file in harness), str(test.path)]
        try:
            ended = subprocess.run(command, capture_output=True, timeout=20, errors="replace")
        except subprocess.TimeoutExpired:
            return "timed out", ""
        said = ended.stderr.strip().split("\n")[-1]
        if ended.returncode < 0 or ended.returncode > 2:
            return "crashed", f"status {ended.returncode} {said}"
        if test.negative:
            if not (ended.returncode == 1 and f"Uncaught {test.negative}" in ended.stderr):
                return "failed", f"expected {test.negative}: {said}"
        elif ended.returncode != 0:
            return "failed", said
        elif is_async and "Test262:AsyncTestComplete" not in ended.stdout:
            return "failed", ended.stdout.strip() or "never done"
    return "passed", ""


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("suite", type=pathlib.Path)
    parser.add_argument("paths", nargs="*", default=["."])
    parser.add_argument("--scope")
    parser.add_argument("--list", action="store_true")
    parser.add_argument("--jobs", type=int, default=4)
    parser.add_argument("--program", default="build/quor-run")
    options = parser.parse_intermixed_args()

    root = options.suite / "test"
    scope = Scope(options.scope)
    files = []
    for path in (root / path for path in options.paths):
        files += sorted(path.rglob("*.js")) if path.is_dir() else [path]
    tests = [read_test(file) for file in files if "_FIXTURE" not in file.name]
    tests = [test for test in tests if scope.holds(test, str(test.path.relative_to(root)))]

    depth = 2 if options.paths == ["."] else 3
    by_folder = collections.defaultdict(collections.Counter)
    with concurrent.futures.ThreadPoolExecutor(options.jobs) as pool:
        for test, (outcome, said) in zip(tests, pool.map(lambda test: run(test, options.suite, options.program), tests)):
            name = test.path.relative_to(root)
            by_folder["/".join(name.parts[:-1][:depth])][outcome] += 1
            if options.list and outcome != "passed":
                print(f"{outcome}: {name}: {said[:200]}", flush=True)

    outcomes = ["passed", "failed", "crashed", "timed out"]
    total = sum(by_folder.values(), collections.Counter())
    print(f"{'':44}" + "".join(f"{outcome:>10}" for outcome in outcomes))
    for folder, counts in [*sorted(by_folder.items()), ("all", total)]:
        print(f"{folder:44}" + "".join(f"{counts[outcome]:>10}" for outcome in outcomes))
    return total["passed"] != total.total()


if __name__ == "__main__":
    sys.exit(main())
