"""The voice-cloning engine, run by the Python that it is installed for: one operation a run.

The reply is the last line of standard output, a JSON object, and no line before it holds a brace. Arguments are told by
their place: the name of a voice may begin with a hyphen.
"""
import importlib
import importlib.util
import json
import os
import re
import shutil
import subprocess
import sys
import threading
import wave
from contextlib import suppress
from pathlib import Path

from bridge_media import existing_file
from bridge_system import find_program

SOURCE = Path(os.environ["COSYVOICE_SRC"])
ENGINE = SOURCE.parent.parent
MODEL = ENGINE / "models" / "Fun-CosyVoice3-0.5B"
VOICES = ENGINE / "voices"

# The size of each file of the model, written when all are there.
WHOLE = MODEL / ".cosy_done"
MODEL_ID = "FunAudioLLM/Fun-CosyVoice3-0.5B-2512"

PACKAGES = ["torch", "torchaudio", "numpy", "onnxruntime", "transformers", "librosa", "soundfile", "whisper"]
PACKAGES += ["hyperpyyaml", "omegaconf", "inflect", "wetext", "x_transformers", "modelscope"]
SUBMODULE = "third_party/Matcha-TTS"
# What the engine loads only when it begins to speak.
SPEAKING_MODULES = ["cosyvoice.flow.flow_matching", "cosyvoice.dataset.processor"]

NAME = re.compile(r"[A-Za-z0-9_\u4e00-\u9fa5-]{1,40}")
REFERENCE = "ref_16k.wav"
# The engine takes no longer ones.
REFERENCE_SECONDS = 29
SAMPLE = "你好，这是用你的声音合成的一段试听，听听像不像你。"

# What the engine is told before it speaks, and the mark that ends it.
ROLE = "You are a helpful assistant."
END_OF_PROMPT = "<|endofprompt|>"

# Libraries print what they like: their output goes to the error stream, also when they aren't written in Python.
_line = os.fdopen(os.dup(1), "w", encoding="utf-8", errors="replace")
os.dup2(2, 1)
sys.stdout = sys.stderr


def say(text):
    _line.write(text + "\n")
    _line.flush()


def download():
    """Fetches what is missing of the model."""
    from modelscope import snapshot_download
    from modelscope.hub.api import HubApi

    listed = HubApi().get_model_files(MODEL_ID, recursive=True)
    sizes = {file["Path"]: file["Size"] for file in listed if file["Type"] != "tree"}
    MODEL.mkdir(parents=True, exist_ok=True)
    for name in incomplete(sizes):
        # The library leaves a file alone that has the right name.
        (MODEL / name).unlink(missing_ok=True)
    finished = threading.Event()
    threading.Thread(target=tell_progress, args=[sum(sizes.values()), finished], daemon=True).start()
    try:
        snapshot_download(MODEL_ID, local_dir=str(MODEL))
    finally:
        finished.set()
    missing = incomplete(sizes)
    if missing:
        raise OSError(f"模型文件不完整: {'、'.join(missing)}")
    part = WHOLE.with_suffix(".tmp")
    part.write_text(json.dumps(sizes), encoding="utf-8")
    os.replace(part, WHOLE)


def tell_progress(total, finished):
    while not finished.wait(5):
        files = [path for path in MODEL.rglob("*") if path.is_file()]
        done = min(total, sum(map(size_of, files)))
        say(f"[整体进度] {100 * done // total}%（{done / 1e9:.1f}/{total / 1e9:.1f} GB）")


def size_of(path):
    try:
        return path.stat().st_size
    except OSError:
        return 0


def incomplete(sizes):
    return [name for name, size in sizes.items() if size_of(MODEL / name) != size]


def verify(depth=""):
    """What the engine lacks. The deep look loads it, which takes some time."""
    missing_files = missing_model_files()
    if not has_source():
        missing_files.append("src/CosyVoice")
    has_submodule = any((SOURCE / SUBMODULE).glob("*"))
    missing_packages = [name for name in PACKAGES if importlib.util.find_spec(name) is None]
    if depth == "--deep" and not missing_packages:
        missing_packages = unloadable()
    summary = {
        "missing_pkgs": missing_packages,
        "missing_files": missing_files,
        "missing_submodules": [] if has_submodule else [SUBMODULE],
        "pip_ok": not missing_packages,
        "files_ok": not missing_files and has_submodule,
    }
    return {"ready": summary["pip_ok"] and summary["files_ok"], "summary": summary}


def has_source():
    return (SOURCE / "cosyvoice" / "cli" / "cosyvoice.py").is_file()


def missing_model_files():
    try:
        sizes = json.loads(WHOLE.read_text(encoding="utf-8") or "{}")
    except OSError:
        return [MODEL.name]
    except ValueError:
        sizes = {}
    missing = incomplete(sizes)
    if missing:
        # An install then fetches them again.
        WHOLE.unlink()
    return missing


def unloadable():
    try:
        load_engine()
        for module in SPEAKING_MODULES:
            importlib.import_module(module)
    except ModuleNotFoundError as error:
        return [error.name]
    except Exception as error:
        return [f"cosyvoice（{error}）"]
    return []


def load_engine():
    sys.path[:0] = [str(SOURCE), str(SOURCE / SUBMODULE)]
    return importlib.import_module("cosyvoice.cli.cosyvoice")


def check():
    verdict = verify("--deep")
    missing = [name for names in verdict["summary"].values() if isinstance(names, list) for name in names]
    found = verdict["summary"]["pip_ok"] and has_source()
    return {"found": found, "detail": f"缺：{'、'.join(missing)}" if missing else "已就绪"}


def list_voices():
    references = sorted(VOICES.glob(f"*/{REFERENCE}"))
    return {
        "voices": [
            {"name": path.parent.name, "path": str(path), "createdAt": int(path.stat().st_mtime * 1000)}
            for path in references
        ]
    }


def folder_of(name):
    if not NAME.fullmatch(name):
        raise ValueError(f"音色名不合法: {name}")
    return VOICES / name


def generate(name, recording, transcript=""):
    """Keeps the recording as a voice of this name, in place of an earlier one."""
    recording = existing_file(recording, "音频路径为空")
    folder = folder_of(name)
    part = folder / "new.wav"
    folder.mkdir(parents=True, exist_ok=True)
    try:
        seconds = convert(recording, part)
        if seconds < 1:
            raise ValueError("录音太短，请提供 5 到 30 秒清晰的人声")
        # Fails while the earlier voice is speaking, whose words must stay then.
        os.replace(part, folder / REFERENCE)
        # Words that were cut off would mislead the engine.
        spoken = transcript.strip() if seconds < REFERENCE_SECONDS else ""
        (folder / "prompt.txt").write_text(spoken, encoding="utf-8")
    finally:
        part.unlink(missing_ok=True)
        if not (folder / REFERENCE).exists():
            shutil.rmtree(folder)
    return {"name": name, "path": str(folder / REFERENCE)}


def convert(recording, target):
    """Answers the length in seconds."""
    program = find_program("ffmpeg")
    if not program:
        raise FileNotFoundError("找不到 ffmpeg，请在环境面板安装 FFmpeg")
    command = [program, "-v", "error", "-nostdin", "-y", "-i", recording, "-t", str(REFERENCE_SECONDS), "-vn"]
    command += ["-ar", "16000", "-ac", "1", str(target)]
    flags = getattr(subprocess, "CREATE_NO_WINDOW", 0)
    run = subprocess.run(command, capture_output=True, encoding="utf-8", errors="replace", creationflags=flags)
    # On a full disk, ffmpeg may end as if all were well.
    if run.returncode != 0 or "Error writing trailer" in run.stderr:
        raise ValueError(f"无法读取音频: {run.stderr.strip()[-200:]}")
    with wave.open(str(target)) as sound:
        return sound.getnframes() / sound.getframerate()


def delete(name):
    shutil.rmtree(folder_of(name))
    return {}


def preview(name):
    target = str(folder_of(name) / "preview.wav")
    speak(name, SAMPLE, target)
    return {"path": target, "audio_path": target}


def speak(name, text, target, instruct="", speed=1):
    folder = folder_of(name)
    reference = folder / REFERENCE
    if not reference.is_file():
        raise FileNotFoundError(f"克隆音色不存在: {name}")
    transcript = ""
    with suppress(OSError):
        transcript = (folder / "prompt.txt").read_text(encoding="utf-8")

    module = load_engine()
    import torch
    import torchaudio

    engine = module.AutoModel(model_dir=str(MODEL))
    if transcript and not instruct:
        prompt = f"{ROLE}{END_OF_PROMPT}{transcript}"
        pieces = engine.inference_zero_shot(text, prompt, str(reference), stream=False, speed=speed)
    else:
        prompt = f"{ROLE} {instruct}".strip() + END_OF_PROMPT
        pieces = engine.inference_instruct2(text, prompt, str(reference), stream=False, speed=speed)
    sound = torch.cat([piece["tts_speech"] for piece in pieces], dim=1)
    torchaudio.save(target, sound, engine.sample_rate)
    return {}


OPERATIONS = {
    "verify": verify,
    "check": check,
    "list": list_voices,
    "generate": generate,
    "delete": delete,
    "preview": preview,
    # Texts may be longer than a command line.
    "speak": lambda: speak(**json.load(sys.stdin)),
}


def main(operation, *arguments):
    if operation == "download":
        # The first words on the error stream are the reason that users are shown: progress bars stay out of it.
        errors = os.fdopen(os.dup(2), "w", encoding="utf-8", errors="replace")
        os.dup2(os.open(os.devnull, os.O_WRONLY), 2)
        try:
            download()
        except Exception as error:
            errors.write(f"{error or type(error).__name__}\n")
            return 1
        return 0
    try:
        reply = {"success": True, **OPERATIONS[operation](*arguments)}
    except Exception as error:
        reply = {"success": False, "error": str(error) or type(error).__name__}
    say("\n" + json.dumps(reply))
    return 0 if reply["success"] else 1


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
