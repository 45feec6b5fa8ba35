"""Runs other programs without a window and ends them when this process ends."""
import subprocess
import threading
from contextlib import contextmanager

NO_WINDOW = getattr(subprocess, "CREATE_NO_WINDOW", 0)

_running = set()


@contextmanager
def started(command, limit_seconds):
    """The running program, with both output streams in one; it is ended at the time limit."""
    process = subprocess.Popen(
        command,
        stdin=subprocess.DEVNULL,
        stdout=subprocess.PIPE,
        stderr=subprocess.STDOUT,
        creationflags=NO_WINDOW,
        encoding="utf-8",
        errors="replace",
    )
    _running.add(process)
    limit = threading.Timer(limit_seconds, process.kill)
    limit.start()
    try:
        yield process
    finally:
        limit.cancel()
        process.kill()
        process.wait()
        process.stdout.close()
        _running.discard(process)


def output_of(command, limit_seconds):
    """What the program printed, and its exit code."""
    with started(command, limit_seconds) as process:
        text = process.stdout.read()
        return text, process.wait()


def end_all():
    for process in list(_running):
        process.kill()
