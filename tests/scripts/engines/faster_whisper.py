"""Stands for the listening engine: hears the same two sentences in everything."""
import os
from types import SimpleNamespace


class WhisperModel:
    def __init__(self, folder, device, compute_type):
        os.stat(os.path.join(folder, "model.bin"))

    def transcribe(self, path, vad_filter):
        os.stat(path)
        heard = [SimpleNamespace(start=0.2, end=1.0, text=" Hello."), SimpleNamespace(start=2.1, end=3.0, text=" Bye.")]
        return iter(heard), SimpleNamespace(duration=4.0)
