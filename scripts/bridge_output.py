"""The line to the desktop program: whole lines only, from any thread, and nobody else's output in between."""
import json
import sys
import threading

_line = sys.stdout.buffer
_lock = threading.Lock()

# Libraries that print must not disturb the replies.
sys.stdout = sys.stderr


def write_line(text):
    with _lock:
        _line.write(text.encode("ascii") + b"\n")
        _line.flush()


def write_progress(record):
    """Shown by the page while a long operation runs."""
    write_line("VIDEO_PROGRESS " + json.dumps(record))
