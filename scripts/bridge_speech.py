"""Has text spoken and speech written down, each by a process of its own."""
import json
import os
import sys
import time
from contextlib import suppress
from pathlib import Path
from tempfile import TemporaryDirectory, TemporaryFile

from bridge_components import in_data_root, is_model_whole, model_folder
from bridge_media import LIMIT_SECONDS, MediaError, existing_file, make, new_file, probe
from bridge_output import write_progress
from bridge_process import started

SCRIPTS = Path(__file__).parent
DEFAULT_VOICE = "zh-CN-XiaoxiaoNeural"
CLONED = "cosy:"


def tts(args):
    """Always an .mp3, whichever engine speaks."""
    text = args.get("text") or ""
    if not text.strip():
        raise MediaError("缺少 text 参数")
    voice = args.get("voice") or DEFAULT_VOICE
    with TemporaryDirectory(ignore_cleanup_errors=True) as folder:
        if voice.startswith(CLONED):
            spoken, coding = os.path.join(folder, "spoken.wav"), ["-q:a", "2"]
            speak_as_user(voice[len(CLONED) :], text, spoken, args)
        else:
            spoken, coding = os.path.join(folder, "spoken.mp3"), ["-c", "copy"]
            ask("speak", {"text": text, "voice": voice, "target": spoken})
        target = new_file(args.get("outDir"), f"tts_{time.strftime('%Y%m%d_%H%M%S')}.mp3")
        path = make("tts", ["-i", spoken, *coding], target)
    return {"audio_path": path, "path": path, "output_path": path, "voice": voice}


def speak_as_user(name, text, target, args):
    engine = in_data_root("deps", "cosyvoice")
    python = os.path.join(engine, "venv", "Scripts", "python.exe")
    if not os.path.isfile(python):
        raise MediaError("CosyVoice 3 未安装（请先到环境面板安装）")
    request = {"name": name, "text": text, "target": target}
    request.update(instruct=args.get("instruct_text") or "", speed=args.get("speed") or 1)
    source = os.path.join(engine, "src", "CosyVoice")
    reply_of([python, str(SCRIPTS / "cosyvoice_engine.py"), "speak"], request, {"COSYVOICE_SRC": source})


def transcribe(args):
    path = existing_file(args.get("videoPath"))
    size = args.get("modelSize") or "base"
    if not probe(path)["has_audio"]:
        raise MediaError(f"文件里没有声音: {path}")
    if not is_model_whole(size):
        raise MediaError(f"听写模型 {size} 不在本机（应在 {model_folder(size)}），请在环境面板安装视频剪辑工具链")
    return {**ask("transcribe", {"path": path, "model": model_folder(size)}), "model": size}


def ask(work, request):
    return reply_of([sys.executable, str(SCRIPTS / "speech_worker.py"), work], request)


def reply_of(command, request, environment=None):
    """Runs the program, which reads the request, and answers its reply."""
    reply, noise = None, []
    with TemporaryFile() as question:
        question.write(json.dumps(request).encode())
        question.seek(0)
        with started(command, LIMIT_SECONDS, question, {**os.environ, **(environment or {})}) as process:
            for line in process.stdout:
                if line.startswith("PERCENT "):
                    write_progress({"op": "transcribe", "percent": int(line.split()[1])})
                elif line.startswith("{"):
                    # Libraries print records of their own kinds.
                    with suppress(ValueError):
                        reply = json.loads(line)
                elif line.strip():
                    noise = [*noise[-4:], line.strip()]
    if reply is None:
        raise MediaError(f"语音程序没有返回结果: {' '.join(noise)}")
    if reply.get("error"):
        raise MediaError(reply["error"])
    return reply
