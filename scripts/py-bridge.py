"""Answers the desktop program: one request a line on standard input, one reply a line on standard output."""
import json
import os
import sys
from concurrent.futures import ThreadPoolExecutor

import bridge_components as components
import bridge_output
import bridge_process
from bridge_ocr import rapid_ocr
from bridge_system import check_system_tool, disk_space, system_info
from bridge_tray import tray_scan
from bridge_video import video_op

COMMANDS = {
    "ping": lambda _args: "pong",
    "check_system_tool": check_system_tool,
    "disk_space": disk_space,
    "system_info": system_info,
    "cuda_compat": components.cuda_compat,
    "check_pytorch": components.check_pytorch,
    "check_comfyui": components.check_comfyui,
    "check_vcredist": components.check_vcredist,
    "fix_cpp_runtime": components.fix_cpp_runtime,
    "check_rapidocr": components.check_rapidocr,
    "check_video_deps": components.check_video_deps,
    "check_hyperframes": components.check_hyperframes,
    "check_office_doc": components.check_office_doc,
    "check_libreoffice": components.check_libreoffice,
    "rapid_ocr": rapid_ocr,
    "tray_scan": tray_scan,
    "video_op": video_op,
}

# Their work is done by programs of their own and may take minutes: they run beside the other requests.
LONG_COMMANDS = ["video_op"]

NOT_PROVIDED = {"video_thumbnail", "video_extract_last_frame", "check_gpu_status"}


def answer(request):
    """Runs one request and writes its reply, whatever happens."""
    command = request.get("cmd")
    reply = {"id": request.get("id"), "ok": True}
    try:
        if command in NOT_PROVIDED:
            raise NotImplementedError(f"本版本尚未提供该检测或操作: {command}")
        if command not in COMMANDS:
            raise ValueError(f"未知命令: {command}")
        reply["data"] = COMMANDS[command](request.get("args") or {})
    except Exception as error:
        reply.update(ok=False, error=str(error) or type(error).__name__)
    bridge_output.write_line(json.dumps(reply))


def serve(requests):
    """Answers requests in their order until the program says so or closes the line."""
    beside = ThreadPoolExecutor(max_workers=4)
    for line in requests:
        try:
            request = json.loads(line)
        except (ValueError, RecursionError):
            request = None
        if not isinstance(request, dict):
            print("unreadable request", file=sys.stderr)
            continue
        if request.get("cmd") == "shutdown":
            bridge_output.write_line(json.dumps({"id": request.get("id"), "ok": True}))
            return
        if request.get("cmd") in LONG_COMMANDS:
            beside.submit(answer, request)
        else:
            answer(request)


if __name__ == "__main__":
    try:
        serve(sys.stdin.buffer)
    finally:
        bridge_process.end_all()
        # Threads that still wait for their programs must not hold up the end.
        os._exit(0)
