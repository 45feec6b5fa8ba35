"""Answers the desktop program: one request a line on standard input, one reply a line on standard output."""
import json
import os
import sys
import time
from concurrent.futures import ThreadPoolExecutor

import bridge_components as components
import bridge_output
from bridge_frames import video_extract_last_frame, video_thumbnail
from bridge_ocr import rapid_ocr
from bridge_process import Job, work_for
from bridge_system import check_system_tool, disk_space, system_info
from bridge_tray import tray_scan
from bridge_video import video_op

# Of the requests without an answer, by their id.
jobs = {}

# At the end, requests get so long to remove what they haven't finished.
CLEARING_SECONDS = 1


def cancel(args):
    """Ends the programs of another request, and of no other."""
    job = jobs.get(args["id"])
    if job:
        job.end()
    return job is not None


COMMANDS = {
    "ping": lambda _args: "pong",
    "cancel": cancel,
    "check_system_tool": check_system_tool,
    "disk_space": disk_space,
    "system_info": system_info,
    "cuda_compat": components.cuda_compat,
    "check_gpu_status": components.check_gpu_status,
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
    "video_thumbnail": video_thumbnail,
    "video_extract_last_frame": video_extract_last_frame,
}


def beside():
    return ThreadPoolExecutor(max_workers=4)


# Most requests are answered in their order. Those whose work is done by programs of their own run beside them, and
# films, which may take minutes, hold up nothing but films.
IN_ORDER = ThreadPoolExecutor(max_workers=1)
FRAMES = beside()
LANES = {
    "cancel": beside(),
    "video_thumbnail": FRAMES,
    "video_extract_last_frame": FRAMES,
    "video_op": beside(),
    # Operations of the last that are no films.
    "probe": FRAMES,
    "screenshot": FRAMES,
    "tts": beside(),
    "transcribe": beside(),
}


def lane_of(request):
    command, args = str(request.get("cmd")), request.get("args")
    op = str(args.get("op")) if command == "video_op" and isinstance(args, dict) else None
    return LANES.get(op) or LANES.get(command, IN_ORDER)


def answer(request, job):
    """Runs one request and writes its reply, whatever happens."""
    command = request.get("cmd")
    reply = {"id": request.get("id"), "ok": True}
    work_for(job)
    try:
        if command not in COMMANDS:
            raise ValueError(f"未知命令: {command}")
        reply["data"] = COMMANDS[command](request.get("args") or {})
    except Exception as error:
        reply.update(ok=False, error=str(error) or type(error).__name__)
    jobs.pop(str(request.get("id")), None)
    bridge_output.write_line(json.dumps(reply))


def end_all():
    for job in list(jobs.values()):
        job.end()
    last = time.monotonic() + CLEARING_SECONDS
    while jobs and time.monotonic() < last:
        time.sleep(0.01)


def serve(requests):
    """Takes requests until the program says so or closes the line."""
    for line in requests:
        try:
            request = json.loads(line)
        except (ValueError, RecursionError):
            request = None
        if not isinstance(request, dict):
            print("unreadable request", file=sys.stderr)
            continue
        if request.get("cmd") == "shutdown":
            end_all()
            bridge_output.write_line(json.dumps({"id": request.get("id"), "ok": True}))
            return
        job = jobs[str(request.get("id"))] = Job()
        lane_of(request).submit(answer, request, job)
    IN_ORDER.shutdown()


if __name__ == "__main__":
    try:
        serve(sys.stdin.buffer)
    finally:
        end_all()
        # Threads that still wait for their programs must not hold up the end.
        os._exit(0)
