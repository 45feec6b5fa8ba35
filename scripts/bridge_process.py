"""Runs other programs without a window, and ends them when nobody waits for their work any more."""
import subprocess
import threading
from contextlib import contextmanager

NO_WINDOW = getattr(subprocess, "CREATE_NO_WINDOW", 0)

_here = threading.local()


class Job:
    """The programs that one request has started. Once it is ended, none of them goes on."""

    def __init__(self):
        self._lock = threading.Lock()
        self._running = set()
        self._is_ended = False

    def add(self, process):
        with self._lock:
            self._running.add(process)
            if self._is_ended:
                process.kill()

    def discard(self, process):
        with self._lock:
            self._running.discard(process)

    def end(self):
        with self._lock:
            self._is_ended = True
            for process in self._running:
                process.kill()


def work_for(job):
    """What this thread starts from now on belongs to the job."""
    _here.job = job


@contextmanager
def started(command, limit_seconds, stdin=subprocess.DEVNULL, env=None):
    """The running program, with both output streams in one; it is ended at the time limit."""
    process = subprocess.Popen(
        command,
        stdin=stdin,
        env=env,
        stdout=subprocess.PIPE,
        stderr=subprocess.STDOUT,
        creationflags=NO_WINDOW,
        encoding="utf-8",
        errors="replace",
    )
    job = _here.job
    job.add(process)
    limit = threading.Timer(limit_seconds, process.kill)
    limit.start()
    try:
        yield process
    finally:
        limit.cancel()
        process.kill()
        process.wait()
        process.stdout.close()
        job.discard(process)


def output_of(command, limit_seconds):
    """What the program printed, and its exit code."""
    with started(command, limit_seconds) as process:
        text = process.stdout.read()
        return text, process.wait()
