"""Looks into media files and has ffmpeg make new ones."""
import json
import os
import re
import time
from contextlib import suppress
from pathlib import Path
from tempfile import TemporaryDirectory

from bridge_output import write_progress
from bridge_process import output_of, started
from bridge_system import find_program

# Nobody waits longer for an answer.
LIMIT_SECONDS = 600
PROGRESS_SECONDS = 0.5

VIDEO_CODING = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "20", "-pix_fmt", "yuv420p"]
VIDEO_CODING += ["-movflags", "+faststart"]
AUDIO_CODING = ["-c:a", "aac", "-b:a", "192k"]
# Old recordings have pixels that are wider or narrower than high.
SQUARE_PIXELS = "scale=iw*sar:ih"
# Puts silence where a film's sound has not begun or breaks off: filters that count samples would pull the rest forward.
# The silence comes in one piece, of which nothing could be cut out.
GAPLESS = "aresample=async=1:first_pts=0,asetnsamples=1024:p=0"

# ffmpeg takes the name "my%20dog.jpg" for that of a numbered series of pictures.
SERIES = re.compile(r"%\d*d.*\.(png|jpe?g|webp|bmp|tiff?)$", re.IGNORECASE)

# A long talk has hundreds of cuts, and Windows takes no command line of that length: such filters go into files.
LONG_FILTER = 4000
# How ffmpeg is told of them, before version 7 and since.
FILTER_FILES = {
    "-vf": ("-filter_script:v", "-/filter:v"),
    "-af": ("-filter_script:a", "-/filter:a"),
    "-filter_complex": ("-filter_complex_script", "-/filter_complex"),
}
LONGEST_MESSAGE = 500

# What tells ffmpeg, whatever the name says, that a file is a list of other files: any on this machine, or on another one
# that would get the user's login. It looks no further than this, and skips the tags before. Each is in small letters.
LIST_MARKS = [
    (b"#extm3u",),
    (b"<mpd", b"dash:profile"),
    (b"<mpd", b"pss:profile"),
    (b"<compositionplaylist",),
    (b"ffconcat version",),
]
LOOKED_AT = 2**20
LIST_NAMES = (".m3u8", ".m3u", ".mpd")


class MediaError(Exception):
    """A failure in words for the user and the model."""


def existing_file(path, missing="视频路径为空"):
    if not path:
        raise MediaError(missing)
    if not os.path.isfile(path):
        raise MediaError(f"文件不存在: {path}")
    if is_hidden_list(path):
        raise MediaError(f"这不是媒体文件，而是一份引用其他文件的播放列表，为安全起见没有打开: {path}")
    if is_heic(path):
        raise MediaError(f"HEIC 照片（多来自 iPhone）不能直接处理，请先另存为 JPEG 或 PNG: {path}")
    return os.path.abspath(path)


def is_hidden_list(path):
    if path.lower().endswith(LIST_NAMES):
        return False
    with open(path, "rb") as file:
        head = file.read(LOOKED_AT).lower()
    return any(all(mark in head for mark in marks) for marks in LIST_MARKS)


def is_heic(path):
    """ffmpeg would take one tile of such a photo for the whole."""
    with open(path, "rb") as file:
        beginning = file.read(12)
    return beginning[4:8] == b"ftyp" and beginning[8:] in (b"heic", b"heix", b"mif1", b"msf1")


def program(name):
    path = find_program(name)
    if not path:
        raise MediaError(f"找不到 {name}，请在环境面板安装 FFmpeg")
    return path


def reading(path):
    """The arguments by which ffmpeg reads this file and no other."""
    return [*(["-f", "image2", "-pattern_type", "none"] if SERIES.search(path) else []), "-i", path]


def report_on(path, *wanted):
    command = [program("ffprobe"), "-v", "quiet", "-print_format", "json", *wanted, *reading(path)]
    text, code = output_of(command, 60)
    if code == 0:
        with suppress(ValueError):
            return json.loads(text)
    raise MediaError(f"无法读取媒体文件: {path}")


def probe(path):
    """What the file holds. Width and height are those that a player shows."""
    report = report_on(path, "-show_format", "-show_streams")
    streams = report.get("streams", [])
    sound = next((stream for stream in streams if stream["codec_type"] == "audio"), None)
    picture = next((stream for stream in streams if is_picture(stream)), None)
    container = report.get("format", {})
    is_image = picture is not None and re.search(r"image2|_pipe$", container.get("format_name", "")) is not None
    duration = 0.0 if is_image else float(container.get("duration") or 0) or measured(path)
    found = {
        "path": path,
        "format": container.get("format_name", ""),
        "kind": "image" if is_image else "video" if picture else "audio",
        "duration": duration,
        "size": os.path.getsize(path),
        "has_audio": sound is not None,
        "audio_codec": sound.get("codec_name") if sound else None,
    }
    if picture:
        width, height = picture["width"], picture["height"]
        across, down = map(int, picture.get("sample_aspect_ratio", "1:1").split(":"))
        if across and not is_image:
            width = round(width * across / down)
        if turn_in(photo(path) if is_image else picture) % 180 == 90:
            width, height = height, width
        found.update(width=width, height=height, video_codec=picture.get("codec_name"))
    return found


def measured(path):
    """The length in seconds of a file that doesn't tell it, such as a recording made in a web page."""
    options = ["-nostdin", "-v", "error", "-progress", "pipe:1", "-i", path, "-c", "copy", "-f", "null", "-"]
    text, _code = output_of([program("ffmpeg"), *options], LIMIT_SECONDS)
    return max([int(time_us) / 1e6 for time_us in re.findall(r"^out_time_us=(\d+)", text, re.M)], default=0.0)


def is_picture(stream):
    """The cover of a song is a video stream, too."""
    return stream["codec_type"] == "video" and not stream.get("disposition", {}).get("attached_pic")


def turn_in(part):
    """By how many degrees a player turns it to the left."""
    return next((int(data["rotation"]) for data in part.get("side_data_list", []) if "rotation" in data), 0)


def photo(path):
    """The picture with what only its decoder finds: how it is to be turned."""
    frames = report_on(path, "-show_frames", "-read_intervals", "%+#1").get("frames")
    return frames[0] if frames else {}


def new_file(folder, name):
    """Reserves a name of its own: earlier products stay."""
    folder = Path(folder or ".").absolute()
    folder.mkdir(parents=True, exist_ok=True)
    # Windows takes none of these, and behind a colon it would hide the film in a stream of another file.
    stem, ending = os.path.splitext(re.sub(r'[<>:"|?*]', "_", os.path.basename(name)))
    for number in range(1, 10_000):
        path = folder / (f"{stem}{ending}" if number == 1 else f"{stem}_{number}{ending}")
        try:
            path.touch(exist_ok=False)
            return str(path)
        except FileExistsError:
            continue
    raise MediaError(f"无法在此文件夹新建文件: {folder}")


def make(op, arguments, target, duration=0):
    """Runs ffmpeg with the arguments and answers the target file; a failure leaves none."""
    # A film without any content would count as a success.
    options = ["-y", "-nostdin", "-v", "error", "-abort_on", "empty_output", "-progress", "pipe:1"]
    made = False
    try:
        with TemporaryDirectory(ignore_cleanup_errors=True) as folder:
            command = [program("ffmpeg"), *options, *with_filter_files(arguments, folder), target]
            with started(command, LIMIT_SECONDS) as process:
                messages = report_progress(op, process.stdout, duration)
                code = process.wait()
        made = code == 0 and os.path.getsize(target) > 0 and not is_cut_off(messages)
        if not made:
            raise MediaError(f"FFmpeg 处理失败: {' '.join(messages[-5:])[-LONGEST_MESSAGE:] or '没有产出'}")
        return target
    finally:
        if not made:
            Path(target).unlink(missing_ok=True)


def is_cut_off(messages):
    """When a disk is full or a drive has gone, ffmpeg may end as if all were well."""
    signs = r"Error writing trailer|Error closing file|: (Input/output|I/O) error"
    return any(re.search(signs, message) for message in messages)


def with_filter_files(arguments, folder):
    result = list(arguments)
    for index, argument in enumerate(arguments):
        if len(argument) < LONG_FILTER or arguments[index - 1] not in FILTER_FILES:
            continue
        file = Path(folder, f"{index}.txt")
        file.write_text(argument, encoding="utf-8")
        version = re.match(r"ffmpeg version n?(\d+)\.", output_of([program("ffmpeg"), "-version"], 60)[0])
        is_new = not version or int(version[1]) >= 7
        result[index - 1 : index + 1] = [FILTER_FILES[arguments[index - 1]][is_new], str(file)]
    return result


def report_progress(op, lines, duration):
    """Tells the page how far ffmpeg is, and answers what else ffmpeg printed."""
    messages = []
    told = 0
    for line in lines:
        if not re.match(r"\w+=", line):
            messages.append(line.strip())
            continue
        position = re.match(r"out_time_us=(\d+)", line)
        if not position or not duration or time.monotonic() - told < PROGRESS_SECONDS:
            continue
        told = time.monotonic()
        percent = min(100, round(int(position[1]) / 10_000 / duration))
        write_progress({"op": op, "percent": percent})
    return messages
