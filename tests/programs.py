"""Runs the programs of tests, and stops those that hang."""
import os
import signal
import subprocess


def run(command, limit, stderr=subprocess.PIPE, **options):
    """How a program ended, "status 0" if all went well, and what it wrote to standard output and standard error."""
    # Tests need a small part of their limit (in seconds), unless other programs keep the machine busy.
    limit *= max(1, os.getloadavg()[0] / os.cpu_count())
    try:
        done = subprocess.run(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=stderr, timeout=limit, **options)
        code = done.returncode
        ending = f"status {code}" if code >= 0 else f"ended by {signal.Signals(-code).name}"
    except subprocess.TimeoutExpired as late:
        done, ending = late, f"stopped after {limit:.0f} seconds"
    return ending, *((text or b"").decode(errors="replace") for text in (done.stdout, done.stderr))
