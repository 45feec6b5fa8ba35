"""Reads the icons beside the clock through the helper program that sees the controls of other programs."""
import json
from pathlib import Path

from bridge_process import output_of

HELPER = "uia.exe"
NOT_FOUND = f"缺少桌面助手 {HELPER}，无法读取托盘图标"
NO_ANSWER = "桌面助手没有返回托盘图标"

# Where the program is installed, and where it is developed.
BASE = Path(__file__).resolve().parent.parent
FOLDERS = [BASE / "native_bin", BASE / "app" / "native" / "bin"]


def tray_scan(_args):
    program = next((folder / HELPER for folder in FOLDERS if (folder / HELPER).is_file()), None)
    if program is None:
        return {"error": NOT_FOUND}
    text, _code = output_of([str(program), "TRAY"], 9)
    answers = [line[len("TRAY|") :] for line in text.splitlines() if line.startswith("TRAY|")]
    return json.loads(answers[-1]) if answers else {"error": NO_ANSWER}
