"""The operations on video and audio files."""
import os
import re
import time
from pathlib import Path

from bridge_frames import make_last_frame, opened_film
from bridge_join import card_clip, file_clip, join, picture_clip
from bridge_media import (
    AUDIO_CODING,
    GAPLESS,
    SQUARE_PIXELS,
    VIDEO_CODING,
    MediaError,
    existing_file,
    make,
    new_file,
    probe,
    reading,
)
from bridge_speech import transcribe, tts

OUTRO_TEXT = "感谢观看"
SHOWN_SECONDS = 3

# Pauses of this many seconds and more are cut out.
PAUSES = {"light": 1.2, "standard": 0.8, "aggressive": 0.5}
RATIOS = {"9:16": 9 / 16, "16:9": 16 / 9, "1:1": 1, "4:3": 4 / 3, "3:4": 3 / 4, "21:9": 21 / 9}
POSITIONS = {
    "nw": "x=W*0.02:y=W*0.02",
    "ne": "x=W-w-W*0.02:y=W*0.02",
    "sw": "x=W*0.02:y=H-h-W*0.02",
    "se": "x=W-w-W*0.02:y=H-h-W*0.02",
    "center": "x=(W-w)/2:y=(H-h)/2",
}

# The coding takes even sizes only.
EVEN = "crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0"


def video_op(args):
    op = args.get("op")
    try:
        if op not in OPERATIONS:
            raise MediaError(f"未知视频操作: {op}（可以用的有 {'、'.join(OPERATIONS)}；字幕和花字用 HyperFrames 做）")
        return {"success": True, **OPERATIONS[op](args)}
    except (MediaError, OSError) as error:
        return {"success": False, "error": str(error)}
    except (KeyError, TypeError, ValueError) as error:
        return {"success": False, "error": f"参数不正确: {error}"}


def opened(args):
    """The input file as `probe` finds it."""
    return probe(existing_file(args.get("videoPath")))


def product(args, source, ending):
    """A new file in the output folder, named after the source and the operation."""
    stem = os.path.splitext(os.path.basename(source))[0]
    return new_file(args.get("outDir"), f"{stem}_{args['op']}{ending}")


def within(value, default, least, most):
    """The number, brought into its range; the default when none is given."""
    return default if value is None else min(most, max(least, float(value)))


def even(size):
    return max(2, round(size / 2) * 2)


def film_size(found):
    return even(found["width"]), even(found["height"])


def refilter(args, found, picture, sound="anull", seconds=None, coding=()):
    """Passes what the file has of picture and sound through these filters into a new file."""
    is_film = found["kind"] == "video"
    arguments = ["-i", found["path"]]
    if is_film:
        arguments += ["-vf", f"{SQUARE_PIXELS},{picture},{EVEN}", *VIDEO_CODING, *coding]
    else:
        # The cover of a song.
        arguments += ["-vn"]
    if seconds:
        # Subtitles and chapters would keep their old times.
        arguments += ["-sn", "-map_chapters", "-1"]
    if found["has_audio"]:
        arguments += ["-af", f"{GAPLESS},{sound}", *AUDIO_CODING]
    target = product(args, found["path"], ".mp4" if is_film else ".m4a")
    return {"output_path": make(args["op"], arguments, target, seconds or found["duration"])}


def look(args):
    return probe(existing_file(args.get("path"), "文件路径为空"))


def trim(args):
    found = opened(args)
    spoken = [(segment["start"], segment["end"]) for segment in args.get("segments") or []]
    pause = 0 if args.get("cuts") else PAUSES.get(args.get("strength"), PAUSES["standard"])
    spans = joined(args.get("cuts") or spoken, pause, found["duration"])
    if not spans:
        raise MediaError(f"没有要保留的片段：请传 cuts，或 transcribe 返回的 segments（文件长 {found['duration']:.1f} 秒）")

    # A kept moment moves forward by everything that was cut out before it.
    kept = added([f"gte(t,{start:.3f})*lt(t,{end:.3f})" for start, end in spans])
    gaps = [start - before for (start, _), before in zip(spans, [0, *(end for _, end in spans)])]
    moved = added([f"gte(T,{start:.3f})*{gap:.3f}" for (start, _), gap in zip(spans, gaps)])
    picture = f"select='{kept}',setpts='PTS-({moved})/TB'"
    sound = f"aselect='{kept}',asetpts='PTS-({moved})/TB'"
    return refilter(args, found, picture, sound, sum(end - start for start, end in spans))


def added(terms):
    """In halves: ffmpeg takes no more than a hundred terms in a row."""
    half = len(terms) // 2
    return f"({added(terms[:half])}+{added(terms[half:])})" if half else terms[0]


def joined(spans, pause, duration):
    """The spans that lie in the file, in order; those that overlap or leave only a shorter pause become one."""
    result = []
    for start, end in sorted((float(start), float(end)) for start, end in spans):
        if not start < min(end, duration):
            continue
        if result and start - result[-1][1] < pause:
            result[-1][1] = max(end, result[-1][1])
        else:
            result.append([start, end])
    return result


def concat(args):
    files = [probe(existing_file(path)) for path in args.get("clips") or []]
    if not files:
        raise MediaError("clips 为空：请传要拼接的文件路径列表")
    picture = next((found["path"] for found in files if found["kind"] == "image"), None)
    if picture:
        raise MediaError(f"图片不能直接拼接，请先用 img_to_video 变成视频: {picture}")
    kinds = {found["kind"] for found in files}
    if len(kinds) > 1:
        raise MediaError("不能把纯音频和视频拼接在一起")
    size = film_size(files[0]) if "video" in kinds else None
    target = product(args, files[0]["path"], ".mp4" if size else ".m4a")
    return {"output_path": join("concat", [file_clip(found) for found in files], size, target)}


def effect(args):
    """Puts a title card before the film, a closing card behind it, or both."""
    found = opened_film(args.get("videoPath"))
    preset = args.get("preset")
    if preset not in ("intro_card", "outro_card", "both"):
        return {"output_path": found["path"]}
    size = film_size(found)
    clips = [file_clip(found)]
    if preset != "outro_card" and args.get("title"):
        clips.insert(0, card_clip(args["title"], size))
    if preset != "intro_card":
        clips.append(card_clip(OUTRO_TEXT, size))
    return {"output_path": join("effect", clips, size, product(args, found["path"], ".mp4"))}


def mux_audio(args):
    """The new sound joins the film's own; the film keeps its length."""
    found = opened_film(args.get("videoPath"))
    audio = existing_file(args.get("audioPath"), "音频路径为空")
    if not probe(audio)["has_audio"]:
        raise MediaError(f"文件里没有声音: {audio}（audioPath 要传音频，或有声音的视频）")
    both = f"[0:a]{GAPLESS}[own];[own][1:a]amix=inputs=2:duration=longest:normalize=0,alimiter"
    mixed = both if found["has_audio"] else "[1:a]anull"
    # Other formats don't say when each picture is to be shown.
    can_copy = found["video_codec"] == "h264" and re.search("mp4|matroska|flv|mpegts", found["format"])
    coding = ["-c:v", "copy"] if can_copy else ["-vf", EVEN, *VIDEO_CODING]
    arguments = ["-i", found["path"], "-i", audio, "-filter_complex", f"{mixed},apad[a]"]
    arguments += ["-map", "0:v:0", "-map", "[a]", *coding, *AUDIO_CODING, "-t", str(found["duration"])]
    return {"output_path": make("mux_audio", arguments, product(args, found["path"], ".mp4"), found["duration"])}


def is_picture_file(found):
    """GIF, AVIF and the like may move, so that `probe` calls them films."""
    if found["kind"] == "image" or found["format"] in ("gif", "apng"):
        return True
    with open(found["path"], "rb") as file:
        return file.read(12)[4:].startswith((b"ftypavi", b"ftyphei"))


def opened_picture(path):
    found = probe(path)
    if "width" not in found:
        raise MediaError(f"不是图片: {path}（这里要传图片文件）")
    if not is_picture_file(found):
        raise MediaError(f"不是图片，而是视频: {path}（把视频接在一起请用 concat）")
    return found


def img_to_video(args):
    clips, first = [], None
    for image in args.get("images") or []:
        item = image if isinstance(image, dict) else {"path": image}
        path = existing_file(item.get("path"), "图片路径为空")
        found = opened_picture(path)
        first = first or found
        seconds = item.get("duration") or args.get("duration") or SHOWN_SECONDS
        clips.append(picture_clip(path, within(seconds, SHOWN_SECONDS, 0.1, 3600)))
    if not clips:
        raise MediaError("images 为空：请传图片路径列表")
    size = (1920, 1080) if first["width"] >= first["height"] else (1080, 1920)
    name = args.get("outputName") or f"img_to_video_{time.strftime('%Y%m%d_%H%M%S')}"
    target = new_file(args.get("outDir"), name if name.lower().endswith(".mp4") else f"{name}.mp4")
    return {"output_path": join("img_to_video", clips, size, target)}


def compress(args):
    strength = within(args.get("crf"), 28, 0, 51)
    return refilter(args, opened_film(args.get("videoPath")), "null", coding=["-preset", "medium", "-crf", str(strength)])


def resize_ratio(args):
    ratio = RATIOS.get(args.get("ratio"))
    if not ratio:
        raise MediaError(f"不支持的比例: {args.get('ratio')}（可用 {'、'.join(RATIOS)}）")
    found = opened_film(args.get("videoPath"))
    short = min(found["width"], found["height"])
    width, height = even(short * max(ratio, 1)), even(short / min(ratio, 1))
    if args.get("mode") == "cover":
        fit = f"scale={width}:{height}:force_original_aspect_ratio=increase,crop={width}:{height}"
    else:
        fit = f"scale={width}:{height}:force_original_aspect_ratio=decrease,pad={width}:{height}:(ow-iw)/2:(oh-ih)/2"
    return refilter(args, found, f"{fit},setsar=1")


def speed(args):
    factor = args.get("factor")
    if not factor or within(factor, 1, 0.25, 4) != factor:
        raise MediaError(f"变速要传倍速 factor（0.25～4），收到的是 {factor}")
    found = opened(args)
    # The sound filter goes down to half speed only, so it runs twice.
    tempo = f"atempo={factor ** 0.5},atempo={factor ** 0.5}"
    return refilter(args, found, f"setpts=PTS/{factor}", tempo, found["duration"] / factor)


def watermark(args):
    found = opened_film(args.get("videoPath"))
    logo = existing_file(args.get("watermarkImage"), "水印图片路径为空")
    if "width" not in probe(logo):
        raise MediaError(f"水印不是图片: {logo}（watermarkImage 要传图片文件）")
    width = even(found["width"] * within(args.get("scale"), 0.15, 0.02, 0.5))
    opacity = within(args.get("opacity"), 1, 0, 1)
    position = POSITIONS.get(args.get("position"), POSITIONS["se"])
    graph = (
        f"[1:v]scale={width}:-1,format=rgba,colorchannelmixer=aa={opacity}[logo];"
        f"[0:v]{SQUARE_PIXELS}[film];[film][logo]overlay={position},{EVEN}[v]"
    )
    arguments = ["-i", found["path"], *reading(logo), "-filter_complex", graph, "-map", "[v]", "-map", "0:a?"]
    arguments += [*VIDEO_CODING, *AUDIO_CODING]
    return {"output_path": make("watermark", arguments, product(args, found["path"], ".mp4"), found["duration"])}


def screenshot(args):
    found = opened_film(args.get("videoPath"))
    moment = within(args.get("time"), found["duration"] / 2, 0, found["duration"])
    smaller = f",scale={even(args['width'])}:-2" if args.get("width") else ""
    size = ["-vf", SQUARE_PIXELS + smaller]
    arguments = ["-ss", str(moment), "-i", found["path"], "-frames:v", "1", "-update", "1", "-q:v", "2", *size]
    path = product(args, found["path"], ".jpg")
    try:
        make("screenshot", arguments, path)
    except MediaError:
        # At the very end the last picture is still to be seen, but none begins.
        make_last_frame(found["path"], Path(path), size)
    # A time behind the end shows the last picture.
    return {"path": path, "output_path": path, "time": moment}


OPERATIONS = {
    "probe": look,
    "trim": trim,
    "concat": concat,
    "effect": effect,
    "mux_audio": mux_audio,
    "img_to_video": img_to_video,
    "compress": compress,
    "resize_ratio": resize_ratio,
    "speed": speed,
    "watermark": watermark,
    "screenshot": screenshot,
    "tts": tts,
    "transcribe": transcribe,
}
