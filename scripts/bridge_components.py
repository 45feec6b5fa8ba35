"""Tells which of the program's components are installed: graphics, packages, engines, runtimes.

Packages are looked for and never loaded here: Windows lets nobody change or remove a library that is in use.
"""
import importlib
import json
import os
import re
import shutil
import struct
import sys
from importlib.machinery import PathFinder
from pathlib import Path

from bridge_process import output_of
from bridge_system import find_program

# What the desktop program installs, as it reads it itself: package groups by the names that installers and Python know
# them by, and the first driver that the engines' builds of PyTorch run with.
COMPONENTS = json.loads(Path(__file__).with_name("components.json").read_text(encoding="utf-8"))
PACKAGES = COMPONENTS["packages"]
OLDEST_DRIVER = COMPONENTS["oldestDriver"]

# Of the headless browser that HyperFrames renders with: the link in its own cache and what that leads to.
BROWSER_FOLDERS = [
    ["puppeteer", "chrome-headless-shell", COMPONENTS["browser"]["version"]],
    ["ms-playwright", f"chromium_headless_shell-{COMPONENTS['browser']['build']}"],
]
BROWSER = ["chrome-headless-shell-win64", "chrome-headless-shell.exe"]

# Of the workflow engine: without either it can't be started.
ENGINE_PROGRAMS = [("ComfyUI", "main.py"), ("python_embeded", "python.exe")]

# Of the VC++ runtime: what the engine's libraries load.
RUNTIME_LIBRARIES = [
    "concrt140.dll",
    "msvcp140.dll",
    "msvcp140_1.dll",
    "msvcp140_2.dll",
    "vcruntime140.dll",
    "vcruntime140_1.dll",
]

RUNTIME_KEY = r"HKLM\SOFTWARE\Microsoft\VisualStudio\14.0\VC\Runtimes\x64"

# Tells the version before it loads the library, which takes long and may fail.
ASK_PYTORCH = """
from importlib.metadata import version
print(version("torch"), flush=True)
import torch
print(torch.cuda.is_available())
"""


def in_data_root(*names):
    return os.path.join(os.environ.get("VQR_ROOT", ""), *names)


def cuda_compat(_args):
    program = find_program("nvidia-smi")
    if not program:
        return {"compatible": False, "reason": "未检测到 NVIDIA 显卡驱动"}
    query = ["--query-gpu=driver_version,memory.total", "--format=csv,noheader,nounits"]
    text, code = output_of([program, *query], 10)
    # One line for each card.
    cards = re.findall(r"^(\d+)([\d.]*), *(\d+)", text, re.MULTILINE)
    if code != 0 or not cards:
        return {"compatible": False, "reason": f"显卡驱动没有回答: {text.strip()[:200]}"}
    major, rest, memory = max(cards, key=lambda card: int(card[2]))
    reply = {"compatible": True, "driver_version": major + rest, "vram_mb": int(memory)}
    if int(major) < OLDEST_DRIVER:
        reason = f"驱动 {major}{rest} 过旧，需要 {OLDEST_DRIVER} 或更新"
        reply.update(compatible=False, reason=reason)
    return reply


def check_gpu_status(_args):
    """What the card with the most memory does just now; nothing without an NVIDIA card."""
    program = find_program("nvidia-smi")
    if not program:
        return {}
    fields = "name,memory.used,memory.total,utilization.gpu,driver_version"
    text, code = output_of([program, f"--query-gpu={fields}", "--format=csv,noheader,nounits"], 4)
    cards = [line.split(", ") for line in text.splitlines() if line.count(", ") == 4]
    if code != 0 or not cards:
        return {}
    name, used, total, utilization, driver = max(cards, key=lambda card: number_in(card[2]))
    return {
        "gpu_name": name.strip(),
        "vram_used_mb": number_in(used),
        "vram_total_mb": number_in(total),
        "utilization_pct": number_in(utilization),
        "driver_version": driver.strip(),
    }


def number_in(text):
    """Some cards don't tell everything."""
    return int(text) if text.strip().isdigit() else 0


def check_pytorch(_args):
    """Asks the Python that PyTorch is installed for: the workflow engine's own, where there is one."""
    engine = os.path.join(default_engine(), "python_embeded", "python.exe")
    python = engine if os.path.isfile(engine) else sys.executable
    text, code = output_of([python, "-c", ASK_PYTORCH], 17)
    version, *rest = text.split("\n", 1)
    if not re.match(r"\d", version):
        return {"found": False}
    said = "".join(rest).strip().splitlines()
    if code != 0 and said:
        return {"found": False, "error": f"PyTorch 无法加载: {said[-1]}"}
    # Without a word it has run out of time.
    return {"found": True, "version": version.strip(), "cuda_available": said[-1:] == ["True"]}


def default_engine():
    return in_data_root("ComfyUI")


def check_comfyui(_args):
    for folder in [chosen_engine(), default_engine()]:
        if folder and all(os.path.isfile(os.path.join(folder, *way)) for way in ENGINE_PROGRAMS):
            return {"found": True, "version": engine_version(folder), "install_dir": folder}
    return {"found": False, "error": "未安装"}


def chosen_engine():
    """The folder that the user has set, if any."""
    try:
        with open(in_data_root("local-models.json"), encoding="utf-8") as file:
            return json.load(file).get("comfyuiInstallDir")
    except (OSError, ValueError, AttributeError):
        return None


def engine_version(folder):
    try:
        with open(os.path.join(folder, "ComfyUI", "comfyui_version.py"), encoding="utf-8") as file:
            found = re.search(r"""__version__ *= *["'](.+?)["']""", file.read())
    except OSError:
        found = None
    return f"v{found[1]}" if found else "已安装"


def check_vcredist(_args):
    text, _code = output_of(["reg", "query", RUNTIME_KEY], 8)
    values = dict(re.findall(r"^\s+(\w+)\s+REG_\w+\s+(\S+)", text, re.MULTILINE))
    if values.get("Installed") != "0x1":
        return {"found": False, "detail": "VC++ 运行库缺失"}
    version = values.get("Version", "").lstrip("v")
    return {"found": True, "version": version, "detail": f"v{version}" if version else "已安装"}


def fix_cpp_runtime(_args):
    """The engine's Python and PyTorch take the libraries beside them before the system's: old ones are replaced."""
    python = os.path.join(default_engine(), "python_embeded")
    if not os.path.isfile(os.path.join(python, "python.exe")):
        return {"copied": [], "detail": "未找到嵌入式 Python"}
    system = os.path.join(os.environ.get("SystemRoot", r"C:\Windows"), "System32")
    folders = [python, os.path.join(python, "Lib", "site-packages", "torch", "lib")]
    copied = []
    for name in RUNTIME_LIBRARIES:
        source = os.path.join(system, name)
        targets = [os.path.join(folder, name) for folder in folders if os.path.isdir(folder)]
        outdated = [target for target in targets if library_version(target) < library_version(source)]
        for target in outdated:
            shutil.copyfile(source, target + ".tmp")
            os.replace(target + ".tmp", target)
        if outdated:
            copied.append(name)
    return {"copied": copied}


def library_version(path):
    """Four numbers in a row behind the mark that each library's version record begins with; 0 without a library."""
    try:
        with open(path, "rb") as file:
            _, found, record = file.read().partition(b"\xbd\x04\xef\xfe")
    except OSError:
        return 0
    newer, older = struct.unpack_from("<II", record, 4) if found else (0, 1)
    return newer << 32 | older


def missing_packages(packages):
    # They may have been installed or removed since this process looked.
    importlib.invalidate_caches()
    return [name.split("[")[0] for name, module in packages.items() if not is_there(module)]


def is_there(module):
    """Looks at the disk, whatever has been loaded. A folder that a removal left behind has no origin."""
    spec = PathFinder.find_spec(module)
    return spec is not None and spec.origin is not None


def check_rapidocr(_args):
    return {"found": not missing_packages({**PACKAGES["ocr"], "onnxruntime": "onnxruntime"})}


def check_office_doc(_args):
    missing = missing_packages(PACKAGES["office"])
    return {"found": not missing, "missing": missing}


def check_video_deps(_args):
    missing = missing_packages(PACKAGES["video"])
    weights = {size: is_model_whole(size) for size in COMPONENTS["speechModels"]}
    return {
        "found": not missing,
        "missing": missing,
        "weights": weights,
        "weights_complete": all(weights.values()),
    }


def model_folder(size):
    return os.path.join(os.environ.get("VQR_WHISPER_DIR", ""), f"faster-whisper-{size}")


def is_model_whole(size):
    """While its files are being fetched, a model's folder says so."""
    folder = model_folder(size)
    is_unfinished = os.path.exists(os.path.join(folder, ".unfinished"))
    return os.path.isfile(os.path.join(folder, "model.bin")) and not is_unfinished


def check_hyperframes(_args):
    own = in_data_root("deps", "node", "node_modules", "hyperframes", "package.json")
    found = os.path.isfile(own) or find_program("hyperframes") is not None
    places = [in_data_root("browsers", *folder, *BROWSER) for folder in BROWSER_FOLDERS]
    return {"found": found, "browserReady": any(map(os.path.isfile, places))}


def check_libreoffice(_args):
    return {"found": find_program("soffice") is not None}
