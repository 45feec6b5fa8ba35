"""Names the installed packages that have lost files or hold others than they came with: pip takes them for whole."""
from importlib.metadata import distributions


def is_whole(file):
    try:
        return file.size is None or file.locate().stat().st_size == file.size
    except OSError:
        return False


for package in distributions():
    if not all(map(is_whole, package.files or [])):
        print(f"{package.metadata['Name']}=={package.version}")
