"""Stands for the speech service: a tone, as long as the text."""
import subprocess


class Communicate:
    def __init__(self, text, voice, proxy=None):
        if proxy and not proxy.startswith("http://"):
            raise ValueError("Only http proxies are supported")
        self.text = text
        self.voice = voice

    async def save(self, path):
        if self.voice == "nobody":
            raise ValueError("No audio was received")
        tone = f"sine=d={len(self.text) / 10}"
        subprocess.run(["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", tone, path], check=True)
