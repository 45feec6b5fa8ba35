"""Stands for the library: sounds are their lengths."""


def cat(pieces, dim):
    return sum(pieces)
