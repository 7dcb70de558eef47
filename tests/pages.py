"""Runs the examples of docs/*.md, each page's in order and in a temporary folder of its own.

  ```js NAME      the file NAME, for the examples behind it; any language, also in a folder
  ```js           a program, run by `quillmere run`; `ts` and other kinds of scripts likewise
  ```text         right behind a program: what it prints
  ```console      commands behind "$ ", each followed by all that it prints

A line "..." in what is printed stands for any lines. Other blocks are for readers only.
"""
import os
import re
import subprocess
import tempfile
from pathlib import Path

import programs

BLOCK = re.compile(r"^```(\w+)(?: (\S+))?\n(.*?)^```$", re.M | re.S)
SCRIPTS = {"js", "mjs", "jsx", "ts", "mts", "tsx"}


def matches(output, expected):
    pattern = "".join("(.*\n)*?" if line == "...\n" else re.escape(line) for line in expected.splitlines(keepends=True))
    return re.fullmatch(pattern, output if not output or output.endswith("\n") else output + "\n") is not None


def commands(text):
    """The commands of a console block, each with what it prints."""
    for part in re.split(r"^\$ ", text, flags=re.M)[1:]:
        command, _, output = part.partition("\n")
        yield command, output


def run_page(build, page):
    """What is wrong with the page's examples, or None."""
    text = page.read_text()
    environment = {**os.environ, "PATH": f"{build}:{os.environ['PATH']}", "NO_COLOR": "1"}
    problems = []

    with tempfile.TemporaryDirectory() as folder:
        def run(place, command, expected):
            ending, output, _ = programs.run(["bash", "-c", command], 60, stderr=subprocess.STDOUT, cwd=folder,
                                             env={**environment, "HOME": folder, "TMPDIR": folder})
            fits = ending == "status 0" if expected is None else matches(output, expected)
            if not fits or ending.startswith("stopped"):
                line = text.count("\n", 0, place) + 1
                problems.append(f"{page}:{line}: {command}\n{ending}, prints\n{output[:3000]}")

        blocks = list(BLOCK.finditer(text))
        for block, after in zip(blocks, [*blocks[1:], None]):
            language, name, content = block.groups()
            if name:
                path = Path(folder, name)
                path.parent.mkdir(parents=True, exist_ok=True)
                path.write_text(content)
            elif language == "console":
                for command, output in commands(content):
                    run(block.start(), command, output)
            elif language in SCRIPTS:
                program = Path(folder, f"example.{language}")
                program.write_text(content)
                is_followed = after and after[1] == "text" and not text[block.end():after.start()].strip()
                run(block.start(), f"quillmere run {program.name}", after[3] if is_followed else None)
    return "\n".join(problems) or None
