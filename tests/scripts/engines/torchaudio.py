"""Stands for the library: a sound is a tone of its length."""
import subprocess


def save(path, seconds, rate):
    tone = ["-f", "lavfi", "-i", f"sine=d={seconds}:r={rate}"]
    subprocess.run(["ffmpeg", "-v", "error", "-y", *tone, path], check=True)
