"""Speaks and listens in a process of its own: the libraries are heavy, may fail as a whole, and end with it.

Reads the request from standard input and writes the reply as the last line that is a JSON object.
"""
import asyncio
import json
import sys
from urllib.request import getproxies


def speak(text, voice, target):
    from edge_tts import Communicate

    # It finds no proxy by itself, and knows no other kind.
    proxy = getproxies().get("https", "")
    options = {"proxy": proxy} if proxy.startswith("http://") else {}
    asyncio.run(Communicate(text, voice, **options).save(target))
    return {}


def transcribe(path, model):
    from faster_whisper import WhisperModel

    # Graphics cards need libraries that few machines have; without them the whole process dies.
    listener = WhisperModel(model, device="cpu", compute_type="int8")
    found, about = listener.transcribe(path, vad_filter=True)
    segments = []
    text = ""
    for segment in found:
        text += segment.text
        segments.append({"start": segment.start, "end": segment.end, "text": segment.text.strip()})
        print(f"PERCENT {min(100, round(100 * segment.end / max(about.duration, 0.1)))}", flush=True)
    return {"text": text.strip(), "segments": segments}


if __name__ == "__main__":
    work = {"speak": speak, "transcribe": transcribe}[sys.argv[1]]
    try:
        reply = work(**json.load(sys.stdin))
    except ModuleNotFoundError as error:
        reply = {"error": f"缺少 Python 包 {error.name}，请在环境面板安装视频剪辑工具链"}
    except Exception as error:
        reply = {"error": str(error) or type(error).__name__}
    print("\n" + json.dumps(reply), flush=True)
