"""Joins files, pictures and title cards into one film."""
import os
import re

from bridge_media import (
    AUDIO_CODING,
    GAPLESS,
    SQUARE_PIXELS,
    VIDEO_CODING,
    make,
    photo,
    reading,
    turn_in,
)

FRAME_RATE = 30
CARD_SECONDS = 2.5
# By the degrees that they are to be turned to the left.
TURNS = {-90: "transpose=clock", 90: "transpose=cclock", 180: "hflip,vflip", -180: "hflip,vflip"}
CHINESE_FONTS = [r"C:\Windows\Fonts\msyh.ttc", r"C:\Windows\Fonts\simhei.ttf", r"C:\Windows\Fonts\simsun.ttc"]


def file_clip(found):
    """A whole film or sound as `probe` found it."""
    return {
        "input": ["-i", found["path"]],
        "filters": "null",
        # Silence of no length would never end.
        "seconds": max(found["duration"], 1 / FRAME_RATE),
        "has_audio": found["has_audio"],
    }


def picture_clip(path, seconds):
    """One picture, shown for some time."""
    shown = f"tpad=stop_mode=clone:stop_duration={seconds},trim=duration={seconds}"
    found = photo(path)
    # All pictures of a film are in memory at once: large photos are read at a half or a quarter of their size.
    longest = max(found.get("width", 0), found.get("height", 0))
    halvings = min(3, max(0, (longest // 1920).bit_length() - 1))
    return {
        # Only newer versions of ffmpeg turn photos by themselves.
        "input": ["-noautorotate", "-lowres", str(halvings), *reading(path)],
        "turn": TURNS.get(turn_in(found), "null"),
        "filters": shown,
        "seconds": seconds,
        "has_audio": False,
    }


def card_clip(text, size):
    """A line of text on a dark ground, fading in."""
    width, height = size
    source = f"color=c=0x101418:s={width}x{height}:r={FRAME_RATE}:d={CARD_SECONDS}"
    letters = int(min(width / 14, width * 0.85 / max(1, len(text))))
    font = next((f"fontfile={escaped(path)}" for path in CHINESE_FONTS if os.path.exists(path)), None)
    options = [
        font or "font=Noto Sans CJK SC",
        f"text={escaped(text)}",
        f"expansion=none:fontcolor=white:fontsize={letters}:x=(w-text_w)/2:y=(h-text_h)/2",
    ]
    return {
        "input": ["-f", "lavfi", "-i", source],
        "filters": f"drawtext={':'.join(options)},fade=in:d=0.5",
        "seconds": CARD_SECONDS,
        "has_audio": False,
    }


def escaped(text):
    """The text as an option inside a filter graph: escaped once for the option, once for the graph."""
    option = re.sub(r"([\\':])", r"\\\1", text)
    return re.sub(r"([\\'\[\],;])", r"\\\1", option)


def join(op, clips, size, target):
    """Plays the clips one after the other; those of another shape get black bars. Without a size, sounds only."""
    has_audio = any(clip["has_audio"] for clip in clips)
    inputs, chains, pads = [], [], ""
    for index, clip in enumerate(clips):
        # A decoder keeps several pictures for each of its threads, and all clips are open at once.
        inputs += ["-threads", "1", *clip["input"]]
        if size:
            chains.append(f"[{index}:v]{clip.get('turn', 'null')},{fitted(size)},{clip['filters']}[v{index}]")
            pads += f"[v{index}]"
        if has_audio:
            sound = f"[{index}:a]{GAPLESS}" if clip["has_audio"] else f"anullsrc,atrim=duration={clip['seconds']}"
            chains.append(f"{sound},aresample=48000,aformat=channel_layouts=stereo[a{index}]")
            pads += f"[a{index}]"

    outputs = ["[v]"] * bool(size) + ["[a]"] * has_audio
    graph = f"{';'.join(chains)};{pads}concat=n={len(clips)}:v={int(bool(size))}:a={int(has_audio)}{''.join(outputs)}"
    # The chapters of one file would be taken for those of all.
    arguments = [*inputs, "-filter_complex", graph, "-map_chapters", "-1"]
    for output in outputs:
        arguments += ["-map", output]
    arguments += [*VIDEO_CODING, *AUDIO_CODING] if size else AUDIO_CODING
    return make(op, arguments, target, sum(clip["seconds"] for clip in clips))


def fitted(size):
    width, height = size
    # What a picture hides behind its transparency stays hidden.
    return (
        f"{SQUARE_PIXELS},scale={width}:{height}:force_original_aspect_ratio=decrease:alphablend=uniform_color,"
        f"pad={width}:{height}:(ow-iw)/2:(oh-ih)/2,setsar=1,fps={FRAME_RATE},format=yuv420p"
    )
