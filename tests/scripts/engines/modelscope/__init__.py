"""Stands for the model hub: one file, which it leaves alone when it is there."""
from pathlib import Path


def snapshot_download(model, local_dir):
    path = Path(local_dir, "llm.pt")
    if not path.exists():
        path.write_text("weights")
