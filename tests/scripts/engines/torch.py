"""Stands for the library: sounds are their lengths."""
from types import SimpleNamespace

cuda = SimpleNamespace(is_available=lambda: False)


def cat(pieces, dim):
    return sum(pieces)
