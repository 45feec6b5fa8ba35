"""Names the installed packages that have lost files or hold others than they came with: pip takes them for whole."""
import csv
from importlib.metadata import distributions


def is_whole(package):
    # Newer versions of Python leave out of `files` what is missing. Some packages have no list.
    rows = csv.reader((package.read_text("RECORD") or "").splitlines())
    return all(is_there(package, path, size) for path, _checksum, size in rows)


def is_there(package, path, size):
    # Programs lie elsewhere, and releases leave out what only compilers need.
    if not size or path.startswith("..") or path.endswith(".lib"):
        return True
    try:
        return package.locate_file(path).stat().st_size == int(size)
    except OSError:
        return False


for package in distributions():
    if not is_whole(package):
        print(f"{package.metadata['Name']}=={package.version}")
